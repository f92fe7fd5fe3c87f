#include "core/log/trace_logger.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "core/library_lifetime.h"
#include "core/log/log_levels.h"
#include "core/settings/driver_settings.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr char kPath[] = "\\Registry\\Machine\\SYSTEM\\Log";

os::RegistryValue MakeText(const char* name, const char* text) {
  return {name, {text, text + std::strlen(text) + 1}, os::kRegistryText};
}

class TraceLoggerTest : public testing::Test {
 protected:
  TraceLoggerTest() { GetMachine().events.clear(); }
  ~TraceLoggerTest() override {
    GetMachine().events.clear();
    GetMachine().registry.clear();
  }

  void ReadSettings(DriverSettings& settings, std::vector<os::RegistryValue> values) {
    GetMachine().registry["SYSTEM\\Log\\DXVA"] = std::move(values);
    ASSERT_EQ(settings.ReadSettings(kPath), kResultOk);
  }

  static std::vector<u32> GetWords(const Machine::Event& event) {
    std::vector<u32> words(event.data.size() / 4);
    std::memcpy(words.data(), event.data.data(), event.data.size());
    return words;
  }
};

TEST_F(TraceLoggerTest, FullLoggerReportsOrDropsTheOldest) {
  for (const bool reports : {false, true}) {
    SCOPED_TRACE(reports);
    GetMachine().events.clear();
    DriverSettings settings;
    ReadSettings(settings, {MakeText("EmptyLogQueueOnFull", reports ? "1" : "0")});
    const auto logger = std::make_unique<TraceLogger>();
    logger->ApplySettings(settings);
    logger->Log(7, 1);  // not started: lost
    logger->Start();
    for (u32 line = 0x10000; line <= 0x10000 + 2048; ++line) logger->Log(7, line);
    ASSERT_EQ(GetMachine().events.size(), reports ? 1u : 0u);
    logger->Stop();
    ASSERT_EQ(GetMachine().events.size(), reports ? 2u : 1u);

    const Machine::Event& full = GetMachine().events[0];
    EXPECT_EQ(full.type, 4u);
    EXPECT_EQ(full.category, 1u);
    EXPECT_EQ(full.eventId, 1440u);
    EXPECT_EQ(full.text, "RozInfo");
    const std::vector<u32> words = GetWords(full);
    ASSERT_EQ(words.size(), 4 * 2048u);
    for (u32 i = 0; i < 2048; ++i) {
      const std::vector<u32> entry(&words[4 * i], &words[4 * i] + 4);
      ASSERT_EQ(entry, (std::vector<u32>{0xDEADBEEF, 0x02EB0001, 7, reports ? i : i + 1}));
    }
    if (reports) {
      EXPECT_EQ(GetWords(GetMachine().events[1]),
                (std::vector<u32>{0xDEADBEEF, 0x02EB0001, 7, 2048}));
    }
  }
}

TEST_F(TraceLoggerTest, LastDetachReportsWhatTheSettingsLetThrough) {
  DetachLibrary();  // whatever earlier tests logged
  AttachLibrary();
  GetMachine().events.clear();

  ROZ_LOG(kLogDeviceShell);  // no settings yet
  DriverSettings settings;
  ReadSettings(settings, {MakeText("debugloglevels", "01000000")});  // only the first area
  settings.ApplyLogLevels();
  ROZ_LOG(kLogResource);
  ROZ_LOG(kLogDeviceShell);
  const u32 line = __LINE__ - 1;
  settings.ReleaseLogLevels();

  AttachLibrary();
  DetachLibrary();
  EXPECT_TRUE(GetMachine().events.empty());
  DetachLibrary();
  ASSERT_EQ(GetMachine().events.size(), 1u);
  EXPECT_EQ(GetMachine().events[0].source, "ROZ" + std::to_string(os::GetThreadId()));
  EXPECT_EQ(
      GetWords(GetMachine().events[0]),
      (std::vector<u32>{0xDEADBEEF, 0x02EB0001, HashFileName("trace_logger_test.cpp"), line}));

  // The next life begins silent.
  AttachLibrary();
  ROZ_LOG(kLogDeviceShell);
  DetachLibrary();
  EXPECT_EQ(GetMachine().events.size(), 1u);
  AttachLibrary();
}

TEST(LogLevels, ACategoryHasTheLevelsOfItsAreas) {
  LogLevels levels;
  levels.areas[kLogAreaVideoProcess] = 2;
  levels.areas[kLogAreaCompose] = 4;
  levels.areas[kLogAreaCodecs] = 8;
  levels.categories[5] = 1;
  levels.areas[kLogAreaFilters] = 0x10;
  const struct {
    u32 category;
    u8 level;
  } cases[] = {{38, 6}, {39, 2}, {40, 4}, {23, 8}, {5, 0x11}, {6, 0x10}, {30, 0}, {500, 0}};
  for (const auto& [category, level] : cases) {
    EXPECT_EQ(levels.GetCategoryLevel(category), level) << category;
  }
}

TEST(LogLevels, ParsesPairsOfHexDigits) {
  const struct {
    const char* text;
    u8 bytes[3];
  } cases[] = {{"0a1B", {0x0A, 0x1B, 0}},
               {"zz12", {0, 0x12, 0}},
               {"123", {0x12, 3, 0}},
               {"", {0, 0, 0}},
               {"010203FF", {1, 2, 3}}};
  for (const auto& [text, expected] : cases) {
    u8 bytes[4] = {9, 9, 9, 9};
    ParseHexBytes(text, std::span(bytes, 3));
    EXPECT_EQ(std::memcmp(bytes, expected, 3), 0) << text;
    EXPECT_EQ(bytes[3], 9) << text;
  }
}

TEST_F(TraceLoggerTest, DecoderLevelsLiveAsLongAsADevice) {
  DriverSettings first, second;
  ReadSettings(first,
               {MakeText("KdxDebugLogLevels", "000000000001"), MakeText("VpDebugLogLevels", "04")});
  ReadSettings(second, {});
  second.ReleaseLogLevels();  // never applied: changes nothing
  first.ApplyLogLevels();
  second.ApplyLogLevels();
  first.ReleaseLogLevels();
  EXPECT_TRUE(IsDumpWanted(1, 5));
  EXPECT_FALSE(IsDumpWanted(2, 5));
  EXPECT_FALSE(IsDumpWanted(1, 6));
  EXPECT_TRUE(TestVpLogLevel(6, 0));
  EXPECT_FALSE(TestVpLogLevel(0xFF, 5));
  second.ReleaseLogLevels();
  EXPECT_FALSE(IsDumpWanted(1, 5));
}

}  // namespace
}  // namespace roz
