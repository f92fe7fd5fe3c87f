#include "core/device/app_profile.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "capability/featurestate/feature_state.h"
#include "capability/featurestate/next_feature_state.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using Settings = std::vector<std::pair<std::string, u32>>;

std::vector<u8> MakeProfile(const Settings& settings) {
  std::vector<u8> profile(8);
  profile[4] = u8(settings.size());
  for (const auto& [name, value] : settings) {
    const u32 valueBytes = sizeof(value);
    u8 record[24] = {};
    std::memcpy(record, name.data(), name.size());
    std::memcpy(record + 16, &valueBytes, sizeof(valueBytes));
    std::memcpy(record + 20, &value, sizeof(value));
    profile.insert(profile.end(), record, record + sizeof(record));
  }
  return profile;
}

class Profiles : public testing::Test {
 protected:
  void Load(std::vector<u8> profile) {
    device.driver.SetAnswer(0x03002903, {64, 64, 0, u32(profile.size())});
    device.driver.SetAnswer(0x03002A03, [=](std::span<const u32> in, std::span<u32> out) {
      std::memcpy(reinterpret_cast<void*>(in[4]), profile.data(), profile.size());
      out[2] = 0;
      out[3] = u32(profile.size());
      return 0;
    });
    const FeatureValueRecord values[21];
    result = appProfile.LoadProfileFull(&device, values, 21, &block, &isOn);
  }

  FakeVideoDevice device;
  AppProfile appProfile;
  Published<NextSettingsBlock> block;
  Result result = 0;
  bool isOn = false;
};

TEST_F(Profiles, ChangeTheSettingsOfTheProgram) {
  Load(MakeProfile({{"MstrEnbl", 1}, {"BasicBrightness", u32(-5)}, {"ColStretchGain3", 7}}));
  EXPECT_EQ(result, kResultOk);
  EXPECT_TRUE(isOn);
  EXPECT_EQ(block.Get().brightness, -5);
  EXPECT_EQ(block.Get().colorStretchGain, 7);
}

TEST_F(Profiles, ThatAreSwitchedOffChangeNothing) {
  Load(MakeProfile({{"MstrEnbl", 0}, {"DNStrength", 9}}));
  EXPECT_FALSE(isOn);
  EXPECT_EQ(block.Get().denoiseStrength, 0);
}

TEST_F(Profiles, AreReadOnlyWithinTheirSize) {
  const std::vector<u8> whole = MakeProfile({{"MstrEnbl", 1}, {"DNStrength", 9}});
  for (u32 size = 1; size < whole.size(); ++size) {
    Load({whole.begin(), whole.begin() + size});
    EXPECT_EQ(result, kResultOk);
    EXPECT_EQ(block.Get().denoiseStrength, 0) << size;
  }

  std::vector<u8> contradictory = whole;
  contradictory[4] = 200;                             // records
  std::memset(&contradictory[8 + 24 + 16], 0xFF, 4);  // bytes of a value
  Load(contradictory);
  EXPECT_TRUE(isOn);
  EXPECT_EQ(block.Get().denoiseStrength, 0);
}

TEST_F(Profiles, FailWhenTheDriverRefuses) {
  device.driver.Refuse(0x03002903);
  const FeatureValueRecord values[21];
  EXPECT_EQ(appProfile.LoadProfileFull(&device, values, 21, &block, &isOn), 0);
  EXPECT_EQ(appProfile.LoadProfileFull(&device, values, 20, &block, &isOn), 0);
}

}  // namespace
}  // namespace roz
