#include "vp/convert/yuv_layout_converter.h"

#include <gtest/gtest.h>

#include "tests/shader/operations/expected_draw.h"
#include "tests/vp/pass_scene.h"

namespace roz {
namespace {

TEST(YuvLayoutConverter, PutsChromaWhereThePictureIs) {
  PassScene scene;
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 64, 32, "Ss");
  VideoResource* const to = scene.AddPicture(ResourceFormat::YV12, 64, 32, "TVU");
  EXPECT_EQ(YuvLayoutConverter().Execute(&scene.device, to, from, {16, 8, 48, 24}, {16, 8, 48, 24}),
            kResultOk);
  ExpectNear(scene.GetVertexConstants(0, 2), {8 / 4, 4});
  ExpectNear(scene.GetVertexConstants(2, 2), {24 / 4, 12});
}

}  // namespace
}  // namespace roz
