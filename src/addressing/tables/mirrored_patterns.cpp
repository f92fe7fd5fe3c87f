/*
 * Builds at compile time the tables that turn an element's coordinates into an offset inside a
 * block, for the standard, display and volume orders. Extend lists a coordinate bit for each
 * offset bit and goes on past the block's end; BuildMirroredTable copies the block's part into
 * each row and XORs higher bits into the pipe bits. Rows count the element size fastest, then the
 * pipes, then the pipe interleave.
 */
#include "addressing/tables/swizzle_pattern_table.h"

namespace roz {
namespace {

// The coordinate bits of a block from the lowest offset bit up: entries 0 to 7 for each element
// size, then the coordinates take turns without end.
struct BlockOrder {
  // Size n starts with n zeros, since an element of 2^n bytes starts at a multiple of its size.
  const char* firstEntries[kElementSizes];
  std::string_view turns;
};

constexpr BlockOrder kStandard = {
    {"X0 X1 X2 X3 Y0 Y1 Y2 Y3", "0 X0 X1 X2 Y0 Y1 Y2 X3", "0 0 X0 X1 Y0 Y1 Y2 X2",
     "0 0 0 X0 Y0 Y1 X1 X2", "0 0 0 0 Y0 Y1 X0 X1"},
    "YX"};
constexpr BlockOrder kDisplay = {
    {"X0 X1 X2 Y1 Y0 Y2 X3 Y3", "0 X0 X1 X2 Y0 Y1 Y2 X3", "0 0 X0 X1 Y0 Y1 Y2 X2",
     "0 0 0 X0 Y0 X1 X2 Y1", "0 0 0 0 X0 Y0 X1 Y1"},
    "YX"};
// With 1-byte elements the turns make bits 8 to 11 Y2, X3, Z3 and Y3, so a 4 KiB block is 16 x 16
// x 16.
constexpr BlockOrder kVolume = {
    {"X0 X1 Z0 Y0 Z1 Y1 X2 Z2", "0 X0 Z0 Y0 Z1 Y1 X1 Z2", "0 0 X0 Y0 Z0 Y1 X1 Z1",
     "0 0 0 X0 Z0 Y0 X1 Z1", "0 0 0 0 Z0 Y0 X0 Z1"},
    "YXZ"};

constexpr u32 kFirstEntries = 8;
constexpr u32 kExtendedLength = 28;  // the highest partner stands at 27

constexpr std::array<AddrBitSetting, kExtendedLength> Extend(const BlockOrder& order, u32 size) {
  auto row = ParsePattern<kExtendedLength>(order.firstEntries[size]);
  AddrBitSetting used;
  for (u32 bit = 0; bit < kFirstEntries; ++bit) used ^= row[bit];
  for (u32 bit = kFirstEntries; bit < kExtendedLength; ++bit) {
    const char turn = order.turns[(bit - kFirstEntries) % order.turns.size()];
    // A coordinate's used bits have no gap, so one more is its next bit.
    row[bit] = turn == 'X'   ? AddrBitSetting{.x = u16(used.x + 1)}
               : turn == 'Y' ? AddrBitSetting{.y = u16(used.y + 1)}
                             : AddrBitSetting{.z = u16(used.z + 1)};
    used ^= row[bit];
  }
  return row;
}

// InsideBlock drops partners above the block and adds no slice bit, so every block has the same
// layout. With Anywhere the layout can change from block to block, so offsets need coordinates
// within the surface, not within the block.
enum class Partners { Anywhere, InsideBlock };

// The offset bits that choose the pipe also take the bits above them, in mirrored order: the
// highest takes the nearest. Flat surfaces take one partner and a slice bit, volumes two partners.
template <u32 length, u32 rowCount>
constexpr std::array<AddrBitSetting, length * rowCount> BuildMirroredTable(const BlockOrder& order,
                                                                           Partners partners) {
  std::array<AddrBitSetting, length* rowCount> table = {};
  const u32 partnerCount = u32(order.turns.size()) - 1;
  for (u32 row = 0; row < rowCount; ++row) {
    const auto base = Extend(order, row % kElementSizes);
    AddrBitSetting* const entries = &table[row * length];
    std::copy_n(base.begin(), length, entries);

    const u32 group = row / kElementSizes;
    const u32 firstPipeBit = kLeastInterleaveLog2 + group / kPipeCounts;
    // The block may end before the pipe bits do: of a 12-bit offset with pipes from bit 10, two
    // bits are left. Plain tables have only group 0, so no pipe bits, and keep the base order.
    const u32 pipeBits = std::min(group % kPipeCounts, length - firstPipeBit);
    const u32 end = firstPipeBit + pipeBits;
    for (u32 distance = 0; distance < pipeBits; ++distance) {
      AddrBitSetting& entry = entries[end - 1 - distance];
      for (u32 i = 0; i < partnerCount; ++i) {
        // With pipe bits 8 and 9, `end` is 10: for 1-byte kStandard elements bit 9 becomes
        // X4^Y5^Z0 and bit 8 Y4^X5^Z1. Partners lie above all pipe bits, and the block's bits
        // there stay single, so two elements of a block never share an offset.
        const u32 partner = end + distance * partnerCount + i;
        if (partners == Partners::Anywhere || partner < length) entry ^= base[partner];
      }
      // The highest pipe bit takes Z0, so neighbouring slices differ in their pipe; volumes have z
      // bits in their order already.
      if (partnerCount == 1 && partners == Partners::Anywhere) entry ^= ZBit(distance);
    }
  }
  return table;
}

template <const BlockOrder& order, u32 length, u32 rowCount, Partners partners>
constexpr auto kEntries = BuildMirroredTable<length, rowCount>(order, partners);

template <const BlockOrder& order, u32 length, Partners partners = Partners::Anywhere>
constexpr SwizzlePatternTable kByPipes = {kEntries<order, length, kRowsByPipes, partners>.data(),
                                          kRowsByPipes, length};

template <const BlockOrder& order, u32 length>
constexpr SwizzlePatternTable kPlain = {
    kEntries<order, length, kElementSizes, Partners::Anywhere>.data(), kElementSizes, length};

}  // namespace

// constinit fills these before any dynamic initialisation, so other static objects may use them
// while they are constructed. The length is the logarithm of the block's bytes: 8 for 256 bytes,
// 16 for 64 KiB.
constinit const SwizzlePatternTable SwizzlePatterns256bS = kPlain<kStandard, 8>;
constinit const SwizzlePatternTable SwizzlePatterns256bD = kPlain<kDisplay, 8>;
constinit const SwizzlePatternTable SwizzlePatterns4kS = kPlain<kStandard, 12>;
constinit const SwizzlePatternTable SwizzlePatterns4kD = kPlain<kDisplay, 12>;
constinit const SwizzlePatternTable SwizzlePatterns4kSX = kByPipes<kStandard, 12>;
constinit const SwizzlePatternTable SwizzlePatterns4kDX = kByPipes<kDisplay, 12>;
constinit const SwizzlePatternTable SwizzlePatterns64kS = kPlain<kStandard, 16>;
constinit const SwizzlePatternTable SwizzlePatterns64kD = kPlain<kDisplay, 16>;
constinit const SwizzlePatternTable SwizzlePatterns64kST =
    kByPipes<kStandard, 16, Partners::InsideBlock>;
constinit const SwizzlePatternTable SwizzlePatterns64kDT =
    kByPipes<kDisplay, 16, Partners::InsideBlock>;
constinit const SwizzlePatternTable SwizzlePatterns64kSX = kByPipes<kStandard, 16>;
constinit const SwizzlePatternTable SwizzlePatterns64kDX = kByPipes<kDisplay, 16>;

constinit const SwizzlePatternTable VolumePattern4kS = kPlain<kVolume, 12>;
constinit const SwizzlePatternTable VolumePattern4kSX = kByPipes<kVolume, 12>;
constinit const SwizzlePatternTable VolumePattern64kS = kPlain<kVolume, 16>;
constinit const SwizzlePatternTable VolumePattern64kST =
    kByPipes<kVolume, 16, Partners::InsideBlock>;
constinit const SwizzlePatternTable VolumePattern64kSX = kByPipes<kVolume, 16>;

}  // namespace roz
