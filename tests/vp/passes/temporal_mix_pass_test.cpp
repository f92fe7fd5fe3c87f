#include "vp/passes/temporal_mix_pass.h"

#include <gtest/gtest.h>

#include "gpu/commands/command_writer.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"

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

}  // namespace
}  // namespace roz
