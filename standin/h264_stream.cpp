#include "standin/h264_stream.h"

#include <algorithm>

namespace roz {
namespace {

constexpr u32 kParameterBytes = 1040, kMatrixBytes = 224;

std::vector<u8> MakeParameters() {
  std::vector<u8> bytes(kParameterBytes);
  bytes[0] = H264Stream::kWidth / 16 - 1;
  bytes[2] = H264Stream::kHeight / 16 - 1;
  bytes[7] = 0x10;  // whole macroblocks
  bytes[12] = 5;    // number of the status report
  std::fill_n(&bytes[16], 16, 0xFF);
  return bytes;
}

}  // namespace

std::vector<u8> H264Stream::MakeBuffer(u32 type, u8 content) {
  switch (type) {
    case kDxvaPictureParameters:
      return MakeParameters();
    case kDxvaMatrices:
      return std::vector<u8>(kMatrixBytes, 16);
    case kDxvaSlices:
      return {0, 0, 0, 0, 8, 0, 0, 0, 0, 0};
    case kDxvaBitstream:
      return {0, 0, 1, 0x65, content, 2, 3, 4};
    default:
      return {};
  }
}

}  // namespace roz
