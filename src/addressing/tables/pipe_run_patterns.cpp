/*
 * Builds, at compile time, the layouts of 64 KB blocks as rows of 16 settings, one for each bit of
 * the offset inside a block. Strings give the settings that don't choose the pipe;
 * BuildPipeEntries makes the others, and BuildPipeRunTable sets them into the row from the bit of
 * the pipe interleave up. A layout thus grows into 105 rows, for 3 interleaves, 7 pipe counts and
 * 5 element sizes, in the order in which GetPatternRowIndex counts them. The tables exported at
 * the end only point into those arrays. Strings and rows are bound by a count: the tail for 2^n
 * pipes names 8 - n bits.
 */
#include "addressing/tables/pipe_entries.h"

namespace roz {
namespace {

// An offset inside 64 KB has 16 bits.
constexpr u32 kRowLength = 16;
constexpr u32 kFirstEntries = 8;

// What the pipe entries leave of entries 8 to 15, by pipe count and element size. Each pipe entry
// stands for one bit of the block, which no other entry then names.
using Tails = const char* [kPipeCounts][kElementSizes];

// One kind of surface. The arrays are indexed by the logarithm of the element's bytes, so index 2
// is for 4-byte elements.
struct PipeRunLayout {
  const char* firstEntries[kElementSizes];  // 0 to 7
  // Bits for single pipe entries, by place. With two colour samples and 16-byte elements S0, Y2
  // and X2 stand at places 3, 4 and 5, and kColourTails2 drops S0 from 16 pipes on, Y2 from 32 and
  // X2 at 64. A change here needs the matching change in the tails, or a bit is named twice or not
  // at all.
  const char* spares[kElementSizes];
  // Falls by one with each doubling of the samples, from 6 to 3, and is 0 for volumes.
  u32 slicesToZero;
  // A reference, so the tails need static storage for the layout to be a constant expression.
  const Tails& tails;
};

// clang-format off
constexpr Tails kOneSampleTails = {
    {"Y4 X4 Y5 X5 Y6 X6 Y7 X7", "Y3 X4 Y4 X5 Y5 X6 Y6 X7", "Y3 X3 Y4 X4 Y5 X5 Y6 X6",
     "Y2 X3 Y3 X4 Y4 X5 Y5 X6", "Y2 X2 Y3 X3 Y4 X4 Y5 X5"},
    {"X4 Y5 X5 Y6 X6 Y7 X7", "X4 Y4 X5 Y5 X6 Y6 X7", "X3 Y4 X4 Y5 X5 Y6 X6",
     "X3 Y2 X4 Y4 X5 Y5 X6", "X2 Y2 X3 Y4 X4 Y5 X5"},
    {"Y5 X5 Y6 X6 Y7 X7", "Y4 X5 Y5 X6 Y6 X7", "Y3 X4 Y5 X5 Y6 X6", "Y2 X3 Y4 X5 Y5 X6",
     "Y2 X2 Y3 X4 Y5 X5"},
    {"X5 Y6 X6 Y7 X7", "X4 Y5 X6 Y6 X7", "X3 Y4 X5 Y6 X6", "X3 Y2 X4 Y5 X6", "X2 Y2 X3 Y4 X5"},
    {"Y6 X6 Y7 X7", "Y4 X6 Y6 X7", "Y3 X4 Y6 X6", "Y2 X3 Y4 X6", "Y2 X2 Y3 X4"},
    {"X6 Y7 X7", "X4 Y6 X7", "X3 Y4 X6", "Y2 X3 Y4", "X2 Y3 X4"},
    {"Y7 X7", "Y4 X7", "Y3 X4", "Y3 X4", "Y3 X4"}};

// With one pipe the sample bit is the last entry: S0 is bit 15 of the offset, so the two samples
// of an element lie 32 KB apart.
constexpr Tails kColourTails2 = {
    {"Y4 X4 Y5 X5 Y6 X6 Y7 S0", "Y3 X4 Y4 X5 Y5 X6 Y6 S0", "Y3 X3 Y4 X4 Y5 X5 Y6 S0",
     "Y2 X3 Y3 X4 Y4 X5 Y5 S0", "Y2 X2 Y3 X3 Y4 X4 Y5 S0"},
    {"X4 Y5 X5 Y6 X6 Y7 S0", "X4 Y4 X5 Y5 X6 Y6 S0", "X3 Y4 X4 Y5 X5 Y6 S0",
     "X3 Y2 X4 Y4 X5 Y5 S0", "X2 Y2 X3 Y4 X4 Y5 S0"},
    {"Y5 X5 Y6 X6 Y7 S0", "Y4 X5 Y5 X6 Y6 S0", "Y3 X4 Y5 X5 Y6 S0", "Y2 X3 Y4 X5 Y5 S0",
     "Y2 X2 Y3 X4 Y5 S0"},
    {"X5 Y6 X6 Y7 S0", "X4 Y5 X6 Y6 S0", "X3 Y4 X5 Y6 S0", "X3 Y2 X4 Y5 S0", "X2 Y2 X3 Y4 S0"},
    {"Y6 X6 Y7 S0", "Y4 X6 Y6 S0", "Y3 X4 Y6 S0", "Y2 X3 Y4 S0", "Y2 X2 Y3 X4"},
    {"X6 Y7 S0", "X4 Y6 S0", "X3 Y4 S0", "Y2 X3 Y4", "X2 Y3 X4"},
    {"Y7 S0", "Y4 S0", "Y3 X4", "X3 Y4", "Y3 X4"}};

// A row can't be had by cutting the one above it. For 16-byte elements the tail for 2 pipes leaves
// out Y3; the one for 4 pipes names Y3 again and leaves out X3 and Y4.
constexpr Tails kColourTails4 = {
    {"Y4 X4 Y5 X5 Y6 X6 S0 S1", "Y3 X4 Y4 X5 Y5 X6 S0 S1", "Y3 X3 Y4 X4 Y5 X5 S0 S1",
     "Y2 X3 Y3 X4 Y4 X5 S0 S1", "Y2 X2 Y3 X3 Y4 X4 S0 S1"},
    {"X4 Y5 X5 Y6 X6 S0 S1", "X4 Y4 X5 Y5 X6 S0 S1", "X3 Y4 X4 Y5 X5 S0 S1",
     "X3 Y2 X4 Y4 X5 S0 S1", "X2 Y2 X3 Y4 X4 S0 S1"},
    {"Y5 X5 Y6 X6 S0 S1", "Y4 X5 Y5 X6 S0 S1", "Y3 X4 Y5 X5 S0 S1", "Y2 X3 Y4 X5 S0 S1",
     "Y2 X2 Y3 X4 S0 S1"},
    {"X5 Y6 X6 S0 S1", "X4 Y5 X6 S0 S1", "X3 Y4 X5 S0 S1", "Y2 X3 Y4 S0 S1", "X2 Y2 X3 Y4 S0"},
    {"Y6 X6 S0 S1", "Y4 X6 S0 S1", "Y3 X4 S0 S1", "Y2 X3 Y4 S0", "Y2 X2 Y3 X4"},
    {"X6 S0 S1", "Y4 S0 S1", "X3 Y4 S0", "Y2 X3 Y4", "X2 Y3 X4"},
    {"S0 S1", "Y4 S0", "Y3 X4", "X3 Y4", "Y3 X4"}};

// Three sample bits leave fewer for the position: a block of 16-byte elements measures 16 x 32
// here, against 64 x 64 with one sample.
constexpr Tails kColourTails8 = {
    {"Y4 X4 Y5 X5 Y6 S0 S1 S2", "Y3 X4 Y4 X5 Y5 S0 S1 S2", "Y3 X3 Y4 X4 Y5 S0 S1 S2",
     "Y2 X3 Y3 X4 Y4 S0 S1 S2", "Y2 X2 Y3 X3 Y4 S0 S1 S2"},
    {"X4 Y5 X5 Y6 S0 S1 S2", "X4 Y4 X5 Y5 S0 S1 S2", "X3 Y4 X4 Y5 S0 S1 S2",
     "X3 Y2 X4 Y4 S0 S1 S2", "X2 Y2 X3 Y4 S0 S1 S2"},
    {"Y5 X5 Y6 S0 S1 S2", "Y4 X5 Y5 S0 S1 S2", "Y3 X4 Y5 S0 S1 S2", "Y2 X3 Y4 S0 S1 S2",
     "X2 Y2 X3 S0 S1 S2"},
    {"X5 Y6 S0 S1 S2", "X4 Y5 S0 S1 S2", "X3 Y4 S0 S1 S2", "Y2 X3 Y4 S0 S1", "X2 Y2 X3 S0 S1"},
    {"Y6 S0 S1 S2", "Y4 S0 S1 S2", "Y3 X4 S0 S1", "Y2 X3 Y4 S0", "X2 Y2 X3 S0"},
    {"S0 S1 S2", "Y4 S0 S1", "X3 Y4 S0", "Y2 X3 Y4", "X2 Y2 X3"},
    {"S0 S1", "Y4 S0", "Y3 X4", "X3 Y4", "Y2 X3"}};

// Depth samples stand among the first entries, so these tails name positions only. They also take
// up the low bits that the samples push out, such as Y2 for 4-byte elements.
constexpr Tails kDepthTails2 = {
    {"Y3 Y4 X4 Y5 X5 Y6 X6 Y7", "Y3 X3 Y4 X4 Y5 X5 Y6 X6", "Y3 X3 Y4 X4 Y5 X5 Y6 Y2",
     "X2 Y3 X3 Y4 X4 Y5 X5 Y2", "Y2 X2 Y3 X3 Y4 X4 Y5 Y1"},
    {"Y4 X4 Y5 X5 Y6 X6 Y7", "X3 Y4 X4 Y5 X5 Y6 X6", "X3 Y4 X4 Y5 X5 Y6 Y2",
     "X2 X3 Y4 X4 Y5 X5 Y2", "X2 Y2 X3 Y4 X4 Y5 Y1"},
    {"Y4 Y5 X5 Y6 X6 Y7", "Y3 X4 Y5 X5 Y6 X6", "Y3 X4 Y5 X5 Y6 Y2", "X2 Y3 X4 Y5 X5 Y2",
     "Y2 X2 Y3 X4 Y5 Y1"},
    {"Y4 X5 Y6 X6 Y7", "X3 Y4 X5 Y6 X6", "X3 Y4 X5 Y6 Y2", "X2 X3 Y4 X5 Y2", "X2 Y2 X3 Y4 Y1"},
    {"Y4 Y6 X6 Y7", "Y3 X4 Y6 X6", "Y3 X4 Y6 Y2", "X2 Y3 X4 Y2", "Y1 X3 Y4 X2"},
    {"Y4 X6 Y7", "X3 Y4 X6", "X3 Y4 Y2", "Y3 X4 X2", "X3 Y4 Y1"},
    {"Y4 Y7", "Y3 X4", "X3 Y4", "Y3 X4", "X3 Y4"}};

constexpr Tails kDepthTails4 = {
    {"Y3 X3 Y4 X4 Y5 X5 Y6 X6", "X3 Y3 X4 Y4 X5 Y5 X6 Y2", "Y3 X3 Y4 X4 Y5 X5 Y2 X2",
     "Y2 X3 Y3 X4 Y4 X5 Y1 X2", "Y2 X2 Y3 X3 Y4 X4 Y1 X1"},
    {"X3 Y4 X4 Y5 X5 Y6 X6", "X3 X4 Y4 X5 Y5 X6 Y2", "X3 Y4 X4 Y5 X5 X2 Y2",
     "X3 Y2 X4 Y4 X5 X2 Y1", "X2 Y2 X3 Y4 X4 X1 Y1"},
    {"Y3 X4 Y5 X5 Y6 X6", "X3 Y4 X5 Y5 X6 Y2", "Y3 X4 Y5 X5 Y2 X2", "Y2 X3 Y4 X5 Y1 X2",
     "Y2 X2 Y3 X4 Y1 X1"},
    {"X3 Y4 X5 Y6 X6", "X3 X4 Y5 X6 Y2", "X3 Y4 X5 X2 Y2", "Y2 X3 Y4 Y1 X2", "X2 Y3 X4 X1 Y1"},
    {"Y3 X4 Y6 X6", "X3 Y4 X6 Y2", "Y3 X4 Y2 X2", "Y3 X4 Y1 X2", "Y3 X4 Y1 X2"},
    {"X3 Y4 X6", "X3 Y4 Y2", "Y3 X4 X2", "Y3 X4 X2", "Y3 X4 X2"},
    {"Y3 X4", "Y3 X4", "Y3 X4", "Y3 X4", "Y3 X4"}};

// With 16-byte elements the byte and the sample fill bits 0 to 6. X0 is then the one position bit
// among the first entries, and Y0, Y1 and X1 end the one-pipe tail.
constexpr Tails kDepthTails8 = {
    {"Y3 X3 Y4 X4 Y5 X5 Y6 Y2", "Y3 X3 Y4 X4 Y5 X5 Y2 X2", "Y3 X3 Y4 X4 Y5 Y1 Y2 X2",
     "X2 Y3 X3 Y4 X4 Y1 X1 Y2", "Y2 X2 Y3 X3 Y4 Y0 Y1 X1"},
    {"X3 Y4 X4 Y5 X5 Y6 Y2", "X3 Y4 X4 Y5 X5 X2 Y2", "X3 Y4 X4 Y5 Y1 X2 Y2",
     "Y2 X3 Y4 X4 X1 Y1 X2", "X2 Y2 X3 Y4 Y0 X1 Y1"},
    {"Y3 X4 Y5 X5 Y6 Y2", "Y3 X4 Y5 X5 Y2 X2", "Y3 X4 Y5 Y1 Y2 X2", "X2 Y3 X4 Y1 X1 Y2",
     "X2 Y2 X3 Y0 X1 Y1"},
    {"X3 Y4 X5 Y6 Y2", "X3 Y4 X5 X2 Y2", "X3 Y4 Y1 X2 Y2", "Y3 X4 X1 Y1 X2", "Y2 X3 X1 Y1 X2"},
    {"Y3 X4 Y6 Y2", "Y3 X4 Y2 X2", "X3 Y4 X2 Y1", "Y3 X4 Y1 X2", "X3 Y1 X2 Y2"},
    {"X3 Y4 Y2", "Y3 X4 X2", "X3 Y4 Y1", "Y3 X4 X2", "X3 X2 Y1"},
    {"X3 Y4", "Y3 X4", "X3 Y4", "Y3 X4", "X3 Y1"}};

// The Z bits put several slices into a block: 64 x 32 x 32 elements of one byte, or 16 x 16 x 16
// of 16 bytes.
constexpr Tails kVolumeTails = {
    {"Y2 X3 Z3 Y3 X4 Z4 Y4 X5", "Y2 X2 Z3 Y3 X3 Z4 Y4 X4", "Y2 X2 Z2 Y3 X3 Z3 Y4 X4",
     "Y1 X2 Z2 Y2 X3 Z3 Y3 X4", "Y1 X1 Z2 Y2 X2 Z3 Y3 X3"},
    {"X3 Z3 Y2 X4 Z4 Y4 X5", "X2 Z3 Y2 X3 Z4 Y4 X4", "X2 Z2 Y2 X3 Z3 Y4 X4",
     "X2 Z2 Y1 X3 Z3 Y2 X4", "X1 Z2 Y1 X2 Z3 Y2 X3"},
    {"Z3 Y2 X3 Z4 Y4 X5", "Z3 Y2 X2 Z4 Y3 X4", "Z2 Y2 X2 Z3 Y3 X4", "Z2 Y1 X2 Z3 Y2 X3",
     "Z2 Y1 X2 Z3 Y2 X3"},
    {"Z3 Y2 X3 Z4 Y4", "Y2 X2 Z4 Y3 X4", "Y2 X2 Z3 Y3 X4", "Y1 X2 Z3 Y2 X3", "Y1 X2 Z3 Y2 X3"},
    {"Z3 Y3 X4 Z4", "X2 Z4 Y3 X4", "X2 Z3 Y3 X4", "X2 Z3 Y2 X3", "X2 Z3 Y2 X3"},
    {"Y3 X4 Z4", "Z4 Y3 X4", "Z3 Y3 X4", "Z3 Y2 X3", "Z3 Y2 X3"},
    {"Y3 X4", "Y3 X4", "Y3 X4", "Y2 X3", "Y2 X3"}};
// clang-format on

// Colour targets share their first entries with display surfaces.
constexpr PipeRunLayout MakeColourLayout(const std::array<const char*, kElementSizes>& spares,
                                         u32 slicesToZero, const Tails& tails) {
  // The leading zeros are the bits of the byte inside an element, two of them for 4-byte elements.
  // They make the offset of an element a multiple of its size.
  return {{"X0 X1 X2 Y1 Y0 Y2 X3 Y3", "0 X0 X1 X2 Y0 Y1 Y2 X3", "0 0 X0 X1 Y0 Y1 Y2 X2",
           "0 0 0 X0 Y0 X1 X2 Y1", "0 0 0 0 X0 Y0 X1 Y1"},
          {spares[0], spares[1], spares[2], spares[3], spares[4]},
          slicesToZero,
          tails};
}

constexpr PipeRunLayout kColour1 =
    MakeColourLayout(std::to_array(kOneSampleSpares), 6, kOneSampleTails);
constexpr PipeRunLayout kColour2 =
    MakeColourLayout({"", "", "0 0 0 0 0 S0", "0 0 0 0 S0 Y2", "0 0 0 S0 Y2 X2"}, 5, kColourTails2);
constexpr PipeRunLayout kColour4 = MakeColourLayout(
    {"", "0 0 0 0 S1", "0 0 0 0 S1 S0", "0 0 S1 0 S0 Y2", "0 0 S1 S0 Y2 X2"}, 4, kColourTails4);
constexpr PipeRunLayout kColour8 = MakeColourLayout(
    {"0 0 0 0 0 S2", "0 0 0 0 S2 S1", "0 0 0 S2 S1 S0", "0 0 S2 S1 S0 Y2", "0 0 S2 S1 S0 X2"}, 3,
    kColourTails8);

// Can share the tails of kColour1, because for each element size both name the same bits in
// entries 0 to 7, just in another order.
constexpr PipeRunLayout kDepth1 = {
    {"X0 Y0 X1 Y1 X2 Y2 X3 Y3", "0 X0 Y0 X1 Y1 X2 Y2 X3", "0 0 X0 Y0 X1 Y1 X2 Y2",
     "0 0 0 X0 Y0 X1 Y1 X2", "0 0 0 0 X0 Y0 X1 Y1"},
    {"", "", "", kOneSampleSpares[3], kOneSampleSpares[4]},
    6,
    kOneSampleTails};
// The sample stands right above the byte bits. With 4-byte elements S0 is bit 2, so sample 1
// follows sample 0 after 4 bytes.
constexpr PipeRunLayout kDepth2 = {
    {"S0 X0 Y0 X1 Y1 X2 Y2 X3", "0 S0 X0 Y0 X1 Y1 X2 Y2", "0 0 S0 X0 Y0 X1 Y1 X2",
     "0 0 0 S0 X0 Y0 X1 Y1", "0 0 0 0 S0 X0 Y0 X1"},
    {"", "", "0 0 0 0 0 Y2", "0 0 0 0 Y2 X2", "0 0 0 Y2 X2 Y1"},
    5,
    kDepthTails2};
constexpr PipeRunLayout kDepth4 = {
    {"S0 S1 X0 Y0 X1 Y1 X2 Y2", "0 S0 S1 X0 Y0 X1 Y1 X2", "0 0 S0 S1 X0 Y0 X1 Y1",
     "0 0 0 S0 S1 X0 Y0 X1", "0 0 0 0 S0 S1 X0 Y0"},
    {"", "0 0 0 0 Y2", "0 0 0 0 Y2 X2", "0 0 Y2 0 Y1 X2", "0 0 Y2 X1 Y1 X2"},
    4,
    kDepthTails4};
constexpr PipeRunLayout kDepth8 = {
    {"S0 S1 S2 X0 Y0 X1 Y1 X2", "0 S0 S1 S2 X0 Y0 X1 Y1", "0 0 S0 S1 S2 X0 Y0 X1",
     "0 0 0 S0 S1 S2 X0 Y0", "0 0 0 0 S0 S1 S2 X0"},
    {"0 0 0 0 0 Y2", "0 0 0 0 Y2 X2", "0 0 0 Y2 X2 Y1", "0 0 Y2 X1 Y1 X2", "0 0 Y0 X1 Y2 X2"},
    3,
    kDepthTails8};

constexpr PipeRunLayout kVolumeDisplay = {
    {"X0 X1 Z0 Y0 Y1 Z1 X2 Z2", "0 X0 Z0 Y0 X1 Z1 Y1 Z2", "0 0 X0 Y0 X1 Z0 Y1 Z1",
     "0 0 0 X0 Y0 Z0 X1 Z1", "0 0 0 0 X0 Z0 Y0 Z1"},
    {"0 0 Y2 0 Z3 Z4", "0 0 Z3 Y2 X2 Z4", "0 0 Z2 Y2 X2 Z3", "0 0 Z2 Y1 X2 Z3", "0 X1 Z2 Y1 X2 Z3"},
    0,
    kVolumeTails};

// The pipe entries stand together from the bit of the pipe interleave up; all others keep their
// order around them.
constexpr std::array<AddrBitSetting, kRowLength * kRowsByPipes> BuildPipeRunTable(
    const PipeRunLayout& layout) {
  // The pointer runs through the table without gaps: a row takes 8 first entries and 8 more, which
  // the tail and the pipes share.
  std::array<AddrBitSetting, kRowLength* kRowsByPipes> table = {};
  AddrBitSetting* next = table.data();
  for (u32 row = 0; row < kRowsByPipes; ++row) {
    // The inverse of GetPatternRowIndex. Row 47 has size 2 and group 9, which is 4 pipes (9 % 7 =
    // 2) and a first pipe bit of 8 + 9 / 7 = 9, an interleave of 512 bytes.
    const u32 size = row % kElementSizes, group = row / kElementSizes;
    const u32 pipeCountLog2 = group % kPipeCounts;
    const u32 firstPipeBit = kLeastInterleaveLog2 + group / kPipeCounts;

    auto first = ParsePattern<kFirstEntries>(layout.firstEntries[size]);
    // Together with the one-pipe tail these name each bit of the block once, so the exclusive or
    // gathers them all; a bit named twice would cancel out. This has to come before entry 7 may
    // turn into Y4: the one-pipe tail names Y4 too, and both Y3 and Y4 would be lost.
    AddrBitSetting blockBits;
    for (const AddrBitSetting& entry : first) blockBits ^= entry;
    for (const AddrBitSetting& entry : ParsePattern<kFirstEntries>(layout.tails[0][size])) {
      blockBits ^= entry;
    }
    const PipeEntries pipes =
        BuildPipeEntries(pipeCountLog2, blockBits,
                         ParsePattern<kMaxPipeEntries>(layout.spares[size]), layout.slicesToZero);
    // Holds 8 - pipeCountLog2 settings from the string; the places after them are unused and are
    // left off below.
    const auto tail = ParsePattern<kFirstEntries>(layout.tails[pipeCountLog2][size]);

    // Where entry 7 is Y3, the first pipe entry stands for it.
    if (pipeCountLog2 != 0 && first.back() == YBit(3)) first.back() = YBit(4);
    next = std::copy(first.begin(), first.end(), next);
    // Tail entries that lie below the pipe bits: none for 256 bytes, one for 512, two for 1024. In
    // row 47 of kColour1 Y3 becomes bit 8, the pipe entries bits 9 and 10, and X4 Y5 X5 Y6 X6 bits
    // 11 to 15.
    next = std::copy_n(tail.begin(), firstPipeBit - kFirstEntries, next);
    next = std::copy_n(pipes.begin(), pipeCountLog2, next);
    // Leaves off the unused end. With 64 pipes and 1024 bytes nothing remains to copy, as both
    // tail entries already stand below the pipes.
    next =
        std::copy(tail.begin() + (firstPipeBit - kFirstEntries), tail.end() - pipeCountLog2, next);
  }
  return table;
}

// One array of static storage for each layout, so that the pointer in kTable stays valid.
template <const PipeRunLayout& layout>
constexpr auto kEntries = BuildPipeRunTable(layout);

template <const PipeRunLayout& layout>
constexpr SwizzlePatternTable kTable = {kEntries<layout>.data(), kRowsByPipes, kRowLength};

}  // namespace

// constinit stops the build if a table would need code at load time, so other initialisers can use
// the tables in whatever order they run.
constinit const SwizzlePatternTable SwizzlePatterns64kRX1 = kTable<kColour1>;
constinit const SwizzlePatternTable SwizzlePatterns64kRX2 = kTable<kColour2>;
constinit const SwizzlePatternTable SwizzlePatterns64kRX4 = kTable<kColour4>;
constinit const SwizzlePatternTable SwizzlePatterns64kRX8 = kTable<kColour8>;

constinit const SwizzlePatternTable ZXPattern64k1Sample = kTable<kDepth1>;
constinit const SwizzlePatternTable ZXPattern64k2Samples = kTable<kDepth2>;
constinit const SwizzlePatternTable ZXPattern64k4Samples = kTable<kDepth4>;
constinit const SwizzlePatternTable ZXPattern64k8Samples = kTable<kDepth8>;

constinit const SwizzlePatternTable VolumePattern64kDX = kTable<kVolumeDisplay>;

}  // namespace roz
