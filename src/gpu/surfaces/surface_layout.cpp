#include "gpu/surfaces/surface_layout.h"

#include <algorithm>
#include <cstdlib>

#include "addressing/surface_addressing.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/family/gpu.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kAlignment = 256;  // of pitches, heights and sizes where fixed rules decide
constexpr u32 kAllocationWord = 25'186;
constexpr u32 kDefaultTileInfo = 8192;
constexpr u32 kLastChipClassWithQueries = 7;

// An alignment of 0 belongs to a plane that isn't there.
constexpr u64 AlignPlane(u64 value, u64 alignment) {
  return alignment != 0 ? RoundUp(value, alignment) : 0;
}

// --- Codes of the addressing library beside ours

struct CodePair {
  u8 library, own;
};

constexpr CodePair kTileModes[] = {{1, 0},   {2, 2},   {3, 6},   {4, 7},   {5, 8},
                                   {6, 9},   {7, 10},  {8, 3},   {9, 11},  {10, 12},
                                   {11, 13}, {12, 14}, {13, 15}, {14, 16}, {15, 17}};

constexpr CodePair kFormats[] = {{1, 1},   {7, 7},   {8, 8},   {10, 10}, {13, 13}, {14, 14},
                                 {25, 25}, {26, 26}, {6, 50},  {15, 48}, {16, 51}, {32, 32},
                                 {34, 34}, {35, 35}, {41, 41}, {42, 42}};

template <u32 count>
u32 ToLibrary(const CodePair (&pairs)[count], u32 own, u32 otherwise) {
  for (const CodePair& pair : pairs) {
    if (pair.own == own) return pair.library;
  }
  return otherwise;
}

u32 ToOwnTileMode(u32 library) {
  for (const CodePair& pair : kTileModes) {
    if (pair.library == library) return pair.own;
  }
  return 0;
}

// --- Creation

u32 ChooseEngine(u32 family) {
  if (family == 90 || family == 100 || family == 105) return 8;
  if (family >= 110 && family <= 135) return 10;
  return family >= 141 ? 13 : 6;
}

void* AllocateForLibrary(const SurfAddrAllocRequest* request) {
  return std::calloc(1, request->byteCount);
}

u32 FreeForLibrary(const SurfAddrFreeRequest* request) {
  std::free(request->pointer);
  return 0;
}

void ReadAddressConfig(VideoDevice& device, bool hasSwizzleModes, SurfAddrCreateInput* input) {
  constexpr u32 kAddressConfig = 0x263E, kBackends = 0x263D, kMemoryConfig = 0x9D8;
  input->addrConfig = device.QueryEscapeValue(kAddressConfig);
  input->backendWord = device.QueryEscapeValue(kBackends);
  if (hasSwizzleModes) return;
  input->backendWord = input->backendWord >> 16 & 0xFF;
  const u32 memory = device.QueryEscapeValue(kMemoryConfig);
  input->bankCode = memory & 3;
  input->rankCode = memory >> 2 & 1;
}

}  // namespace

SurfaceLayout::SurfaceLayout(const Gpu& gpu) : hasSwizzleModes_(gpu.hasSwizzleModes) {}

SurfaceLayout::~SurfaceLayout() {
  if (addressing_ != nullptr) ROZ_LOG(kLogResource);
}

Result SurfaceLayout::CreateAddressing(VideoDevice* device) {
  ReleaseAddressing();
  const DeviceShell& shell = *device->shell;
  const u32 override = shell.familyCaps != nullptr ? shell.familyCaps->GetTilingOverride() : 0;
  tilesNv12 = tilesSharedNv12 = !hasSwizzleModes_ && (override == 1 || override == 2);

  const AdapterDescription& adapter = shell.platform->adapter;
  SurfAddrCreateInput input = {.engine = ChooseEngine(adapter.familyId),
                               .family = adapter.familyId,
                               .revision = adapter.revisionId,
                               .allocate = AllocateForLibrary,
                               .free = FreeForLibrary,
                               .createFlags = 2,
                               .tileWords = adapter.tileTable,
                               .tileWordCount = adapter.tileTableCount,
                               .macroTileWords = adapter.macroTileTable,
                               .macroTileWordCount = adapter.macroTileTableCount};
  ReadAddressConfig(*device, hasSwizzleModes_, &input);
  SurfAddrCreateOutput output;
  if (SurfAddrCreate(input, output) != SurfAddrOk) return kResultFailed;
  addressing_ = output.handle;
  return kResultOk;
}

void SurfaceLayout::ReleaseAddressing() {
  if (addressing_ != nullptr) addressing_->Destroy();
  addressing_ = nullptr;
}

// --- What a format gets without a query

bool SurfaceLayout::IsTwoPlaneFormat(ResourceFormat format) const {
  return format == ResourceFormat::NV12Tiled || format == ResourceFormat::NV12Stacked;
}

Result SurfaceLayout::FindTiledNv12Room(VideoDevice* device, u32 width, u32 height, bool isShared,
                                        SurfaceRoom* out) {
  if (!tilesNv12 || (isShared && !tilesSharedNv12)) return kResultNotHandled;
  const SurfaceDescription wanted = {.width = width,
                                     .height = height,
                                     .format = ResourceFormat::NV12Stacked,
                                     .planeFormat = device->shell->familyCaps->GetLumaTileFormat(),
                                     .tileMode = GetDefaultTileMode(ResourceFormat::NV12Stacked)};
  LayoutInfo info;
  const Result result = ComputeLayout(device, wanted, &info);
  if (result != kResultOk) {
    ROZ_LOG(kLogResource);
    return result;
  }
  *out = {info.totalSize, info.baseAlignment};
  return kResultOk;
}

u32 SurfaceLayout::GetAllocationWord() const { return kAllocationWord; }

u32 SurfaceLayout::GetDefaultTileMode(ResourceFormat format) const {
  return IsTwoPlaneFormat(format) ? 7 : 0;
}

u32 SurfaceLayout::GetDefaultSwizzleMode(ResourceFormat format) const {
  return hasSwizzleModes_ && IsTwoPlaneFormat(format) ? 10 : 0;
}

// --- Layouts

Result SurfaceLayout::ComputeLayout(VideoDevice* device, const SurfaceDescription& description,
                                    LayoutInfo* out) {
  if (out == nullptr) {
    ROZ_LOG(kLogResource);
    return kResultFailed;
  }
  *out = {};
  const u32 chipClass = addressing_ != nullptr ? addressing_->GetReportedChipClass() : 0;
  const bool isAnswered = chipClass != 0 && chipClass <= kLastChipClassWithQueries;
  return isAnswered ? ComputeByLibrary(device, description, out) : ComputeByRules(description, out);
}

Result SurfaceLayout::ComputeByRules(const SurfaceDescription& in, LayoutInfo* out) const {
  const u32 height = in.format == ResourceFormat::NV12Stacked ? in.height / 2 : in.height;
  // Four one-byte or two two-byte elements share a group.
  const auto alignPitch = [](u32 width, u32 group) {
    return u32(AlignPlane(DivideUp(width, group), kAlignment)) * group;
  };
  out->tileMode = GetDefaultTileMode(in.format);
  out->swizzleMode = GetDefaultSwizzleMode(in.format);
  out->tileInfo = out->secondTileInfo = kDefaultTileInfo;
  out->baseAlignment = kAlignment;

  out->bitsPerElement = 8;
  out->pitch = alignPitch(in.width, 4);
  out->height = u32(AlignPlane(height, kAlignment));
  out->planeSize = u32(AlignPlane(u64(out->pitch) * out->height, kAlignment));
  out->secondBitsPerElement = 16;
  out->secondPitch = alignPitch(in.width / 2, 2);
  out->secondHeight = u32(AlignPlane(height / 2, kAlignment));
  out->secondSize = u32(AlignPlane(2 * u64(out->secondPitch) * out->secondHeight, kAlignment));
  out->secondOffset = out->planeSize;
  out->secondEnd = out->planeSize + out->secondSize;

  // Room for the picture as one frame and as two fields.
  const u64 pitch = AlignPlane(in.width, 4 * kAlignment);
  const u64 whole = AlignPlane(in.height, kAlignment), half = AlignPlane(in.height / 2, kAlignment),
            quarter = AlignPlane(in.height / 4, kAlignment);
  out->totalSize = u32(
      std::max((whole + half) * pitch + kAlignment, 3 * kAlignment + 2 * pitch * (half + quarter)));
  return kResultOk;
}

struct SurfaceLayout::PlaneLayout {
  TileInfo tiles;
  SurfaceInfoOutput info;
  u32 tileInfoWord = 0;
};

Result SurfaceLayout::QueryPlane(const SurfaceDescription& in, SurfaceFormat format, u32 width,
                                 u32 height, PlaneLayout* out) const {
  TileInfo wanted;
  const SurfaceInfoInput query = {
      .tileMode = ToLibrary(kTileModes, in.tileMode, 0),
      .format = ToLibrary(kFormats, u32(format), 1),
      .numSamples = 1,
      .width = width,
      .height = height,
      .numSlices = 1,
      .surfaceFlags = (in.alignsPitchTo32 ? u32(kSurfacePitchAlign32) : 0) |
                      (in.wantsSmallestPitch ? u32(kSurfaceMinimumPitchAlign) : 0),
      .tileInfo = &wanted};
  out->info.tileInfo = &out->tiles;
  if (SurfAddrComputeSurfaceInfo(addressing_, query, out->info) != SurfAddrOk) return kResultFailed;
  bool isOk = false;
  out->tileInfoWord = GetHardwareTileInfo(*out, &isOk);
  return isOk ? kResultOk : kResultFailed;
}

// Packs what the hardware needs to know of the tiles.
u32 SurfaceLayout::GetHardwareTileInfo(const PlaneLayout& plane, bool* isOk) const {
  const u32 index = plane.info.tileIndex;
  TileInfo tiles = plane.tiles, codes;
  if (addressing_->UsesTileIndex() && index != kNoTileIndex) {
    u32 tileMode, tileType;
    if (addressing_->SetupTileInfoByIndex(plane.info.bitsPerElement, index,
                                          plane.info.macroModeIndex, &tiles, &tileMode,
                                          &tileType) != SurfAddrOk) {
      return 0;
    }
  }
  ConvertTileInfoAnswer answer = {.tileInfo = &codes};
  if (addressing_->ConvertTileInfo({.tileInfo = &tiles, .tileIndex = index}, answer) !=
      SurfAddrOk) {
    return 0;
  }
  *isOk = true;
  const u32 word = (codes.banks & 7) | (codes.bankWidth & 7) << 3 | (codes.bankHeight & 7) << 6 |
                   (codes.macroAspect & 7) << 9 | (codes.tileSplitBytes & 15) << 12 |
                   (codes.pipeConfig & 31) << 20;
  return index != kNoTileIndex ? word | (plane.info.tileType & 7) << 25 : word;
}

Result SurfaceLayout::ComputeByLibrary(VideoDevice* device, const SurfaceDescription& in,
                                       LayoutInfo* out) const {
  const GpuFamilyCaps& caps = *device->shell->familyCaps;
  const SurfaceFormat luma = caps.GetLumaTileFormat(), chroma = caps.GetChromaTileFormat();
  const bool isStacked = in.format == ResourceFormat::NV12Stacked;
  const bool hasTwoPlanes = in.planeFormat == luma && IsTwoPlaneFormat(in.format);
  const bool isPacked = luma == SurfaceFormat::TiledLuma;  // four luma samples to an element
  const u32 height = isStacked ? in.height / 2 : in.height;
  const u32 width = hasTwoPlanes && isPacked ? (in.width + 3) / 4 : in.width;

  PlaneLayout first, second;
  if (hasTwoPlanes && QueryPlane(in, chroma, width / 2, height / 2, &second) == kResultOk) {
    const SurfaceInfoOutput& info = second.info;
    out->secondTileInfo = second.tileInfoWord;
    out->secondPitch = isPacked ? info.pitch * info.bitsPerElement / 8 : info.pitch;
    out->secondBitsPerElement = isPacked ? 16 : info.bitsPerElement;
    out->secondHeight = info.height;
  }
  const Result result = QueryPlane(in, in.planeFormat, width, height, &first);
  if (result != kResultOk) return result;

  const SurfaceInfoOutput& info = first.info;
  out->tileInfo = first.tileInfoWord;
  out->tileMode = ToOwnTileMode(info.tileMode);
  out->pitch = info.pitch;
  out->height = info.height;
  out->bitsPerElement = info.bitsPerElement;
  out->baseAlignment = info.baseAlign;
  if (hasTwoPlanes) {
    if (isPacked) {
      out->pitch = info.bitsPerElement / 8 * info.pitch;
      out->bitsPerElement = 8;
    }
    out->pitch = std::max(out->pitch, 2 * out->secondPitch);
    out->secondPitch = out->pitch / 2;
    out->secondSize =
        u32(AlignPlane(u64(out->secondPitch) * out->secondHeight * out->secondBitsPerElement / 8,
                       second.info.baseAlign));
  }
  const u64 size = u64(out->bitsPerElement / 8) * out->pitch * out->height;
  out->planeSize = out->totalSize = u32(AlignPlane(size, info.baseAlign));
  out->secondOffset = u32(AlignPlane(size, second.info.baseAlign));
  out->secondEnd = u32(AlignPlane(u64(out->secondSize) + out->secondOffset, second.info.baseAlign));
  if (!hasTwoPlanes) return kResultOk;

  if (!caps.traits.hasExtraChroma || isPacked) {
    out->totalSize = out->secondSize + out->secondOffset;
  } else {
    out->totalSize = out->secondEnd + u32(second.info.surfSize);
  }
  if (isStacked) out->totalSize *= 2;
  return kResultOk;
}

}  // namespace roz
