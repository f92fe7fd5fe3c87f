#include "core/settings/driver_settings.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "core/settings/setting_table.h"
#include "standin/fake_device.h"
#include "standin/machine.h"

namespace roz {
namespace {

class DriverSettingsTest : public testing::Test {
 protected:
  ~DriverSettingsTest() override { GetMachine().registry.clear(); }

  void AddValue(const char* name, const std::string& text, u32 type = os::kRegistryText) {
    GetMachine().registry["SYSTEM\\X\\0000\\DXVA"].push_back(
        {name, {text.begin(), text.end()}, type});
  }

  DriverSettings settings_;
};

TEST(SettingTable, HasEveryNumberOnce) {
  std::set<u32> ids;
  for (const SettingRow& row : kSettingTable) {
    EXPECT_TRUE(ids.insert(row.id).second) << row.name;
    EXPECT_EQ(GetSettingName(row.id), row.name);
    EXPECT_EQ(FindSetting(row.name), &row);
  }
  EXPECT_EQ(FindSetting("DENOISE_def"), FindSetting("Denoise_DEF"));
  EXPECT_EQ(FindSetting("Denois"), nullptr);
  EXPECT_EQ(GetSettingName(SettingId(131)), nullptr);
  EXPECT_EQ(FindSettingIndex("DENOISE_def and more"), kSetting_Denoise_DEF);
  EXPECT_EQ(FindSettingIndex("Denois"), kSettingCount);
}

TEST_F(DriverSettingsTest, EmptyRegistryLeavesTheDefaults) {
  settings_.values[kSetting_Denoise] = 3;
  ASSERT_EQ(settings_.ReadSettings("\\Registry\\Machine\\SYSTEM\\X\\0000"), kResultOk);
  for (const SettingRow& row : kSettingTable) {
    EXPECT_EQ(settings_.GetValue(row.id), row.defaultValue) << row.name;
  }
  for (u32 id = 0; id < kTextSettingCount; ++id) {
    EXPECT_EQ(settings_.GetText(TextSettingId(id)), nullptr);
  }
  EXPECT_EQ(settings_.GetValue(SettingId(kSettingCount)), kSettingUnset);
}

TEST_F(DriverSettingsTest, ConvertsWhatTheRegistryHolds) {
  const struct {
    const char* name;
    u32 type;
    u32 zeros;  // before the text
    const char* text;
    u32 value;
  } cases[] = {{"decimal", os::kRegistryText, 0, "12", 12},
               {"hexadecimal", os::kRegistryExpandText, 0, "0x10", 16},
               {"octal", os::kRegistryText, 0, "010", 8},
               {"negative", os::kRegistryText, 0, " -1", 0xFFFFFFFF},
               {"too large", os::kRegistryText, 0, "99999999999", 0xFFFFFFFF},
               {"raw bytes", os::kRegistryBytes, 0, "7", 7},
               {"number type", os::kRegistryNumber, 0, "7", 64},
               {"longest", os::kRegistryText, 254, "5", 5},
               {"too long", os::kRegistryText, 255, "5", 64},
               {"too long bytes", os::kRegistryBytes, 254, "5", 64}};
  for (const auto& [name, type, zeros, text, value] : cases) {
    GetMachine().registry.clear();
    AddValue("denoise_DEF", std::string(zeros, '0') + text, type);
    ASSERT_EQ(settings_.ReadSettings("\\Registry\\Machine\\SYSTEM\\X\\0000"), kResultOk);
    EXPECT_EQ(settings_.GetValue(kSetting_Denoise_DEF), value) << name;
  }
}

TEST_F(DriverSettingsTest, KeepsTextsByTheBeginningOfTheirName) {
  AddValue("debugloglevels2", "0102");
  AddValue("KDXDownsamplingRatio", "3");  // a number and a text
  AddValue("ThreadTracingFilters", "");
  GetMachine().registry["SOFTWARE\\ORX\\Crispix\\WebSites"] = {
      {"url0", {'a', '.', 'b', 0}, os::kRegistryText}};
  ASSERT_EQ(settings_.ReadSettings("\\Registry\\Machine\\SYSTEM\\X\\0000"), kResultOk);
  EXPECT_STREQ(settings_.GetText(kText_DebugLogLevels), "0102");
  EXPECT_STREQ(settings_.GetText(kText_KDXDownsamplingRatio), "3");
  EXPECT_EQ(settings_.GetValue(kSetting_KDXDownsamplingRatio), 3u);
  EXPECT_STREQ(settings_.GetText(kText_ThreadTracingFilters), "");
  EXPECT_STREQ(settings_.GetText(kText_url0), "a.b");
  EXPECT_EQ(settings_.GetText(kText_VQDebugLogLevels), nullptr);
}

TEST_F(DriverSettingsTest, NeedsAPathBelowTheLocalMachine) {
  AddValue("Denoise", "1");
  const std::string longPath = "SYSTEM\\" + std::string(300, 'x');
  const struct {
    const char* path;
    Result result;
    u32 value;
  } cases[] = {{nullptr, kResultFailed, kSettingUnset},
               {"", kResultFailed, kSettingUnset},
               {"\\Registry\\Machine\\system\\X\\0000", kResultFailed, kSettingUnset},
               {"SOFTWARE\\X", kResultOk, kSettingUnset},
               {longPath.c_str(), kResultOk, kSettingUnset},
               {"\\SOFTWARE\\SYSTEM\\X\\0000", kResultOk, 1}};
  for (const auto& [path, result, value] : cases) {
    EXPECT_EQ(settings_.ReadSettings(path), result) << path;
    EXPECT_EQ(settings_.GetValue(kSetting_Denoise), value) << path;
    EXPECT_EQ(settings_.GetValue(kSetting_Denoise_DEF), 64u) << path;
  }
}

template <typename T>
T* ToPointer(u32 word) {
  return reinterpret_cast<T*>(uintptr_t(word));
}

TEST_F(DriverSettingsTest, ReadsAndWritesByWayOfTheKernelDriver) {
  constexpr u32 kRead = 0x0040010D, kWrite = 0x00400116;
  FakeVideoDevice device;
  device.driver.SetAnswer(kRead, [](std::span<const u32> in, std::span<u32> out) -> u32 {
    EXPECT_EQ(in.size_bytes(), 84u);
    EXPECT_EQ(in[0], 80u);
    EXPECT_EQ(in[5], 64u);
    EXPECT_EQ(in[11], 0x80000002u);
    EXPECT_EQ(out.size_bytes(), 68u);
    EXPECT_EQ(out[0], 64u);
    EXPECT_STREQ(ToPointer<const char>(in[7]), "ReleaseVersion");
    EXPECT_STREQ(ToPointer<const char>(in[10]), "Settings");
    const char16_t text[] = u"2.5 \u00e9 beta";
    if (in[6] == os::kRegistryText) {
      EXPECT_EQ(in[8], 510u);
      std::memcpy(ToPointer<void>(in[9]), text, sizeof(text));
    } else {
      std::memset(ToPointer<void>(in[9]), 0x11, in[8]);
    }
    return 0;
  });

  char text[8] = {};
  EXPECT_EQ(settings_.QueryRegistryValue(&device, "ReleaseVersion", text, 7, "Settings", 1),
            kResultOk);
  EXPECT_STREQ(text, "2.5 ? ");
  u32 number = 0;
  EXPECT_EQ(settings_.QueryRegistryValue(&device, "ReleaseVersion", &number, 4, "Settings", 4),
            kResultOk);
  EXPECT_EQ(number, 0x11111111u);

  EXPECT_EQ(settings_.SendRegistryEscape(&device, "Value", &number, 4, "UMD\\DXVA", 4), kResultOk);
  EXPECT_EQ(device.driver.CountRequests(kWrite), 1u);

  device.driver.Refuse(kRead);
  device.driver.Refuse(kWrite);
  EXPECT_EQ(settings_.QueryRegistryValue(&device, "ReleaseVersion", text, 7, "Settings", 1),
            kResultFailed);
  EXPECT_STREQ(text, "2.5 ? ");
  EXPECT_EQ(settings_.SendRegistryEscape(&device, "Value", &number, 4, "UMD\\DXVA", 4),
            kResultFailed);
}

}  // namespace
}  // namespace roz
