#include "capability/cm2/policy_engine.h"

#include <cstdio>
#include <filesystem>

#include "capability/cm2/cap_file.h"
#include "capability/cm2/rolling_scramble.h"
#include "capability/description/cap_description.h"
#include "capability/manager/stream_info.h"
#include "capability/manager/stream_registry.h"
#include "standin/machine.h"
#include "tests/capability/plain_provider.h"

namespace roz {
namespace {

// A capability file of class 16, which no description serves
std::vector<u8> MakeFile(const std::vector<CapFeatureRecord>& records, u32 capClass = 16) {
  std::vector<u32> words = {0, 0x02010F01, 16, 304, 1, 0, 0, 0};
  std::vector<u32> body = {capClass, 0, 0, u32(records.size()) - 1};
  for (const CapFeatureRecord& record : records) {
    u32 plain[76];
    std::memcpy(plain, &record, sizeof(plain));
    body.insert(body.end(), plain, plain + 76);
  }
  RollingScramble(kScrambleCapabilityFile).Apply(body.data(), u32(body.size()));
  words.insert(words.end(), body.begin(), body.end());
  const u8* const bytes = reinterpret_cast<const u8*>(words.data());
  return {bytes, bytes + words.size() * 4};
}

class PolicyEngine : public testing::Test {
 protected:
  PolicyEngine() {
    GetMachine().temporaryFolder += "roz_policy_" + std::to_string(os::GetProcessId()) + "/";
    device.shell->settings->ReadSettings("SYSTEM");
    device.shell->featureState = std::make_unique<FeatureState>();
    auto provider = std::make_unique<PlainProvider>(*device.shell);
    provider->family = 90;
    provider->revision = 5;
    provider->capClass = 16;
    device.platformInfoProvider = std::move(provider);
  }
  ~PolicyEngine() override {
    std::filesystem::remove_all(GetMachine().temporaryFolder);
    GetMachine().temporaryFolder = previousFolder_;
  }

  PlainProvider& provider() { return static_cast<PlainProvider&>(*device.platformInfoProvider); }

  // Into the system folder
  static void Write(const std::vector<u8>& bytes) {
    std::filesystem::create_directories(GetMachine().temporaryFolder + "Windows/System32");
    const std::string path = os::GetSystemFolder() + "zorvacea.cap";
    std::FILE* const file = os::OpenFile(path.c_str(), "wb");
    ASSERT_NE(file, nullptr);
    std::fwrite(bytes.data(), 1, bytes.size(), file);
    std::fclose(file);
  }

  static CapFeatureRecord MakeRecord(u32 id) {
    CapFeatureRecord record;
    record.InitLimits(100, 100);
    record.limits.powerProfile = record.limits.memoryKind = 0;
    record.limits.pipelineId = id;
    record.limits.usageFlags = 7;
    record.features = {.decode = 0x3FFFFFFF,
                       .decodeSecond = 0x3FFFFFFF,
                       .maxResWidth = 8192,
                       .maxResHeight = 8192,
                       .maxResBpp = 32,
                       .decodeType = 3};
    return record;
  }

  // The modes for a picture of 1920 x 1080
  ModeSet Choose(const std::vector<CapFeatureRecord>& records, const ModeSet& user = {},
                 PolicyClocks* clocks = nullptr) {
    Write(MakeFile(records));
    CM2PolicyEngine engine;
    EXPECT_EQ(engine.Initialize(provider()), kResultOk);
    engine.FilterRecords(&device, provider());
    const StreamSnapshot stream = {.sourceWidth = 1920, .sourceHeight = 1080};
    const StreamRegistry registry;
    ModeSet modes;
    EXPECT_EQ(
        engine.EvaluateModes(&device, kRoleCurrent, &modes, &user, &registry, &stream, clocks),
        kResultOk);
    return modes;
  }

  FakeVideoDevice device{GpuVariant::k130b};

 private:
  const std::string previousFolder_ = GetMachine().temporaryFolder;
};

TEST_F(PolicyEngine, TheRicherRecordWinsAndTheFirstOfEquals) {
  CapFeatureRecord poor = MakeRecord(1), rich = MakeRecord(2), twin = MakeRecord(3);
  poor.features.scaling = 1;
  rich.features.scaling = twin.features.scaling = 1;
  rich.features.blueStretch = twin.features.blueStretch = 1;
  rich.limits.minEngineClockMHz = 300;
  PolicyClocks clocks;
  const ModeSet modes = Choose({poor, rich, twin}, {}, &clocks);
  EXPECT_EQ(modes.pipelineId, 2u);
  EXPECT_EQ(clocks.engineMHz, 300u);

  // The user wants stabilisation; the better kind counts more than all else.
  ModeSet user;
  user.imageStabilization = {4, true};
  CapFeatureRecord shaken = rich, steady = poor;
  shaken.limits.capClass = steady.limits.capClass = 40;
  shaken.features.imageStabilization = 4;
  steady.features.imageStabilization = 6;
  EXPECT_EQ(Choose({steady, shaken}, user).pipelineId, 2u);
}

TEST_F(PolicyEngine, RecordsThatAskTooMuchAreDropped) {
  CapFeatureRecord modest = MakeRecord(1), greedy = MakeRecord(2);
  greedy.features.scaling = 1;
  const auto choose = [&](u32 CapLimitsBlock::*limit, u32 value) {
    CapFeatureRecord record = greedy;
    record.limits.*limit = value;
    modest.features.blueStretch = 0;
    modest.features.trueWhite = 1;
    record.features.trueWhite = 1;
    return Choose({modest, record}).pipelineId;
  };
  EXPECT_EQ(choose(&CapLimitsBlock::minMemorySizeMB, 2048), 2u);
  EXPECT_EQ(choose(&CapLimitsBlock::minMemorySizeMB, 2049), 1u);
  EXPECT_EQ(choose(&CapLimitsBlock::minEngineClockMHz, 615), 2u);  // 2.5 % are forgiven
  EXPECT_EQ(choose(&CapLimitsBlock::minEngineClockMHz, 616), 1u);
  EXPECT_EQ(choose(&CapLimitsBlock::deviceId, 8), 1u);
  EXPECT_EQ(choose(&CapLimitsBlock::deviceId, 7), 2u);  // made for this device
  EXPECT_EQ(choose(&CapLimitsBlock::memoryTypeMask, 0x10), 1u);

  // When nothing fits, what asks for the least stays.
  CapFeatureRecord huge = greedy;
  huge.limits.minEngineClockMHz = modest.limits.minEngineClockMHz = 5000;
  modest.limits.minEngineClockMHz = 4000;
  EXPECT_EQ(Choose({huge, modest}).pipelineId, 0u);
}

TEST_F(PolicyEngine, OpenRequirementsAndLargerDecodersServeToo) {
  CapFeatureRecord record = MakeRecord(1);
  record.features.scaling = 1;
  record.features.decode = 0x08000000;  // for pictures beyond high definition only
  EXPECT_EQ(Choose({record}).pipelineId, 1u);

  record.limits.capClass = 37;
  for (const u32 word : {kNoRequirement, provider().GetThermalDesignPower()}) {
    record.limits.platformWord = word;
    EXPECT_EQ(Choose({record}).passState, 1u) << word;
  }
}

// Steadier or smoother pictures have records of their own, which ask for more.
TEST_F(PolicyEngine, OnlyWhoWantsSteadierOrSmootherFilmsPaysForThem) {
  constexpr struct {
    u32 revision, capClass, units;
  } chips[] = {{20, 50, 14}, {20, 50, 32}, {40, 51, 32}, {40, 51, 44}};
  constexpr struct {
    const char* name;
    u32 width, height;
    u8 isInterlaced;
  } films[] = {{"film", 1920, 1080, 0},
               {"small film", 720, 576, 0},
               {"television", 1920, 1080, 1},
               {"small television", 720, 576, 1}};
  constexpr struct {
    const char* name;
    u32 stabilisation, rateConversion;
  } wishes[] = {{"plain", 0, 0}, {"steadier", 2, 0}, {"smoother", 0, 2}};

  provider().family = 120;
  for (const auto& chip : chips) {
    provider().revision = chip.revision;
    provider().capClass = i32(chip.capClass);
    provider().units = chip.units;
    CM2PolicyEngine engine;
    ASSERT_EQ(engine.Initialize(provider()), kResultOk);
    ASSERT_EQ(engine.ReloadRecords(&device), kResultOk);
    CapDescription description;
    ASSERT_EQ(description.Load(&provider(), chip.capClass), kResultOk);
    ASSERT_EQ(description.Evaluate(provider(), device), kResultOk);
    const std::vector<CapFeatureRecord> records = description.GetRecords();

    for (const auto& film : films) {
      for (const auto& wish : wishes) {
        SCOPED_TRACE(testing::Message() << "class " << chip.capClass << ", " << chip.units
                                        << " units, " << film.name << ", " << wish.name);
        ModeSet user, modes;
        user.imageStabilization = {wish.stabilisation, true};
        user.frameRateConv = {wish.rateConversion, true};
        const StreamSnapshot stream = {.sourceWidth = film.width,
                                       .sourceHeight = film.height,
                                       .interlaced = film.isInterlaced};
        const StreamRegistry registry;
        PolicyClocks clocks;
        engine.EvaluateModes(&device, kRoleCurrent, &modes, &user, &registry, &stream, &clocks);

        const auto chosen = std::ranges::find_if(records, [&](const CapFeatureRecord& record) {
          return record.limits.recordState == 1 && record.limits.pipelineId == modes.pipelineId &&
                 record.limits.minEngineClockMHz == clocks.engineMHz &&
                 record.limits.minMemoryClockMHz == clocks.memoryMHz;
        });
        ASSERT_NE(chosen, records.end());
        EXPECT_EQ(chosen->features.imageStabilization, wish.stabilisation);
        EXPECT_EQ(chosen->features.frameRateConv, film.isInterlaced ? 0 : wish.rateConversion);
      }
    }
  }
}

TEST_F(PolicyEngine, UnusableFilesAreRefused) {
  const std::vector<u8> good = MakeFile({MakeRecord(1), MakeRecord(2)});
  const auto read = [&](auto change, u32 capClass = 16) {
    std::vector<u8> bytes = good;
    change(bytes);
    Write(bytes);
    std::vector<CapFeatureRecord> groups[2];
    const bool isRead = ReadCapFile(0, capClass, groups);
    return isRead ? i32(groups[0].size() + groups[1].size()) : -1;
  };
  const auto setWord = [](u32 word, u32 value) {
    return [=](std::vector<u8>& bytes) { std::memcpy(&bytes[word * 4], &value, 4); };
  };
  EXPECT_EQ(read([](auto&) {}), 2);
  EXPECT_EQ(read([](auto&) {}, 17), 0);
  EXPECT_EQ(read([](auto& bytes) { bytes.resize(20); }), -1);
  EXPECT_EQ(read([](auto& bytes) { bytes.resize(bytes.size() - 1); }), -1);
  EXPECT_EQ(read(setWord(1, 1)), -1);
  EXPECT_EQ(read(setWord(2, 64)), -1);
  EXPECT_EQ(read(setWord(3, 4096)), -1);
  EXPECT_EQ(read(setWord(4, 0x10000001)), -1);
  EXPECT_EQ(read(setWord(5, 3), kDefaultCapClass), -1);
  EXPECT_EQ(read(setWord(5, 2), kDefaultCapClass), 2);
  for (u32 word = 8; word < 12; ++word) EXPECT_LE(read(setWord(word, 0x12345678)), 2);
}

}  // namespace
}  // namespace roz
