#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

// What the XEP encoder of the GPU's family offers; XepEncodeOptions gives the numbers of `features`
// their meaning. The shell's.
class FamilyFeatureDefaults : public RootObject {
 public:
  explicit FamilyFeatureDefaults(GpuVariant);

  Result Initialize(VideoDevice*);  // adjusts them to the very chip

  // Picks the engine that encodes, on families where one of several has to be named.
  void SelectDisplayTarget(std::span<const AdapterEngineEntry>);

  u32 MapFeatureValue(u32 kind, u32 value) const;

  bool features[33] = {};  // by their numbers, from 1
  u32 rateA = 0, rateB = 0;
  u32 selectedTarget = 0;

 private:
  const GpuVariant variant_;
};

// The same for the older HEVC encoder.
class FamilyFeatureFlags : public RootObject {
 public:
  explicit FamilyFeatureFlags(GpuVariant);

  bool flagA = false, flagB = false;
};

}  // namespace roz
