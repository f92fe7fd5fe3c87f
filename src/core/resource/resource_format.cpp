#include "core/resource/resource_format.h"

#include <iterator>

namespace roz {
namespace {

// clang-format off
constexpr const char* kFormatNames[] = {
    "Invalid", "XRGB8888", "ARGB8888", "RGB565", "ARGB1555", "RGB2101010", "X8", "XX88",
    "X32B32G32R32F", "MacroBlockData", "ResidualDifferenceData", "DeblockingData",
    "PictureParamsData", "InverseQuantizationData", "SliceControlData", "BitStreamData",
    "MotionVectorBuffer", "FilmGrainBuffer", "NV12Tiled", "NV12Stacked", "NV12", "YV12", "YUY2",
    "UYVY", "AYUV8888", "EAPI", "M2IA", "AYUV2101010", "P010", "ARGB8888_SRGB", "ABGR8888",
    "ABGR8888_SRGB", "RGB2101010_XR_BIAS", "R16G16B16A16F", "R32G32", "R32"};

constexpr const char* kSwizzleModeNames[] = {
    "SwizzleModeLinear", "SwizzleMode256bS",  "SwizzleMode256bD",  "SwizzleMode256bR",
    "SwizzleMode4kZ",    "SwizzleMode4kS",    "SwizzleMode4kD",    "SwizzleMode4kR",
    "SwizzleMode64kZ",   "SwizzleMode64kS",   "SwizzleMode64kD",   "SwizzleMode64kR",
    "SwizzleModeVarZ",   "SwizzleModeVarS",   "SwizzleModeVarD",   "SwizzleModeVarR",
    "SwizzleMode64kZT",  "SwizzleMode64kST",  "SwizzleMode64kDT",  "SwizzleMode64kRT",
    "SwizzleMode4kZX",   "SwizzleMode4kSX",   "SwizzleMode4kDX",   "SwizzleMode4kRX",
    "SwizzleMode64kZX",  "SwizzleMode64kSX",  "SwizzleMode64kDX",  "SwizzleMode64kRX",
    "SwizzleModeVarZX",  "SwizzleModeVarSX",  "SwizzleModeVarDX",  "SwizzleModeVarRX"};
// clang-format on

static_assert(std::size(kFormatNames) == u32(ResourceFormat::R32) + 1);
static_assert(std::size(kSwizzleModeNames) == 32);

}  // namespace

const char* SurfaceFormatNameTable::Lookup(ResourceFormat format) {
  return kFormatNames[u32(format) < std::size(kFormatNames) ? u32(format) : 0];
}

const char* SwizzleModeNameTable::Lookup(u32 swizzleMode) {
  return kSwizzleModeNames[swizzleMode < std::size(kSwizzleModeNames) ? swizzleMode : 0];
}

}  // namespace roz
