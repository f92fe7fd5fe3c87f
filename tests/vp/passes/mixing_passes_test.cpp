#include <gtest/gtest.h>

#include "gpu/commands/command_writer.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/passes/temporal_mix_pass.h"
#include "vp/steps/overlay_blend_pass.h"

namespace roz {
namespace {

using enum ResourceFormat;

TEST(TemporalMixPass, MixesWithWhatItShowedBefore) {
  PassScene scene;
  GrantedFeatures granted(*scene.device.shell);
  granted.choices->mixPercent = 25;
  TemporalMixPass pass;
  const auto run = [&](VideoResource* picture) {
    scene.log.clear();
    EXPECT_EQ(pass.Run(&scene.device, picture), kResultOk);
    return scene.TakeLog();
  };
  VideoResource* const picture = scene.AddPicture(NV12, 320, 240, "Xx");
  const std::string mixed = "0a.26 1X.26 >0X.26.0 >1a.26.0 ~X ~a";

  run(picture);
  EXPECT_EQ(scene.resources->nextName, 'a') << "nobody asked for it";
  granted.Grant(FeatureId::LcdOverdrive, 1);
  EXPECT_NE(run(picture), mixed);
  scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
  EXPECT_EQ(run(picture), mixed);
  EXPECT_EQ(scene.GetPixelConstants(1)[0], 0.25f);
  pass.Reset();
  EXPECT_NE(run(picture), mixed);
  EXPECT_EQ(run(picture), mixed);

  VideoResource* const larger = scene.AddPicture(NV12, 640, 240, "Yy");
  EXPECT_EQ(run(larger).find("0c.26 1Y.26"), std::string::npos);
  EXPECT_EQ(run(larger), "0c.26 1Y.26 >0Y.26.0 >1c.26.0 ~Y ~c");
  scene.device.failCreation = 1;
  EXPECT_EQ(pass.Run(&scene.device, picture), kResultOutOfMemory);
  EXPECT_EQ(scene.resources->created.size(), 2u);
  EXPECT_EQ(pass.Run(&scene.device, nullptr), kResultFailed);
}

TEST(TemporalMixPass, ReadsWhereADisplayStands) {
  FakeVideoDevice device;
  device.driver.registers = {{0x1829, 0xFF000123}, {0x1A29, 0x456}};
  EXPECT_EQ(TemporalMixPass::ReadDisplayStatusRegister(&device, 1), 0x123u);
  EXPECT_EQ(TemporalMixPass::ReadDisplayStatusRegister(&device, 2), 0x456u);
}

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
