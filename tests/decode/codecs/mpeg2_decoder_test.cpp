#include "decode/codecs/mpeg2_decoder.h"
#include "core/resource/resource_create_desc.h"

#include "tests/decode/codecs/dxva_buffers.h"

namespace roz {
namespace {

using Buffer = DecodeSession::Buffer;

// A predicted frame of 64 x 32 samples.
const RecordFields kPicture = {{0, 2, 5},  {2, 2, 5},  {4, 2, 3},       {6, 2, 0xFFFF},
                               {8, 2, 3},  {10, 2, 1}, {12, 1, 15},     {13, 1, 15},
                               {17, 1, 3}, {23, 1, 1}, {38, 2, 0x1234}, {40, 2, 0x3000}};
const RecordFields kPictureBlock = {{0, 4, 5},   {4, 4, 3},   {8, 4, 0xFFFF},       {144, 1, 72},
                                    {145, 1, 1}, {146, 1, 2}, {148, 4, 0x04030201}, {153, 1, 3}};

Buffer MakePicture(const RecordFields& changes = {}) {
  return {ResourceFormat::PictureParamsData, MakeRecord(44, kPicture, changes)};
}
Buffer MakeSize(u32 columns, u32 rows, u32 structure) {
  return MakePicture({{8, 2, columns - 1}, {10, 2, rows - 1}, {17, 1, structure}});
}
const Buffer kBitstream = {ResourceFormat::BitStreamData, MakeBytes(100)};
const Buffer kSlices = {ResourceFormat::SliceControlData, MakeSlice(10, 77)};

struct PictureCase {
  const char* name;
  RecordFields parameters, block;
  u32 height = 32;
};
const PictureCase kPictures[] = {
    {"predicted", {}, {}},
    {"intra, without references", {{4, 2, 0xFFFF}, {19, 1, 1}}, {{4, 4, 0xFFFF}, {146, 1, 1}}},
    {"from both sides", {{6, 2, 4}, {20, 1, 1}}, {{8, 4, 4}, {146, 1, 3}}},
    {"bottom field", {{10, 2, 0}, {17, 1, 2}, {18, 1, 1}, {40, 2, 0x2000}}, {{153, 1, 2}}, 16},
    {"every coding element",
     {{37, 1, 9}, {38, 2, 0xFFFF}, {40, 2, 0xFFFF}},
     {{147, 1, 9}, {148, 4, 0x0F0F0F0F}, {152, 4, 0x01010303}, {156, 4, 0x01010101}}},
    {"the first half of them", {{40, 2, 0x9500}}, {{152, 4, 0x01000102}, {156, 4, 0x00000100}}},
};

class Mpeg2Families : public testing::TestWithParam<GpuVariant> {};

TEST_P(Mpeg2Families, Pictures) {
  DecodeSession session(GetParam());
  KdxMpeg2Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  for (const PictureCase& c : kPictures) {
    SCOPED_TRACE(c.name);
    ASSERT_EQ(session.Decode({MakePicture(c.parameters), kBitstream, kSlices}), kResultOk);
    EXPECT_EQ(GetParameterBlock(session, kSectionMpeg2, 160),
              MakeRecord(160, kPictureBlock, c.block));
    EXPECT_EQ(GetPictureNumbers(session), (PictureNumbers{0, 64, c.height, 64}));
    EXPECT_EQ(session.submitted.bitstreamSize, 77u);  // as long as the slices
    EXPECT_FALSE(codec.IsRecreateRequested());
  }
  u32 status = 0;
  EXPECT_EQ(codec.GetStatusReport(&session.device, &status, sizeof(status)), kResultFailed);
  session.Close();
}

INSTANTIATE_TEST_SUITE_P(All, Mpeg2Families,
                         testing::Values(GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k142a));

TEST(Mpeg2Decoder, MatricesHoldForOnePicture) {
  DecodeSession session(GpuVariant::k130c);
  KdxMpeg2Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  RecordFields fields = {{0, 1, 1}};
  for (u32 i = 0; i < 128; ++i) fields.push_back({4 + i * 2, 2, 0x100 + i});
  const Buffer intra = {ResourceFormat::InverseQuantizationData, MakeRecord(516, fields)};
  const Buffer both = {ResourceFormat::InverseQuantizationData,
                       MakeRecord(260, fields, {{1, 1, 1}})};
  const Buffer shortOne = {ResourceFormat::InverseQuantizationData, MakeRecord(259, {{0, 1, 1}})};
  const auto decode = [&](const std::vector<Buffer>& matrices) {
    std::vector<Buffer> buffers = matrices;
    buffers.insert(buffers.end(), {MakePicture(), kBitstream, kSlices});
    EXPECT_EQ(session.Decode(buffers), kResultOk);
    return GetParameterBlock(session, kSectionMpeg2, 160);
  };

  std::vector<u8> block = decode({intra});
  EXPECT_EQ(block[12], 1);
  EXPECT_EQ(block[13], 0);
  EXPECT_EQ(block[16 + 63], 63);
  EXPECT_EQ(block[80 + 63], 0);
  block = decode({both, intra});
  EXPECT_EQ(block[12], 1);
  EXPECT_EQ(block[13], 1);
  EXPECT_EQ(block[80 + 63], 127);
  block = decode({});
  EXPECT_EQ(block[12], 0);
  EXPECT_EQ(block[13], 0);
  EXPECT_EQ(session.Decode({MakePicture(), shortOne}), kResultFailed);
  session.Close();
}

// A new session costs time and the reference pictures.
TEST(Mpeg2Decoder, OnlyAnotherFrameSizeMakesANewSession) {
  struct {
    const char* name;
    u32 sessionHeight, targetHeight;  // 720 wide; 0: no target yet
    Buffer picture;
    Result result;
    bool isNew;
  } const cases[] = {
      {"frame", 480, 480, MakeSize(45, 30, 3), kResultOk, false},
      {"field", 480, 480, MakeSize(45, 15, 1), kResultOk, false},
      {"frame of a field's size", 480, 480, MakeSize(45, 15, 3), kResultOk, true},
      {"narrower", 480, 480, MakeSize(44, 30, 3), kResultOk, true},
      {"frame, target with part of a macroblock", 1080, 1080, MakeSize(45, 68, 3), kResultOk,
       false},
      {"its field", 1080, 1080, MakeSize(45, 34, 2), kResultOk, false},
      {"too wide", 480, 0, MakeSize(129, 30, 3), kResultFailed, false},
      {"field of too high a frame", 480, 0, MakeSize(45, 65, 2), kResultFailed, false},
  };
  DecodeSession session(GpuVariant::k130c);
  KdxMpeg2Decoder codec(session.traits, 720, 480);
  session.Open(&codec);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    ASSERT_EQ(codec.Resize(&session.device, 720, c.sessionHeight), kResultOk);
    VideoResource* target = nullptr;
    if (c.targetHeight != 0) {
      ASSERT_EQ(session.device.CreateResource(&target, 720, c.targetHeight, ResourceFormat::NV12,
                                              {.heapType = kHeapPreferLocal}),
                kResultOk);
    }
    codec.decodeTarget = target;
    ASSERT_EQ(codec.BeginFrame(&session.device), kResultOk);
    EXPECT_EQ(session.SubmitBuffers({c.picture}), c.result);
    EXPECT_EQ(codec.IsRecreateRequested(), c.isNew);
    if (target != nullptr) session.device.DestroyResource(target);
  }
  session.Close();
}

TEST(Mpeg2Decoder, FlagsHoldForOnePicture) {
  DecodeSession session(GpuVariant::k142a);
  session.traits.usesTargetLayout = true;
  KdxMpeg2Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  for (const bool isSet : {true, false}) {
    session.SetTarget(isSet ? ResourceFormat::NV12Tiled : ResourceFormat::NV12);
    codec.hasHistogramBuffer = isSet;
    ASSERT_EQ(session.Decode({MakePicture(), kBitstream, kSlices}), kResultOk);
    const u8* const frame = FindKdxSection(session.block.message.data(), kSectionFrame);
    EXPECT_EQ(frame[4], isSet ? kFrameUsesAuxPlane | kFrameHasHistogram : 0);
  }
  session.Close();
}

TEST(Mpeg2Decoder, BrokenPicturesDoNoHarm) {
  DecodeSession session(GpuVariant::k142a);
  KdxMpeg2Decoder codec(session.traits, 64, 32);
  session.Open(&codec);
  Buffer longOne = MakePicture();
  longOne.bytes.push_back(0);
  EXPECT_EQ(session.Decode({longOne, kBitstream, kSlices}), kResultFailed);
  EXPECT_EQ(session.Decode({{ResourceFormat::MacroBlockData, {1}}}), kResultFailed);
  const Buffer matrices = {ResourceFormat::InverseQuantizationData, MakeRecord(516, {{0, 1, 1}})};
  DecodeMutations(session, {MakePicture(), matrices, kBitstream, kSlices});
  session.Close();
}

}  // namespace
}  // namespace roz
