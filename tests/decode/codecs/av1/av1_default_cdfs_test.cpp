#include "decode/codecs/av1/av1_default_cdfs.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/decode/codecs/checksum.h"

namespace roz {
namespace {

Av1CdfSet MakeSet(u32 quantizerContext) {
  Av1CdfSet set = {};
  WriteCommonCdfs(&set);
  WriteMvCdfs(&set);
  WriteCoefficientCdfs(&set, quantizerContext);
  return set;
}

struct Row {
  const char* name;
  u32 offset;
  std::vector<u16> words;
};

// Of the first quantiser context.
const Row kRows[] = {
    {"all_zero", 0, {32768 - 31849, 0, 0}},
    {"eob_extra, unused", 390, {16384, 0, 0, 16384, 0, 0, 16384, 0, 0}},
    {"eob_extra, context 0", 390 + 3 * 6, {32768 - 16961, 0, 0}},
    {"new_mv", 1746, {32768 - 24035, 0, 0}},
    {"compound_type", 1848, {16384, 0, 0, 16384, 0, 0, 16384, 0, 0, 32768 - 23431, 0, 0}},
    {"interintra, unused and first", 1980, {16384, 0, 0, 32768 - 26887, 0, 0}},
    {"behind has_palette_y", 2892, std::vector<u16>(18)},
    {"tx_depth 8x8", 4152, {32768 - 19968, 0, 0, 0}},
    {"interintra_mode, unused", 10556, {24576, 16384, 8192, 0, 0}},
    {"delta_lf_abs", 10646, {32768 - 28160, 32768 - 32120, 32768 - 32677, 0, 0}},
    {"mv_joint", 10656, {28672, 32768 - 11264, 32768 - 19328, 0, 0}},
    {"alike", 12918, {28672, 24576, 20480, 16384, 12288, 8192, 4096, 0, 0}},
    {"eob_pt_512, unused", 13094, {29491, 26214, 22938, 19661, 16384, 13107, 9830, 6554, 3277, 0}},
    {"intra_tx_type, one type", 16172, std::vector<u16>(4 * 13 * 17)},
    {"intra_tx_type, seven alike",
     19708 - 2 * 13 * 34,
     {28087, 23406, 18725, 14043, 9362, 4681, 0}},
    {"inter_tx_type, two types", 21476 + 12 * 34, {16384, 0, 0}},
    {"behind all", 22224, std::vector<u16>(152)},
};

TEST(Av1DefaultCdfs, RowsStandWhereTheBlockReadsThem) {
  const Av1CdfSet set = MakeSet(0);
  for (const Row& row : kRows) {
    SCOPED_TRACE(row.name);
    EXPECT_TRUE(std::equal(row.words.begin(), row.words.end(), &set.words[row.offset / 2]));
  }
}

// Checksums of sets that were put together from the published tables by other means.
TEST(Av1DefaultCdfs, WholeSets) {
  const u32 expected[kAv1CdfSetCount] = {0x309F8D38, 0x7B107971, 0x1967D06C, 0x482553EC};
  for (u32 context = 0; context < kAv1CdfSetCount; ++context) {
    EXPECT_EQ(GetChecksum(MakeSet(context)), expected[context]) << context;
  }
}

}  // namespace
}  // namespace roz
