/*
 * Turns the entries of the tile table into swizzle equations, which name for each address bit the
 * coordinate bits that are XORed into it. BuildEquationTable walks every element size and entry,
 * lets DescribeEquation reduce the pair to a key, and has AddEquation compose a new equation only
 * for a key not met before. FindEquation later maps a laid-out surface to an index in that table,
 * or to -1. The chip class, the interleave size and the tile table must be set before the build,
 * and the lookups rely on its result.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/tiling/bank_table.h"
#include "addressing/tiling/engine10_addressing.h"
#include "addressing/tiling/micro_tile.h"
#include "addressing/tiling/tile_info.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kChipClassOfOneEquation = 5;  // an equation serves all levels of a surface
constexpr u32 kDepthEntry = 3;

// Entries of chip class 5 that may have an equation, by the bytes of an element: 1, 2, 4, 8, 16.
// Bit i stands for entry i.
constexpr u32 Entries(std::initializer_list<u32> indices) {
  u32 mask = 0;
  for (const u32 index : indices) mask |= 1u << index;
  return mask;
}

// Consulted for macro tiled entries only, so the bit of a micro tiled entry has no effect here.
constexpr u32 kAllowedEntries[] = {
    Entries({0, 4, 8, 9, 10, 13, 14, 18, 21}), Entries({0, 3, 4, 8, 9, 11, 13, 15, 18, 22}),
    Entries({0, 4, 6, 8, 9, 12, 13, 16, 18, 23}), Entries({8, 9, 12, 13, 17, 18, 24}),
    Entries({8, 9, 13, 17, 18, 25})};
constexpr u32 kBlockEntries = Entries({3, 5, 6, 7, 21, 22, 23, 24, 25, 30});

// The modes listed are refused whatever their properties say. Of the rest, a mode that is neither
// micro nor macro tiled gets none either.
bool CanHaveEquation(u32 tileMode) {
  switch (tileMode) {
    case kTileModeMacroThick:
    case kTileModeRotated:
    case kTileModeRotatedThick:
    case kTileModeMacroThick8:
    case kTileModeRotatedThick8:
      return false;
    default: {
      const TileModeProperties& mode = GetTileModeProperties(tileMode);
      return mode.isMicro || mode.isMacro;
    }
  }
}

// Bits of an offset in elements, the lowest first
struct OffsetBits {
  AddrBitSetting bits[SwizzleEquation::kMaxBits];
  u32 count = 0;

  // Moves the bits from position on up by number and fills the gap. A position beyond the count
  // would leave a hole, so it is refused like a lack of room, and a refused call changes nothing.
  bool Insert(u32 position, const AddrBitSetting* from, u32 number) {
    if (position > count || count + number > SwizzleEquation::kMaxBits) return false;
    // Source and target overlap and the bits move up, so the copy has to run from the top.
    std::copy_backward(bits + position, bits + count, bits + count + number);
    std::copy_n(from, number, bits + position);
    count += number;
    return true;
  }
  bool Append(const AddrBitSetting& bit) { return Insert(count, &bit, 1); }
};

// A tile of 8 x 8 elements needs 6 bits to tell its elements apart. An order with fewer filled
// bits cannot describe it, and the entry then gets no equation.
bool AddMicroTile(const TileTableEntry& entry, u32 bitsPerElement, OffsetBits* offset) {
  constexpr u32 kLeastBits = 6;
  for (const AddrBitSetting& bit :
       GetMicroTileOrder(bitsPerElement, entry.tileMode, entry.tileType)) {
    if (!bit.IsEmpty()) offset->Append(bit);
  }
  return offset->count >= kLeastBits;
}

// The place of the micro tile in its bank, then the pipe above the interleaved elements and the
// bank above the pipe
bool AddMacroTile(const TileTableEntry& entry, u32 pipes, const PipeBits& pipeBits,
                  u32 interleaveLog2, OffsetBits* offset) {
  const TileInfo& tiles = entry.tileInfo;
  const bool isExpressible = !HasPipeBitInBank(tiles.pipeConfig) || tiles.bankWidth != 1;
  if (!IsValidTileInfo(tiles) || pipeBits[0].IsEmpty() || !isExpressible) return false;

  // The low 3 bits of x and y lie inside the micro tile, and the next Log2(pipes) bits of x are
  // left to the pipe. With 8 pipes, a bank width of 2 and a bank height of 4, column is 6 and
  // bankColumn 7, so X6, Y3 and Y4 are appended.
  const u32 column = 3 + Log2(pipes), row = 3;
  const u32 bankColumn = column + Log2(tiles.bankWidth), bankRow = row + Log2(tiles.bankHeight);
  for (u32 i = column; i < bankColumn; ++i) offset->Append(XBit(i));
  for (u32 i = row; i < bankRow; ++i) offset->Append(YBit(i));

  // Where the mode swizzles within a macro tile, pipe and bank may depend only on the place in
  // that tile. A macro width of 128 gives the mask 0x7F, which drops every x term from bit 7 up.
  const bool isLocal = GetTileModeProperties(entry.tileMode).swizzlesWithinMacroTile;
  const u16 xMask = isLocal ? u16(GetMacroWidth(tiles, pipes) - 1) : 0xFFFF;
  const u16 yMask = isLocal ? u16(GetMacroHeight(tiles) - 1) : 0xFFFF;
  PipeBits pipe = pipeBits;
  BankBits bank = GetBankBits(tiles.banks);
  for (AddrBitSetting& bit : pipe) bit = {.x = u16(bit.x & xMask), .y = u16(bit.y & yMask)};
  for (AddrBitSetting& bit : bank) {
    // Bank bits count whole banks, so they are moved up to element bits: with bankColumn 7, bit 0
    // of x becomes X7.
    bit = {.x = u16(bit.x << bankColumn & xMask), .y = u16(bit.y << bankRow & yMask)};
  }
  // The pipe goes in first, since the bank's position counts from above it. With 256 interleaved
  // bytes, elements of 4 bytes and 8 pipes, the pipe takes bits 6 to 8 and the bank starts at 9.
  // Offset bits that were there move up. This fails if the tile has too few bits to reach the
  // interleave.
  return offset->Insert(interleaveLog2, pipe.data(), Log2(pipes)) &&
         offset->Insert(interleaveLog2 + Log2(pipes), bank.data(), Log2(tiles.banks));
}

// x counts bytes in an equation. The lowest bits count the bytes of an element. False: no room.
bool WriteEquation(const OffsetBits& offset, u32 sizeLog2, SwizzleEquation* equation) {
  *equation = {.numBits = offset.count + sizeLog2};
  if (equation->numBits > SwizzleEquation::kMaxBits) return false;
  for (u32 i = 0; i < sizeLog2; ++i) equation->addr[i] = {1, EquationTerm::kX, u8(i)};

  for (u32 i = 0; i < offset.count; ++i) {
    EquationTerm* const places[] = {equation->addr, equation->xor1, equation->xor2};
    u32 count = 0;
    // Each set bit of a mask becomes one term, placed in addr, then xor1, then xor2. The count
    // carries over between the three calls, so x terms come before y and z. With elements of 4
    // bytes, X3^Y4 becomes X5 in addr, as x counts bytes, and Y4 in xor1.
    const auto add = [&](u32 mask, EquationTerm::Channel channel, u32 shift) {
      for (; mask != 0 && count < std::size(places); mask &= mask - 1) {
        places[count++][sizeLog2 + i] = {1, channel, u8(u32(std::countr_zero(mask)) + shift)};
      }
    };
    add(offset.bits[i].x, EquationTerm::kX, sizeLog2);
    add(offset.bits[i].y, EquationTerm::kY, 0);
    add(offset.bits[i].z, EquationTerm::kZ, 0);
  }
  return true;
}

}  // namespace

// Entries with the same key share an equation.
struct AddressingEngine10::EquationKey {
  u32 sizeLog2 = 0;
  TileTableEntry entry;
  bool fillsBlock = false;  // widened to 64 KiB

  bool operator==(const EquationKey&) const = default;
};

// Fills the key, or returns false if the entry can have no equation for this size. The entry is a
// copy, so the changes made to it for the key leave the tile table alone.
bool AddressingEngine10::DescribeEquation(u32 sizeLog2, u32 tileIndex, EquationKey* key) const {
  const u32 bits = 8u << sizeLog2;
  TileTableEntry entry = tileTable_[tileIndex];
  GetMacroModeIndex(tileIndex, 0, bits, 1, &entry.tileInfo, nullptr, nullptr);
  if (!CanHaveEquation(entry.tileMode)) return false;
  if (entry.tileType == kTileTypeDepthOrder && bits > 32) return false;

  const TileModeProperties& mode = GetTileModeProperties(entry.tileMode);
  const bool hasOneClass = chipClass_ == kChipClassOfOneEquation;
  if (mode.isMacro) {
    // An equation cannot express a tile that is split. A thin tile of 16-byte elements takes 8 * 8
    // * 16 = 1024 bytes, so it needs a split size of at least that.
    if (mode.GetTileBytes(bits, 1) > entry.tileInfo.tileSplitBytes) return false;
    if (hasOneClass && (kAllowedEntries[sizeLog2] >> tileIndex & 1) == 0) return false;
  }
  // One common value also lets entries that differ only in their split size compare equal and
  // share an equation.
  entry.tileInfo.tileSplitBytes = kBlockBytes;  // no tile is split, or it has no equation
  if (entry.tileType == kTileTypeDepthOrder) entry.tileType = kTileTypeThin;  // one sample
  *key = {sizeLog2, entry, hasOneClass && (kBlockEntries >> tileIndex & 1) != 0};
  return true;
}

// Writes into the first unused slot and counts it only on success, so a slot half written by a
// failure is used again by the next call. A full table gives -1.
i32 AddressingEngine10::AddEquation(const EquationKey& key) {
  if (equationCount_ == kMaxEquations) return -1;
  const TileTableEntry& entry = key.entry;
  const TileInfo& tiles = entry.tileInfo;
  const TileModeProperties& mode = GetTileModeProperties(entry.tileMode);
  const u32 bits = 8u << key.sizeLog2;

  OffsetBits offset;
  EquationBlock block = {8, 8, mode.thickness};
  if (!AddMicroTile(entry, bits, &offset)) return -1;
  if (mode.isMacro) {
    const u32 pipes = GetPipeCount(tiles);
    if (!AddMacroTile(entry, pipes, GetPipeBits(tiles, false),
                      Log2(interleaveBytes_) - key.sizeLog2, &offset)) {
      return -1;
    }
    block.width = GetMacroWidth(tiles, pipes);
    block.height = GetMacroHeight(tiles);
    // Each further x bit doubles the width. A macro tile of 128 x 64 elements of 4 bytes covers 32
    // KiB, so X7 is appended and the block becomes 256 x 64.
    while (key.fillsBlock && block.width * block.height * bits / 8 < kBlockBytes) {
      if (!offset.Append(XBit(Log2(block.width)))) return -1;
      block.width *= 2;
    }
  }
  if (!WriteEquation(offset, key.sizeLog2, &equationTable_[equationCount_])) return -1;
  equationBlocks_[equationCount_] = block;
  return i32(equationCount_++);
}

void AddressingEngine10::BuildEquationTable() {
  EquationKey keys[kMaxEquations];
  for (u32 size = 0; size < kElementSizes; ++size) {
    std::ranges::fill(equationIndexTable_[size], -1);
    for (u32 i = 0; i < tileTableCount_; ++i) {
      EquationKey key;
      if (!DescribeEquation(size, i, &key)) continue;
      i32& index = equationIndexTable_[size][i];
      // keys runs parallel to equationTable_, so the place of a key is also the index of its
      // equation. Only the first equationCount_ keys are filled.
      const EquationKey* const known = std::find(keys, keys + equationCount_, key);
      index = known != keys + equationCount_ ? i32(known - keys) : AddEquation(key);
      if (index >= 0) keys[index] = key;
    }
  }
  // The depth entry is among those widened to 64 KiB, so surfaces without whole blocks need a
  // second, unwidened set. It is added last because these equations have no key, and adding them
  // earlier would break the match between keys and table.
  std::ranges::fill(depthEquations_, -1);
  const TileTableEntry& depth = tileTable_[kDepthEntry];
  if (chipClass_ != kChipClassOfOneEquation || !GetTileModeProperties(depth.tileMode).isMacro) {
    return;
  }
  for (u32 size = 0; size < kElementSizes; ++size) {
    depthEquations_[size] = AddEquation({.sizeLog2 = size, .entry = depth});
  }
}

u32 AddressingEngine10::GetEquationTable(const SwizzleEquation** table) const {
  *table = equationTable_;
  return equationCount_;
}

// Gives the index of the surface's equation, or -1 if none was asked for or none fits. The index
// check comes before any table access, as the chosen tile index may be a special value and not an
// entry.
i32 AddressingEngine10::FindEquation(const SurfaceInfoInput& surface,
                                     const SurfaceInfoOutput& out) const {
  const bool isWanted =
      (surface.surfaceFlags & (kSurfaceWantEquation | kSurfaceWantEquationOnly)) != 0;
  const u32 bits = surface.bitsPerPixel;
  if (!isWanted || surface.numSamples >= 2 || out.tileIndex >= kMaxTileEntries || bits < 8 ||
      !std::has_single_bit(bits)) {
    return -1;
  }
  const TileModeProperties& mode = GetTileModeProperties(out.tileMode);
  // Pipe and bank terms hold no slice bit, so in these modes an equation is given for a single
  // slice only.
  if (mode.isMacro && !mode.isFixed) {
    // Whole blocks take other banks than the equation knows.
    const bool hasOtherBanks = chipClass_ > kChipClassOfOneEquation &&
                               (surface.surfaceFlags & kSurfaceWholeBlocks64K) != 0;
    if (surface.numSlices > 1 || hasOtherBanks) return -1;
  }

  // Rows go by the bytes of an element: 32 bits are 4 bytes, which is row 2.
  const u32 size = Log2(bits / 8);
  const bool isDepth = chipClass_ == kChipClassOfOneEquation && out.tileIndex == kDepthEntry &&
                       (surface.surfaceFlags & kSurfaceWholeBlocks64K) == 0;
  return isDepth ? depthEquations_[size] : equationIndexTable_[size][out.tileIndex];
}

}  // namespace roz
