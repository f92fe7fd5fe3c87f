#include "decode/codecs/mpeg4_decoder.h"

#include "tests/decode/codecs/dxva_buffers.h"

namespace roz {
namespace {

using Buffer = DecodeSession::Buffer;

// A predicted picture of 60 x 30 samples.
const RecordFields kPicture = {{1, 1, 1},      {2, 1, 7},    {3, 2, 5},     {7, 2, 3},
                               {9, 2, 0xFFFF}, {11, 2, 25},  {13, 4, 255},  {17, 4, 255},
                               {21, 4, 255},   {25, 4, 255}, {31, 1, 0xF3}, {32, 1, 2},
                               {33, 2, 60},    {35, 2, 30},  {56, 2, 9}};
const RecordFields kPictureBlock = {{0, 4, 5},     {4, 4, 3},       {8, 4, 0xFFFF}, {12, 4, 3},
                                    {16, 1, 0xF3}, {17, 1, 2},      {20, 2, 64},    {22, 2, 32},
                                    {24, 2, 25},   {28, 4, 0x2042}, {189, 1, 1},    {190, 1, 7},
                                    {200, 4, 255}, {204, 4, 255},   {208, 4, 255},  {212, 4, 255}};

Buffer MakePicture(const RecordFields& changes = {}) {
  return {ResourceFormat::PictureParamsData, MakeRecord(62, kPicture, changes)};
}
const Buffer kBitstream = {ResourceFormat::BitStreamData, MakeBytes(100)};

struct PictureCase {
  const char* name;
  RecordFields parameters, block;
};
const PictureCase kPictures[] = {
    {"predicted", {}, {}},
    {"from both sides",
     {{1, 1, 2}, {9, 2, 4}, {13, 4, 1}, {17, 4, 2}, {21, 4, 3}, {25, 4, 4}},
     {{8, 4, 4}, {188, 2, 0x201}, {200, 4, 1}, {204, 4, 2}, {208, 4, 3}, {212, 4, 4}}},
    {"one distance", {{25, 4, 254}}, {{188, 1, 1}, {212, 4, 254}}},
    {"short header", {{0, 1, 1}}, {{28, 4, 0x2043}}},
    {"interlaced, whose first field is the top one",
     {{29, 2, 0x4004}},
     {{28, 4, 0x2046}, {194, 1, 1}}},
    {"every flag",
     {{29, 2, 0xFFFF}, {37, 2, 0xFFFF}, {55, 1, 0xFF}},
     {{28, 4, 0x2BE6},
      {32, 1, 1},
      {164, 1, 3},
      {176, 2, 0x033F},
      {191, 4, 0x01070101},
      {195, 1, 1},
      {196, 2, 0x0707}}},
    {"even quantiser and scan",
     {{29, 2, 0xA818}, {37, 2, 0x0109}, {55, 1, 0x0A}},
     {{28, 4, 0x2062},
      {32, 1, 1},
      {164, 1, 1},
      {176, 2, 0x0102},
      {193, 1, 5},
      {195, 1, 1},
      {196, 2, 0x0102}}},
};

class Mpeg4Families : public testing::TestWithParam<GpuVariant> {};

TEST_P(Mpeg4Families, Pictures) {
  DecodeSession session(GetParam());
  KdxMpeg4Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  for (const PictureCase& c : kPictures) {
    SCOPED_TRACE(c.name);
    ASSERT_EQ(session.Decode({MakePicture(c.parameters), kBitstream}), kResultOk);
    EXPECT_EQ(GetParameterBlock(session, kSectionMpeg4, 216),
              MakeRecord(216, kPictureBlock, c.block));
    EXPECT_EQ(GetPictureNumbers(session), (PictureNumbers{9, 60, 30, 64}));
    EXPECT_EQ(session.submitted.bitstreamSize, 128u);
  }
  std::vector<u8> status(20, 0xEE);
  ASSERT_EQ(codec.GetStatusReport(&session.device, status.data(), 20), kResultOk);
  EXPECT_EQ(status, MakeRecord(20, {{0, 2, 9}, {7, 1, 0xFF}}));
  session.Close();
}

INSTANTIATE_TEST_SUITE_P(All, Mpeg4Families,
                         testing::Values(GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k142a));

TEST(Mpeg4Decoder, MatricesFollowTheirPicture) {
  DecodeSession session(GpuVariant::k130c);
  KdxMpeg4Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  RecordFields fields = {{1, 1, 1}};
  for (u32 i = 0; i < 128; ++i) fields.push_back({4 + i * 2, 2, 0x100 + i});
  const Buffer matrices = {ResourceFormat::InverseQuantizationData, MakeRecord(260, fields)};

  ASSERT_EQ(session.Decode({MakePicture(), matrices, kBitstream}), kResultOk);
  std::vector<u8> block = GetParameterBlock(session, kSectionMpeg4, 216);
  EXPECT_EQ(block[28], 0x52);
  EXPECT_EQ(block[36 + 63], 0);
  EXPECT_EQ(block[100 + 63], 127);
  ASSERT_EQ(session.Decode({matrices, MakePicture(), kBitstream}), kResultOk);
  EXPECT_EQ(GetParameterBlock(session, kSectionMpeg4, 216), MakeRecord(216, kPictureBlock));
  EXPECT_EQ(session.Decode({{ResourceFormat::InverseQuantizationData, MakeBytes(259)}}),
            kResultFailed);
  session.Close();
}

TEST(Mpeg4Decoder, PrivatePictures) {
  for (const GpuVariant variant : {GpuVariant::k110a, GpuVariant::k142a}) {
    DecodeSession session(variant);
    KdxMpeg4AltDecoder codec(session.traits, 64, 32);
    session.Open(&codec);
    std::vector<u8> picture = MakeBytes(256);
    const RecordFields numbers = {{0, 4, 0x10005}, {12, 4, 0x20009}, {23, 2, 50}, {25, 2, 20}};
    for (const RecordField& field : numbers) {
      std::memcpy(&picture[field.offset], &field.value, field.width);
    }
    ASSERT_EQ(session.Decode({{ResourceFormat::PictureParamsData, picture}, kBitstream}),
              kResultOk);
    EXPECT_EQ(GetPictureNumbers(session), (PictureNumbers{0x20009, 50, 20, 64}));

    std::vector<u8> expected = MakeRecord(216, {{12, 4, 3}, {20, 2, 64}, {22, 2, 32}});
    struct {
      u32 to, from, bytes;
    } constexpr kMoved[] = {{0, 0, 12},    {16, 20, 3},   {24, 27, 2},   {28, 29, 2},
                            {32, 33, 1},   {36, 34, 128}, {164, 162, 1}, {168, 163, 8},
                            {176, 171, 4}, {180, 175, 1}, {184, 179, 1}};
    for (const auto& part : kMoved) {
      std::copy_n(&picture[part.from], part.bytes, &expected[part.to]);
    }
    expected[180] &= 7;
    EXPECT_EQ(GetParameterBlock(session, kSectionMpeg4, 216), expected);

    std::vector<u8> status(19, 0xEE);
    ASSERT_EQ(codec.GetStatusReport(&session.device, status.data(), 19), kResultOk);
    EXPECT_EQ(status, MakeRecord(19, {{0, 2, 9}, {2, 2, 5}, {5, 1, 0xFF}}));
    EXPECT_EQ(session.Decode({MakePicture(), kBitstream}), kResultFailed);
    DecodeMutations(session, {{ResourceFormat::PictureParamsData, picture}, kBitstream});
    session.Close();
  }
}

TEST(Mpeg4Decoder, BrokenPicturesDoNoHarm) {
  DecodeSession session(GpuVariant::k142a);
  KdxMpeg4Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  EXPECT_EQ(session.Decode({MakePicture({{33, 2, 0}}), kBitstream}), kResultFailed);
  const Buffer matrices = {ResourceFormat::InverseQuantizationData, MakeRecord(516, {{0, 1, 1}})};
  DecodeMutations(session, {MakePicture(), matrices, kBitstream});
  session.Close();
}

}  // namespace
}  // namespace roz
