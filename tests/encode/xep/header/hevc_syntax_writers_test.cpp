/*
 * Checks, bit by bit, the parameter sets, small units and slice header templates that the HEVC
 * writers produce. GetUnit runs a writer on a buffer and returns the bytes; BitReader strips the
 * start code prevention from them and hands out fields in the order of the syntax. Each read moves
 * its position, so one wrong field width upsets all reads after it, and IsAtEnd at the close
 * proves that nothing is missing or left over. Slice headers are not finished units, so Describe
 * turns their templates into text instead.
 */
#include "encode/xep/header/hevc_syntax_writers.h"
#include "platform/rounding.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace roz {
namespace {

using Bytes = std::vector<u8>;

// Reads what a decoder would: without the bytes that prevent start codes.
class BitReader {
 public:
  // The start code and the two header bytes, six in all, are taken as they are. After them a 3
  // that follows two zeros is dropped: 00 00 03 00 becomes 00 00 00.
  explicit BitReader(const Bytes& unit) {
    u32 zeros = 0;
    for (u32 i = 0; i < unit.size(); ++i) {
      const bool isPrevention = i >= 6 && zeros >= 2 && unit[i] == 3;
      if (!isPrevention) bytes_.push_back(unit[i]);
      zeros = unit[i] == 0 && i >= 6 ? zeros + 1 : 0;
    }
  }

  u32 Bits(u32 count) {
    u32 value = 0;
    while (count-- > 0) {
      value = value << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
      ++position_;
    }
    return value;
  }
  // Exp-Golomb: 00101 has two zeros before the one, so it is 3 + 1 = 4.
  u32 Ue() {
    u32 zeros = 0;
    while (Bits(1) == 0) ++zeros;
    return (1u << zeros) - 1 + Bits(zeros);
  }
  // Codes 1, 2, 3 and 4 stand for 1, -1, 2 and -2, so a chroma offset of -3 comes as code 6.
  i32 Se() {
    const u32 code = Ue();
    return code % 2 != 0 ? i32(DivideUp(code, 2)) : -i32(code / 2);
  }
  std::vector<u32> Ues(u32 count) {
    std::vector<u32> values;
    while (count-- > 0) values.push_back(Ue());
    return values;
  }

  bool IsAtEnd() {  // the stop bit, then zeros to the end of the last byte
    if (Bits(1) != 1) return false;
    while (position_ % 8 != 0) {
      if (Bits(1) != 0) return false;
    }
    return position_ / 8 == bytes_.size();
  }

 private:
  Bytes bytes_;
  u32 position_ = 0;
};

// The writer returns the length of the unit, to which the buffer is then cut.
template <typename Write>
Bytes GetUnit(Write write) {
  Bytes bytes(1024);
  ByteBufferByteSink sink(bytes);
  bytes.resize(write(sink));
  return bytes;
}

// 1920 x 1080 as the session describes it.
HevcSequenceBlock FullHd(u32 layers) {
  HevcSequenceBlock sequence;
  sequence.level = 120;
  sequence.codedWidth = 1920;
  sequence.codedHeight = 1088;
  // The window counts in pairs of rows, as chroma has half the height: 1088 - 2 * 4 = 1080.
  sequence.windowBottom = 4;
  sequence.ctbSize = 64;
  sequence.minCodingBlockSize = 8;
  sequence.temporalLayerCount = layers;
  return sequence;
}

Bytes GetSps(const HevcSequenceBlock& sequence) {
  return GetUnit([&](ByteSink& sink) {
    return WriteHevcSps(sequence, GetHevcReferenceStructure(sequence.temporalLayerCount), sink);
  });
}

TEST(HevcSyntaxWriters, WritesAVpsByteByByte) {
  const HevcSequenceBlock sequence = FullHd(1);
  const Bytes vps = GetUnit(
      [&](ByteSink& sink) { return WriteHevcVps(sequence, GetHevcReferenceStructure(1), sink); });
  // Compared raw, since BitReader would hide the prevention bytes, of which there are three here.
  // The 0x78 is the level, 120.
  const Bytes expected = {0,    0,    0,    1,    0x40, 0x01, 0x0C, 0x01, 0xFF,
                          0xFF, 0x01, 0x60, 0x00, 0x00, 0x03, 0x00, 0xB0, 0x00,
                          0x00, 0x03, 0x00, 0x00, 0x03, 0x00, 0x78, 0x2C, 0x09};
  EXPECT_EQ(vps, expected);
}

TEST(HevcSyntaxWriters, WritesWhatADecoderReadsFromAnSps) {
  HevcSequenceBlock sequence = FullHd(4);
  sequence.tableParams.highBitDepth = 1;
  sequence.longTermRefCount = 2;
  sequence.amp = sequence.strongIntraSmoothing = true;
  sequence.aspectRatio = {.isPresent = true, .code = 255, .width = 4, .height = 3};
  // The 7 must come out as a single 1 bit like any other set flag, or the colour fields after it
  // would shift.
  sequence.videoSignal = {
      .isPresent = true, .format = 5, .hasColorDescription = 7, .primaries = 9, .matrix = 10};
  sequence.timing = {.isPresent = true, .unitsInTick = 1001, .timeScale = 30000};

  BitReader bits(GetSps(sequence));
  EXPECT_EQ(bits.Bits(32), 1u);
  EXPECT_EQ(bits.Bits(16), 0x4201u);
  EXPECT_EQ(bits.Bits(8), 0x07u);  // 4 sub-layers, nesting
  EXPECT_EQ(bits.Bits(8), 2u);     // Main 10
  EXPECT_EQ(bits.Bits(32), 0x20000000u);
  EXPECT_EQ(bits.Bits(32), 0xB0000000u);
  EXPECT_EQ(bits.Bits(16), 0u);
  EXPECT_EQ(bits.Bits(8), 120u);
  EXPECT_EQ(bits.Bits(16), 0u);  // sub-layers
  EXPECT_EQ(bits.Ues(4), (std::vector<u32>{0, 1, 1920, 1088}));
  EXPECT_EQ(bits.Bits(1), 1u);
  EXPECT_EQ(bits.Ues(4), (std::vector<u32>{0, 0, 0, 4}));
  // Depths are coded less 8 and the bits of the order count less 4, so these mean 10, 10 and 5.
  EXPECT_EQ(bits.Ues(3), (std::vector<u32>{2, 2, 1}));  // bit depths, order count of 5 bits
  EXPECT_EQ(bits.Bits(1), 0u);
  EXPECT_EQ(bits.Ues(3), (std::vector<u32>{5, 0, 0}));  // 3 + 2 pictures besides the current one
  EXPECT_EQ(bits.Ues(6), (std::vector<u32>{0, 3, 0, 3, 4, 4}));
  EXPECT_EQ(bits.Bits(4), 0b0110u);  // scaling lists, AMP, SAO, PCM

  // Set i is for the picture i + 1 places after the start of the pattern. Picture 3 has {-1, -3}:
  // it refers to picture 2 and keeps picture 0 for picture 4. A 0 means that there is no second
  // entry.
  static constexpr i32 kSets[8][2] = {{-1},     {-2},     {-1, -3}, {-4},
                                      {-1, -5}, {-2, -6}, {-1, -7}, {-8}};
  ASSERT_EQ(bits.Ue(), 8u);
  for (const auto& set : kSets) {
    // The first set has no flag for prediction from an earlier set, as there is none.
    if (&set != &kSets[0]) {
      EXPECT_EQ(bits.Bits(1), 0u);
    }
    EXPECT_EQ(bits.Ue(), set[1] != 0 ? 2u : 1u);
    EXPECT_EQ(bits.Ue(), 0u);
    i32 distance = 0;
    for (u32 i = 0; i < 2 && set[i] != 0; ++i) {
      // Distances are coded less one and counted from the entry before: -1 and -3 are the codes 0
      // and 1.
      distance -= i32(bits.Ue()) + 1;
      EXPECT_EQ(distance, set[i]);
      EXPECT_EQ(bits.Bits(1), i == 0) << "the second one is only kept";
    }
  }
  EXPECT_EQ(bits.Bits(1), 1u);
  // The SPS lists no long-term pictures of its own, so slice headers must spell them out.
  EXPECT_EQ(bits.Ue(), 0u);
  EXPECT_EQ(bits.Bits(3), 0b011u);  // no temporal motion vectors, smoothing, VUI

  EXPECT_EQ(bits.Bits(9), 0x1FFu);
  EXPECT_EQ(bits.Bits(32), 0x40003u);
  EXPECT_EQ(bits.Bits(1), 0u);         // overscan
  EXPECT_EQ(bits.Bits(6), 0b110101u);  // video signal, format 5, range, colours
  EXPECT_EQ(bits.Bits(24), 0x09000Au);
  EXPECT_EQ(bits.Bits(5), 0u);  // chroma location, fields, display window
  EXPECT_EQ(bits.Bits(1), 1u);
  EXPECT_EQ(bits.Bits(32), 1001u);
  EXPECT_EQ(bits.Bits(32), 30000u);
  EXPECT_EQ(bits.Bits(4), 0u);  // proportional, HRD, restrictions, extension
  EXPECT_TRUE(bits.IsAtEnd());
}

TEST(HevcSyntaxWriters, ThePpsKnowsWhetherQuantisersChange) {
  struct Case {
    u32 method, qpAdaptMode;
    bool usesQpMap, deblockingDisabled, changesQp;
  };
  // Here a method of 3, a qpAdaptMode of 1 or a QP map makes quantisers change, and a depth field
  // then follows the flag. In the same way the two filter offsets are there only while deblocking
  // is enabled.
  for (const Case& c : {Case{0, 0, false, false, false}, Case{3, 0, false, true, true},
                        Case{0, 1, false, false, true}, Case{0, 0, true, false, true}}) {
    HevcSequenceBlock sequence = FullHd(1);
    sequence.usesQpMap = c.usesQpMap;
    sequence.deblockingDisabled = c.deblockingDisabled;
    sequence.cbQpOffset = -3;
    sequence.betaOffset = 2;
    sequence.tcOffset = -6;
    sequence.log2ParallelMergeLevelMinus2 = 4;
    BitReader bits(GetUnit([&](ByteSink& sink) {
      return WriteHevcPps(sequence, {.method = c.method, .qpAdaptMode = c.qpAdaptMode}, true, sink);
    }));
    EXPECT_EQ(bits.Bits(32), 1u);
    EXPECT_EQ(bits.Bits(16), 0x4401u);
    EXPECT_EQ(bits.Bits(14), 0b11100000111101u) << "ids to transform skip";
    EXPECT_EQ(bits.Bits(1), c.changesQp);
    if (c.changesQp) {
      EXPECT_EQ(bits.Ue(), 0u);
    }
    EXPECT_EQ(bits.Se(), -3);
    EXPECT_EQ(bits.Se(), 0);
    EXPECT_EQ(bits.Bits(9), 0b000000010u);
    EXPECT_EQ(bits.Bits(1), c.deblockingDisabled);
    if (!c.deblockingDisabled) {
      EXPECT_EQ(bits.Se(), 2);
      EXPECT_EQ(bits.Se(), -6);
    }
    EXPECT_EQ(bits.Bits(2), 0u);
    EXPECT_EQ(bits.Ue(), 4u);
    EXPECT_EQ(bits.Bits(2), 0u);
    EXPECT_TRUE(bits.IsAtEnd());
  }
}

TEST(HevcSyntaxWriters, WritesSmallUnits) {
  const Bytes aud = GetUnit([](ByteSink& sink) { return WriteHevcAud(2, 3, sink); });
  // The second argument, 3, is stored as 3 + 1 = 4 in the second header byte.
  EXPECT_EQ(aud, (Bytes{0, 0, 0, 1, 0x46, 0x04, 0x30}));

  const HevcHdrMetadataBlock metadata = {.primariesX = {1, 2, 3},
                                         .primariesY = {4, 5, 6},
                                         .whitePointX = 7,
                                         .whitePointY = 8,
                                         .maxLuminance = 0x01020304,
                                         .minLuminance = 9,
                                         .maxLightLevel = 1000,
                                         .maxAverageLightLevel = 400};
  const Bytes light =
      GetUnit([&](ByteSink& sink) { return WriteHevcLightLevelSei(metadata, sink); });
  EXPECT_EQ(light, (Bytes{0, 0, 0, 1, 0x4E, 1, 144, 4, 0x03, 0xE8, 0x01, 0x90, 0x80}));

  BitReader bits(
      GetUnit([&](ByteSink& sink) { return WriteHevcMasteringDisplaySei(metadata, sink); }));
  // Skips the start code and the header. The payload's type and length follow: 6 * 2 + 2 * 2 + 2 *
  // 4 = 24 bytes.
  for (u32 i = 0; i < 6; ++i) bits.Bits(8);
  EXPECT_EQ(bits.Bits(16), 137u << 8 | 24);
  for (const u32 value : {1, 4, 2, 5, 3, 6, 7, 8}) EXPECT_EQ(bits.Bits(16), value);
  EXPECT_EQ(bits.Bits(32), 0x01020304u);
  EXPECT_EQ(bits.Bits(32), 9u);
  EXPECT_TRUE(bits.IsAtEnd());
}

// What a template makes of a slice: bits, and in brackets what the firmware adds.
std::string Describe(const HevcSliceHeaderTemplate& header) {
  std::string text;
  u32 word = 0;
  // Kind 2 copies bits and kind 0 ends the template; the others show up as their number. Each run
  // of bits begins a new word, so after a run of 16 bits the next one starts in bits[1].
  for (const auto& [kind, count] : header.instructions) {
    if (kind == 0) return text;
    if (kind != 2) {
      text += "[" + std::to_string(kind) + "]";
      continue;
    }
    for (u32 i = 0; i < count; ++i) {
      text += (header.bits[word + i / 32] >> (31 - i % 32) & 1) != 0 ? '1' : '0';
    }
    word += DivideUp(count, 32);
  }
  return text;
}

TEST(HevcSyntaxWriters, PreparesSliceHeaders) {
  struct Case {
    const char* name;
    HevcSliceParameters params;
    const char* expected;
  };
  // In the third run of "PredictedInALayer", 010 is slice type 1, 10001 is the count 17, 1 says
  // that the set comes from the SPS, and 101 is set 5 of 8. "LongTerm" stops at [5]: with neither
  // deblocking nor SAO, the flag for filtering across slices is left out.
  for (const Case& c :
       {Case{"Idr", {.maxMergeCandidates = 5}, "0010100000000001[3]01[4][1]011[5]"},
        Case{"IdrWithFilters",
             {.loopFilterAcrossSlices = true, .sao = true},
             "0010100000000001[3]01[4][1]011[6][5][7]"},
        Case{"Cra",
             {.nalKind = HevcNalKind::Cra, .pocLsb = 9, .setCount = 2},
             "0010101000000001[3]01[4][1]01110010011[5]"},
        Case{"PredictedInALayer",
             {.codingType = 1,
             .nalKind = HevcNalKind::ReferencedLayer,
             .temporalId = 2,
             .pocLsb = 17,
             .pocLsbBits = 5,
             .setCount = 8,
             .set = 5,
             .cabacInit = 1,
             .maxMergeCandidates = 5,
             .loopFilterAcrossSlices = true},
             "0000011000000011[3]1[4][1]010100011101011[5]1"},
        Case{"LongTerm",
             {.codingType = 1,
             .nalKind = HevcNalKind::ReferencedTrailing,
             .pocLsb = 2,
             .setCount = 1,
             .hasLongTerm = true,
             .longTerm = {{.pocLsb = 15, .hasMsbCycle = true, .msbCycle = 1, .isUsed = true}},
             .longTermCount = 1,
             .maxMergeCandidates = 4,
             .loopFilterAcrossSlices = true,
             .deblockingDisabled = true},
             "0000001000000001[3]1[4][1]0100010001101011111101000010[5]"}}) {
    HevcSliceHeaderTemplate header;
    ASSERT_EQ(WriteHevcSliceHeader(c.params, header), kResultOk);
    EXPECT_EQ(Describe(header), c.expected) << c.name;
  }
}

TEST(HevcSyntaxWriters, RefusesASliceHeaderThatDoesNotFit) {
  HevcSliceParameters params = {
      .nalKind = HevcNalKind::ReferencedTrailing, .hasLongTerm = true, .longTermCount = 16};
  for (auto& entry : params.longTerm) entry = {.hasMsbCycle = true, .msbCycle = 1};
  HevcSliceHeaderTemplate header;
  EXPECT_EQ(WriteHevcSliceHeader(params, header), kResultOk);
  // A cycle of 1 takes 3 bits and one of 1 << 20 takes 41, so the 16 cycles alone grow from 48 to
  // 656 bits. The writer must report this and not cut the header short.
  for (auto& entry : params.longTerm) entry.msbCycle = 1 << 20;
  EXPECT_EQ(WriteHevcSliceHeader(params, header), kResultInvalid);
}

}  // namespace
}  // namespace roz
