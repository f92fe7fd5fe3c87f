#include <gtest/gtest.h>

#include <cstring>

#include "capability/featurestate/classic_feature_state.h"
#include "capability/featurestate/next_feature_state.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/platform_info.h"
#include "tests/capability/recording_manager.h"

namespace roz {
namespace {

constexpr u32 kNames = 0x06003203, kDescriptors = 0x06003503, kWrite = 0x06003703;
constexpr u32 kRead = 0x06003803, kCapabilities = 0x06001A03;

class DecidingCore : public RecordingCore {
 public:
  using CapCore::ChangeDecisions;
  using RecordingCore::RecordingCore;
};

class DecidingManager : public CapManager {
 public:
  DecidingManager() : CapManager(false) { core_ = std::make_unique<DecidingCore>(log_); }

  // The same modes supported and available.
  template <typename Change>
  void Allow(Change change) {
    static_cast<DecidingCore&>(*core_).ChangeDecisions([&](auto& decisions) {
      change(decisions.allSupported);
      change(decisions.allAvailable);
    });
  }

 private:
  CallLog log_;
};

class FeatureStates : public testing::Test {
 protected:
  FeatureStates() {
    auto manager = std::make_unique<DecidingManager>();
    manager_ = manager.get();
    device.shell->capManager = std::move(manager);
    settings().ReadSettings("SYSTEM");
    device.shell->infoProvider = std::make_unique<PlatformInfoProvider>(*device.shell);
    device.platformInfoProvider = std::make_unique<PlatformInfoProvider>(*device.shell);
  }

  DriverSettings& settings() { return *device.shell->settings; }
  KernelDriver& driver() { return device.driver; }

  std::vector<u32> SizesOf(u32 code) {
    std::vector<u32> sizes;
    for (const auto& request : driver().requests) {
      if (request.code == code) sizes.push_back(u32(request.input.size()) * 4);
    }
    return sizes;
  }

  // The user's choice, as the next reading finds it.
  FeatureValueRecord& Choice(u32 row) {
    for (FeatureValueRecord& value : driver().featureValues) {
      if (std::strncmp(value.name, GetFeatureParam(row).name, sizeof(value.name)) == 0) {
        return value;
      }
    }
    ADD_FAILURE() << "row " << row << " is not published";
    static FeatureValueRecord none;
    return none;
  }

  FakeVideoDevice device{GpuVariant::k130c};
  DecidingManager* manager_;
};

TEST_F(FeatureStates, TheSettingChoosesTheClassicKindOnlyWithOne) {
  for (const u32 value : {0u, 1u, 2u, kSettingUnset}) {
    settings().values[kSetting_ZELNextVideoSettings_NA] = value;
    const auto state = CreateFeatureState(settings());
    EXPECT_EQ(dynamic_cast<ClassicFeatureState*>(state.get()) != nullptr, value == 1) << value;
  }
}

TEST_F(FeatureStates, ClassicPublishesItsRowsAndReadsTheChoicesBack) {
  ClassicFeatureState state(settings());
  ASSERT_EQ(state.Initialize(*device.shell), kResultOk);
  EXPECT_TRUE(state.GetChoices().denoise == false);  // wanted, but nothing is available yet
  manager_->Allow([](ModeSet& modes) {
    modes.denoise = {1, true};
    modes.detailEnhancement = {1, true};
    modes.deinterlacing = {1, true};
  });
  ASSERT_EQ(state.PublishRecords(&device), kResultOk);
  EXPECT_EQ(SizesOf(kNames), std::vector<u32>{1220});
  EXPECT_EQ(SizesOf(kDescriptors), std::vector<u32>{9284});
  EXPECT_TRUE(state.GetChoices().denoise);
  EXPECT_EQ(state.GetDescriptors()[kRowDeintMethod].allowedValues, 3u);
  EXPECT_EQ(state.GetDescriptors()[kRowDeintMethod].intValue, 2);

  Choice(kRowEdgeEnhancement).enabled = 1;
  Choice(kRowEEStrength).value = 150;
  Choice(kRowDNStrength).value = 100;
  Choice(kRowDeintMethod).choice = 0x48;
  Choice(kRowFRCStrength).choice = 2;
  ASSERT_EQ(state.RefreshFromKernel(&device), kResultOk);
  EXPECT_EQ(state.GetDetailStrength(), 100);  // the row's maximum
  EXPECT_EQ(state.GetDenoiseStrengthNormalized(), 1);
  EXPECT_EQ(state.GetChoices().deinterlacing, 3);
  EXPECT_EQ(state.GetFrameRateConversionStrength(), 0.5f);

  driver().Refuse(kRead);
  EXPECT_EQ(state.RefreshFromKernel(&device), kResultFailed);
  EXPECT_EQ(state.GetDetailStrength(), 100);
  driver().Refuse(kNames);
  EXPECT_EQ(state.PublishRecords(&device), kResultFailed);

  state.SetCameraShakeMotionStatus(&device, 0x80);
  EXPECT_EQ(SizesOf(kWrite), std::vector<u32>{132});
  EXPECT_EQ(Choice(kRowCS2MVStatus).enabled, 128u);
}

TEST_F(FeatureStates, ClassicTellsTheCapabilityBlockFirst) {
  ClassicFeatureState state(settings());
  state.Initialize(*device.shell);
  manager_->Allow([](ModeSet& modes) {
    modes.lcdOverdrive = {1, true};
    modes.colorVibrance = {1, true};
    modes.demoMode = {2, true};
  });
  ASSERT_EQ(state.PublishAll(&device), kResultOk);
  ASSERT_EQ(driver().requests.front().code, kCapabilities);
  const std::vector<u32> expected = {64, 0x1E, 0, 0x10, 1, 0, 1, 0, 0, 0, 0, 0, 0, 0xD, 0xF, 0};
  EXPECT_EQ(driver().requests.front().input, expected);
  driver().Refuse(kCapabilities);
  EXPECT_EQ(state.PublishAll(&device), kResultFailed);
  EXPECT_EQ(SizesOf(kNames).size(), 1u);
}

TEST_F(FeatureStates, ClassicSwitchesForBatteryDependOnTheChip) {
  settings().values[kSetting_CmForceClassicGlobalVqSettings] = 1;
  ClassicFeatureState old(settings());
  old.Initialize(*device.shell);
  EXPECT_EQ(old.GetDescriptors()[kRowOPAllFeatures].flags & 1, 0u);
  EXPECT_EQ(old.GetDescriptors()[kRowBSAllFeatures].flags & 1, 1u);

  settings().values[kSetting_CmForceClassicGlobalVqSettings] = kSettingUnset;
  device.shell->platform->adapter.familyId = 135;
  device.shell->platform->adapter.revisionId = 64;
  ASSERT_GE(device.shell->infoProvider->GetCapClass(), 58);
  ClassicFeatureState later(settings());
  later.Initialize(*device.shell);
  EXPECT_EQ(later.GetDescriptors()[kRowOPAllFeatures].flags & 1, 1u);
  EXPECT_EQ(later.GetDescriptors()[kRowBSAllFeatures].flags & 1, 0u);
}

TEST_F(FeatureStates, PresetsSetAllFilters) {
  NextFeatureState state(settings());
  ASSERT_EQ(state.Initialize(*device.shell), kResultOk);
  ASSERT_EQ(state.PublishRecords(&device), kResultOk);
  EXPECT_EQ(SizesOf(kNames), std::vector<u32>{404});
  EXPECT_EQ(SizesOf(kDescriptors), std::vector<u32>{2756});

  const struct {
    u32 choice;
    i32 level;
    f32 detail, brightness, contrast;
    bool isStabilised;
  } cases[] = {{0, 0, 0, 0, 1, false},      {0x06, 0, 10, 0, 1, false},
               {0x20, 0, 60, 0, 1, true},   {0x10, 0, 30, -10, 1.07f, false},
               {0x80, 2, 30, 25, 1, false}, {0x80, 9, 60, 25, 1, false},
               {0x80, -1, 0, 25, 1, false}};
  for (const auto& c : cases) {
    Choice(kRowPreset).choice = c.choice;
    Choice(kRowSharpness).intValue = Choice(kRowColor).intValue = c.level;
    Choice(kRowBrightness).value = 25;
    ASSERT_EQ(state.RefreshFromKernel(&device), kResultOk);
    EXPECT_EQ(state.GetDetailStrength(), c.detail) << c.choice << " " << c.level;
    EXPECT_EQ(state.GetBrightness(), c.brightness) << c.choice;
    EXPECT_FLOAT_EQ(state.GetContrast(), c.contrast) << c.choice;
    EXPECT_EQ(state.GetChoices().imageStabilization, c.isStabilised) << c.choice;
    EXPECT_TRUE(state.GetChoices().internetVideo);
  }
  Choice(kRowPreset).choice = 1;
  state.RefreshFromKernel(&device);
  EXPECT_TRUE(state.GetChoices().defaultColors && state.GetChoices().defaultPreset);
  EXPECT_FALSE(state.GetChoices().internetVideo);
}

TEST_F(FeatureStates, NextIsSilentWhileTheBatteryChoiceStays) {
  NextFeatureState state(settings());
  state.Initialize(*device.shell);
  state.PublishRecords(&device);
  state.RefreshFromKernel(&device);
  EXPECT_EQ(state.PublishRecords(&device), kResultOk);
  EXPECT_EQ(SizesOf(kDescriptors).size(), 1u);
  state.PublishAll(&device);
  EXPECT_EQ(SizesOf(kDescriptors).size(), 2u);

  Choice(kRowBatteryAllVQ).enabled = 1;
  state.RefreshFromKernel(&device);
  state.PublishRecords(&device);
  EXPECT_EQ(SizesOf(kDescriptors).size(), 3u);
  EXPECT_EQ(state.GetChoices().powerFeatureSet, 2);

  state.AcknowledgeVideoProbe(&device);
  EXPECT_TRUE(SizesOf(kWrite).empty());
  Choice(kRowVideoProbe).intValue = 1;
  state.RefreshFromKernel(&device);
  state.AcknowledgeVideoProbe(&device);
  EXPECT_EQ(Choice(kRowVideoProbe).intValue, 2);
}

TEST_F(FeatureStates, TheCompositorAdjustsTheDesktop) {
  std::vector<std::vector<u32>> sent;
  driver().SetAnswer(0xA00004, [&](std::span<const u32> in, std::span<u32> out) -> u32 {
    EXPECT_EQ(in.size(), 13u);
    EXPECT_EQ(out.size(), 585u);
    out[16] = out[34] = 1;
    return 0;
  });
  driver().SetAnswer(0xA00005, [&](std::span<const u32> in, std::span<u32>) -> u32 {
    sent.emplace_back(in.begin(), in.end());
    return 0;
  });
  NextFeatureState state(settings());
  state.Initialize(*device.shell);
  state.ApplyDesktopColorAdjustments(&device);
  ASSERT_EQ(sent.size(), 1u);
  EXPECT_EQ(sent[0].size(), 29u);
  EXPECT_EQ(sent[0][0], 112u);
  EXPECT_EQ(sent[0][8], 2u);
  EXPECT_EQ(sent[0][14], 0u);
  EXPECT_EQ(sent[0][22], 2u);
}

}  // namespace
}  // namespace roz
