#include "encode/xep/header/h264_syntax_writers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace roz {
namespace {

using Bytes = std::vector<u8>;

template <typename Write>
Bytes GetBytes(Write write) {
  u8 bytes[256];
  ByteBufferByteSink sink(bytes);
  const u32 count = write(sink);
  return {bytes, bytes + count};
}

// Bits written by hand, with spaces between the elements; the rest of the last byte is 0.
Bytes FromBits(const std::string& text, Bytes bytes = {0, 0, 0, 1}) {
  u32 count = 0;
  for (const char bit : text) {
    if (bit == ' ') continue;
    if (count++ % 8 == 0) bytes.push_back(0);
    if (bit == '1') bytes.back() |= 0x80 >> (count - 1) % 8;
  }
  return bytes;
}

H264SequenceBlock GetSequence() {
  H264SequenceBlock sequence;
  sequence.profile = 77, sequence.level = 41, sequence.constraintFlags = 0x40;
  sequence.codedWidth = 1920, sequence.codedHeight = 1088;
  sequence.cropBottom = 4;
  sequence.isProgressive = true;
  sequence.referenceFrameCount = 1;
  sequence.temporalLayerCount = 1;
  return sequence;
}

// motion vectors, sizes, no reordering, one reference frame, the end
const std::string kRestrictions = " 1 1 1 1 000010001 000010001 1 010 1";

TEST(H264SyntaxWritersTest, SequenceParameters) {
  const Bytes expected = FromBits(
      "01100111 01001101 01000000 00101001"
      " 1 1 1 010 010 0"              // ids, 4 bits of frame_num, order counts, references
      " 0000001111000 0000001000100"  // 120 x 68 macroblocks
      " 1 1 1 1 1 1 00101"            // frames, cropped by 4 pairs of rows
      " 1 0 0 0 0 0 000" +            // VUI
      kRestrictions);
  const H264SequenceBlock sequence = GetSequence();
  EXPECT_EQ(GetBytes([&](ByteSink& sink) { return WriteH264Sps(sequence, sink); }), expected);
}

TEST(H264SyntaxWritersTest, SequenceParametersOfFieldsWithVui) {
  H264SequenceBlock sequence = GetSequence();
  sequence.profile = 100;
  sequence.isProgressive = false;
  sequence.picOrderCountType = 2;
  sequence.cropBottom = 0;
  sequence.codedWidth = 16, sequence.codedHeight = 32;  // two fields
  sequence.aspectRatio = {true, 255, 4, 3};
  sequence.overscan = {true, 1};
  sequence.videoSignal = {true, 5, 1, 1, 1, 6, 7};
  sequence.chromaLocation = {true, 1, 0};
  sequence.timing = {true, 0x80000001, 0xC0000001, 1};
  const std::string thirty(30, '0');
  const Bytes expected = FromBits(
      "01100111 01100100 01000000 00101001"
      " 1 010 1 1 0 0 1 011 010 0 1 1 0 0 1 0 1"
      " 1 11111111 0000000000000100 0000000000000011"
      " 1 1 1 101 1 1 00000001 00000110 00000111 1 010 1"
      " 1 1" +
      thirty + "1 11" + thirty.substr(1) + "1 1 000" + kRestrictions);
  // Three zero bytes in a row do not occur outside the start code.
  Bytes escaped(expected.begin(), expected.begin() + 5);
  u32 zeros = 0;
  for (size_t i = 5; i < expected.size(); ++i) {
    if (zeros == 2 && expected[i] <= 3) escaped.push_back(3), zeros = 0;
    escaped.push_back(expected[i]);
    zeros = expected[i] == 0 ? zeros + 1 : 0;
  }
  EXPECT_GT(escaped.size(), expected.size());
  EXPECT_EQ(GetBytes([&](ByteSink& sink) { return WriteH264Sps(sequence, sink); }), escaped);
}

TEST(H264SyntaxWritersTest, OtherUnits) {
  H264SequenceBlock sequence = GetSequence();
  sequence.cabac = true;
  EXPECT_EQ(GetBytes([&](ByteSink& sink) { return WriteH264Pps(sequence, sink); }),
            FromBits("01101000 1 1 1 0 1 1 1 0 00 1 1 1 1 0 0 1"));
  sequence.bPictureCount = 1, sequence.weightedBipredMode = 2;
  EXPECT_EQ(GetBytes([&](ByteSink& sink) { return WriteH264Pps(sequence, sink); }),
            FromBits("01101000 1 1 1 0 1 1 1 0 10 1 1 1 1 0 0 1"));

  const auto getAud = [](u32 type) {
    return GetBytes([=](ByteSink& sink) { return WriteH264Aud(type, sink); });
  };
  EXPECT_EQ(getAud(0), FromBits("00001001 000 1 0000"));
  EXPECT_EQ(getAud(2), FromBits("00001001 001 1 0000"));

  const auto getPrefix = [](bool isIdr, bool isReference, u32 layer) {
    return GetBytes(
        [=](ByteSink& sink) { return WriteH264PrefixNal(isIdr, isReference, layer, sink); });
  };
  EXPECT_EQ(getPrefix(true, false, 0),
            FromBits("01101110 1 1 000000 1 000 0000 000 0 0 1 11 00 1"));
  EXPECT_EQ(getPrefix(false, true, 1),
            FromBits("01001110 1 0 000000 1 000 0000 001 0 0 1 11 00 1"));
  EXPECT_EQ(getPrefix(false, false, 3), FromBits("00001110 1 0 000000 1 000 0000 011 0 0 1 11"));
}

TEST(H264SyntaxWritersTest, SliceHeaders) {
  struct Case {
    const char* name;
    H264SliceHeaderParams params;
    const char* parts[3];  // around the slice's place and quantiser
  };
  const H264SliceHeaderParams idr = {.isIdr = true,
                                     .isReference = true,
                                     .idrPictureId = 1,
                                     .hasPictureOrderCount = true,
                                     .log2MaxPocLsbMinus4 = 1,
                                     .becomesLongTerm = true};
  H264SliceHeaderParams field = {.codingType = 1, .field = 2, .frameNumber = 18};
  field.cabac = true, field.cabacInitMode = 2;
  field.deblockingDisabled = true;
  H264SliceHeaderParams marks = {.codingType = 2, .isReference = true};
  marks.reorderingDistance = 1;
  marks.releaseDistance = 0;
  marks.becomesLongTerm = true, marks.longTermIndex = 1, marks.longTermIndexLimit = 2;
  marks.deblockingOffsetA = -1, marks.deblockingOffsetB = 1;
  H264SliceHeaderParams longTerm = {.codingType = 1, .isReference = true};
  longTerm.refersToLongTerm = true, longTerm.longTermPictureNumber = 2;

  for (const Case& c :
       {Case{"IDR", idr, {"01100101", "0001000 1 0000 010 00000 0 1", "1 1 1"}},
        Case{"bottom field", field, {"00000001", "00110 1 0010 1 1 0 0 011", "010"}},
        Case{"marking",
             marks,
             {"01000001", "00110 1 0000 0 1 1 010 00100 1 010 1 00101 011 00111 010 1",
              "1 011 010"}},
        Case{"long-term reference",
             longTerm,
             {"01000001", "00110 1 0000 0 1 011 011 00100 0", "1 1 1"}}}) {
    const SliceHeaderTemplate header = WriteH264SliceHeader(c.params);
    constexpr u32 kBetween[] = {2, 3, 0};  // the place, the quantiser, the end
    const u32* word = header.bits;
    for (u32 part = 0; part < 3; ++part) {
      std::string bits = c.parts[part];
      std::erase(bits, ' ');
      EXPECT_EQ(header.instructions[2 * part].kind, 1u) << c.name;
      EXPECT_EQ(header.instructions[2 * part].bitCount, bits.size()) << c.name << part;
      EXPECT_EQ(header.instructions[2 * part + 1].kind, kBetween[part]) << c.name;
      std::string written;
      for (u32 i = 0; i < bits.size(); ++i) {
        written += word[i / 32] >> (31 - i % 32) & 1 ? '1' : '0';
      }
      EXPECT_EQ(written, bits) << c.name << part;
      word += (bits.size() + 31) / 32;  // each part begins a word
    }
  }
}

TEST(H264SyntaxWritersTest, BitsOfOrderCounts) {
  const std::pair<u32, u32> cases[] = {{0, 1}, {1, 1},  {4, 1},  {5, 1}, {6, 1},
                                       {7, 2}, {14, 2}, {15, 3}, {30, 3}};
  for (const auto& [bPictures, bits] : cases) {
    EXPECT_EQ(ComputeLog2MaxPocLsbMinus4(bPictures), bits) << bPictures;
  }
}

}  // namespace
}  // namespace roz
