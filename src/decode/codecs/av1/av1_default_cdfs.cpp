/*
 * Fills a set of AV1's default CDFs in the layout of the decoder block. Rows pair a byte offset in
 * the set with a table of values, and Write turns each into the form the block wants. The work is
 * split into common syntax, motion vectors and coefficients, and only for the last does the
 * quantiser context choose among four groups of values. Gaps between the values are not written
 * and keep the zeros of a cleared set.
 */
#include "decode/codecs/av1/av1_default_cdfs.h"

#include <cstddef>

#include "decode/codecs/av1/av1_cdf_tables.h"

namespace roz {
namespace {

constexpr u32 kOne = 32768;  // as a probability

// CDFs of one alphabet. Without values all symbols are equally likely.
struct CdfTable {
  u32 symbols = 0, count = 0;
  const u16* values = nullptr;

  constexpr CdfTable(u32 symbols, u32 count) : symbols(symbols), count(count) {}
  // The tables leave out the last value of a CDF, which would be 32768, so three values stand for
  // four symbols.
  template <size_t kCount, size_t kValues>
  constexpr CdfTable(const u16 (&table)[kCount][kValues])
      : symbols(kValues + 1), count(kCount), values(table[0]) {}
  // The first of four.
  template <size_t kCount, size_t kValues>
  constexpr CdfTable(const u16 (&tables)[kAv1CdfSetCount][kCount][kValues]) : CdfTable(tables[0]) {}

  constexpr u32 GetValueCount() const { return symbols - 1; }
  // Moves on by whole CDFs but keeps the count, so the caller must see that this many are left. A
  // uniform table has no values to move along and cannot be used here.
  constexpr CdfTable Skip(u32 cdfs) const {
    CdfTable rest = *this;
    rest.values += cdfs * GetValueCount();
    return rest;
  }
};

constexpr CdfTable Uniform(u32 symbols, u32 count = 1) { return {symbols, count}; }

// Offsets and distances in bytes. A CDF takes a word for each symbol and one more, unless the
// distance to the next is given.
struct CdfRow {
  u32 offset;
  CdfTable table;
  // Needed where small alphabets lie in slots made for larger ones, as with the palette colours:
  // each size from 2 to 8 has slots of 18 bytes.
  u32 distance = 0;
};

// The block counts down: it wants what is left above each symbol.
void Write(Av1CdfSet* set, const CdfRow& row) {
  const CdfTable& table = row.table;
  // Both ways give words: a distance of 44 bytes is 22, and ten symbols without a distance take
  // 11.
  const u32 distance = row.distance != 0 ? row.distance / 2 : table.symbols + 1;
  for (u32 i = 0; i < table.count; ++i) {
    u16* const to = &set->words[row.offset / 2 + i * distance];
    // The last two words of a CDF are not written. Nothing is left above the last symbol, and the
    // extra word is zero too, so both rely on the cleared set.
    for (u32 j = 0; j < table.GetValueCount(); ++j) {
      // Half the divisor is added to round to the nearest. Four equal symbols give 8192, 16384 and
      // 24576, stored as 24576, 16384 and 8192.
      const u32 value = table.values != nullptr
                            ? table.values[i * table.GetValueCount() + j]
                            : (kOne * (j + 1) + table.symbols / 2) / table.symbols;
      to[j] = u16(kOne - value);
    }
  }
}

// A slot holds its largest alphabet and one word more: 18 bytes are 9 words for 8 symbols, 22
// bytes are 11 words for 10.
constexpr u32 kColorSlot = 18, kPartitionSlot = 22, kTxDepthSlot = 8, kUvModeSlot = 30;
// Five CDFs for each palette size and four for each partition size, so the next size follows after
// 90 or 88 bytes.
constexpr u32 kColorRow = 5 * kColorSlot, kPartitionRow = 4 * kPartitionSlot;

// Types of transforms: sets of types by size of the transform, from 4x4 to 32x32. The first set has
// one type and so no CDFs.
constexpr u32 kTxTypeSlot = 34, kIntraModes = 13;
// Four sizes with 13 modes of 34 bytes make 1768 bytes a set, so set 1 starts at 17940. Sizes
// follow each other without gaps, which lets one uniform row of 2 * kIntraModes CDFs fill two of
// them.
constexpr u32 GetIntraTxOffset(u32 set, u32 size) {
  return 16172 + (set * 4 + size) * kIntraModes * kTxTypeSlot;
}
// Without modes a size is a single slot. The three intra sets end at 21476, where these begin, and
// four sets of 136 bytes end at 22020, the offset of kCflAlpha.
constexpr u32 GetInterTxOffset(u32 set, u32 size) { return 21476 + (set * 4 + size) * kTxTypeSlot; }

// Rows of block-size groups have a first one that no block uses.
constexpr CdfRow kCommonRows[] = {
    {1746, av1::kNewMv},
    {1782, av1::kZeroMv},
    {1794, av1::kRefMv},
    {1830, av1::kDrlMode},
    {1848, av1::kCompoundType},
    {1980, Uniform(2)},
    {1986, av1::kInterIntra},
    {2004, av1::kWedgeInterIntra},
    {2136, av1::kUseObmc},
    {2268, av1::kCompMode},
    {2298, av1::kSingleRef},
    {2406, av1::kCompRefType},
    {2436, av1::kUniCompRef},
    {2490, av1::kCompRef},
    {2544, av1::kCompBwdRef},
    {2580, av1::kTxfmSplit},
    {2706, av1::kSkipMode},
    {2724, av1::kSkip},
    {2742, av1::kIsInter},
    {2766, av1::kHasPaletteY},
    {2928, av1::kHasPaletteUv},
    {2940, av1::kUseFilterIntra},
    {3072, av1::kUseWiener},
    {3078, av1::kUseSgrproj},
    {3084, av1::kUseIntrabc},
    {3426, av1::kSegIdPredicted},
    {3444, av1::kCompoundIdx},
    {3480, av1::kCompGroupIdx},

    {3840, av1::kMotionMode},
    {4016, av1::kRestorationType},
    {4024, av1::kInterpFilter},
    {4152, av1::kTxDepth8, kTxDepthSlot},
    {4176, av1::kTxDepth16, kTxDepthSlot},
    {4200, av1::kTxDepth32, kTxDepthSlot},
    {4224, av1::kTxDepth64, kTxDepthSlot},

    {10556, Uniform(4)},
    {10566, av1::kInterIntraMode},
    {10596, av1::kDeltaQAbs},
    {10606, av1::kDeltaLfAbs},  // one for each of four filters, one for all
    {10616, av1::kDeltaLfAbs},
    {10626, av1::kDeltaLfAbs},
    {10636, av1::kDeltaLfAbs},
    {10646, av1::kDeltaLfAbs},

    {10864, av1::kFilterIntraMode},
    {10996, av1::kPaletteSizeY},
    {11140, av1::kPaletteSizeUv},
    {11284, av1::kAngleDelta},
    {11496, av1::kCompoundMode},
    {11640, av1::kPalette2ColorY, kColorSlot},
    {11640 + 1 * kColorRow, av1::kPalette3ColorY, kColorSlot},
    {11640 + 2 * kColorRow, av1::kPalette4ColorY, kColorSlot},
    {11640 + 3 * kColorRow, av1::kPalette5ColorY, kColorSlot},
    {11640 + 4 * kColorRow, av1::kPalette6ColorY, kColorSlot},
    {11640 + 5 * kColorRow, av1::kPalette7ColorY, kColorSlot},
    {11640 + 6 * kColorRow, av1::kPalette8ColorY, kColorSlot},
    {12270, av1::kPalette2ColorUv, kColorSlot},
    {12270 + 1 * kColorRow, av1::kPalette3ColorUv, kColorSlot},
    {12270 + 2 * kColorRow, av1::kPalette4ColorUv, kColorSlot},
    {12270 + 3 * kColorRow, av1::kPalette5ColorUv, kColorSlot},
    {12270 + 4 * kColorRow, av1::kPalette6ColorUv, kColorSlot},
    {12270 + 5 * kColorRow, av1::kPalette7ColorUv, kColorSlot},
    {12270 + 6 * kColorRow, av1::kPalette8ColorUv, kColorSlot},
    {12900, av1::kCflAlphaSigns},
    {12918, Uniform(8)},
    {12936, av1::kSegmentId},

    {13160, av1::kPartition8, kPartitionSlot},
    {13160 + 1 * kPartitionRow, av1::kPartition16, kPartitionSlot},
    {13160 + 2 * kPartitionRow, av1::kPartition32, kPartitionSlot},
    {13160 + 3 * kPartitionRow, av1::kPartition64, kPartitionSlot},
    {13160 + 4 * kPartitionRow, av1::kPartition128, kPartitionSlot},

    {13792, av1::kYMode},
    {13904, av1::kIntraFrameYMode},
    {14624, av1::kUvModeNoCfl, kUvModeSlot},
    {14624 + kIntraModes * kUvModeSlot, av1::kUvModeCfl, kUvModeSlot},
    {15424, av1::kWedgeIndex},

    {GetIntraTxOffset(1, 0), av1::kIntraTxSet1, kTxTypeSlot},
    {GetIntraTxOffset(1, 2), Uniform(7, 2 * kIntraModes), kTxTypeSlot},
    {GetIntraTxOffset(2, 0), Uniform(5, 2 * kIntraModes), kTxTypeSlot},
    {GetIntraTxOffset(2, 2), av1::kIntraTxSet2, kTxTypeSlot},
    {GetIntraTxOffset(2, 3), Uniform(5, kIntraModes), kTxTypeSlot},
    {GetInterTxOffset(1, 0), av1::kInterTxSet1, kTxTypeSlot},
    {GetInterTxOffset(1, 2), Uniform(16, 2), kTxTypeSlot},
    {GetInterTxOffset(2, 0), Uniform(12, 2), kTxTypeSlot},
    {GetInterTxOffset(2, 2), av1::kInterTxSet2, kTxTypeSlot},
    {GetInterTxOffset(2, 3), Uniform(12), kTxTypeSlot},
    {GetInterTxOffset(3, 0), av1::kInterTxSet3, kTxTypeSlot},
    {22020, av1::kCflAlpha},
};

// The block has 22 CDFs for each kind of eob_extra and uses nine of them.
constexpr u32 kEobExtraOffset = 390, kEobExtraKinds = 10, kEobExtraSlots = 22, kEobExtraUsed = 9,
              kFirstEobExtra = 3, kEobExtraCount = kEobExtraKinds * kEobExtraSlots;

// The tables start at the first quantiser context, and WriteCoefficientCdfs moves them on.
// Distances of 44 and 48 bytes leave a free slot behind each CDF, which the unused rows at 13094
// and 13624 fill.
constexpr CdfRow kCoefficientRows[] = {
    {0, av1::kAllZero},      {1710, av1::kDcSign},        {3520, av1::kCoeffBaseEob},
    {4256, av1::kCoeffBase}, {8456, av1::kCoeffBr},       {10816, av1::kEobPt16},
    {10876, av1::kEobPt32},  {10932, av1::kEobPt64},      {11424, av1::kEobPt128},
    {12992, av1::kEobPt256}, {13072, av1::kEobPt512, 44}, {13600, av1::kEobPt1024, 48},
};
// What the block has besides and never uses.
constexpr CdfRow kUnusedCoefficientRows[] = {
    {kEobExtraOffset, Uniform(2, kEobExtraCount)},
    {13094, Uniform(10, 2), 44},
    {13624, Uniform(11, 2), 48},
};

}  // namespace

void WriteCommonCdfs(Av1CdfSet* set) {
  for (const CdfRow& row : kCommonRows) Write(set, row);
}

void WriteMvCdfs(Av1CdfSet* set) {
  constexpr u32 kContexts = 2, kComponents = 2;
  // Both contexts start with the same values.
  for (u32 context = 0; context < kContexts; ++context) {
    // A context takes 70 bytes: 10 for the joint and 30 for each component, of which the last 10
    // are for kMvFr.
    u32 fractions = 10656 + context * 70;
    Write(set, {fractions, av1::kMvJoint});
    fractions += 10;
    for (u32 component = 0; component < kComponents; ++component, fractions += 30) {
      Write(set, {fractions, av1::kMvClass0Fr[component]});
      Write(set, {fractions + 20, av1::kMvFr[component]});

      // Each pair of context and component has 84 bytes of two-symbol CDFs with 6 bytes each, so
      // ten fit from kMvBit on. The last pair ends at 3426, where the common rows go on.
      const u32 index = context * kComponents + component, bits = 3090 + index * 84;
      Write(set, {bits, av1::kMvSign});
      Write(set, {bits + 6, av1::kMvClass0Hp});
      Write(set, {bits + 12, av1::kMvHp});
      Write(set, {bits + 18, av1::kMvClass0Bit});
      Write(set, {bits + 24, av1::kMvBit});
      Write(set, {13696 + index * 24, av1::kMvClass[component]});
    }
  }
}

void WriteCoefficientCdfs(Av1CdfSet* set, u32 quantizerContext) {
  // These must come first. The uniform row covers all 220 slots of eob_extra, and the last loop
  // puts the real values over some of them; in the other order they would be lost.
  for (const CdfRow& row : kUnusedCoefficientRows) Write(set, row);
  for (const CdfRow& row : kCoefficientRows) {
    // The count is that of one context, so context 2 skips twice as many CDFs. The context must be
    // below 4.
    Write(set, {row.offset, row.table.Skip(quantizerContext * row.table.count), row.distance});
  }
  for (u32 kind = 0; kind < kEobExtraKinds; ++kind) {
    // The values have no unused slots between them: context 1 and kind 2 skip (10 + 2) * 9 = 108
    // CDFs.
    CdfTable table =
        CdfTable(av1::kEobExtra).Skip((quantizerContext * kEobExtraKinds + kind) * kEobExtraUsed);
    // Skip kept the count of the larger table, with which Write would run on into other kinds.
    table.count = kEobExtraUsed;
    // Slots 3 to 11 of each 22 get values. At 6 bytes a slot, kind 0 starts at 408 and kind 1 at
    // 540.
    Write(set, {kEobExtraOffset + (kind * kEobExtraSlots + kFirstEobExtra) * 6, table});
  }
}

}  // namespace roz
