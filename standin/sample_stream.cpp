#include "standin/sample_stream.h"

namespace roz {
namespace {

// In macroblocks less 1; a whole frame.
const RecordFields kOldPicture = {{0, 2, 5},   {4, 2, 0xFFFF}, {6, 2, 0xFFFF},
                                  {8, 2, 3},   {10, 2, 1},     {12, 1, 15},
                                  {13, 1, 15}, {17, 1, 3},     {19, 1, 1}};
const RecordFields kH264Picture = {{0, 2, 3},  {2, 2, 1},        {6, 2, 0x1000},
                                   {12, 4, 5}, {16, 8, ~u64(0)}, {24, 8, ~u64(0)}};
const RecordFields kHevcPicture = {{0, 2, 8},         {2, 2, 4},         {9, 1, 3},
                                   {124, 8, ~u64(0)}, {131, 8, ~u64(0)}, {228, 4, 5}};
const RecordFields kVp9Picture = {{2, 1, 0x18}, {4, 4, 64}, {8, 4, 32}, {204, 4, 5}};
const RecordFields kMpeg4Picture = {{3, 2, 5},   {7, 2, 0xFFFF}, {9, 2, 0xFFFF},
                                    {11, 2, 25}, {31, 1, 0xF3},  {32, 1, 2},
                                    {33, 2, 64}, {35, 2, 32},    {56, 2, 9}};
const RecordFields kAv1Picture = {{0, 4, 64},    {4, 4, 32}, {18, 1, 8},  {20, 1, 1},
                                  {21, 1, 1},    {24, 2, 1}, {152, 2, 1}, {577, 1, 100},
                                  {583, 1, 255}, {908, 4, 7}};

const std::vector<u8> kStartCode = {0, 0, 1, 0x65}, kAnyBytes = {1, 2, 3, 4};

// Start, frame header of 64 x 32 samples in three components, scan header.
const std::vector<u8> kJpegHead = {0xFF, 0xD8, 0xFF, 0xC0, 0, 17, 8,    0, 32, 0,
                                   64,   3,    1,    0x22, 0, 2,  0x11, 1, 3,  0x11,
                                   1,    0xFF, 0xDA, 0,    5, 3,  1,    0};

const SampleStream kStreams[] = {
    {"H.264", kCodecH264, 1040, kH264Picture, kStartCode, 224, 10, 4},
    {"H.264 of several views", kCodecH264Mvc, 1040, kH264Picture, kStartCode, 224, 10, 4},
    {"stereo H.264", kCodecH264Stereo, 2411, kH264Picture, kStartCode, 224, 10, 4},
    {"HEVC", kCodecHevc, 232, kHevcPicture, {0, 0, 1, 0x26}, 1000, 10, 4},
    {"HEVC of 10 bits", kCodecHevcMain10, 232, kHevcPicture, {0, 0, 1, 0x26}, 1000, 10, 4},
    {"VP9", kCodecVp9, 208, kVp9Picture, kAnyBytes, 0, 10, 4},
    {"VP9 of 10 bits", kCodecVp9TenBit, 208, kVp9Picture, kAnyBytes, 0, 10, 4},
    {"AV1", kCodecAv1, 912, kAv1Picture, kAnyBytes, 0, 16, 4},
    {"MPEG-2", kCodecMpeg2, 44, kOldPicture, kStartCode, 0, 22, 4},
    {"VC-1", kCodecVc1, 44, kOldPicture, kStartCode, 0, 22, 4},
    {"MPEG-4", kCodecMpeg4, 62, kMpeg4Picture, kStartCode},
    {"private MPEG-4", kCodecMpeg4Private, 256, {{23, 2, 64}, {25, 2, 32}}, kStartCode},
    {"MJPEG", kCodecMjpeg, 44, {{8, 2, 63}, {10, 2, 31}, {17, 1, 3}}, kJpegHead},
    {"MPEG-2 blocks", kCodecMpeg2Idct, 44, kOldPicture, {}},
    {"VC-1 blocks", kCodecVc1Idct, 44, kOldPicture, {}},
};

}  // namespace

std::vector<u8> SampleStream::MakeBuffer(u32 type, u8 content) const {
  const bool isTransformed = bitstreamHead.empty();
  std::vector<u8> bitstream = bitstreamHead;
  bitstream.insert(bitstream.end(), {content, 2, 3, 4});
  switch (type) {
    case kDxvaPictureParameters:
      return MakeRecord(parameterBytes, parameters);
    case kDxvaMatrices:
      return std::vector<u8>(matrixBytes, 16);
    case kDxvaSlices: {
      if (sliceBytes == 0) return {};
      const u32 unit = codec & (kCodecMpeg2 | kCodecVc1) ? 8 : 1;  // these count bits
      return MakeRecord(sliceBytes, {{sliceLength, 4, bitstream.size() * unit}});
    }
    case kDxvaBitstream:
      return isTransformed ? std::vector<u8>() : bitstream;
    case kDxvaMacroblocks:
      return std::vector<u8>(isTransformed ? kMacroblocks * 16 : 0);
    case kDxvaResiduals:
      return MakeRecord(isTransformed ? 64 : 0,
                        isTransformed ? RecordFields{{0, 1, content}} : RecordFields());
    case kDxvaDeblocking:
      return std::vector<u8>(codec == kCodecVc1Idct ? kMacroblocks * 6 : 0);
    default:
      return {};
  }
}

std::span<const SampleStream> GetSampleStreams() { return kStreams; }
const SampleStream& GetH264Stream() { return kStreams[0]; }

}  // namespace roz
