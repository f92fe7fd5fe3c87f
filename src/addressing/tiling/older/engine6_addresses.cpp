#include "addressing/bit_math.h"
#include "addressing/tiling/bank_table.h"
#include "addressing/tiling/older/engine6_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kSwizzleUnit = 256;  // bytes
constexpr u32 kMaxSamples = 8;

constexpr PipeBits kPipeBits[] = {{},
                                  ParsePattern<4>("X3^Y3"),
                                  ParsePattern<4>("X4^Y3 X3^Y4"),
                                  ParsePattern<4>("X5^Y3 X4^X5^Y4 X3^Y5")};  // by log2 of the pipes

bool HasOwnComponent(const AddressedSurface& surface) {
  return surface.hasDepthOrder && surface.component != 0 &&
         surface.component != surface.bitsPerElement;
}

// The place inside a micro tile. One part of all depth elements may stand before the other.
u64 GetComponentBits(const AddressedSurface& surface, const ElementCoord& at) {
  if (!HasOwnComponent(surface)) return GetElementBits(surface, at);
  const u64 element = GetElementBits(surface, at) / surface.bitsPerElement;
  return element * surface.component + surface.componentOffset;
}

}  // namespace

u32 AddressingEngine6::GetPipe(const ElementCoord& at) const {
  const PipeBits& bits = kPipeBits[Log2(pipes_)];
  u32 pipe = 0;
  for (u32 i = 0; i < bits.size(); ++i) pipe |= bits[i].Evaluate(at.x, at.y, 0, 0) << i;
  return pipe;
}

u32 AddressingEngine6::ComputePipeFromCoord(const ElementCoord& at, u32 tileMode,
                                            u32 pipeSwizzle) const {
  const TileModeProperties& mode = GetTileModeProperties(tileMode);
  if (mode.isRotated) pipeSwizzle += GetSliceRotation(tileMode) * (at.slice / mode.thickness);
  return pipeSwizzle % pipes_ ^ GetPipe(at);
}

u32 AddressingEngine6::GetBank(const ElementCoord& at) const {
  const BankBits& bits = GetBankBits(banks_);
  const u32 column = at.x / 8, row = at.y / (8 * pipes_);
  u32 bank = 0;
  for (u32 i = 0; i < bits.size(); ++i) bank |= bits[i].Evaluate(column, row, 0, 0) << i;
  if (HasFlag(kLibraryExtraBankBit) && pipes_ == 8) bank ^= column >> Log2(banks_) & 1;
  return bank;
}

u32 AddressingEngine6::GetSliceRotation(u32 tileMode) const {
  if (tileMode < kTileModeMacro || tileMode > kTileModeRotatedSwappedThick) return 0;
  if (tileMode < kTileModeRotated) return (banks_ / 2 - 1) * pipes_;
  return pipes_ < 4 ? 1 : pipes_ / 2 - 1;
}

// --- Elements

// Samples that don't fit a micro tile's split go into slices of their own.
struct AddressingEngine6::MacroSurface {
  MacroSurface(const AddressingEngine6& engine, const AddressedSurface& surface)
      : tileBytes(GetTileBits(surface) / 8) {
    const MacroTileInfo tile = engine.ComputeMacroTileInfo(GetInfoInput(surface));
    width = tile.width;
    height = tile.height;
    const u32 sampleBytes = tileBytes / surface.numSamples;
    if (surface.numSamples > 1 && tileBytes > engine.splitBytes_ &&
        engine.splitBytes_ >= sampleBytes) {
      sampleSlices = tileBytes / engine.splitBytes_;
      tileBytes /= sampleSlices;
    }
    tilesPerRow = surface.pitch / width;
    tilesPerSlice = tilesPerRow * (surface.height / height);
    swapWidth = engine.ComputeBankSwapWidth(GetInfoInput(surface));
  }

  static SurfaceInfoInput GetInfoInput(const AddressedSurface& surface) {
    return {.tileMode = surface.tileMode,
            .bitsPerPixel = surface.bitsPerElement,
            .numSamples = surface.numSamples,
            .width = surface.pitch,
            .height = surface.height};
  }

  u32 width = 0, height = 0, tilesPerRow = 0, tilesPerSlice = 0;
  u32 tileBytes, sampleSlices = 1;
  u32 swapWidth = 0;  // elements; 0: the banks keep their order along a row
};

bool AddressingEngine6::PrepareAddressing(const AddressedSurface& in, AddressedSurface* out) const {
  constexpr u32 kMaxBitsPerElement = 128;
  if (in.pitch == 0 || in.height == 0 || in.numSamples > kMaxSamples || in.bitsPerElement == 0 ||
      in.bitsPerElement > kMaxBitsPerElement) {
    return false;
  }
  *out = in;
  out->numSlices = std::max(in.numSlices, 1u);
  out->numSamples = std::max(in.numSamples, 1u);
  out->tileType = in.hasDepthOrder ? kTileTypeThin : kTileTypeDisplay;
  const TileModeProperties& mode = GetTileModeProperties(in.tileMode);
  if (mode.isMicro) {
    out->numSamples = 1;  // these tiles hold one
    return in.pitch >= 8 && in.height >= 8;
  }
  if (!mode.isMacro || in.tileMode > kTileModeRotatedSwappedThick) return true;
  const MacroTileInfo tile = ComputeMacroTileInfo(MacroSurface::GetInfoInput(*out));
  return in.pitch >= tile.width && in.height >= tile.height;
}

u32 AddressingEngine6::ComputeAddrFromCoord(const AddressedSurface& in, const ElementCoord& at,
                                            ElementAddr* out) const {
  AddressedSurface surface;
  if (at.x > in.pitch || at.y > in.height || !PrepareAddressing(in, &surface)) {
    return SurfAddrInvalidParams;
  }
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  *out = {};
  if (surface.tileMode > kTileModeRotatedSwappedThick) return SurfAddrOk;
  if (mode.isMacro) {
    const u64 elementBits = GetComponentBits(surface, at);
    *out = {ComputeMacroAddr(surface, at, elementBits), u32(elementBits % 8)};
    return SurfAddrOk;
  }
  u64 bits;
  if (mode.isLinear) {
    bits = GetLinearBits(surface, at);
  } else {
    const ElementCoord place = {at.x, at.y, at.slice};  // these tiles hold one sample
    bits = GetMicroBits(surface, place) - GetElementBits(surface, place) +
           GetComponentBits(surface, place);
  }
  *out = {bits / 8, u32(bits % 8)};
  return SurfAddrOk;
}

u32 AddressingEngine6::ComputeCoordFromAddr(const AddressedSurface& in, const ElementAddr& address,
                                            ElementCoord* out) const {
  AddressedSurface surface;
  if (address.bitPosition >= 8 || !PrepareAddressing(in, &surface)) return SurfAddrInvalidParams;
  *out = {};
  if (surface.tileMode > kTileModeRotatedSwappedThick) return SurfAddrOk;
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  const u64 bits = address.bytes * 8 + address.bitPosition;
  if (mode.isMacro) {
    *out = FindMacroElement(surface, address);
  } else {
    *out = mode.isLinear ? FindLinearElement(surface, bits) : FindMicroElement(surface, bits);
  }
  return SurfAddrOk;
}

// Every pipe of every bank holds one micro tile of each macro tile. An address is the offset in
// that share, with the pipe above the interleaved bytes and the bank above the pipe.
u64 AddressingEngine6::ComputeMacroAddr(const AddressedSurface& surface, const ElementCoord& at,
                                        u64 elementBits) const {
  constexpr u32 kSwapOrder[] = {0, 1, 3, 2, 6, 7, 5, 4};
  const MacroSurface macro(*this, surface);
  const u64 elementBytes = elementBits / 8;
  const u32 sampleSlice = u32(elementBytes / macro.tileBytes), thickness = GetThickness(surface);
  const u64 slice = u64(at.slice / thickness) * macro.sampleSlices + sampleSlice;
  const u64 macroTile = slice * macro.tilesPerSlice + u64(at.y / macro.height) * macro.tilesPerRow +
                        at.x / macro.width;
  const u64 offset = macroTile * macro.tileBytes + elementBytes % macro.tileBytes;

  BankPipeSwizzle swizzle = {surface.bankSwizzle, surface.pipeSwizzle};
  if (HasFlag(kLibraryCombinedSwizzle)) swizzle = SplitTileSwizzle(surface.bankSwizzle);
  const u32 rotation = GetSliceRotation(surface.tileMode) * (at.slice / thickness);
  const u32 place = (pipes_ * swizzle.bank + rotation + swizzle.pipe) ^
                    ((banks_ / 2 + 1) * sampleSlice * pipes_) ^
                    (GetBank(at) * pipes_ + GetPipe(at));
  const u32 pipe = place % pipes_;
  u32 bank = place / pipes_ % banks_;
  if (macro.swapWidth != 0) {
    bank ^= kSwapOrder[at.x / macro.width * macro.width / macro.swapWidth % banks_];
  }
  return InsertBits64(offset, bank * pipes_ + pipe, Log2(interleaveBytes_), Log2(banks_ * pipes_));
}

// Bank and pipe tell which micro tile of the macro tile it is: the one that the way there gives
// the same address.
ElementCoord AddressingEngine6::FindMacroElement(const AddressedSurface& surface,
                                                 const ElementAddr& address) const {
  const MacroSurface macro(*this, surface);
  const u64 offset = RemoveBits64(address.bytes, Log2(interleaveBytes_), Log2(banks_ * pipes_));
  const u64 macroTile = offset / macro.tileBytes;
  const u32 slice = u32(macroTile / macro.tilesPerSlice);
  const u32 inSlice = u32(macroTile % macro.tilesPerSlice);
  ElementCoord first = {.x = inSlice % macro.tilesPerRow * macro.width,
                        .y = inSlice / macro.tilesPerRow * macro.height,
                        .slice = slice / macro.sampleSlices * GetThickness(surface)};
  const u64 elementBytes =
      offset % macro.tileBytes + u64(slice % macro.sampleSlices) * macro.tileBytes;
  const u64 elementBits = elementBytes * 8 + address.bitPosition;
  AddElement(surface, elementBits, &first);

  for (u32 y = 0; y < macro.height; y += 8) {
    for (u32 x = 0; x < macro.width; x += 8) {
      ElementCoord candidate = first;
      candidate.x += x;
      candidate.y += y;
      if (ComputeMacroAddr(surface, candidate, elementBits) == address.bytes) return candidate;
    }
  }
  return first;
}

// --- Swizzles

BankPipeSwizzle AddressingEngine6::SplitTileSwizzle(u32 tileSwizzle) const {
  const u32 units = tileSwizzle / (interleaveBytes_ / kSwizzleUnit);
  return {units / pipes_ % banks_, units % pipes_};
}

u32 AddressingEngine6::CombineBankPipeSwizzle(const BankPipeSwizzle& swizzle,
                                              u64 baseAddress) const {
  return (swizzle.bank * pipes_ + swizzle.pipe) * (interleaveBytes_ / kSwizzleUnit) ^
         u32(baseAddress / kSwizzleUnit);
}

u32 AddressingEngine6::ComputeSliceSwizzle(u32 tileMode, u32 baseSwizzle, u32 slice,
                                           u64 baseAddress) const {
  const TileModeProperties& mode = GetTileModeProperties(tileMode);
  if (!mode.isMacro) return 0;
  const u32 units = GetSliceRotation(tileMode) * (slice / mode.thickness) + baseSwizzle;
  return units % (banks_ * pipes_) * (interleaveBytes_ / kSwizzleUnit) ^
         u32(baseAddress / kSwizzleUnit);
}

u32 AddressingEngine6::ComputeBaseSwizzle(bool inOrder, u32 surfaceIndex, u32 tileMode) const {
  const bool isRotated = GetTileModeProperties(tileMode).isRotated;
  return CombineBankPipeSwizzle(
      {surfaceIndex * (inOrder ? 1 : 3) % banks_, isRotated ? surfaceIndex % pipes_ : 0}, 0);
}

u32 AddressingEngine6::ComputeSecondImageSwizzle(const SurfaceInfoOutput& out) const {
  if (!GetTileModeProperties(out.tileMode).isMacro || out.secondImage == nullptr) return 0;
  return CombineBankPipeSwizzle({GetBank({.y = out.height}), 0}, 0);
}

// --- Metadata

u32 AddressingEngine6::ComputeMetaBaseAlign(bool hasClassAlign) const {
  const u32 bytes = pipes_ * interleaveBytes_;
  return hasClassAlign ? std::max(pipes_ * 2048, bytes) : bytes;
}

u32 AddressingEngine6::GetMetaBlockBits(bool isHalf, bool isShort) {
  return (isShort ? 32 : 64) * (isHalf ? 1 : 2);
}

u64 AddressingEngine6::ComputeMetaBytes(u32 pitch, u32 height, u32 bitsPerTile, u32 slices,
                                        bool hasClassAlign, u64* sliceBytes) const {
  const auto align = [](u64 bytes, u64 alignment) { return (bytes + alignment - 1) & -alignment; };
  const u64 sliceBits = u64(pitch) * height * bitsPerTile;
  *sliceBytes = (sliceBits / 64 + 7) / 8;
  const u64 bytes = align((sliceBits * slices / 64 + 7) / 8, u64(pipes_) * 2048);
  return hasClassAlign ? align(bytes, ComputeMetaBaseAlign(true)) : bytes;
}

BlockMetadata AddressingEngine6::GetBlockMetadata() const {
  constexpr u32 kMaxSliceTiles = 4095;
  return {kPipeBits[Log2(pipes_)], pipes_, interleaveBytes_, kMaxSliceTiles, false};
}

}  // namespace roz
