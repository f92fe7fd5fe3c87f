#pragma once

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"

namespace roz {

// What the user and the capability manager say to a pass.
struct GrantedFeatures {
  explicit GrantedFeatures(DeviceShell& shell) {
    auto newManager = std::make_unique<Manager>();
    auto newChoices = std::make_unique<Choices>();
    manager = newManager.get();
    choices = newChoices.get();
    shell.capManager = std::move(newManager);
    shell.featureState = std::move(newChoices);
  }

  void Grant(FeatureId feature, u32 modes) { manager->GetTestCore().Grant(feature, modes); }

  void SetModern(bool isModern) { manager->GetTestCore().isModern = isModern; }
  void SetHolisticOptions(u32 options) { manager->GetTestCore().holisticOptions = options; }

  struct Choices : FeatureState {
    f32 GetDenoiseStrength() const override { return denoise; }
    f32 GetDetailStrength() const override { return detail; }
    f32 GetLrtcCoefficient() const override { return mixPercent; }
    f32 GetColorVibranceStrength() const override { return vibrance; }
    f32 GetFleshtoneStrength() const override { return fleshTone; }
    f32 GetMosquitoNoiseStrength() const override { return mosquitoNoise; }
    f32 GetSuperResolutionDetailStrength() const override { return scaledDetail; }
    f32 GetChromaCorrectorStrength() const override { return chroma; }
    f32 GetColorVibranceGain() const override { return vibranceGain; }
    f32 GetCameraShakeStrength() const override { return shake; }
    UserChoices GetChoices() const override { return {.chromaCorrector = correctsChroma}; }
    f32 denoise = 0, detail = 0, mixPercent = 0, vibrance = 0, fleshTone = 0;
    f32 mosquitoNoise = 0, scaledDetail = 0, chroma = 0, vibranceGain = 0.35f, shake = 0;
    bool correctsChroma = false;
  };
  Choices* choices;

 private:
  struct Core : CapCore {
    u32 GetHolisticAdaptOptions() const override { return holisticOptions; }
    bool IsModernPlatform() const override { return isModern; }
    u32 holisticOptions = 0;
    bool isModern = true;
    void Grant(FeatureId feature, u32 modes) {
      ChangeDecisions([=](Decisions& all) {
        *all.current.GetEntry(feature) = *all.allSupported.GetEntry(feature) = {modes, true};
      });
    }
  };
  struct Manager : CapManager {
    Manager() : CapManager(false) { core_ = std::make_unique<Core>(); }
    Core& GetTestCore() { return static_cast<Core&>(*core_); }
  };
  Manager* manager;
};

}  // namespace roz
