#include <gtest/gtest.h>

#include <bit>

#include "tests/compute/compute_device.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/processor/extension_operation_handler.h"

namespace roz {
namespace {

TEST(ExtensionOperations, ScaleToWhereTheWordsSay) {
  PassScene scene;
  ExtensionOperationHandler handler;
  VideoResource* const pictures[] = {
      scene.AddPicture(ResourceFormat::NV12, 640, 360, "YU"),
      scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Xx"),
  };
  // Top, bottom, left and right of the source, then of the target.
  u32 words[11] = {};
  const f32 values[] = {0, 1080, 0, 1920, 0, 0, 360, 0, 640, 0, 0};
  for (u32 i = 0; i < 11; ++i) words[i] = std::bit_cast<u32>(values[i]);
  EXPECT_EQ(handler.Execute(&scene.device, 18, 2, pictures, words), kResultOk);
  EXPECT_EQ(scene.TakeLog(), "0X.1 1c.35 >0a.1.0 ~a 0x.1 1c.35 >0U.7.0 ~U 0a.1 >0Y.1.0 ~Y");

  VideoResource* const incomplete[] = {pictures[0], nullptr};
  EXPECT_EQ(handler.Execute(&scene.device, 18, 1, pictures, words), kResultFailed);
  EXPECT_EQ(handler.Execute(&scene.device, 18, 2, incomplete, words), kResultFailed);
  EXPECT_EQ(handler.Execute(&scene.device, 18, 2, pictures, nullptr), kResultFailed);
  EXPECT_EQ(handler.Execute(&scene.device, 19, 2, pictures, words), kResultFailed);
  EXPECT_EQ(handler.Execute(&scene.device, 21, 2, pictures, words), kResultFailed);
  EXPECT_EQ(scene.TakeLog(), "");
}

TEST(ExtensionOperations, SearchTwoPictures) {
  PassScene scene;
  ExtensionOperationHandler handler;
  VideoResource* const surfaces[] = {
      scene.AddPicture(ResourceFormat::XRGB8888, 1024, 64, "R"),
      scene.AddPicture(ResourceFormat::NV12, 640, 480, "Aa"),
      scene.AddPicture(ResourceFormat::NV12, 640, 480, "Bb"),
  };
  const u32 words[] = {0, 0};
  EXPECT_EQ(handler.Execute(&scene.device, 21, 3, surfaces, words), kResultOk);
  EXPECT_EQ(scene.TakeLog(),
            ">0a.1.auto ~a >0b.7.auto ~b 0A.34/int 1A.13/int b11R.16x16384 b9R.16x16384 ~R "
            "0B.34/int 1a.13/int b11R.16x16384 b9R.16x16384 ~R")
      << "the second one in a copy of the first one";
}

TEST(ExtensionOperations, ShowAFilm) {
  for (const GpuVariant variant : {GpuVariant::k130c, GpuVariant::k143b}) {  // the latter copies
    ComputeDevice device{variant};
    GrantedFeatures granted{*device.shell};
    device.surfaceBlitter->CreateOperationTable(&device);
    ExtensionOperationHandler handler;
    VideoResource* pictures[2] = {};
    for (VideoResource*& picture : pictures) {
      device.CreateDefaultResource(&picture, 640, 480, ResourceFormat::NV12);
    }
    for (u32 frame = 0; frame < 10; ++frame) {
      const u32 phase = frame % 5 + 1;
      EXPECT_EQ(handler.Execute(&device, 29, 2, pictures, &phase), kResultOk) << frame;
    }
    handler.ReleaseResources(&device);
    for (VideoResource* const picture : pictures) device.DestroyResource(picture);
  }
}

}  // namespace
}  // namespace roz
