#pragma once

#include <algorithm>
#include <optional>
#include <span>

#include "core/device/kex_encode_options.h"
#include "core/forward.h"
#include "gpu/family/kex_family_limits.h"
#include "platform/rounding.h"

namespace roz {

// Words of a KexCapabilityBlock that sessions read. A list is a count and its values.
enum KexCapabilityWord : u32 {
  kKexMaxWidth = 0,
  kKexMinWidth = 1,
  kKexMaxHeight = 2,
  kKexMinHeight = 3,
  kKexMaxBitRate = 4,
  kKexProfileList = 16,
  kKexLevelList = 25,
  kKexFlags = 42,  // byte 0: B pictures

  kKexMethodList = 43,  // of rate control; Full and Display
  kKexFullMaxReferences = 60,
  kKexFullMinReferences = 61,
  kKexFullThroughput = 62,  // three pairs of a clock and macroblocks per second
  kKexFullFeatures = 68,    // byte 1: both pipes on one picture
  kKexFullFeatures2 = 69,   // byte 1: the second kind of intra refresh

  kKexSvcMaxTemporalLayer = 43,
  kKexSvcMaxQualityLayer = 44,
  kKexSvcQualityMode3 = 45,
  kKexSvcFlags = 46,  // byte 0: quality mode 2
  kKexSvcMethodList = 47,
  kKexSvcMaxReferences = 64,
  kKexSvcMinReferences = 65,
  kKexSvcThroughput = 66
};

inline bool HasKexFlag(const KexCapabilityBlock& block, u32 word, u32 byte) {
  return (block.words[word] >> 8 * byte & 0xFF) != 0;
}

inline std::span<const u32> GetKexList(const KexCapabilityBlock& block, u32 word) {
  const std::span<const u32> values = std::span(block.words).subspan(word + 1);
  return values.first(std::min<size_t>(block.words[word], values.size()));
}

inline bool IsInKexList(const KexCapabilityBlock& block, u32 word, u32 value) {
  return std::ranges::count(GetKexList(block, word), value) != 0;
}

// What the engine offers in a mode. Fails when the device does not offer all of the modes.
Result GetKexCapabilities(VideoDevice* device, KexCapabilityBlock* out, u32 modes);

constexpr u32 GetMacroblocks(u32 width, u32 height) {
  return DivideUp(width, 16) * DivideUp(height, 16);
}

// Whether the level holds a stream with pictures of so many macroblocks. `maxReferences` is checked
// too; 0 becomes what is needed.
bool CheckLevelLimits(u32 level, u32 macroblocks, u32 minReferences, u32 reservedReferences,
                      u32* maxReferences);

// What an application knows of a stream that it wants.
struct KexLimitRequest {
  KexMode mode = kKexFull;  // or SVC
  std::optional<u32> level, width, height, references, reservedReferences, layers;
  std::optional<bool> bPictures;
};

// What the rest of it may be.
struct KexStreamLimits {
  u32 minLevel = 0, maxLevel = 0;
  u32 minWidth = 0, maxWidth = 0, minHeight = 0, maxHeight = 0;
  u32 minReferences = 0, maxReferences = 0;
  u32 minReservedReferences = 0, maxReservedReferences = 0;
  u32 minLayers = 0, maxLayers = 0;
  bool bPictures = false;
};
Result NegotiateStreamLimits(VideoDevice* device, const KexLimitRequest& request,
                             KexStreamLimits* out);

// Macroblocks per second that the engine can keep up at its present clock. The presets are 1 fast,
// 5 balanced and 10 best; `asBalanced` asks for the second whatever the preset.
Result EstimateMacroblockRate(VideoDevice* device, KexMode mode, u32 preset, bool asBalanced,
                              u32* rate);

}  // namespace roz
