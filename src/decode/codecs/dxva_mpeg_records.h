#pragma once

#include <cstddef>
#include <cstring>

#include "core/root_object.h"
#include "platform/types.h"

namespace roz {

// What applications send with each picture, and get back as its status, in the codecs from MPEG-1
// to VC-1. References are indices of surfaces, 0xFFFF: none.

struct DxvaPictureParameters {
  u16 decodedPicture, deblockedPicture, forwardReference, backwardReference;
  u16 widthMinus1, heightMinus1;  // in units that the codec defines
  u8 macroblockWidthMinus1, macroblockHeightMinus1, blockWidthMinus1, blockHeightMinus1, bppMinus1;
  u8 pictureStructure;  // 1 top field, 2 bottom field, 3 frame
  u8 isSecondField, isIntra, hasBackwardPrediction;
  u8 bidirectionalAveraging;
  u8 vectorPrecision, chromaFormat;
  u8 scanFixed, scanMethod;  // VC-1: high and low byte of the feedback number
  u8 readbackRequests, rounding, spatialResidual8, overflowBlocks, extrapolation, deblocked,
      deblockConfined, has4Vectors, obmc, binPb, vectorResampling, reserved;
  u16 fCodes, codingElements;  // as in the bitstream, the first one highest
  u8 concealmentNeed, concealmentMethod;
};
static_assert(sizeof(DxvaPictureParameters) == 44);
static_assert(offsetof(DxvaPictureParameters, pictureStructure) == 17);
static_assert(offsetof(DxvaPictureParameters, spatialResidual8) == 28);
static_assert(offsetof(DxvaPictureParameters, fCodes) == 38);

inline bool IsAdvancedVc1(const DxvaPictureParameters& picture) {
  return (picture.bidirectionalAveraging & 8) != 0;
}
// Sizes of VC-1 pictures count macroblocks, those of the advanced profile samples.
inline u32 GetVc1SizeUnit(const DxvaPictureParameters& picture) {
  return IsAdvancedVc1(picture) ? 1 : 16;
}

#pragma pack(push, 1)
struct DxvaMpeg4PictureParameters {
  u8 shortVideoHeader, codingType, quantizer;
  u16 decodedPicture, deblockedPicture, forwardReference, backwardReference,
      timeIncrementResolution;
  u32 trb[2], trd[2];  // distances of bidirectional pictures

  u16 postProcessing : 2, interlaced : 1, quantizerType : 1, quarterSample : 1, noResyncMarkers : 1,
      dataPartitioned : 1, reversibleVlc : 1, reducedResolution : 1, coded : 1, roundingType : 1,
      intraDcVlcThreshold : 3, topFieldFirst : 1, alternateVerticalScan : 1;

  u8 profileAndLevel, layerVersion;
  u16 width, height;
  u16 spriteEnable : 2, warpingPointCount : 6, warpingAccuracy : 2, : 6;
  i16 warpingVectors[4][2];
  u8 forwardFCode : 3, backwardFCode : 3, : 2;
  u16 feedbackNumber, reserved[2];
};
#pragma pack(pop)
static_assert(sizeof(DxvaMpeg4PictureParameters) == 62);
static_assert(offsetof(DxvaMpeg4PictureParameters, profileAndLevel) == 31);
static_assert(offsetof(DxvaMpeg4PictureParameters, warpingVectors) == 39);

struct DxvaPictureStatus {
  u16 feedbackNumber = 0, decodedPicture = 0, deblockedPicture = 0;
  u8 pictureStructure = 0;
  u8 bufferType = 0xFF;  // all
  u8 status = 0, reserved = 0;
  u16 affectedMacroblocks = 0;
};
static_assert(sizeof(DxvaPictureStatus) == 12);

// Fails unless the buffer holds exactly one record.
template <typename Record>
Result ReadDxvaRecord(const u8* data, u32 size, Record* out) {
  if (size != sizeof(Record)) return kResultFailed;
  std::memcpy(out, data, sizeof(Record));
  return kResultOk;
}

// Quantiser matrices of intra and of other blocks, in the order of the bitstream.
struct QuantizerMatrices {
  u8 values[2][64] = {};
};

// Replaces those that the buffer has anew and sets their flags. A short buffer changes nothing.
Result ReadQuantizerMatrices(const u8* data, u32 size, QuantizerMatrices* matrices, bool isNew[2]);

}  // namespace roz
