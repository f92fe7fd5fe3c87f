#include "vp/deinterlace/field_window_filter.h"

#include <gtest/gtest.h>

#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"

namespace roz {
namespace {

struct FieldWindow : testing::Test {
  ~FieldWindow() override { filter.ReleaseResources(device); }

  std::string Run(u32 parity) {
    scene.log.clear();
    EXPECT_EQ(filter.Execute(device, fields, {}, nullptr, parity != 0), kResultOk);
    return scene.TakeLog();
  }

  PassScene scene;
  GrantedFeatures granted{*scene.device.shell};
  VideoDevice* const device = &scene.device;
  FieldWindowFilter filter;
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 720, 960, "FfTtBb");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 720, 960, "Zz");
  PassFieldTable fields = {.previous = from->GetPlaneSet(kTopField),
                           .current = from->GetPlaneSet(kBottomField),
                           .next = from->GetPlaneSet(kTopField),
                           .outputFrame = to->GetPlaneSet(kFrame)};
};

TEST_F(FieldWindow, RemembersBothParities) {
  const auto usesHistory = [](const std::string& log, char read, char written) {
    return log.find(std::string("b14") + read) != std::string::npos &&
           log.find(std::string("b12") + written) != std::string::npos;
  };
  const std::string measure = "0B.13/int 1T.13/int ";
  EXPECT_TRUE(usesHistory(Run(0), 'a', 'b'));
  EXPECT_TRUE(usesHistory(Run(1), 'c', 'd'));
  EXPECT_TRUE(usesHistory(Run(0), 'b', 'a'));
  EXPECT_TRUE(usesHistory(Run(1), 'd', 'c'));
  EXPECT_NE(Run(0).find(measure), 0u);
  EXPECT_EQ(Run(1).find(measure), 0u) << "once there is enough to compare with";
  fields.next = nullptr;
  EXPECT_EQ(filter.Execute(device, fields, {}, nullptr, false), kResultFailed);
}

}  // namespace
}  // namespace roz
