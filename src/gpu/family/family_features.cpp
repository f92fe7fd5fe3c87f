#include "gpu/family/family_features.h"

#include <iterator>

#include "core/adapter/adapter_description.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/family/number_set.h"

namespace roz {
namespace {

struct FeatureRow {
  u64 features;
  u32 rateA, rateB;
};

constexpr FeatureRow kCommon = {NumberSet({19}), 0, 0};
constexpr FeatureRow k141 = {NumberSet({1, 6, 19, 21}), 122400, 0};
constexpr FeatureRow k143b = {NumberSet({1, 2, 5, 6, 18, 19, 20, 22, 23, 24, 25, 26, 27, 28}),
                              121500, 1944000};

constexpr FeatureRow kFeatures[] = {  // by GpuVariant
    kCommon,
    kCommon,
    kCommon,
    kCommon,
    kCommon,
    kCommon,
    kCommon,
    kCommon,
    kCommon,
    {NumberSet({1, 19}), 61200, 0},
    kCommon,
    kCommon,
    kCommon,
    k141,
    k141,
    {NumberSet({1, 2, 3, 6, 18, 19, 22}), 61200, 979200},
    {NumberSet({1, 2, 4, 6, 18, 19, 20, 21, 22, 27, 28}), 121500, 1944000},
    {NumberSet({1, 2, 4, 6, 18, 19, 20, 21, 22, 26, 27, 28}), 121500, 1944000},
    k143b,
    {NumberSet({5}), 121500, 1944000},
    k143b};
static_assert(std::size(kFeatures) == kGpuVariantCount);

constexpr u32 kSelectsTarget = 25;

bool IsBetween(u32 value, u32 first, u32 last) { return first <= value && value <= last; }

}  // namespace

FamilyFeatureDefaults::FamilyFeatureDefaults(GpuVariant variant)
    : rateA(kFeatures[u32(variant)].rateA),
      rateB(kFeatures[u32(variant)].rateB),
      variant_(variant) {
  for (u32 i = 0; i < std::size(features); ++i) {
    features[i] = Contains(kFeatures[u32(variant)].features, i);
  }
}

Result FamilyFeatureDefaults::Initialize(VideoDevice* device) {
  const bool is141 = variant_ == GpuVariant::k141a || variant_ == GpuVariant::k141b;
  const bool is142b = variant_ == GpuVariant::k142b;
  const bool isLatest = variant_ >= GpuVariant::k143b;
  if (!is141 && !is142b && !isLatest) return kResultOk;

  const DeviceShell* const shell = device != nullptr ? device->shell : nullptr;
  if (shell == nullptr || shell->platform == nullptr) return kResultInvalid;
  const u32 chip = shell->platform->adapter.deviceId;
  const u32 stepping = shell->platform->adapter.asicAuxId;
  if (is141 && chip == 0x686C) features[17] = true;
  if (is142b && ((chip == 0x1636 && IsBetween(stepping, 225, 227)) ||
                 (chip == 0x1638 && IsBetween(stepping, 225, 226)))) {
    features[19] = false;
  }
  if (isLatest) {
    if (IsBetween(stepping, 40, 59) || IsBetween(stepping, 192, 207)) features[29] = true;
    if (IsBetween(stepping, 50, 59) || IsBetween(stepping, 200, 207)) features[19] = false;
  }
  return kResultOk;
}

void FamilyFeatureDefaults::SelectDisplayTarget(std::span<const AdapterEngineEntry> engines) {
  constexpr u32 kLacksEncoder = 2;
  if (!features[kSelectsTarget]) return;
  for (u32 i = 0; i < engines.size(); ++i) {
    const AdapterEngineEntry& engine = engines[i];
    if (engine.words[0] != 3 || engine.words[2] != 1 || (engine.flags & kLacksEncoder) != 0) {
      continue;
    }
    selectedTarget = i;
    return;
  }
}

u32 FamilyFeatureDefaults::MapFeatureValue(u32 kind, u32 value) const {
  const bool isMapped = variant_ >= GpuVariant::k142b && (kind == 2 || kind == 5 || kind == 33);
  return isMapped && value != 0 ? 5 : value;
}

FamilyFeatureFlags::FamilyFeatureFlags(GpuVariant variant)
    : flagA(variant == GpuVariant::k130c || variant >= GpuVariant::k141a),
      flagB(variant >= GpuVariant::k141a) {}

}  // namespace roz
