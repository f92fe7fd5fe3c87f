#include "vp/steps/overlay_blend_pass.h"

#include <gtest/gtest.h>

#include "tests/vp/pass_scene.h"

namespace roz {
namespace {

using enum ResourceFormat;

TEST(OverlayBlendPass, BlendsIntoBothPlanes) {
  PassScene scene;
  VideoResource* const from = scene.AddPicture(NV12, 320, 240, "Xx");
  VideoResource* const to = scene.AddPicture(NV12, 320, 240, "Yy");
  VideoResource* const overlay = scene.AddPicture(AYUV8888, 64, 32, "O");
  const OverlayBlendPass::Rects rects = {
      {0, 0, 320, 240}, {0, 0, 320, 240}, {0, 0, 64, 32}, {8, 8, 72, 40}};
  OverlayBlendPass pass;
  EXPECT_EQ(pass.Run(&scene.device, from, to, overlay, rects), kResultOk);
  EXPECT_EQ(scene.TakeLog(),
            "0Y.1:0444 1O.26:2103/f1 >0Y.1.0 ~Y 0y.7:0144 1O.26:1023/f1 >0y.7.0 ~y");

  scene.device.failBlit = 1;
  EXPECT_EQ(pass.Run(&scene.device, from, to, overlay, rects), kResultFailed);
  VideoResource* const packed = scene.AddPicture(YUY2, 320, 240, "P");
  VideoResource* const tiled = scene.AddPicture(NV12Tiled, 320, 240, "Tt");
  EXPECT_EQ(pass.Run(&scene.device, packed, to, overlay, rects), kResultFailed);
  EXPECT_EQ(pass.Run(&scene.device, from, tiled, overlay, rects), kResultFailed);
  EXPECT_EQ(pass.Run(&scene.device, from, to, packed, rects), kResultFailed);
  EXPECT_EQ(pass.Run(&scene.device, from, to, nullptr, rects), kResultFailed);
  EXPECT_EQ(scene.log, "");
}

}  // namespace
}  // namespace roz
