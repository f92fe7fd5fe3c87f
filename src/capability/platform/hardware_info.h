#pragma once

#include "capability/platform/provider_variants.h"

namespace roz {

// A made-up platform, as a tool hands it over to learn which features it would get. Clocks are in
// 10 kHz.
struct HardwareDescription {
  static constexpr u32 kVersion = 1;

  u32 version = kVersion, size = 240;

  // What the user chose.
  u32 pulldown : 1 = 0;
  u32 denoise : 1 = 0;
  u32 detailEnhance : 1 = 0;
  u32 colorVibrance : 1 = 0;
  u32 fleshtoneEnhance : 1 = 0;
  u32 dynamicContrast : 1 = 0;
  u32 deinterlaceMode : 8 = 0;
  u32 deinterlaceAutoDetect : 1 = 0;
  u32 staticGamma : 1 = 0;
  u32 blueStretch : 1 = 0;  // true white, too
  u32 colorOverride : 1 = 0;
  u32 lcdOverdrive : 1 = 0;
  u32 mosquitoNr : 1 = 0;
  u32 deblock : 1 = 0;
  u32 colorRange : 2 = 0;
  u32 : 1;
  u32 demoMode : 2 = 0;
  u32 internetVideo : 1 = 0;
  u32 cameraShake : 1 = 0;
  u32 shakeDetection : 1 = 0;
  u32 powerFeatureSet : 2 = 0;
  u32 cameraShakeStrong : 1 = 0;

  u32 falseContour : 1 = 0;
  u32 : 3;
  u32 hardwareFlagB : 1 = 0;
  u32 superResolution : 1 = 0;
  u32 holisticAdaptivity : 1 = 0;  // automatic mosquito noise removal, too
  u32 videoQualityOnDx11 : 1 = 0;
  u32 colorStretch : 1 = 0;
  u32 upscaleArtifact : 1 = 0;
  u32 frameRateConv : 1 = 0;
  u32 : 21;

  // Platform and displays.
  char memoryType[12] = {};
  u32 engineClock = 0, memoryClock = 0, videoClock = 0, decodeClock = 0;
  u32 desktopWidth = 0, desktopHeight = 0, overlaysInUse = 0, busLinkWidth = 0;
  u32 decoderCount = 0;
  f32 tweakFactor = 0, busBandwidth = 0;

  u32 isSlsEnabled : 1 = 0;
  u32 isInExclusiveMode : 1 = 0;
  u32 isCompositionEnabled : 1 = 0;
  u32 isComposing : 1 = 0;
  u32 osVersion : 4 = 0;
  u32 servicePack : 4 = 0;
  u32 isStereoEnabled : 1 = 0;
  u32 isOrxCpu : 1 = 0;
  u32 : 1;
  u32 platformFlagC : 1 = 0;
  u32 isWow64 : 1 = 0;
  u32 : 15;

  // Adapter.
  u32 deviceId = 0, asicId = 0, asicRevision = 0;
  u64a memorySize = 0;  // bytes
  u32 memoryWidth = 0, platformValueF = 0, platformValueG = 0;
  u32 htLinkFrequency = 0, maxHtLinkWidth = 0, umaClock = 0, umaChannelCount = 0;
  u32 sidePortClock = 0, sidePortSize = 0, platformValueH = 0;
  u32 renderBackendCount = 0, simdCount = 0;
  u32 platformValueA = 0, platformValueI = 0, platformValueJ = 0;
  u32 cpuCoreCount = 0, subsystemVendorId = 0;

  // Streams that would play.
  u32 decodeKind[2] = {}, decodeWidth[2] = {}, decodeFormat[2] = {}, words188[4] = {};
  f32 bottom = 0, top = 0, right = 0, left = 0;  // of the processed picture
  u32 appliesStreamMode = 0, words224[3] = {};

  i32 capClass = 0;
};
static_assert(sizeof(HardwareDescription) == 240);

// Answers the capability manager from such a description. It takes the place of a device's own
// provider; what the description leaves out the device's platform tells.
class HardwareInfo : public PlatformInfoProvider {
 public:
  HardwareInfo(DeviceShell& shell, const HardwareDescription& description);

  Result Attach(VideoDevice* device) override;
  void Detach() override;
  PlatformInfoProvider* GetReferenceProvider() override;

  u32 GetSetting(SettingId id) const override { return kSettingUnset; }
  u32 GetPowerPolicy() const override { return 4; }
  u32 ReportFeatureCapabilities() const override { return kResultOk; }

  u32 GetAsicId() const override { return given_.asicId; }
  u32 GetAsicRevision() const override { return given_.asicRevision; }
  u32 GetDeviceId() const override { return given_.deviceId; }
  u32 GetVendorId() const override { return given_.deviceId; }  // the only id of a device
  u32 GetSubsystemId() const override { return 0; }
  u32 GetSubsystemVendorId() const override { return given_.subsystemVendorId; }
  u32 GetRenderBackendCount() const override { return given_.renderBackendCount; }
  u32 GetSimdCount() const override { return given_.simdCount; }
  bool UsesDisplayEnumeration() const override;
  bool HasCapability0() const override { return given_.hardwareFlagB; }
  u32 GetThermalDesignPower() const override { return given_.platformValueA; }
  u32 GetPlatformValueB() const override { return 0; }
  u32 GetPlatformValueF() const override { return given_.platformValueF; }
  u32 GetPlatformValueG() const override { return given_.platformValueG; }
  u32 GetPlatformValueH() const override { return given_.platformValueH; }
  u32 GetPlatformValueI() const override { return given_.platformValueI; }
  u32 GetPlatformValueJ() const override { return given_.platformValueJ; }
  u32 GetYear() const override { return 0; }
  u32 GetMonth() const override { return 0; }

  i32 GetCapClass() const override { return given_.capClass; }
  i32 LookupCapClass(u32 family, u32 revision, u32 deviceId) const override {
    return given_.capClass;
  }
  bool IsHighCapClass() const override { return false; }

  Result GetMemoryType(u32* type) const override;
  u64 GetMemorySize() const override { return given_.memorySize; }
  u32 GetMemoryWidth() const override { return given_.memoryWidth; }
  u32 GetMinimumMemoryClock() const override { return 0; }
  u32 GetUmaClock() const override { return given_.umaClock; }
  u32 GetUmaChannelCount() const override { return given_.umaChannelCount; }
  u32 GetSidePortClock() const override { return given_.sidePortClock; }
  u32 GetSidePortSize() const override { return given_.sidePortSize; }
  u32 GetHtLinkFrequency() const override { return given_.htLinkFrequency; }
  u32 GetMaxHtLinkWidth() const override { return given_.maxHtLinkWidth; }
  u32 GetBusLinkWidth() const override { return given_.busLinkWidth; }
  f32 GetBusBandwidth() const override { return given_.busBandwidth; }

  Result GetDisplayDriverClocks(u32* a, u32* b) const override;
  Result GetCachedClocks(u32* engine, u32* memory) const override;
  Result GetVideoClocks(u32* a, u32* b) const override;
  Result GetMaxClocksExtra(u32* a, u32* b) const override;
  Result GetMaxClocks(u32* engine, u32* memory, u32* a, u32* b) const override;
  Result GetEngineClockInfo(u32* engineMHz, u32* engineCount) const override {
    return kResultFailed;
  }

  u32 GetDesktopSize() const override { return given_.desktopWidth * given_.desktopHeight; }
  u32 GetSixtyHzNormalizedPixelCount() const override { return GetDesktopSize(); }
  Result GetDesktopResolution(u32 display, u32* width, u32* height) const override;
  u32 GetDisplayBitsPerPixel(u32 display) const override;
  u32 GetDisplayRefreshRate(u32 display) const override;
  Result GetDisplayModeState(u32 state[3]) const override;
  u32 GetOverlaysInUse() const override { return given_.overlaysInUse; }
  bool IsSlsEnabled() const override { return given_.isSlsEnabled; }
  bool IsDwmCompositionEnabled() const override { return given_.isCompositionEnabled; }
  bool IsInExclusiveMode() const override { return given_.isInExclusiveMode; }
  bool IsStereoEnabled() const override { return given_.isStereoEnabled; }

  i32 GetOsVersion() const override;
  Result GetServicePack(u32* out) const override;
  u32 GetCpuCoreCount() const override { return given_.cpuCoreCount; }
  bool IsOrxCpu() const override { return given_.isOrxCpu; }
  bool IsWow64() const override { return given_.isWow64; }
  bool IsPlatformFlagC() const override { return given_.platformFlagC; }
  u32 GetActiveKdxContexts() const override { return given_.decoderCount; }
  bool IsWebVideoSiteSet() const override { return false; }

  f32 GetCm2IgpuThreshold() const override { return 0.7f; }
  f32 GetCm2DgpuThreshold() const override { return 0.85f; }
  f32 GetCm2DgpuQvThreshold() const override { return 0.7f; }
  f32 GetTweakFactor() const override { return given_.tweakFactor; }
  bool IsTweakFlagSet() const override { return false; }
  i32 GetYuy2ToNv12Mode() const override { return -1; }

  UserChoices GetUserChoices() const override;

 private:
  PlatformInfo* GetRealPlatform() const;  // null without a device

  const HardwareDescription given_;
  VideoDevice* device_ = nullptr;
  ReferencePlatformInfoProvider reference_;
};

}  // namespace roz
