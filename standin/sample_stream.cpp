/*
 * Builds the compressed buffers of one tiny picture for each codec in a table, and finds the
 * table's row for a decoder GUID. A row holds record sizes and field values, and `MakeBuffer`
 * turns them into bytes when a caller names a buffer type. Whether a row has a bitstream head
 * decides which buffers it fills: with one it gives a bitstream, without one macroblocks and
 * residuals. The GUID table leads to a codec bit, and that bit leads to the row.
 */
#include "standin/sample_stream.h"

#include <algorithm>
#include <iterator>

#include "frontend/video_guids.h"

namespace roz {
namespace {

// In macroblocks less 1; a whole frame.
const RecordFields kOldPicture = {{0, 2, 5},   {4, 2, 0xFFFF}, {6, 2, 0xFFFF},
                                  {8, 2, 3},   {10, 2, 1},     {12, 1, 15},
                                  {13, 1, 15}, {17, 1, 3},     {19, 1, 1}};
// Entries are an offset, a width in bytes and a value. 64 x 32 samples are 4 x 2 macroblocks,
// which are stored less 1, as 3 and 1.
const RecordFields kH264Picture = {{0, 2, 3},  {2, 2, 1},        {6, 2, 0x1000},
                                   {12, 4, 5}, {16, 8, ~u64(0)}, {24, 8, ~u64(0)}};
// The size is in blocks of 8 samples: 64 / 8 = 8 and 32 / 8 = 4.
const RecordFields kHevcPicture = {{0, 2, 8},         {2, 2, 4},         {9, 1, 3},
                                   {124, 8, ~u64(0)}, {131, 8, ~u64(0)}, {228, 4, 5}};
// Here the size is in samples, at offsets 4 and 8.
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

// H.264 must stay first, as `GetH264Stream` takes row 0. Sizes left out at the end of a row are 0,
// which makes the matrix or slice buffer empty.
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

// By which applications ask for decoders.
struct DecoderGuid {
  u32 codec;
  Guid guid;
};
// Several GUIDs may share a codec. Each codec named here needs a row in `kStreams`, because
// `FindSampleStream` uses the result of its second search without a check.
constexpr DecoderGuid kDecoderGuids[] = {
    {kCodecMpeg2, MakeGuid("EE27417F-5E28-4E65-BEEA-1D26B508ADC9")},
    {kCodecMpeg2, MakeGuid("86695F12-340E-4F04-9FD3-9253DD327460")},
    {kCodecMpeg2Idct, MakeGuid("BF22AD00-03EA-4690-8077-473346209B7E")},
    {kCodecH264, MakeGuid("1B81BE68-A0C7-11D3-B984-00C04F2E73C5")},
    {kCodecH264, MakeGuid("6719B6FB-5CAD-4ACB-B00A-F3BFDEC38727")},
    {kCodecH264Mvc, MakeGuid("9901CCD3-CA12-4B7E-867A-E2223D9255C3")},
    {kCodecH264Stereo, MakeGuid("D79BE8DA-0CF1-4C81-B82A-69A4E236F43D")},
    {kCodecH264Stereo, MakeGuid("F9AACCBB-C2B6-4CFC-8779-5707B1760552")},
    {kCodecHevc, MakeGuid("5B11D51B-2F4C-4452-BCC3-09F2A1160CC0")},
    {kCodecHevc, MakeGuid("EA72396A-67EC-4781-BEDE-56F498F04EF2")},
    {kCodecHevc, MakeGuid("C152CA8F-738C-461B-AD89-FC292CF8F162")},
    {kCodecHevc, MakeGuid("514A356C-7027-4AFF-8A60-AFD2C1F672F1")},
    {kCodecHevcMain10, MakeGuid("107AF0E0-EF1A-4D19-ABA8-67A163073D13")},
    {kCodecHevcMain10, MakeGuid("65D1FA41-58AF-453A-9CAB-5D981156DA9F")},
    {kCodecHevcMain10, MakeGuid("2DB154B6-DBB2-4079-A3FF-60D7A898A6AB")},
    {kCodecHevcMain10, MakeGuid("C74A3FD0-D713-4581-A02E-8EDFB112ACE3")},
    {kCodecVc1, MakeGuid("1B81BEA3-A0C7-11D3-B984-00C04F2E73C5")},
    {kCodecVc1, MakeGuid("CA15D19A-2B48-43D6-979E-7A6E9C802FF8")},
    {kCodecVc1Idct, MakeGuid("1B81BEA2-A0C7-11D3-B984-00C04F2E73C5")},
    {kCodecVc1Idct, MakeGuid("1B81BE94-A0C7-11D3-B984-00C04F2E73C5")},
    {kCodecMpeg4Private, MakeGuid("7C74ADC6-E2BA-4ADE-86DE-30BEABB40CC1")},
    {kCodecMpeg4, MakeGuid("ED418A9F-010D-4EDA-9AE3-9A65358D8D2E")},
    {kCodecMjpeg, MakeGuid("D1C20509-AE7B-4E72-AE3B-49F88D58992F")},
    {kCodecVp9, MakeGuid("463707F8-A1D0-4585-876D-83AA6D60B89E")},
    {kCodecVp9TenBit, MakeGuid("A4C749EF-6ECF-48AA-8448-50A7A1165FF7")},
    {kCodecAv1, MakeGuid("B8BE4CCB-CF53-46BA-8D59-D6B8A6DA5D2A")},
};

}  // namespace

// Puts the buffer together anew on each call. `content` goes into the bitstream or, for codecs
// without one, into the residuals, so two values give two different pictures.
std::vector<u8> SampleStream::MakeBuffer(u32 type, u8 content) const {
  const bool isTransformed = bitstreamHead.empty();
  std::vector<u8> bitstream = bitstreamHead;
  // The content follows the head as the first of four bytes; a start code of 4 bytes thus gives a
  // bitstream of 8.
  bitstream.insert(bitstream.end(), {content, 2, 3, 4});
  switch (type) {
    case kDxvaPictureParameters:
      return MakeRecord(parameterBytes, parameters);
    case kDxvaMatrices:
      return std::vector<u8>(matrixBytes, 16);
    case kDxvaSlices: {
      if (sliceBytes == 0) return {};
      // `codec` is a single bit, so one mask tests for both. The same 8 bytes are written as 64
      // for MPEG-2 and as 8 for H.264.
      const u32 unit = codec & (kCodecMpeg2 | kCodecVc1) ? 8 : 1;  // these count bits
      return MakeRecord(sliceBytes, {{sliceLength, 4, bitstream.size() * unit}});
    }
    case kDxvaBitstream:
      return isTransformed ? std::vector<u8>() : bitstream;
    case kDxvaMacroblocks:
      // 16 bytes of zeros for each of the 8 macroblocks, 128 in all.
      return std::vector<u8>(isTransformed ? kMacroblocks * 16 : 0);
    case kDxvaResiduals:
      // The content is the first byte of 64. With a bitstream the size is 0, and the fields must
      // be empty too, since there is no byte to put them in.
      return MakeRecord(isTransformed ? 64 : 0,
                        isTransformed ? RecordFields{{0, 1, content}} : RecordFields());
    case kDxvaDeblocking:
      // 6 bytes for each macroblock, 48 in all, and just for VC-1 without a bitstream.
      return std::vector<u8>(codec == kCodecVc1Idct ? kMacroblocks * 6 : 0);
    default:
      return {};
  }
}

std::span<const SampleStream> GetSampleStreams() { return kStreams; }

const SampleStream* FindSampleStream(const Guid& decoder) {
  const auto known = std::ranges::find(kDecoderGuids, decoder, &DecoderGuid::guid);
  // An unknown GUID ends here, before `known` is dereferenced.
  if (known == std::end(kDecoderGuids)) return nullptr;
  return &*std::ranges::find(kStreams, known->codec, &SampleStream::codec);
}

const SampleStream& GetH264Stream() { return kStreams[0]; }

}  // namespace roz
