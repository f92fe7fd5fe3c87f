#include <algorithm>

#include "addressing/bit_math.h"
#include "addressing/tables/address_bit_setting.h"
#include "addressing/tiling/older/engine8_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kTileBytes = 64;

// Tiles of 64 bytes stand in rows over the whole surface. In a tile the elements have this order.
struct ElementOrder {
  u8 bitsPerElement, widthLog2, height;
  std::array<AddrBitSetting, 6> bits;
};

constexpr ElementOrder kOrders[] = {{8, 3, 8, ParsePattern<6>("X0 X1 X2 Y1 Y0 Y2")},
                                    {16, 3, 4, ParsePattern<6>("X0 X1 X2 Y0 Y1")},
                                    {32, 3, 2, ParsePattern<6>("X0 X1 Y0 X2")},
                                    {64, 2, 2, ParsePattern<6>("X0 Y0 X1")}};

const ElementOrder* FindOrder(u32 bitsPerElement) {
  for (const ElementOrder& order : kOrders) {
    if (order.bitsPerElement == bitsPerElement) return &order;
  }
  return nullptr;
}

}  // namespace

bool AddressingEngine8::HasRowGroups(u32 bitsPerElement) const {
  return FindOrder(bitsPerElement) != nullptr && rowGroup_ <= pipes_;
}

u32 AddressingEngine8::ComputeRowGroupLayout(const SurfaceInfoInput& in,
                                             SurfaceInfoOutput& out) const {
  constexpr u32 kClassWithRowGroups = 4;
  if (chipClass_ != kClassWithRowGroups || !HasRowGroups(in.bitsPerPixel) || in.numSamples > 1 ||
      in.numSlices > 1 || in.mipLevel != 0) {
    return SurfAddrInvalidParams;
  }
  out.baseAlign = rowBytes_ * banks_ * pipes_;
  out.pitchAlign = ApplyPitchFlags(in.surfaceFlags, 8);
  out.heightAlign = 8;
  out.depth = out.depthAlign = 1;
  out.height = RoundUp(in.height, out.pitchAlign);
  out.pitch = RoundUp(in.width, out.pitchAlign);
  const auto getBytes = [&] { return u64(out.pitch) * out.height * in.bitsPerPixel / 8; };
  while (getBytes() % out.baseAlign != 0) out.pitch += out.pitchAlign;
  out.surfSize = getBytes();
  out.tileMode = in.tileMode;
  return SurfAddrOk;
}

u32 AddressingEngine8::ComputeAddrFromCoord(const AddressedSurface& surface, const ElementCoord& at,
                                            ElementAddr* out) const {
  if (surface.tileMode != kTileModeRowGroups) {
    return TiledAddressing::ComputeAddrFromCoord(surface, at, out);
  }
  if (!HasRowGroups(surface.bitsPerElement)) return SurfAddrInvalidParams;
  *out = {ComputeMode18Addr(surface, at.x, at.y), 0};
  return SurfAddrOk;
}

u32 AddressingEngine8::ComputeCoordFromAddr(const AddressedSurface& surface,
                                            const ElementAddr& address, ElementCoord* out) const {
  if (surface.tileMode != kTileModeRowGroups) {
    return TiledAddressing::ComputeCoordFromAddr(surface, address, out);
  }
  if (!HasRowGroups(surface.bitsPerElement) || surface.pitch < 8) return SurfAddrInvalidParams;
  *out = ComputeMode18Coord(surface, address.bytes);
  return SurfAddrOk;
}

// Consecutive bytes fill the interleaved share of each pipe of a group, then the rows of the other
// banks and groups.
u64 AddressingEngine8::ComputeMode18Addr(const AddressedSurface& surface, u32 x, u32 y) const {
  const ElementOrder& order = *FindOrder(surface.bitsPerElement);
  u32 element = 0;
  for (u32 i = 0; i < order.bits.size(); ++i) element |= order.bits[i].Evaluate(x, y, 0, 0) << i;

  const u32 share = interleaveBytes_, sharesPerRow = rowBytes_ / share;
  const u64 tile =
      u64(y / order.height) * (surface.pitch >> order.widthLog2) + (x >> order.widthLog2);
  const u64 offset = tile * kTileBytes;
  const u64 row = offset / (u64(banks_) * pipes_ * rowBytes_);
  const u64 shareInRow = offset / (rowGroup_ * share) % sharesPerRow;
  const u64 bank = offset / (u64(rowBytes_) * rowGroup_) % banks_;
  const u64 group = offset / (u64(banks_) * rowBytes_ * rowGroup_) % (pipes_ / rowGroup_);
  const u64 pipe = group * rowGroup_ + offset / share % rowGroup_;
  return (row * rowBytes_ + shareInRow * share) * banks_ * pipes_ + (bank * pipes_ + pipe) * share +
         offset % share + element * order.bitsPerElement / 8;
}

ElementCoord AddressingEngine8::ComputeMode18Coord(const AddressedSurface& surface,
                                                   u64 address) const {
  const ElementOrder& order = *FindOrder(surface.bitsPerElement);
  const u32 share = interleaveBytes_, sharesPerRow = rowBytes_ / share;
  const u64 shares = address / share;
  const u64 pipe = shares % pipes_, bank = shares / pipes_ % banks_;
  const u64 shareInRow = shares / pipes_ / banks_ % sharesPerRow;
  const u64 row = shares / pipes_ / banks_ / sharesPerRow;
  const u64 rowShares =
      ((row * (pipes_ / rowGroup_) + pipe / rowGroup_) * banks_ + bank) * sharesPerRow + shareInRow;
  const u64 tile =
      ((rowShares * rowGroup_ + pipe % rowGroup_) * share + address % share) / kTileBytes;

  const u32 tilesPerRow = surface.pitch >> order.widthLog2;
  ElementCoord at = {.x = u32(tile % tilesPerRow) << order.widthLog2,
                     .y = u32(tile / tilesPerRow) * order.height};
  const u32 element = u32(address % kTileBytes) * 8 / order.bitsPerElement;
  for (u32 i = 0; i < order.bits.size(); ++i) {
    if ((element >> i & 1) == 0) continue;
    at.x |= order.bits[i].x;
    at.y |= order.bits[i].y;
  }
  return at;
}

}  // namespace roz
