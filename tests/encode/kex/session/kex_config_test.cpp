/*
 * Checks on a fake device how session configurations are filled, checked and corrected, and which
 * stream limits and speeds are granted. The first half builds traits, lets FillKexDefaults fill a
 * configuration from them, changes some fields and looks at what CheckKexConfig or
 * DeriveHrdFromRateControl makes of the result. The second half asks for levels, sizes, reference
 * counts and macroblock rates. The fixture holds the device, its options and one capability block
 * that all traits point to. Table rows start from fresh configurations or variables, so that one
 * row doesn't lean on another.
 */
#include <gtest/gtest.h>

#include "encode/kex/session/kex_config_checks.h"
#include "encode/kex/session/kex_stream_limits.h"
#include "gpu/family/gpu.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// The limits are made for the device's own variant and initialized before a test asks for
// capabilities. The device owns the options; the raw pointer lets a test change them in place, as
// the one for speeds does.
struct KexConfigTest : testing::Test {
  KexConfigTest() {
    device.kexLimits = std::make_unique<KexFamilyLimits>(GetGpu(device.variant));
    device.kexLimits->Initialize(&device);
    device.kexEncodeOptions = std::make_unique<KexEncodeOptions>();
    options = device.kexEncodeOptions.get();
    options->modeMask = 15;
    options->disablePowerControl = true;
  }

  // The traits point to the fixture's capability block, which each call fills again for its mode.
  // Traits of an earlier call with another mode would therefore see the new contents, so make them
  // just before their use. 8160 is the picture in macroblocks: 1920 / 16 = 120 columns times 68
  // rows, as 1080 / 16 = 67.5 is rounded up.
  KexConfigTraits MakeTraits(KexMode mode, u32 preset = 5, u32 level = 40) {
    EXPECT_EQ(GetKexCapabilities(&device, &capabilities, mode), kResultOk);
    return {.mode = mode,
            .stream = {1920, 1080, 30, 1, 77, level, preset},
            .capabilities = &capabilities,
            .macroblockCount = 8160,
            .maxBPictures = 14,
            .shortTermSlots = 3};
  }

  FakeVideoDevice device;
  KexEncodeOptions* options = nullptr;
  KexCapabilityBlock capabilities;
};

TEST_F(KexConfigTest, DefaultsDependOnTheKindOfSession) {
  struct Case {
    KexMode mode;
    u32 preset, level;
    u32 method, bitRate, bufferSize, gopSize, delay, searchRange, search1Range, groups;
  };
  // 0x55 has bits 0, 2, 4 and 6 set, so the product holds the rate control bit and those two, four
  // and six places above it: one for each of the layers 0 to 3.
  constexpr u32 kLayers0To3 = kKexRateControl * 0x55;
  constexpr u32 kCommon = kKexPictureControl | kKexMotionEstimation | kKexRateDistortion |
                          kKexPerformanceLogging | kKexVui;
  constexpr u32 kTimed = kCommon | kKexBufferingPeriod | kKexPictureTiming | kKexRectangles |
                         kKexGroup17 | kKexGroup19;
  // The delays are three quarters of the time that the buffer takes to fill, in ticks of 90 kHz.
  // In the second row 5,000,000 bits at 10,000,000 per second take 45,000 ticks, which gives
  // 33,750; in the layered row it is 8 seconds, or 720,000 ticks, which gives 540,000. The Display
  // row has no buffering period group, and its delay stays 0.
  for (const Case& row : {Case{kKexFull, 5, 40, 4, 10'000'000, 10'000'000, 1024, 67'500, 16, 16,
                               kTimed | kKexRateControl},
                          Case{kKexFull, 1, 40, 4, 10'000'000, 5'000'000, 1024, 33'750, 16, 16,
                               kTimed | kKexRateControl},
                          Case{kKexFull, 10, 40, 4, 10'000'000, 25'000'000, 1024, 168'750, 36, 36,
                               kTimed | kKexRateControl},
                          Case{kKexFull, 10, 52, 4, 10'000'000, 10'000'000, 1024, 67'500, 36, 36,
                               kTimed | kKexRateControl},
                          Case{kKexSvc, 5, 40, 0, 1'250'000, 10'000'000, 128, 540'000, 16, 0,
                               kTimed | kLayers0To3 | kKexLayers},
                          Case{kKexDisplay, 5, 40, 4, 10'000'000, 1'666'666, 1024, 0, 16, 0,
                               kCommon | kKexRateControl}}) {
    KexSessionConfig config;
    FillKexDefaults(MakeTraits(row.mode, row.preset, row.level), &config);
    const KexRateControlConfig& rate = config.rateControl[0];
    EXPECT_EQ(rate.method, row.method);
    EXPECT_EQ(rate.targetBitRate, row.bitRate);
    EXPECT_EQ(rate.vbvBufferSize, row.bufferSize);
    EXPECT_EQ(rate.gopSize, row.gopSize);
    EXPECT_EQ(config.bufferingPeriod.initialCpbRemovalDelay[0], row.delay);
    EXPECT_EQ(config.motionEstimation.searchRangeX, row.searchRange);
    EXPECT_EQ(config.motionEstimation.search1RangeX, row.search1Range);
    const bool overwritesSubModes = row.mode != kKexDisplay && row.preset == 5;
    EXPECT_EQ(config.motionEstimation.imeOverwDisSubmNo, overwritesSubModes);
    EXPECT_EQ(config.groups, row.groups);
    // Defaults have to pass the same check as changed configurations, or a session couldn't begin
    // with them.
    EXPECT_TRUE(CheckKexConfig(MakeTraits(row.mode, row.preset, row.level), &config));
  }
}

TEST_F(KexConfigTest, HigherLayersCountInMorePictures) {
  KexSessionConfig config;
  FillKexDefaults(MakeTraits(kKexSvc), &config);
  // In the table above layer 0 has an eighth of the 10,000,000 bits and of the 1024 pictures.
  // Layer 3 has half of both, and a frame rate numerator of 4 * 30.
  const KexRateControlConfig& rate = config.rateControl[GetKexLayerIndex(3, 0)];
  EXPECT_EQ(rate.targetBitRate, 5'000'000u);
  EXPECT_EQ(rate.frameRateNum, 120u);
  EXPECT_EQ(rate.gopSize, 512u);
}

TEST_F(KexConfigTest, RateControlIsPutRight) {
  struct Case {
    const char* name;
    KexMode mode;
    u32 method, target, peak;
    u32 newMethod, newTarget, newPeak;  // method 99: refused
  };
  constexpr u32 kRefused = 99;
  // The check corrects some values in place and refuses others. With a margin the peak has to be a
  // tenth above the target: 11,000,000 / 1.1 lowers the target to 10,000,000. Methods 3 and 4
  // raise a peak of 9 to the target, and the old method 1 becomes 3. Refused rows leave out the
  // new rates, as nobody compares them.
  for (const Case& row :
       {Case{"margin", kKexFull, 6, 10'500'000, 11'000'000, 6, 10'000'000, 11'000'000},
        Case{"constant", kKexFull, 3, 4'000'000, 9, 3, 4'000'000, 4'000'000},
        Case{"low peak", kKexSvc, 4, 4'000'000, 9, 4, 4'000'000, 4'000'000},
        Case{"no margin", kKexSvc, 6, 10'500'000, 11'000'000, 6, 10'500'000, 11'000'000},
        Case{"old constant", kKexDisplay, 1, 4'000'000, 9, 3, 4'000'000, 4'000'000},
        Case{"unknown method", kKexFull, 7, 1, 1, kRefused},
        Case{"too fast", kKexFull, 3, 200'000'000, 1, kRefused}}) {
    KexConfigTraits traits = MakeTraits(row.mode);
    // Both margin rows have the same rates, so this flag, set here for Full alone, decides whether
    // the target is lowered.
    traits.needsRateMargin = row.mode == kKexFull;
    KexSessionConfig config;
    FillKexDefaults(traits, &config);
    KexRateControlConfig& rate = config.rateControl[0];
    rate.method = row.method;
    rate.targetBitRate = row.target;
    rate.peakBitRate = row.peak;
    EXPECT_EQ(CheckKexConfig(traits, &config), row.newMethod != kRefused) << row.name;
    // After a refusal the contents of the configuration aren't promised, so they aren't compared.
    if (row.newMethod == kRefused) continue;
    EXPECT_EQ(rate.method, row.newMethod) << row.name;
    EXPECT_EQ(rate.targetBitRate, row.newTarget) << row.name;
    EXPECT_EQ(rate.peakBitRate, row.newPeak) << row.name;
  }
}

TEST_F(KexConfigTest, ChecksByKindOfSession) {
  struct Case {
    const char* name;
    void (*change)(KexSessionConfig&);
    bool full, svc, display;
  };
  // The numbers sit at the edges: 8161 macroblocks in a slice are one more than the picture has,
  // and 14 B pictures are just what the traits allow. A tick of 0 is refused everywhere, since
  // H.264 wants it above 0 to tell the time. Four enhancement layers would make five with the
  // base, which matters to the layered kind alone.
  for (const Case& row :
       {Case{"slices", [](KexSessionConfig& c) { c.pictureControl.numMbsPerSlice = 8161; }, true,
             false, false},
        Case{"refresh", [](KexSessionConfig& c) { c.pictureControl.intraRefreshMode = 1; }, true,
             false, true},
        Case{"refresh of nothing",
             [](KexSessionConfig& c) {
               c.pictureControl.intraRefreshMode = 3;
               c.pictureControl.intraRefreshNumMbsPerSlot = 0;
             },
             false, false, false},
        Case{"B pictures", [](KexSessionConfig& c) { c.pictureControl.bPicPattern = 14; }, true,
             true, false},
        Case{"too many", [](KexSessionConfig& c) { c.pictureControl.bPicPattern = 15; }, false,
             false, false},
        Case{"state kept",
             [](KexSessionConfig& c) {
               c.rateControl[0].method = 3;
               c.rateControl[0].reInitDisable = 1;
             },
             false, false, false},
        Case{"tick", [](KexSessionConfig& c) { c.vui.numUnitsInTick = 0; }, false, false, false},
        Case{"four layers", [](KexSessionConfig& c) { c.layers.numTemporalEnhancementLayers = 4; },
             true, false, true}}) {
    // Each kind begins with defaults of its own, because the check may alter the configuration
    // that it gets and a change must not reach the next kind.
    const auto accepts = [&](KexMode mode) {
      const KexConfigTraits traits = MakeTraits(mode);
      KexSessionConfig config;
      FillKexDefaults(traits, &config);
      row.change(config);
      return CheckKexConfig(traits, &config);
    };
    EXPECT_EQ(accepts(kKexFull), row.full) << row.name;
    EXPECT_EQ(accepts(kKexSvc), row.svc) << row.name;
    EXPECT_EQ(accepts(kKexDisplay), row.display) << row.name;
  }
}

TEST_F(KexConfigTest, TinyBitRateGivesNoDelay) {
  KexSessionConfig config;
  FillKexDefaults(MakeTraits(kKexFull), &config);
  KexSessionConfig changed = config;
  // 999 / 1024 is 0 in whole numbers. The field holds the quotient less one, so without a lower
  // bound it would wrap to 0xFFFFFFFF.
  changed.rateControl[0].targetBitRate = changed.rateControl[0].peakBitRate = 999;
  DeriveHrdFromRateControl(kKexFull, config, &changed);
  EXPECT_EQ(changed.bufferingPeriod.initialCpbRemovalDelay[0], 0u);
  EXPECT_EQ(changed.vui.bitRateValueMinus1[0], 0u);
}

// That is what decoders have to expect.
TEST_F(KexConfigTest, TheBufferIsFilledAtTheHighestRate) {
  constexpr u32 kConstant = 3, kVariable = 4;
  // Both rows have the same two rates, so the method alone decides which counts: the target of
  // 1000 * 1024 for the constant one, the peak of 4000 * 1024 for the variable one. The field then
  // holds 999 or 3999.
  for (const auto& [method, kiloBits] : {std::pair{kConstant, 1000u}, {kVariable, 4000u}}) {
    KexSessionConfig config;
    FillKexDefaults(MakeTraits(kKexFull), &config);
    KexSessionConfig changed = config;
    changed.rateControl[0].method = method;
    changed.rateControl[0].targetBitRate = 1000 * 1024;
    changed.rateControl[0].peakBitRate = 4000 * 1024;
    DeriveHrdFromRateControl(kKexFull, config, &changed);
    EXPECT_EQ(changed.vui.bitRateValueMinus1[0], kiloBits - 1);
  }
}

TEST_F(KexConfigTest, RefreshCoversThePicture) {
  // The picture is 68 macroblocks high, so 200 macroblocks fill 2.94 columns, rounded up to 3. Its
  // 120 columns then take 40 steps. Rounding down would refresh fewer macroblocks in a step than
  // were asked for.
  const KexRefreshLayout layout = GetKexRefreshLayout(
      {.width = 1920, .height = 1080}, {.intraRefreshNumMbsPerSlot = 200, .intraRefreshMode = 1});
  EXPECT_EQ(layout.columns, 3u);
  EXPECT_EQ(layout.steps, 40u);
}

// --- Limits

TEST_F(KexConfigTest, LevelsLimitReferences) {
  struct Case {
    u32 level, macroblocks, least, reserved, given;
    u32 result;  // 0: refused
  };
  // H.264 gives level 3.1 room for 18,000 macroblocks of references, which is 5 pictures of 3600.
  // Asking for 6 is refused, and a given 0 leaves the choice to the function, which stays within
  // those 5. Reserved pictures must be fewer than the given ones, so 2 of 2 fail. The row with
  // 0xFFFFFFFF guards against a sum that wraps to 0.
  for (const Case& row :
       {Case{31, 3600, 2, 0, 0, 2}, Case{31, 3600, 4, 3, 0, 5}, Case{31, 3600, 1, 0, 5, 5},
        Case{31, 3600, 1, 0, 6, 0}, Case{31, 3600, 1, 2, 2, 0}, Case{30, 8160, 1, 0, 0, 0},
        Case{31, 3600, 1, 0xFFFFFFFF, 0, 0}, Case{14, 99, 1, 0, 0, 0}}) {
    u32 references = row.given;
    const bool isValid =
        CheckLevelLimits(row.level, row.macroblocks, row.least, row.reserved, &references);
    EXPECT_EQ(isValid, row.result != 0) << row.level;
    if (isValid) {
      EXPECT_EQ(references, row.result);
    }
  }
}

TEST_F(KexConfigTest, LimitsFollowFromWhatIsGiven) {
  struct Case {
    const char* name;
    KexLimitRequest request;
    u32 minLevel, maxWidth, maxHeight, maxReferences, maxReserved, maxLayers;  // 0: refused
  };
  // What a request leaves at 0 is worked out from the rest. Level 3.1 takes 3600 macroblocks, so a
  // width of 80 of them leaves 45 rows, or 720 lines. 640 x 480 has 1200, which fits from level
  // 2.2 on; with 15 reserved pictures 16 are needed, or 19,200 macroblocks, and level 3.2 is the
  // first with that much room. One reference always stays unreserved, hence 16 and 15, 5 and 4, 2
  // and 1.
  for (const Case& row :
       {Case{"size", {.width = 1920, .height = 1080}, 40, 1920, 1080, 16, 15, 1},
        Case{"level and width", {.level = 31, .width = 1280}, 31, 1280, 720, 5, 4, 1},
        Case{"references",
             {.level = 31, .width = 1280, .height = 720, .references = 2},
             31,
             1280,
             720,
             2,
             1,
             1},
        Case{"layers", {.mode = kKexSvc, .width = 640, .height = 480}, 22, 640, 480, 16, 15, 4},
        Case{"reserved",
             {.mode = kKexSvc, .width = 640, .height = 480, .reservedReferences = 15},
             32,
             640,
             480,
             16,
             15,
             4},
        Case{"too many", {.level = 31, .width = 1280, .height = 720, .references = 6}},
        Case{"too large", {.level = 30, .width = 1920, .height = 1080}},
        Case{"no such level", {.level = 14}}, Case{"layers in Full", {.layers = 2}},
        Case{"B pictures in layers", {.mode = kKexSvc, .bPictures = true}}}) {
    KexStreamLimits limits;
    const Result result = NegotiateStreamLimits(&device, row.request, &limits);
    EXPECT_EQ(result, row.minLevel != 0 ? kResultOk : kResultFailed) << row.name;
    // A refused request gives no limits to compare.
    if (result != kResultOk) continue;
    EXPECT_EQ(limits.minLevel, row.minLevel) << row.name;
    EXPECT_EQ(limits.maxWidth, row.maxWidth) << row.name;
    EXPECT_EQ(limits.maxHeight, row.maxHeight) << row.name;
    EXPECT_EQ(limits.maxReferences, row.maxReferences) << row.name;
    EXPECT_EQ(limits.maxReservedReferences, row.maxReserved) << row.name;
    EXPECT_EQ(limits.maxLayers, row.maxLayers) << row.name;
  }
}

TEST_F(KexConfigTest, SpeedGrowsWithTheEngine) {
  // The sums show the shares that are added to the block's number: 749,892 is 1.04 times 721,050,
  // and 433,204 is 0.65 times the 666,468 before it, rounded down. 1,079,190 is 1.75 times
  // 616,680. With numInstances at 0 the block's number comes back unchanged.
  struct Case {
    KexMode mode;
    u32 preset, instances, rate;
  };
  // The block says 721,050, 616,680 and 326,700 at the default clock.
  for (const Case& row : {Case{kKexFull, 1, 1, 721'050 + 749'892}, Case{kKexFull, 5, 1, 1'079'190},
                          Case{kKexFull, 10, 1, (326'700 + 339'768) + 433'204},
                          Case{kKexSvc, 10, 1, 326'700 + 212'355}, Case{kKexSvc, 1, 0, 721'050}}) {
    options->numInstances = row.instances;
    u32 rate = 0;
    // A failed estimate leaves no rate worth comparing, so the test ends here.
    ASSERT_EQ(EstimateMacroblockRate(&device, row.mode, row.preset, false, &rate), kResultOk);
    EXPECT_EQ(rate, row.rate) << row.preset;
  }
}

}  // namespace
}  // namespace roz
