/*
 * Holds the rules in which some GPU classes differ from CapClass and creates the object for a
 * class id. The hooks change one record at a time: the base's ApplyPipelineRules calls them for a
 * pipeline's record, while ApplySupportedFeatures calls a smaller set for the record of supported
 * features. Some features are therefore handled twice: the supported ones gain further mode bits,
 * whereas a pipeline's record has its mode replaced. The subclasses add no fields; they read
 * settings and chip data from the provider on each call.
 */
#include <algorithm>

#include "capability/description/cap_class.h"
#include "capability/platform/chip_class.h"
#include "capability/platform/platform_info_provider.h"
#include "core/float_rect.h"
#include "core/make.h"

namespace roz {
namespace {

using Block = CapFeatureBlock;

// Read as signed, so 0xFFFFFFFF counts as -1 and the setting as off, just like 0.
bool IsPositive(const PlatformInfoProvider& provider, SettingId setting) {
  return i32(provider.GetSetting(setting)) > 0;
}

u32 GetSettingOr(const PlatformInfoProvider& provider, SettingId setting, u32 otherwise) {
  const u32 value = provider.GetSetting(setting);
  return value != kSettingUnset ? value : otherwise;
}

bool IsPelornDevice(const PlatformInfoProvider& provider) {
  return provider.GetAsicId() == 125 &&
         std::ranges::find(kPelornDevices, provider.GetDeviceId()) != std::end(kPelornDevices);
}

// Platforms since 2015 that may use all of the newer filters
bool IsStrongPlatform(const PlatformInfoProvider& provider) {
  return provider.GetYear() > 2014 && IsPositive(provider, kSetting_EnableBigSWVQ);
}

void SetColorFeatures(Block* block) {
  for (u32 Block::*word :
       {&Block::colorStretch, &Block::denoise, &Block::detailEnhance, &Block::fleshtoneEnhance,
        &Block::dynamicContrast, &Block::scaling, &Block::staticGamma, &Block::blueStretch}) {
    block->*word = 1;
  }
  block->demoMode = 3;
}

// --- Class 53

class CapClass53 final : public CapClass {
 public:
  void ApplySupportedFeatures(const PlatformInfoProvider& provider,
                              CapFeatureRecord* record) const override {
    CapClass::ApplySupportedFeatures(provider, record);
    // The base applies only the frame rate and supported feature rules here, so the device rule is
    // added by hand. Otherwise listed devices would keep supported features that their pipeline
    // records lose.
    AdjustForDevice(provider, record);
  }

 protected:
  void AdjustForDevice(const PlatformInfoProvider& provider,
                       CapFeatureRecord* record) const override {
    const auto* const end = std::end(kQualityOffDevices);
    // Any one of these tests spares the device: the rule needs ASIC 125, an OS version above 4,
    // neither flag C nor WoW64, and a listed device id.
    if (provider.GetAsicId() != 125 || provider.GetOsVersion() <= 4 || provider.IsPlatformFlagC() ||
        provider.IsWow64() ||
        std::find(std::begin(kQualityOffDevices), end, provider.GetDeviceId()) == end) {
      return;
    }
    record->DisableQualityFeatures();
    record->limits.recordState = 0;
  }
};

// --- Class 54

class CapClass54 final : public CapClass {
 public:
  bool UsesClockFloor(const PlatformInfoProvider& provider) const override {
    return IsPelornDevice(provider);
  }

  void ApplySupportedFeatures(const PlatformInfoProvider& provider,
                              CapFeatureRecord* record) const override {
    CapClass::ApplySupportedFeatures(provider, record);
    if (!IsPelornDevice(provider) || !IsPositive(provider, kSetting_Cm_ApplyPelornPowerFloor)) {
      return;
    }
    Block& features = record->features;
    features.mosquitoNR = features.deblock = features.falseContour = 0;
    features.comprArtifRemov = features.holisticAdaptivity = features.frameRateConv = 0;
    SetColorFeatures(&features);
    // Clears bits 9, 10, 11, 15 and 22 and keeps the rest: 0xFFFF becomes 0x71FF.
    features.decodeSecond &= 0xFFBF71FF;
    features.deinterlace = 0xF;
  }

 protected:
  void AdjustFrameRateConversion(const PlatformInfoProvider& provider,
                                 CapFeatureRecord* record) const override {
    if (record->features.frameRateConv == 0 || provider.GetCapClass() != 54) return;
    // With the setting unset, 5 units lose frame rate conversion and 6 keep it, except on the
    // low-end device, which loses it at any count.
    const u32 leastUnits = GetSettingOr(provider, kSetting_Cm_MinCUForPelornFrc, 6);
    if (provider.GetSimdCount() >= leastUnits && provider.GetDeviceId() != kPelornLowEndDevice) {
      return;
    }
    record->features.frameRateConv = 0;
    record->limits.recordState = 0;
  }

  void AdjustForDevice(const PlatformInfoProvider& provider,
                       CapFeatureRecord* record) const override {
    if (!IsPelornDevice(provider)) return;
    // Switching quality off takes precedence; the power floor is looked at only if this setting
    // isn't positive.
    if (IsPositive(provider, kSetting_Cm_DisablePelornVQ)) {
      record->DisableQualityFeatures();
    } else if (IsPositive(provider, kSetting_Cm_ApplyPelornPowerFloor)) {
      ApplyPowerFloor(provider.GetDesktopSize(), record);
    }
  }

 private:
  // What runs at the lowest clocks, by pipeline and desktop
  static void ApplyPowerFloor(u32 desktopSize, CapFeatureRecord* record) {
    constexpr u32 kSmallDesktop = 2'304'000, kMediumDesktop = 4'096'000;
    CapLimitsBlock& limits = record->limits;
    Block& features = record->features;
    limits.minEngineClockMHz = limits.minMemoryClockMHz = kNoRequirement;
    limits.minAuxClock1MHz = limits.minAuxClock2MHz = kNoRequirement;

    const u32 id = limits.pipelineId, stabilisation = features.imageStabilization;
    // The value was saved above because DisableQualityFeatures may clear it. Pipelines 3, 4 and 12
    // get it back along with the colour features; the others return with quality features off.
    if (stabilisation != 0) {
      record->DisableQualityFeatures();
      if (id != 3 && id != 4 && id != 12) return;
      SetColorFeatures(&features);
      features.imageStabilization = stabilisation;
      if (id == 3) {
        features.deinterlace = 0xF;
        features.pulldown = 1;
      }
      return;
    }
    // Pipeline 0 and those above 12 keep their features; only their clock minimums were lifted.
    if (id == 0 || id > 12) return;
    record->DisableQualityFeatures();
    switch (id) {
      case 3:
        // 1920 x 1200 is exactly 2,304,000 and still counts as small; 2560 x 1600 is exactly
        // 4,096,000 and still counts as medium.
        if (desktopSize > kSmallDesktop) {
          limits.recordState = 0;
          return;
        }
        features.deinterlace = 0xF;
        features.pulldown = 1;
        SetColorFeatures(&features);
        return;
      case 2:
      case 8:
      case 9:
      case 10:
      case 4:
      case 12:
        if (desktopSize <= kMediumDesktop) SetColorFeatures(&features);
        features.demoMode = 3;
        features.scaling = 1;
        return;
      case 11:
        limits.recordState = 0;
        return;
      default:  // 1, 5, 6, 7
        if (desktopSize <= kSmallDesktop) {
          features.deinterlace = 7;
          features.pulldown = 1;
          features.demoMode = 3;
        } else {
          limits.recordState = 0;
        }
        // Pipelines 1, 6 and 7 are done here; 5 goes on and ends with recordState and decodeSecond
        // at 0 whatever the desktop's size.
        if (id != 5) return;
        limits.recordState = 0;
        features.decodeSecond = 0;
        record->DisableQualityFeatures();
    }
  }
};

// --- Classes 56 and 59

void AddBetterMode(u32* modes, u32 good, u32 better) {
  // Keeps the modes already there: 1 with good 1 and better 2 becomes 3.
  if ((*modes & good) != 0) *modes |= better;
}

void UseBetterMode(u32* modes, u32 good, u32 better) {
  // Drops all other modes: 5 with good 1 and better 2 becomes 2, where AddBetterMode gives 7.
  if ((*modes & good) != 0) *modes = better;
}

class CapClass56 final : public CapClass {
 protected:
  void ApplyPipelineRules(const PlatformInfoProvider& provider, CapFeatureRecord* record,
                          const CapEvalContext& context, CapPipeline& pipeline) const override {
    // Done ahead of the base rules so that they work on the reduced record. A denoise value of 2
    // or 3 becomes 1; 4 would stay.
    if (IsUhd(*record)) {
      if ((record->features.denoise & 2) != 0) record->features.denoise = 1;
      record->features.holisticAdaptivity = 0;
    }
    CapClass::ApplyPipelineRules(provider, record, context, pipeline);
  }

  void AdjustClockRequirements(const PlatformInfoProvider& provider,
                               CapFeatureRecord* record) const override {
    if (!IsUhd(*record)) return;
    const u32 percent = provider.GetSetting(kSetting_Cm_MemoryLatencyCoefficientVI);
    // The setting is in percent: 150 turns a minimum of 300 into 450. If it's unset, the factor is
    // 6 and gives 1800.
    const f32 factor = percent != kSettingUnset ? f32(percent) / 100 : 6;
    u32& clock = record->limits.minMemoryClockMHz;
    clock = TruncateTo<u32>(f32(clock) * factor);
  }

  void AdjustSupportedFeatures(const PlatformInfoProvider& provider,
                               CapFeatureRecord* record) const override {
    if (IsStrongPlatform(provider)) AddBetterMode(&record->features.dynamicContrast, 1, 2);
  }

  void AdjustPipelineFeatures(const PlatformInfoProvider& provider,
                              CapFeatureRecord* record) const override {
    if (IsStrongPlatform(provider)) UseBetterMode(&record->features.dynamicContrast, 1, 2);
  }

 private:
  static bool IsUhd(const CapFeatureRecord& record) {
    return record.limits.pipelineId == 13 || record.limits.pipelineId == 14;
  }
};

class CapClass59 final : public CapClass {
 protected:
  void AdjustSupportedFeatures(const PlatformInfoProvider& provider,
                               CapFeatureRecord* record) const override {
    if (!IsStrongPlatform(provider)) return;
    AddBetterMode(&record->features.dynamicContrast, 1, 2);
    AddBetterMode(&record->features.scaling, 0x20, 0x40);
  }

  void AdjustPipelineFeatures(const PlatformInfoProvider& provider,
                              CapFeatureRecord* record) const override {
    if (!IsStrongPlatform(provider)) return;
    UseBetterMode(&record->features.dynamicContrast, 1, 2);
    UseBetterMode(&record->features.scaling, 0x20, 0x40);
  }
};

// --- Class 58

class CapClass58 final : public CapClass {
 public:
  u32 GetPipelineLevel(const PlatformInfoProvider& provider, i32 pipelineId) const override {
    // The first test that applies decides. Without the fixed rules the level is 4, as in the base
    // class.
    if (provider.GetSetting(kSetting_CmApplyFixedFeatureSetRules) == 0) return 4;
    const bool isUhd = pipelineId == 13 || pipelineId == 14;
    for (u32 i = 0; i < 6; ++i) {
      // Starting at zero makes a desktop count as small if nothing is filled in for it. One of the
      // six beyond 2560 x 1600, say 3840 x 2160, is enough for level 0 on pipelines 13 and 14 and
      // level 1 on others.
      u32 width = 0, height = 0;
      provider.GetDesktopResolution(i, &width, &height);
      if (width > 2560 || height > 1600) return isUhd ? 0 : 1;
    }
    const u32 memoryWidth = provider.GetMemoryWidth();
    if (IsRuleFree(provider)) return 1;
    if (memoryWidth <= 64) return pipelineId == 4 || pipelineId == 12 ? 2 : 1;
    if (isUhd) return 1;
    const bool isLarge = IsLarge(provider) && provider.GetDesktopSize() <= 2'304'000;
    return isLarge ? 3 : 2;
  }

  void ApplySupportedFeatures(const PlatformInfoProvider& provider,
                              CapFeatureRecord* record) const override {
    constexpr u32 kKeepDemo = 2;
    CapClass::ApplySupportedFeatures(provider, record);
    u32 &demoMode = record->features.demoMode, &shake = record->features.imageStabilization;
    // A web video site turns on demo mode and stabilisation only if both are 0, so an earlier
    // choice stays. Rule-free chips lose the two only when both are set and the setting lacks
    // kKeepDemo.
    if (!IsRuleFree(provider)) {
      if (provider.IsWebVideoSiteSet() && demoMode == 0 && shake == 0) {
        demoMode = 3;
        shake = 6;
      }
    } else if ((provider.GetSetting(kSetting_CmCustomizedSetting) & kKeepDemo) == 0 &&
               demoMode != 0 && shake != 0) {
      demoMode = shake = 0;
    }
    // Needed here because the base calls this rule for pipeline records only.
    AdjustStaticGamma(provider, record);
  }

 protected:
  // With this answer the base's ApplyResourceLimits returns before it switches quality features
  // off.
  bool IsMemoryTooSmall(const PlatformInfoProvider&) const override { return false; }
  // This is 3840 x 2160 pixels, and the desktop limit below is six times that. One such display
  // therefore fits even when spanning, and so do two.
  u32 GetMaxDisplayArea() const override { return 8'294'400; }
  u32 GetMaxDesktopArea() const override { return 49'766'400; }

  void AdjustStaticGamma(const PlatformInfoProvider& provider,
                         CapFeatureRecord* record) const override {
    constexpr u32 kAlwaysGamma = 1;
    u32& gamma = record->features.staticGamma;
    if ((provider.GetSetting(kSetting_CmCustomizedSetting) & kAlwaysGamma) != 0 && gamma == 0) {
      gamma = 1;
    }
  }

  void AdjustClockRequirements(const PlatformInfoProvider& provider,
                               CapFeatureRecord* record) const override {
    const u32 id = record->limits.pipelineId;
    // Pipeline 2 counts from 30 frames per second on. The setting replaces the minimum even where
    // it's lower.
    if (id == 11 || id == 13 || id == 14 || (id == 2 && record->features.maxFps > 29) ||
        record->features.frameRateConv != 0) {
      record->limits.minMemoryClockMHz = provider.GetSetting(kSetting_Cm_ForceMclkForHighBWStreams);
    }
  }

  void AdjustSupportedFeatures(const PlatformInfoProvider& provider,
                               CapFeatureRecord* record) const override {
    Block& features = record->features;
    // Further modes are added only if all three filters are there and deinterlacing is 0: denoise
    // 1 then becomes 5.
    if (!HasSilverFeatures(provider) || features.deinterlace != 0 || features.denoise == 0 ||
        features.dynamicContrast == 0 || features.detailEnhance == 0) {
      return;
    }
    features.denoise |= 4;
    features.dynamicContrast |= 4;
    features.detailEnhance |= 0x10;
  }

  void AdjustPipelineFeatures(const PlatformInfoProvider& provider,
                              CapFeatureRecord* record) const override {
    Block& features = record->features;
    if (!HasSilverFeatures(provider) || features.deinterlace != 0) return;
    // Unlike in the supported features, each filter is judged alone here and its mode is replaced:
    // 1 becomes 4.
    if (features.denoise != 0) features.denoise = 4;
    if (features.dynamicContrast != 0) features.dynamicContrast = 4;
    if (features.detailEnhance != 0) features.detailEnhance = 0x10;
  }

  void AdjustNewRecord(CapFeatureRecord* record) const override {
    Block& features = record->features;
    const u32 id = record->limits.pipelineId;
    if (id == kDesktop) {
      features.scaling = features.pulldown = 1;
      features.deinterlace = 4;
    }
    // Ids from 100 on are the desktop, camera shake and second decode records. AddRecord calls
    // this last, so the maxFps that a camera shake record copied from its source goes too.
    if (id == kBase || id >= kDesktop) features.maxFps = 0;
  }

  // Two more pipelines for strong chips with a small desktop
  void AddClassRecords(const PlatformInfoProvider& provider) override {
    const u32 width = GetSettingOr(provider, kSetting_CmForceGoldFeatureMaxDeskWidth, 1920);
    const u32 height = GetSettingOr(provider, kSetting_CmForceGoldFeatureMaxDeskHeight, 1200);
    // Only the area counts, so 2304 x 1000 passes against 1920 x 1200. The product is taken in 64
    // bits because both factors can come from settings and could overflow 32.
    if (!IsLarge(provider) || provider.GetDesktopSize() > u64(width) * height) return;

    constexpr u32 kAny = kNoRequirement;
    CapFeatureRecord record;
    CapLimitsBlock& limits = record.limits;
    limits.word3 = limits.word4 = limits.deviceId = limits.memoryTypeMask = kAny;
    limits.osMask = limits.compositionAllowed = limits.usageFlags = limits.word26 = kAny;
    limits.subsystemVendorId = kAny;
    limits.minEngineClockMHz = GetSettingOr(provider, kSetting_CmForceGoldFeatureMinSCLK, 514);
    limits.minMemoryClockMHz = GetSettingOr(provider, kSetting_CmForceGoldFeatureMinMCLK, 800);
    limits.maxDesktopWidth = width;
    limits.maxDesktopHeight = height;
    limits.maxDesktopBitsPerPixel = 32;
    limits.powerProfile = limits.recordState = 1;
    // Words left out keep their defaults. The names must stay in the order in which
    // CapFeatureBlock declares them, or C++ rejects the initialiser.
    record.features = {.decode = 0x4FFFFF,
                       .deinterlace = 8,
                       .denoise = 1,
                       .pulldown = 1,
                       .scaling = 1,
                       .detailEnhance = 2,
                       .dynamicContrast = 1,
                       .lcdOverdrive = 1,
                       .frameRateConv = 2,
                       .mcom = 1,
                       .yuvOverlay = 1,
                       .maxResWidth = width,
                       .maxResHeight = height,
                       .maxResBpp = 32,
                       .interGfx = 1,
                       .subTitle = 1,
                       .staticGamma = 1,
                       .colorRange = 1,
                       .decodeType = 3,
                       .demoMode = 3,
                       .levelIndex = 3};
    // AddRecord takes a copy, so one record serves both ids. They come after the camera shake and
    // second decode passes and so get no derived records.
    for (const u32 id : {10, 2}) {
      limits.pipelineId = id;
      AddRecord(record);
    }
  }

 private:
  static bool IsRuleFree(const PlatformInfoProvider& provider) {
    const u32 revision = provider.GetAsicRevision();
    return (revision >= 97 && revision <= 254) || provider.GetDeviceId() == kRuleFreeDevice;
  }

  static bool IsLarge(const PlatformInfoProvider& provider) {
    return IsStrongPlatform(provider) && provider.GetPlatformValueB() >= 3500 &&
           provider.GetMemoryWidth() >= 128 && provider.GetSimdCount() >= 8;
  }

  bool HasSilverFeatures(const PlatformInfoProvider& provider) const {
    const u32 revision = provider.GetAsicRevision();
    // Level 3, for large chips with a small desktop, and level 4, without the fixed rules, both
    // shut these modes out.
    return IsStrongPlatform(provider) && provider.GetCapClass() == 58 && revision >= 16 &&
           revision <= 32 && provider.GetSetting(kSetting_CmMode_SilverConsolidate) != 0 &&
           GetPipelineLevel(provider, 4) < 3;
  }
};

}  // namespace

// Ids without a case get the base class, whose own Adjust methods change nothing.
std::unique_ptr<CapClass> CreateCapClass(u32 classId) {
  switch (classId) {
    case 53:
      return Make<CapClass53>();
    case 54:
      return Make<CapClass54>();
    case 56:
      return Make<CapClass56>();
    case 58:
      return Make<CapClass58>();
    case 59:
      return Make<CapClass59>();
    default:
      return Make<CapClass>();
  }
}

}  // namespace roz
