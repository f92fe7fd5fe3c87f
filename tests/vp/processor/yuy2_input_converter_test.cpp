/*
 * Runs the compute pass that turns a YUY2 picture into NV12 and checks the numbers it gives the
 * shader. They are in two constant buffers of the same size, found in the order of creation: the
 * first describes the dispatch, the second the pictures.
 */
#include "vp/processor/yuy2_input_converter.h"

#include <gtest/gtest.h>

#include "tests/vp/created_resources.h"
#include "tests/vp/pass_scene.h"

namespace roz {
namespace {

TEST(Yuy2InputConverter, ConvertsAPlaneInBlocks) {
  PassScene scene;
  CreatedResources& created = CreatedResources::Watch(scene.device);
  const auto add = [&](ResourceFormat format, u32 width, const char* names) {
    return scene.AddPicture(format, width, 1080, names)->GetPlaneSet(kFrame)->GetPlane(0);
  };
  SurfaceBase* const to = add(ResourceFormat::NV12, 1920, "Xx");
  SurfaceBase* const from = add(ResourceFormat::YUY2, 1920, "Y");

  Yuy2InputConverter converter;
  ASSERT_EQ(converter.ConvertPlane(&scene.device, from, to), kResultOk);
  EXPECT_EQ(scene.device.shaderEngine->currentOperation, 104u);
  EXPECT_NE(scene.TakeLog(), "");
  const auto blocks = created.GetBuffers(1024);
  ASSERT_EQ(blocks.size(), 2u);
  // Groups of 4 by 16 cover 240 by 544, which makes 60 by 34 groups. Half of 1080 rows is 540,
  // rounded up to a multiple of 16.
  EXPECT_EQ(created.Read<u32>(blocks[0], 0, 10),
            (std::vector<u32>{240, 544, 1, 2, 4, 16, 1, 0, 60, 34}));
  const u32 pitch = to->GetPitchInFormat(SurfaceFormat::R32I);
  EXPECT_EQ(created.Read<u32>(blocks[1], 0, 8),
            (std::vector<u32>{from->GetPitchInFormat(SurfaceFormat::RGBA32I), 0, 0, 0, pitch,
                              pitch * to->height, 1920, 1080}));

  ASSERT_EQ(converter.ConvertPlane(&scene.device, add(ResourceFormat::YUY2, 64, "Z"), to),
            kResultOk);
  // The buffers are reused for the second picture. Byte 24 is the seventh word, the source's
  // width, which must change to 64.
  EXPECT_EQ(created.Read<u32>(blocks[1], 24, 2), (std::vector<u32>{64, 1080}));
  converter.ReleaseResources(&scene.device);
  EXPECT_TRUE(created.GetBuffers(1024).empty());
}

}  // namespace
}  // namespace roz
