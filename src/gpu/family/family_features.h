#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

class FamilyFeatureDefaults : public RootObject {
 public:
  explicit FamilyFeatureDefaults(GpuVariant);
  Result Initialize(VideoDevice*);
  bool features[33] = {};
  u32 rateA = 0, rateB = 0, selectedTarget = 0;
  u32 MapFeatureValue(u32 kind, u32 value) const;
  void SelectDisplayTarget(std::span<const AdapterEngineEntry>);
};

class FamilyFeatureFlags : public RootObject {
 public:
  explicit FamilyFeatureFlags(GpuVariant);
  bool flagA = false, flagB = false;
};

}  // namespace roz
