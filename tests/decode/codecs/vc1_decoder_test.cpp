#include "decode/codecs/vc1_decoder.h"

#include "tests/decode/codecs/dxva_buffers.h"

namespace roz {
namespace {

using Buffer = DecodeSession::Buffer;

// A predicted picture of 4 x 2 macroblocks with feedback number 0x1234. The flags are such that
// each of them moves to another place.
const RecordFields kPicture = {{0, 2, 5},     {2, 2, 6},     {4, 2, 3},     {6, 2, 0xFFFF},
                               {8, 2, 3},     {10, 2, 1},    {17, 1, 3},    {23, 1, 1},
                               {24, 1, 0x12}, {25, 1, 0x34}, {28, 1, 0xC5}, {29, 1, 0x6A},
                               {31, 1, 0x40}, {32, 1, 0x07}, {34, 1, 0x9B}, {37, 1, 0xFF}};
const RecordFields kPictureBlock = {{0, 4, 1},  {12, 4, 0x9B2A0A05}, {16, 4, 3},
                                    {20, 4, 1}, {24, 2, 5},          {26, 2, 6},
                                    {28, 2, 3}, {30, 2, 0xFFFF},     {32, 4, 0x20}};
const RecordField kAdvanced = {21, 1, 8};

Buffer MakePicture(const RecordFields& changes = {}) {
  return {ResourceFormat::PictureParamsData, MakeRecord(44, kPicture, changes)};
}
const Buffer kBitstream = {ResourceFormat::BitStreamData, MakeBytes(100)};
const Buffer kSlices = {ResourceFormat::SliceControlData, MakeSlice(10, 77)};

struct PictureCase {
  const char* name;
  RecordFields parameters, block;
  u32 submitFlag = 0;
};
const PictureCase kPictures[] = {
    {"main profile", {}, {}},
    {"advanced profile", {kAdvanced}, {{0, 4, 2}, {8, 4, 6}, {12, 4, 0x9B000BC5}}},
    {"top field without flags",
     {kAdvanced, {17, 1, 1}, {28, 1, 0}, {29, 1, 0}, {31, 1, 0}, {32, 1, 0}, {34, 1, 0}},
     {{0, 4, 2}, {12, 4, 0}, {16, 4, 1}}},
    {"private profile", {{43, 1, 0x84}}, {{0, 4, 0}, {8, 4, 0x100}}, 1},
    {"private without profile", {{43, 1, 0x83}}, {{8, 4, 0x100}}},
    {"not private", {{43, 1, 0x06}}, {}},
};

class Vc1Families : public testing::TestWithParam<GpuVariant> {};

TEST_P(Vc1Families, Pictures) {
  DecodeSession session(GetParam());
  KdxVc1Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  for (const PictureCase& c : kPictures) {
    SCOPED_TRACE(c.name);
    ASSERT_EQ(session.Decode({MakePicture(c.parameters), kBitstream, kSlices}), kResultOk);
    const std::vector<u8> expected = MakeRecord(36, kPictureBlock, c.block);
    EXPECT_EQ(GetParameterBlock(session, kSectionVc1, 36), expected);
    EXPECT_EQ(GetPictureNumbers(session), (PictureNumbers{0x1234, 4, 2, 64}));
    EXPECT_EQ(session.submitted.submitFlag, c.submitFlag);
    if (!session.traits.usesSectionedMessages) {
      EXPECT_EQ(session.block.message[3296], expected[9]);  // private information, once more
    }
  }

  // Newest first, and no more than fit.
  std::vector<u8> status(30, 0xEE);
  ASSERT_EQ(codec.GetStatusReport(&session.device, status.data(), 30), kResultOk);
  const RecordFields record = {{0, 2, 0x1234},  {2, 2, 5},  {4, 2, 6},  {6, 1, 3},  {7, 1, 0xFF},
                               {12, 2, 0x1234}, {14, 2, 5}, {16, 2, 6}, {18, 1, 3}, {19, 1, 0xFF}};
  EXPECT_EQ(status, MakeRecord(30, record));
  session.Close();
}

INSTANTIATE_TEST_SUITE_P(All, Vc1Families,
                         testing::Values(GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k142a));

TEST(Vc1Decoder, StartCodesOnlyInTheAdvancedProfile) {
  DecodeSession session(GpuVariant::k130c);
  KdxVc1Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  const Buffer bitstream = {ResourceFormat::BitStreamData, {0, 0, 1, 9, 8, 7}};
  const auto decode = [&](const Buffer& picture, u32 location, u32 bytes) {
    const Buffer slice = {ResourceFormat::SliceControlData, MakeSlice(location, bytes)};
    EXPECT_EQ(session.Decode({picture, bitstream, slice}), kResultOk);
    const std::span<const u8> read = session.Read(0x100, 8);
    return std::vector<u8>(read.begin(), read.end());
  };
  EXPECT_EQ(decode(MakePicture(), 3, 3), (std::vector<u8>{9, 8, 7, 0, 0, 0, 0, 0}));
  EXPECT_EQ(decode(MakePicture({kAdvanced}), 3, 3), (std::vector<u8>{0, 0, 1, 13, 9, 8, 7, 0}));
  EXPECT_EQ(decode(MakePicture({kAdvanced}), 0, 3), (std::vector<u8>{0, 0, 1, 13, 0, 0, 1, 0}));
  EXPECT_EQ(decode(MakePicture({kAdvanced}), 0, 5), (std::vector<u8>{0, 0, 1, 9, 8, 0, 0, 0}));
  session.Close();
}

TEST(Vc1Decoder, ReferencePicturesHaveRoom) {
  struct {
    u32 width, height, alignment, bytes;
  } constexpr kSizes[] = {
      {1920, 1080, 16, 13614720}, {720, 480, 16, 2260416}, {2048, 2048, 32, 27301888}};
  for (const auto& size : kSizes) {
    DecodeSession session(GpuVariant::k110a);
    KdxVc1Decoder codec(session.traits, size.width, size.height);
    codec.alignment = size.alignment;
    session.Open(&codec);
    u32 bytes = 0;
    std::memcpy(&bytes, &session.block.message[40], sizeof(bytes));
    EXPECT_EQ(bytes, size.bytes);
    session.Close();
  }

  // Pictures may grow, smaller ones keep the session.
  DecodeSession session(GpuVariant::k130c);
  KdxVc1Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  const auto submit = [&](const RecordFields& changes) {
    EXPECT_EQ(codec.BeginFrame(&session.device), kResultOk);
    return session.SubmitBuffers({MakePicture(changes)});
  };
  EXPECT_EQ(submit({{8, 2, 1}}), kResultOk);
  EXPECT_EQ(submit({kAdvanced, {8, 2, 63}, {10, 2, 31}}), kResultOk);  // in samples
  EXPECT_FALSE(codec.IsRecreateRequested());
  EXPECT_EQ(submit({{8, 2, 128}}), kResultFailed);
  EXPECT_FALSE(codec.IsRecreateRequested());
  EXPECT_EQ(submit({{8, 2, 127}}), kResultOk);
  EXPECT_TRUE(codec.IsRecreateRequested());
  session.Recreate();
  session.Close();
}

TEST(Vc1Decoder, BrokenPicturesDoNoHarm) {
  DecodeSession session(GpuVariant::k142a);
  KdxVc1Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  EXPECT_EQ(session.Decode({{ResourceFormat::InverseQuantizationData, MakeBytes(516)}}),
            kResultFailed);
  DecodeMutations(session, {MakePicture({kAdvanced}), kBitstream, kSlices});
  session.Close();
}

}  // namespace
}  // namespace roz
