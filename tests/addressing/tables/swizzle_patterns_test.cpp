/*
 * Checks the swizzle pattern tables, in which a row has one entry for each bit of an element's
 * offset and an entry names the coordinate bits whose XOR gives that bit. One test proves by
 * linear algebra that the block tables' rows are one-to-one, and another compares chosen rows with
 * patterns written as text. The last two tie configurations to row numbers and evaluate a single
 * entry. The tests share no mutable state and can run in any order.
 */
#include "addressing/tables/swizzle_pattern_table.h"

#include <gtest/gtest.h>

#include <vector>

namespace roz {
namespace {

struct NamedTable {
  const char* name;
  const SwizzlePatternTable& table;
};

// The rank test walks only this list, so a new block table has to be added here and to the row
// total at the end of that test. The metadata tables are covered by kKnownRows alone.
const NamedTable kBlockTables[] = {
    {"256bS", SwizzlePatterns256bS},     {"256bD", SwizzlePatterns256bD},
    {"4kS", SwizzlePatterns4kS},         {"4kD", SwizzlePatterns4kD},
    {"4kSX", SwizzlePatterns4kSX},       {"4kDX", SwizzlePatterns4kDX},
    {"64kS", SwizzlePatterns64kS},       {"64kD", SwizzlePatterns64kD},
    {"64kST", SwizzlePatterns64kST},     {"64kDT", SwizzlePatterns64kDT},
    {"64kSX", SwizzlePatterns64kSX},     {"64kDX", SwizzlePatterns64kDX},
    {"64kRX1", SwizzlePatterns64kRX1},   {"64kRX2", SwizzlePatterns64kRX2},
    {"64kRX4", SwizzlePatterns64kRX4},   {"64kRX8", SwizzlePatterns64kRX8},
    {"64kZX1", ZXPattern64k1Sample},     {"64kZX2", ZXPattern64k2Samples},
    {"64kZX4", ZXPattern64k4Samples},    {"64kZX8", ZXPattern64k8Samples},
    {"Volume4kS", VolumePattern4kS},     {"Volume4kSX", VolumePattern4kSX},
    {"Volume64kS", VolumePattern64kS},   {"Volume64kST", VolumePattern64kST},
    {"Volume64kSX", VolumePattern64kSX}, {"Volume64kDX", VolumePattern64kDX}};

// Gives each axis its own 16 bits, so that XOR of two packed values is XOR of the entries. X3^Y3
// becomes 1 << 3 | 1 << 19, or 0x80008.
u64 Pack(const AddrBitSetting& setting) {
  return setting.x | u64(setting.y) << 16 | u64(setting.z) << 32 | u64(setting.s) << 48;
}

// Gaussian elimination over single bits, where XOR is the addition. The vectors are taken by value
// because they are swapped and reduced. Clearing a bit only below its pivot is enough for
// counting. X0, Y0 and X0^Y0 have rank 2, as the third reduces to zero. Once each vector is a
// pivot, the search range is empty and the remaining bits are skipped.
u32 GetRank(std::vector<u64> vectors) {
  u32 rank = 0;
  for (u32 bit = 0; bit < 64; ++bit) {
    const auto pivot = std::find_if(vectors.begin() + rank, vectors.end(),
                                    [&](u64 vector) { return (vector >> bit & 1) != 0; });
    if (pivot == vectors.end()) continue;
    std::swap(vectors[rank], *pivot);
    for (u32 i = rank + 1; i < vectors.size(); ++i) {
      if ((vectors[i] >> bit & 1) != 0) vectors[i] ^= vectors[rank];
    }
    ++rank;
  }
  return rank;
}

// Independent entries give every element of a block an offset of its own.
TEST(SwizzlePatterns, NoTwoElementsOfABlockShareAnOffset) {
  u32 rowCount = 0;
  for (const auto& [name, table] : kBlockTables) {
    for (u32 index = 0; index < table.rowCount; ++index, ++rowCount) {
      // Rows of one configuration follow each other by element size, so the remainder is the log2
      // of the element's bytes.
      const u32 elementBytesLog2 = index % kElementSizes;
      u64 blockBits = 0;
      // The first configuration's row for this element size supplies the coordinate bits that vary
      // inside a block. Other configurations also mix in higher bits, such as X10 in row 100 of
      // 64kDX. Those are constant within a block and must not count towards the rank.
      for (const AddrBitSetting& entry : table.Row(elementBytesLog2)) blockBits |= Pack(entry);

      std::vector<u64> entries;
      for (const AddrBitSetting& entry : table.Row(index))
        entries.push_back(Pack(entry) & blockBits);
      // The lowest offset bits select a byte inside the element, so no coordinate may reach them.
      for (u32 i = 0; i < elementBytesLog2; ++i) EXPECT_EQ(entries[i], 0u) << name << ' ' << index;
      // Row 3 of 4kD has 12 entries, 3 of them zero for 8-byte elements. Rank 9 then means 512
      // different offsets, which fill the 4 KiB.
      EXPECT_EQ(GetRank(entries), table.rowLength - elementBytesLog2) << name << ' ' << index;
    }
  }
  // Catches a table that has lost rows, which the loop would pass over silently. 18 tables have
  // 105 rows, and the 8 with a single configuration have 5.
  EXPECT_EQ(rowCount, 18 * 105u + 8 * 5u);
}

// A row as text, starting with the lowest offset bit, where 0 stands for an entry without
// coordinate bits. The index includes the element size: 68 is 1 * 35 + 6 * 5 + 3, so its elements
// have 8 bytes.
struct KnownRow {
  const char* name;
  const SwizzlePatternTable& table;
  u32 index;
  const char* entries;
};

const KnownRow kKnownRows[] = {
    {"256bS", SwizzlePatterns256bS, 3, "0 0 0 X0 Y0 Y1 X1 X2"},
    {"256bD", SwizzlePatterns256bD, 4, "0 0 0 0 X0 Y0 X1 Y1"},
    {"4kS", SwizzlePatterns4kS, 0, "X0 X1 X2 X3 Y0 Y1 Y2 Y3 Y4 X4 Y5 X5"},
    {"4kD", SwizzlePatterns4kD, 3, "0 0 0 X0 Y0 X1 X2 Y1 Y2 X3 Y3 X4"},
    {"4kSX", SwizzlePatterns4kSX, 30,
     "X0 X1 X2 X3 Y0 Y1 Y2 Y3 X7^Y4^Z3 X4^Y7^Z2 X6^Y5^Z1 X5^Y6^Z0"},
    {"4kDX", SwizzlePatterns4kDX, 68, "0 0 0 X0 Y0 X1 X2 Y1 Y2 X3^Y5^Z2 X5^Y3^Z1 X4^Y4^Z0"},
    {"64kS", SwizzlePatterns64kS, 1, "0 X0 X1 X2 Y0 Y1 Y2 X3 Y3 X4 Y4 X5 Y5 X6 Y6 X7"},
    {"64kD", SwizzlePatterns64kD, 0, "X0 X1 X2 Y1 Y0 Y2 X3 Y3 Y4 X4 Y5 X5 Y6 X6 Y7 X7"},
    {"64kST", SwizzlePatterns64kST, 25, "X0 X1 X2 X3 Y0 Y1 Y2 Y3 Y4 X4 X7^Y5 X5^Y7 X6^Y6 X6 Y7 X7"},
    {"64kDT", SwizzlePatterns64kDT, 13, "0 0 0 X0 Y0 X1 X2 Y1 X4^Y2 X3^Y3 Y3 X4 Y4 X5 Y5 X6"},
    {"64kSX", SwizzlePatterns64kSX, 34,
     "0 0 0 0 Y0 Y1 X0 X1 X7^Y2^Z5 X2^Y7^Z4 X6^Y3^Z3 X3^Y6^Z2 X5^Y4^Z1 X4^Y5^Z0 Y5 X5"},
    {"64kDX", SwizzlePatterns64kDX, 100,
     "X0 X1 X2 Y1 Y0 Y2 X3 Y3 Y4 X4 X10^Y5^Z5 X5^Y10^Z4 X9^Y6^Z3 X6^Y9^Z2 X8^Y7^Z1 X7^Y8^Z0"},
    {"64kRX1", SwizzlePatterns64kRX1, 104,
     "0 0 0 0 X0 Y0 X1 Y1 Y3 X4 X3^Y3^Z3 X4^Y4^Z2 X8^Y5^Z1 X5^Y8^Z0 X7^Y2^Y6 X2^X6^Y7"},
    {"64kRX2", SwizzlePatterns64kRX2, 65,
     "X0 X1 X2 Y1 Y0 Y2 X3 Y4 Y7 X3^Y3^Z4 X4^Y4^Z3 X8^Y5^Z2 X5^Y8^Z1 X7^Y6^Z0 X6^Y7^Z5 S0"},
    {"64kRX4", SwizzlePatterns64kRX4, 31,
     "0 X0 X1 X2 Y0 Y1 Y2 X3 X3^Y3^Z3 X4^Y4^Z2 X8^Y5^Z1 X5^Y8^Z0 X7^Y6^S1 X6^Y7^Z4 Y4 S0"},
    {"64kRX8", SwizzlePatterns64kRX8, 95,
     "X0 X1 X2 Y1 Y0 Y2 X3 Y4 S0 S1 X3^Y3^Z2 X4^Y4^Z1 X7^Y5^Z0 X5^Y7^Z4 X6^Y6^Z3 S2"},
    {"64kZX1", ZXPattern64k1Sample, 33,
     "0 0 0 X0 Y0 X1 Y1 X2 X3^Y3^Z4 X4^Y4^Z3 X8^Y5^Z2 X5^Y8^Z1 X7^Y2^Y6 X6^Y7^Z0 Y3 X4"},
    {"64kZX2", ZXPattern64k2Samples, 34,
     "0 0 0 0 S0 X0 Y0 X1 X3^Y3^Z2 X4^Y4^Z1 X8^Y5^Z0 X5^Y2^Y8 X2^X7^Y6 X6^Y1^Y7 X3 Y4"},
    {"64kZX4", ZXPattern64k4Samples, 100,
     "S0 S1 X0 Y0 X1 Y1 X2 Y2 Y3 X4 X3^Y3^Z3 X4^Y4^Z2 X8^Y5^Z1 X5^Y8^Z0 X7^Y6^Z5 X6^Y7^Z4"},
    {"64kZX8", ZXPattern64k8Samples, 25,
     "S0 S1 S2 X0 Y0 X1 Y1 X2 X3^Y3^Z2 X4^Y4^Z1 X7^Y5^Z0 X5^Y7^Z4 X6^Y6^Z3 X3 Y4 Y2"},
    {"Volume4kS", VolumePattern4kS, 2, "0 0 X0 Y0 Z0 Y1 X1 Z1 Y2 X2 Z2 Y3"},
    {"Volume4kSX", VolumePattern4kSX, 24,
     "0 0 0 0 Z0 Y0 X0 Z1 X4^Y1^Z5 X1^Y4^Z4 X3^Y3^Z2 X2^Y2^Z3"},
    {"Volume64kS", VolumePattern64kS, 0, "X0 X1 Z0 Y0 Z1 Y1 X2 Z2 Y2 X3 Z3 Y3 X4 Z4 Y4 X5"},
    {"Volume64kST", VolumePattern64kST, 29, "0 0 0 0 Z0 Y0 X0 Z1 Y1 X1 Z2 X3^Y2 X2^Y3^Z3 Z3 Y3 X3"},
    {"Volume64kSX", VolumePattern64kSX, 104,
     "0 0 0 0 Z0 Y0 X0 Z1 Y1 X1 X7^Y7^Z2 X6^Y2^Z7 X2^Y6^Z6 X5^Y5^Z3 X4^Y3^Z5 X3^Y4^Z4"},
    {"Volume64kDX", VolumePattern64kDX, 104,
     "0 0 0 0 X0 Z0 Y0 Z1 Y2 X3 X3^Y3 X1^X4^Y4 X8^Y5^Z2 X5^Y1^Y8 X2^X7^Y6 X6^Y7^Z3"},
    {"MetaZX32", MetaPattern64kZX32, 59,
     "0 0 0 X3 Y4 Y6 X7 Y7 X8 Y8 X3^Y3^Z2 X4^Y4^Z1 X7^Y5^Z0 X5^Y7 X6^Y6 X9 Y9"},
    {"MetaZX4", MetaPattern64kZX4, 95,
     "X3 Y4 X7 Y7 X8 Y8 X9 Y9 X10 Y10 X11 X3^Y3^Z4 X4^Y4^Z3 X8^Y5^Z2 X5^Y8^Z1 X7^Y6 X6^Y7^Z0"},
    {"MetaRX", MetaPattern64kRX, 99,
     "0 X3 Y4 X7 Y7 X8 Y8 X2 Y2 X9 X3^Y3^Z3 X4^Y4^Z2 X8^Y5^Z1 X5^Y8^Z0 X7^Y2^Y6 X2^X6^Y7"},
    {"MetaRXUnaligned", MetaPattern64kRX, 110, "0 X3^Y3 X4^Y4 X5 Y5 X6 Y6 X7 Y7 X8 Y8 X9 Y9"}};

TEST(SwizzlePatterns, KnownRowsOfManyConfigurations) {
  for (const KnownRow& row : kKnownRows) {
    const auto expected = ParsePattern<18>(row.entries);
    const SwizzlePattern entries = row.table.Row(row.index);
    // Must come before the comparison, because an index outside the table yields an empty row and
    // std::equal accepts an empty range. The comparison reads rowLength entries of the parsed
    // text, so 18 has to be at least the longest row.
    ASSERT_EQ(entries.size(), row.table.rowLength) << row.name;
    EXPECT_TRUE(std::equal(entries.begin(), entries.end(), expected.begin())) << row.name;
  }
}

TEST(SwizzlePatterns, OneConfigurationHasOneRow) {
  EXPECT_EQ(GetPatternRowIndex(8, 0, 0), 0u);
  EXPECT_EQ(GetPatternRowIndex(9, 5, 4), 64u);
  EXPECT_EQ(GetPatternRowIndex(10, 6, 4), 104u);
  // Rows 59, 99 and 110 are also spelled out in kKnownRows, which links these configurations to
  // their contents.
  EXPECT_EQ(GetDepthMetaRowIndex(9, 5, 3), 59u);
  EXPECT_EQ(GetColourMetaRowIndex(9, 6, true, 4), 99u);
  EXPECT_EQ(GetColourMetaRowIndex(10, 5, false, 0), 110u);

  // Configurations that the hardware word allows but no table covers
  EXPECT_TRUE(SwizzlePatterns64kSX.Row(GetPatternRowIndex(11, 0, 0)).empty());
  // Plain arithmetic would give 5 here, a valid row of the next configuration, so the index
  // function has to reject the element size itself.
  EXPECT_TRUE(SwizzlePatterns64kSX.Row(GetPatternRowIndex(8, 0, 5)).empty());
  EXPECT_TRUE(MetaPattern64kZX32.Row(GetDepthMetaRowIndex(8, 0, 4)).empty());
  EXPECT_TRUE(SwizzlePatterns64kS.Row(5).empty());
}

// Sets the entry's four bits one after another, so the result alternates 1, 0, 1, 0. The last call
// sets every bit except those four and expects 0, which shows that other bits have no influence.
TEST(SwizzlePatterns, EntryIsTheParityOfItsBits) {
  const AddrBitSetting entry = ParsePattern<1>("X3^Y3^Z0^S1")[0];
  EXPECT_EQ(entry.Evaluate(8, 0, 0, 0), 1u);
  EXPECT_EQ(entry.Evaluate(8, 8, 0, 0), 0u);
  EXPECT_EQ(entry.Evaluate(8, 8, 1, 0), 1u);
  EXPECT_EQ(entry.Evaluate(8, 8, 1, 2), 0u);
  EXPECT_EQ(entry.Evaluate(~8u, ~8u, ~1u, ~2u), 0u);
}

}  // namespace
}  // namespace roz
