#include "encode/xep/header/rbsp_bit_writer.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace roz {
namespace {

std::string GetBits(std::span<const u8> bytes, u32 count) {
  std::string bits;
  for (u32 i = 0; i < count; ++i) bits += bytes[i / 8] >> (7 - i % 8) & 1 ? '1' : '0';
  return bits;
}

TEST(RbspBitWriter, WritesExpGolombCodes) {
  u8 bytes[32];
  ByteBufferByteSink sink(bytes);
  RbspBitWriter writer(sink);
  writer.PutUe(0);
  writer.PutUe(1);
  writer.PutUe(7);
  writer.PutSe(1);
  writer.PutSe(-1);
  writer.PutUe(65'534);
  writer.PutBits(0xFFFFFFF5, 4);
  std::string expected = "10100001000010011";
  expected.append(15, '0').append(16, '1').append("0101");
  const u32 count = writer.Flush();
  EXPECT_EQ(count, expected.size());
  EXPECT_EQ(GetBits(bytes, count), expected);
}

TEST(RbspBitWriter, AValueWithoutACodeBecomesTheLargest) {
  u8 bytes[8];
  ByteBufferByteSink sink(bytes);
  RbspBitWriter writer(sink);
  writer.PutUe(0xFFFFFFFF);
  EXPECT_EQ(writer.Flush(), 63u);
  EXPECT_EQ(GetBits(bytes, 63), std::string(31, '0') + std::string(32, '1'));
}

TEST(RbspBitWriter, NothingLooksLikeAStartCode) {
  u8 bytes[16];
  ByteBufferByteSink sink(bytes);
  RbspBitWriter writer(sink);
  writer.PutBits(1, 32);  // the start code itself
  writer.EnableEmulationPrevention();
  writer.PutBits(0, 32);
  writer.PutBits(0x000301, 24);
  const std::vector<u8> expected = {0, 0, 0, 1, 0, 0, 3, 0, 0, 3, 0, 0x03, 0x01};
  const u32 count = writer.Flush();
  EXPECT_EQ(std::vector<u8>(bytes, bytes + count / 8), expected) << count;
}

TEST(RbspBitWriter, WordsHoldTheFirstByteHighest) {
  u32 words[2];
  WordBufferByteSink sink(words);
  RbspBitWriter writer(sink);
  writer.PutBits(0x675, 12);
  EXPECT_EQ(writer.Flush(), 12u);
  writer.PutBits(0xABCDEF, 24);  // begins a word
  EXPECT_EQ(words[0], 0x67500000u);
  EXPECT_EQ(words[1], 0xABCDEF00u);
  EXPECT_EQ(writer.PutBits(0x1234, 16), kResultInvalid);  // only one of the two bytes fits
  EXPECT_EQ(words[1], 0xABCDEF12u);
}

}  // namespace
}  // namespace roz
