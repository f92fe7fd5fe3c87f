#pragma once

#include <cstddef>

#include "platform/types.h"

namespace roz {

// Values are named and meant as in the VP9 standard.

#pragma pack(push, 1)

// --- From the application

struct alignas(4) Vp9PictureParameters {
  u8 currentPicture = 0;  // index, and a flag in the eighth bit
  u8 profile = 0;
  // A frame type of 0 is a key frame.
  u16 frameType : 1 = 0, showFrame : 1 = 0, errorResilientMode : 1 = 0, subsamplingX : 1 = 0,
                  subsamplingY : 1 = 0, extraPlane : 1 = 0, refreshFrameContext : 1 = 0,
                  frameParallelDecodingMode : 1 = 0, intraOnly : 1 = 0, frameContextIdx : 2 = 0,
                  resetFrameContext : 2 = 0, allowHighPrecisionMv : 1 = 0, : 2;
  u32 width = 0, height = 0;
  u8 bitDepthMinus8Luma = 0, bitDepthMinus8Chroma = 0;
  u8 interpFilter = 0, reserved15 = 0;
  u8 refFrameMap[8] = {};  // as currentPicture
  u32 refFrameCodedWidth[8] = {}, refFrameCodedHeight[8] = {};
  u8 frameRefs[3] = {};  // as currentPicture
  u8 refFrameSignBias[4] = {};
  u8 filterLevel = 0, sharpnessLevel = 0;
  u8 modeRefDeltaEnabled : 1 = 0, modeRefDeltaUpdate : 1 = 0, usePrevInFindMvRefs : 1 = 0, : 5;
  i8 refDeltas[4] = {}, modeDeltas[2] = {};
  u16 baseQindex = 0;
  u8 yDcDeltaQ = 0, uvDcDeltaQ = 0, uvAcDeltaQ = 0;

  u8 segmentationEnabled : 1 = 0, updateMap : 1 = 0, temporalUpdate : 1 = 0, absDelta : 1 = 0, : 4;
  u8 treeProbs[7] = {}, predProbs[3] = {};
  i16 featureData[8][4] = {};
  u8 featureMask[8] = {};

  u8 log2TileCols = 0, log2TileRows = 0;
  u16 uncompressedHeaderSize = 0, firstPartitionSize = 0;
  u16 reserved198 = 0;
  u32 reserved200 = 0;
  u32 feedbackNumber = 0;
};
static_assert(offsetof(Vp9PictureParameters, refFrameSignBias) == 91 &&
              offsetof(Vp9PictureParameters, baseQindex) == 104 &&
              offsetof(Vp9PictureParameters, featureData) == 120 &&
              sizeof(Vp9PictureParameters) == 208);

// --- To the application

struct Vp9StatusRecord {
  u32 feedbackNumber = 0;
  u8 currentPicture = 0, bufferType = 0xFF, status = 0, reserved = 0;
  u16 affectedBlocks = 0;
};
static_assert(sizeof(Vp9StatusRecord) == 10);

#pragma pack(pop)

// --- To the decoder block

struct Vp9Block {
  u32 pad0 : 1 = 0, frameType : 1 = 0, errorResilientMode : 1 = 0, intraOnly : 1 = 0,
             allowHighPrecisionMv : 1 = 0, refreshFrameContext : 1 = 0,
             frameParallelDecodingMode : 1 = 0, segmentationEnabled : 1 = 0, updateMap : 1 = 0,
             temporalUpdate : 1 = 0, pad1 : 1 = 0, modeRefDeltaEnabled : 1 = 0,
             modeRefDeltaUpdate : 1 = 0, usePrevInFindMvRefs : 1 = 0, pad2 : 18 = 0;
  u8 frameContextIdx = 0, resetFrameContext = 0, currentIndex = 0, interpFilter = 0;
  u8 filterLevel = 0, sharpnessLevel = 0;

  // By segment: intra blocks, then [reference][mode].
  struct FilterLevels {
    u8 intra = 0, pad1 = 0, inter[3][2] = {};
  };
  FilterLevels filterLevels[8];

  u8 baseQindex = 0, yDcDeltaQ = 0, uvAcDeltaQ = 0, uvDcDeltaQ = 0;
  u8 log2TileCols = 0, log2TileRows = 0, pad80[2] = {}, byte82 = 1;
  u8 refFrameMap[8] = {}, frameRefs[3] = {}, refFrameSignBias[3] = {}, pad97 = 0;
  u8 bitDepthMinus8Luma = 0, bitDepthMinus8Chroma = 0;
  u8 outputConversion[4] = {};
  u32 bitstreamBytes = 0;  // stays 0 in flat messages
  u32 firstPartitionSize = 0, uncompressedHeaderSize = 0;
};
static_assert(offsetof(Vp9Block, filterLevels) == 10 && offsetof(Vp9Block, refFrameMap) == 83 &&
              offsetof(Vp9Block, outputConversion) == 100 && sizeof(Vp9Block) == 116);

// Goes with every picture. The decoder block's working buffer starts with the same defaults.
struct Vp9Probabilities {
  u8 pad0[32] = {};
  u8 defaults[2039] = {};
  u8 pad2071[233] = {};

  // All 0 without segmentation.
  struct Segmentation {
    struct {
      u32 quantizer : 16 = 0, filterLevel : 8 = 0, reference : 4 = 0, skip : 4 = 0;
    } features[8];
    u8 treeProbs[7] = {}, predProbs[3] = {}, absDelta = 0, featureMask[8] = {}, pad51 = 0;
  };
  Segmentation segmentation;
  u8 pad2356[204] = {};
};
static_assert(offsetof(Vp9Probabilities, segmentation) == 2304 && sizeof(Vp9Probabilities) == 2560);

// Where the reference pictures lie, on families that keep them in one buffer. Pitches in elements.
struct Vp9ReferenceLayout {
  u32 zero = 0;
  u32 lumaPitch = 0, lumaRows = 0, lumaBytes = 0;
  u32 chromaPitch = 0, chromaRows = 0, chromaBytes = 0;
  u32 pictureCount = 0;
  u8 pad32[14] = {}, alignment = 0, pad47[69] = {};
};
static_assert(offsetof(Vp9ReferenceLayout, alignment) == 46 && sizeof(Vp9ReferenceLayout) == 116);

}  // namespace roz
