/*
 * Maps the coordinates inside a micro tile to an element number and back. GetMicroTileOrder builds
 * a list with one coordinate bit for each bit of the number, which the other two functions walk in
 * opposite directions. Both need the order made for the surface's own element size, mode and type.
 */
#include "addressing/tiling/micro_tile.h"

#include "addressing/tiling/tile_mode.h"

namespace roz {
namespace {

struct OrderRow {
  u8 tileType, firstBits, lastBits;  // bits per element
  std::array<AddrBitSetting, 6> order;
};

// Together with a lower bound of 0 this matches every element size in use.
constexpr u8 kAnyBits = 0xFF;

// clang-format off
constexpr OrderRow kOrders[] = {
    {kTileTypeDisplay, 8, 8, ParsePattern<6>("X0 X1 X2 Y1 Y0 Y2")},
    {kTileTypeDisplay, 16, 16, ParsePattern<6>("X0 X1 X2 Y0 Y1 Y2")},
    {kTileTypeDisplay, 32, 32, ParsePattern<6>("X0 X1 Y0 X2 Y1 Y2")},
    {kTileTypeDisplay, 64, 64, ParsePattern<6>("X0 Y0 X1 X2 Y1 Y2")},
    {kTileTypeDisplay, 128, 128, ParsePattern<6>("Y0 X0 X1 X2 Y1 Y2")},
    {kTileTypeThin, 0, kAnyBits, ParsePattern<6>("X0 Y0 X1 Y1 X2 Y2")},
    {kTileTypeDepthOrder, 0, kAnyBits, ParsePattern<6>("X0 Y0 X1 Y1 X2 Y2")},
    {kTileTypeRotated, 8, 8, ParsePattern<6>("Y0 Y1 Y2 X1 X0 X2")},
    {kTileTypeRotated, 16, 16, ParsePattern<6>("Y0 Y1 Y2 X0 X1 X2")},
    {kTileTypeRotated, 32, 32, ParsePattern<6>("Y0 Y1 X0 Y2 X1 X2")},
    {kTileTypeRotated, 64, 64, ParsePattern<6>("Y0 X0 Y1 X1 X2 Y2")},
    {kTileTypeThick, 8, 16, ParsePattern<6>("X0 Y0 X1 Y1 Z0 Z1")},
    {kTileTypeThick, 32, 32, ParsePattern<6>("X0 Y0 X1 Z0 Y1 Z1")},
    {kTileTypeThick, 64, 128, ParsePattern<6>("X0 Y0 Z0 X1 Y1 Z1")}};
// clang-format on

}  // namespace

MicroTileOrder GetMicroTileOrder(u32 bitsPerElement, u32 tileMode, u32 tileType) {
  MicroTileOrder order = {};
  // If no row matches, as for rotated tiles of 128 bits, the six lowest bits stay empty.
  for (const OrderRow& row : kOrders) {
    if (row.tileType == tileType && bitsPerElement >= row.firstBits &&
        bitsPerElement <= row.lastBits) {
      std::copy(row.order.begin(), row.order.end(), order.begin());
    }
  }
  const u32 thickness = GetTileModeProperties(tileMode).thickness;
  if (tileType == kTileTypeThick) {
    // Thick rows have slice bits among the first six, so the third bits of x and y move up here.
    // Thin orders already hold these and add the slice bits instead.
    order[6] = XBit(2);
    order[7] = YBit(2);
  } else if (thickness > 1) {
    order[6] = ZBit(0);
    order[7] = ZBit(1);
  }
  if (thickness == 8) order[8] = ZBit(2);
  return order;
}

u32 GetElementIndex(const MicroTileOrder& order, u32 x, u32 y, u32 slice) {
  u32 index = 0;
  // In the thin order, x = 3 and y = 1 set bits 0, 2 and 1, which gives element 7.
  for (u32 i = 0; i < order.size(); ++i) index |= order[i].Evaluate(x, y, slice, 0) << i;
  return index;
}

MicroTilePosition FindElement(const MicroTileOrder& order, u32 index) {
  MicroTilePosition position;
  for (u32 i = 0; i < order.size(); ++i) {
    if ((index >> i & 1) == 0) continue;
    // Each set bit adds its coordinate bit, so element 7 leads back to x = 3 and y = 1. This works
    // because no bit of an order mixes several coordinates.
    position.x |= order[i].x;
    position.y |= order[i].y;
    position.slice |= order[i].z;
  }
  return position;
}

}  // namespace roz
