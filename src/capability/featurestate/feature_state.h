#pragma once

#include <memory>
#include <span>

#include "capability/featurestate/user_choices.h"
#include "core/forward.h"
#include "core/registry/notification_receiver.h"
#include "core/root_object.h"

namespace roz {

// What the kernel driver learns of a row of the feature table.
struct FeatureDescriptor {
  enum : u32 { kSupported = 1, kAvailable = 2 };  // in flags

  u32 size = 128;
  char name[16] = {};
  u32 group = 0, section = 0, scope = 0;
  i32 minusOne = -1;
  u32 flags = 0;
  i32 options[4] = {};
  u32 defaultOn = 0;
  i32 intMin = 0, intMax = 0, intStep = 0, intValue = 0;
  f32 min = 0, max = 0, step = 0, value = 0;
  u32 allowedValues = 0, zero[8] = {};
};

// What the user chose for that row.
struct FeatureValueRecord {
  u32 size = 64;
  char name[16] = {};
  u32 enabled = 0;
  i32 intValue = 0;
  f32 value = 0;
  u32 choice = 0, zero[7] = {};
};

static_assert(sizeof(FeatureDescriptor) == 128 && sizeof(FeatureValueRecord) == 64);

// What the user chose in the control centre, narrowed to what may run here. This base chose
// nothing.
class FeatureState : public NotificationReceiver {
 public:
  // Start comes first, Initialize when the shell's platform provider is there.
  virtual Result Initialize(DeviceShell&) { return kResultOk; }
  virtual Result Start() { return kResultOk; }
  virtual void ReleaseRecords() {}

  // --- Exchange with the control centre, by way of the kernel driver

  virtual void SetZelSettings(const ClassicSettingsBlock*) {}
  virtual u32 GetFirstRow() const { return 0; }  // of the feature table, that the two begin with
  virtual std::span<const FeatureDescriptor> GetDescriptors() const { return {}; }
  virtual std::span<const FeatureValueRecord> GetValues() const { return {}; }
  virtual Result RefreshFromKernel(VideoDevice*) { return kResultOk; }
  virtual Result PublishRecords(VideoDevice*) { return kResultOk; }
  virtual Result PublishAll(VideoDevice*) { return kResultOk; }
  virtual Result ApplyApplicationProfile(VideoDevice*) { return kResultOk; }
  virtual Result ApplyChanges(VideoDevice*) { return kResultOk; }
  virtual void RefreshUnderlayState(VideoDevice*) {}
  virtual void AcknowledgeVideoProbe(VideoDevice*) {}
  virtual void ApplyDesktopColorAdjustments(VideoDevice*) {}
  virtual void SetCameraShakeMotionStatus(VideoDevice*, u8 /*status*/) {}

  virtual UserChoices GetChoices() const { return {}; }

  // --- Strengths

  virtual f32 GetBrightness() const { return 0; }
  virtual f32 GetContrast() const { return 0; }
  virtual f32 GetHue() const { return 0; }
  virtual f32 GetSaturation() const { return 0; }
  virtual f32 GetChromaCorrectorStrength() const { return 0; }
  virtual f32 GetLrtcCoefficient() const { return 0; }
  virtual f32 GetFalseContourStrength() const { return 0; }
  virtual f32 GetCameraShakeStrength() const { return 0; }
  virtual f32 GetCameraShakeDelay() const { return 0; }
  virtual f32 GetCameraShakeZoom() const { return 0; }
  virtual f32 GetSuperResolutionDetailStrength() const { return 0; }
  virtual f32 GetFrameRateConversionStrength() const { return 0; }
  virtual f32 GetColorVibranceGain() const { return 0; }
  virtual f32 GetDetailStrength() const { return 0; }
  virtual f32 GetColorVibranceStrength() const { return 0; }
  virtual f32 GetFleshtoneStrength() const { return 0; }
  virtual f32 GetDenoiseStrength() const { return 0; }
  virtual f32 GetMosquitoNoiseStrength() const { return 0; }
  virtual f32 GetDeblockingStrength() const { return 0; }
  virtual f32 GetStaticGamma() const { return 0; }
  virtual void GetColorStretchPairs(f32* /*out[12]*/) const {}  // six of angle and gain

  // Strengths of 1 to 100 as 0 to 1.
  f32 GetDetailStrengthNormalized() const;
  f32 GetColorVibranceStrengthNormalized() const;
  f32 GetFleshtoneStrengthNormalized() const;
  f32 GetDenoiseStrengthNormalized() const;
  f32 GetMosquitoNoiseStrengthNormalized() const;
  f32 GetDeblockingStrengthNormalized() const;
  f32 GetStaticGammaNormalized() const;
};

// The one that the settings name; null when there is no memory.
std::unique_ptr<FeatureState> CreateFeatureState(const DriverSettings&);

}  // namespace roz
