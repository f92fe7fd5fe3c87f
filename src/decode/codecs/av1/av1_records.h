/*
 * Lays out, byte by byte, what passes between the application, this decoder and the decoder block.
 * Picture parameters and tile records come from the application, Av1Block with the grain
 * parameters inside it is for the block, and status records go back to the application. The same
 * value often has another width, bias or sense on the two sides, so fields need converting one by
 * one. The assertions pin the offsets, so a new field can only take the place of padding.
 */
#pragma once

#include <cstddef>

#include "platform/types.h"

namespace roz {

// Values are named and meant as in the AV1 standard.

#pragma pack(push, 1)

// --- From the application

struct alignas(4) Av1PictureParameters {
  u32 width = 0, height = 0, maxWidth = 0, maxHeight = 0;
  u8 currentPicture = 0, superresDenom = 0, bitDepth = 0, seqProfile = 0;
  u8 tileColumns = 0, tileRows = 0;
  u16 contextUpdateId = 0, tileWidths[64] = {}, tileHeights[64] = {};

  // The named fields take 27 bits and the unnamed one the other 5, which puts frameType at byte
  // 284. The order of the fields is part of the layout.
  u32 use128x128Superblock : 1 = 0, intraEdgeFilter : 1 = 0, interIntraCompound : 1 = 0,
                             maskedCompound : 1 = 0, warpedMotion : 1 = 0, dualFilter : 1 = 0,
                             jntComp : 1 = 0, screenContentTools : 1 = 0, integerMv : 1 = 0,
                             cdef : 1 = 0, restoration : 1 = 0, filmGrain : 1 = 0, intrabc : 1 = 0,
                             highPrecisionMv : 1 = 0, switchableMotionMode : 1 = 0,
                             filterIntra : 1 = 0, disableFrameEndUpdateCdf : 1 = 0,
                             disableCdfUpdate : 1 = 0, referenceMode : 1 = 0, skipMode : 1 = 0,
                             reducedTxSet : 1 = 0, superres : 1 = 0, txMode : 2 = 0,
                             useRefFrameMvs : 1 = 0, enableRefFrameMvs : 1 = 0,
                             referenceFrameUpdate : 1 = 0, : 5;
  u8 frameType : 2 = 0, showFrame : 1 = 0, showableFrame : 1 = 0, subsamplingX : 1 = 0,
                 subsamplingY : 1 = 0, monoChrome : 1 = 0, : 1;
  u8 primaryRefFrame = 0, orderHint = 0, orderHintBits = 0;

  struct Reference {
    u32 width = 0, height = 0;
    i32 warpMatrix[6] = {};
    u8 warpInvalid : 1 = 0, warpType : 2 = 0, : 5;
    // A reference is found in two steps: an index of 3 means entry 3 of refFrameMap. Several of
    // the seven references may name the same entry.
    u8 index = 0;  // into refFrameMap
    u16 reserved34 = 0;
  };
  Reference frameRefs[7];
  u8 refFrameMap[8] = {};

  u8 filterLevel[2] = {}, filterLevelU = 0, filterLevelV = 0, sharpnessLevel = 0;
  u8 modeRefDeltaEnabled : 1 = 0, modeRefDeltaUpdate : 1 = 0, deltaLfMulti : 1 = 0,
                           deltaLfPresent : 1 = 0, : 4;
  i8 refDeltas[8] = {}, modeDeltas[2] = {};
  u8 deltaLfRes = 0;
  u8 frameRestorationType[3] = {};
  u16 log2RestorationUnitSize[3] = {}, reserved574 = 0;

  u8 deltaQPresent : 1 = 0, deltaQRes : 2 = 0, : 5;
  u8 baseQindex = 0;
  u8 deltaQ[5] = {};       // Y DC, U DC, V DC, U AC, V AC
  u8 quantMatrix[3] = {};  // Y, U, V; 255: none
  u16 reserved586 = 0;

  u8 cdefDamping : 2 = 0, cdefBits : 2 = 0, : 4;
  struct CdefStrength {
    u8 primary : 6 = 0, secondary : 2 = 0;
  };
  CdefStrength cdefY[8], cdefUv[8];
  u8 interpFilter = 0;

  u8 segmentationEnabled : 1 = 0, updateMap : 1 = 0, updateData : 1 = 0,
                           temporalUpdate : 1 = 0, : 4;
  u8 reserved607[3] = {};
  // AV1 has eight segments with eight features each, so a segment has one byte here, with a bit
  // for each feature, and one row of featureData.
  u8 featureMask[8] = {};
  i16 featureData[8][8] = {};

  // Some values are stored less their minimum: arCoeffShiftMinus6 of 1 is a shift of 7, and
  // scalingShiftMinus8 of 3 is one of 11. The grain filter works with the full shift.
  u16 applyGrain : 1 = 0, scalingShiftMinus8 : 2 = 0, chromaScalingFromLuma : 1 = 0,
                   arCoeffLag : 2 = 0, arCoeffShiftMinus6 : 2 = 0, grainScaleShift : 2 = 0,
                   overlapFlag : 1 = 0, clipToRestrictedRange : 1 = 0,
                   matrixCoeffIsIdentity : 1 = 0, : 3;
  u16 grainSeed = 0;
  u8 scalingPointsY[14][2] = {}, numYPoints = 0;  // x, y
  u8 scalingPointsCb[10][2] = {}, numCbPoints = 0;
  u8 scalingPointsCr[10][2] = {}, numCrPoints = 0;
  // With the bias, 128 means 0, 130 means 2 and 100 means -28. The grain filter takes signed
  // values without it. Chroma has a 25th coefficient for its share of luma.
  u8 arCoeffsY[24] = {}, arCoeffsCb[25] = {}, arCoeffsCr[25] = {};  // plus 128
  u8 cbMult = 0, cbLumaMult = 0, crMult = 0, crLumaMult = 0, reserved899 = 0;
  u16 cbOffset = 0, crOffset = 0;

  u32 reserved904 = 0;
  u32 feedbackNumber = 0;
};
static_assert(offsetof(Av1PictureParameters, primaryRefFrame) == 285 &&
              offsetof(Av1PictureParameters, refFrameMap) == 540 &&
              offsetof(Av1PictureParameters, deltaLfRes) == 564 &&
              offsetof(Av1PictureParameters, cdefY) == 589 &&
              offsetof(Av1PictureParameters, featureMask) == 610 &&
              offsetof(Av1PictureParameters, grainSeed) == 748 &&
              offsetof(Av1PictureParameters, arCoeffsY) == 821 &&
              offsetof(Av1PictureParameters, cbOffset) == 900 &&
              sizeof(Av1PictureParameters) == 912);

struct Av1TileRecord {
  u32 offset = 0, bytes = 0;  // in the bitstream
  u16 row = 0, column = 0, reserved12 = 0;
  u8 anchorFrame = 0, reserved15 = 0;
};
static_assert(sizeof(Av1TileRecord) == 16);

// --- To the application

struct Av1StatusRecord {
  u32 feedbackNumber = 0;
  u8 pad4[33] = {}, currentPicture = 0, pad38[2] = {};
  u8 bufferType = 0xFF, status = 0, reserved = 0;
  // Lies at the odd byte 43, so the record depends on the packing. With natural alignment the
  // field would move to 44 and the size would grow from 45 to 48.
  u16 affectedBlocks = 0;
};
static_assert(offsetof(Av1StatusRecord, currentPicture) == 37 && sizeof(Av1StatusRecord) == 45);

#pragma pack(pop)

// --- To the decoder block

struct Av1GrainParameters {
  u8 applyGrain = 0;
  // BuildScalingTable divides by the distance between neighbouring x, so two equal ones would
  // divide by zero.
  u8 scalingPointsY[14][2] = {}, numYPoints = 0;  // x, y; x rises
  u8 scalingPointsCb[10][2] = {}, numCbPoints = 0;
  u8 scalingPointsCr[10][2] = {}, numCrPoints = 0;
  u8 scalingShift = 0, arCoeffLag = 0;
  // Signed and without the bias of the application's bytes, so they cannot be copied as they are.
  i8 arCoeffsY[24] = {}, arCoeffsCb[25] = {}, arCoeffsCr[25] = {};
  u8 arCoeffShift = 0;
  // Natural alignment holds from the grain parameters on, and gaps are spelled out. A pad's number
  // is its byte offset in its struct: pad151 brings cbOffset to the even 152.
  u8 cbMult = 0, cbLumaMult = 0, pad151 = 0;
  u16 cbOffset = 0;
  u8 crMult = 0, crLumaMult = 0;
  u16 crOffset = 0;
  // Ten bits are a bitDepthMinus8 of 2. It sets both the shift of the noise and the range of the
  // grain, here -512 to 511.
  u8 overlapFlag = 0, clipToRestrictedRange = 0, bitDepthMinus8 = 0, chromaScalingFromLuma = 0,
     grainScaleShift = 0, pad163 = 0;
  u16 grainSeed = 0;
};

struct Av1Block {
  // These fill all 32 bits of a word. Some have the opposite sense of the application's flags:
  // updatesCdfAtFrameEnd against disableFrameEndUpdateCdf, and hasNoRefFrameMvs against
  // enableRefFrameMvs. A plain copy would turn their meaning round.
  u32 showFrame : 1 = 0, disableCdfUpdate : 1 = 0, updatesCdfAtFrameEnd : 1 = 0, pad0 : 1 = 0,
                  intrabc : 1 = 0, highPrecisionMv : 1 = 0, monoChrome : 1 = 0, skipMode : 1 = 0,
                  usesQuantMatrix : 1 = 0, filterIntra : 1 = 0, intraEdgeFilter : 1 = 0,
                  interIntraCompound : 1 = 0, maskedCompound : 1 = 0, warpedMotion : 1 = 0,
                  dualFilter : 1 = 0, hasOrderHint : 1 = 0, jntComp : 1 = 0, useRefFrameMvs : 1 = 0,
                  screenContentTools : 1 = 0, integerMv : 1 = 0, modeRefDeltaEnabled : 1 = 0,
                  modeRefDeltaUpdate : 1 = 0, deltaQPresent : 1 = 0, deltaLfPresent : 1 = 0,
                  reducedTxSet : 1 = 0, segmentationEnabled : 1 = 0, updateMap : 1 = 0,
                  temporalUpdate : 1 = 0, deltaLfMulti : 1 = 0, switchableMotionMode : 1 = 0,
                  keepsReferences : 1 = 0, hasNoRefFrameMvs : 1 = 0;
  u32 pad4 = 0, orderHint = 0;
  u8 seqProfile = 0, pad13 = 0, frameType = 0, primaryRefFrame = 0, currentIndex = 0;
  u8 use128x128Superblock = 0, interpFilter = 0;

  u8 filterLevel[2] = {}, filterLevelU = 0, filterLevelV = 0, sharpnessLevel = 0;
  i8 refDeltas[8] = {}, modeDeltas[2] = {};
  u8 baseQindex = 0, deltaQ[5] = {}, quantMatrix[3] = {};
  u8 deltaQScale = 0, deltaLfScale = 0;

  u8 tileColumns = 0, tileRows = 0, txMode = 0, referenceMode = 0, hasChroma = 0, pad50[2] = {};
  u32 word52 = 255, contextUpdateId = 0;
  // Starts are running sums of tile sizes: widths of 4, 4 and 2 superblocks start at 0, 4 and 8
  // and end at 10. The 65th entry leaves room for the end of a 64th tile.
  u32 tileColumnStarts[65] = {}, tileRowStarts[65] = {};  // in superblocks
  u32 maxWidth = 0, maxHeight = 0;
  // Superres counts in eighths, so a width of 1920 with a superresDenom of 16 is coded as 960.
  u32 codedWidth = 0;  // before superres
  u32 height = 0, width = 0;
  u8 superresDenom = 0, orderHintBits = 0;
  u8 refFrameMap[8] = {}, pad610[34] = {}, frameRefs[7] = {}, pad651[7] = {};
  u8 bitDepthMinus8[2] = {};

  // Wider than the application's i16, so the values have to be widened one by one, with their
  // sign.
  i32 featureData[8][8] = {};
  u8 featureMask[8] = {};
  u8 cdefDamping = 0, cdefBits = 0;
  // In AV1 the first 1 << cdefBits strengths count: 2 means four of them, 3 means eight.
  u16 cdefY[16] = {}, cdefUv[16] = {};  // eight are used
  u8 frameRestorationType[3] = {}, restorationUnitShift[3] = {};
  u8 outputConversion[4] = {};
  u8 readsSegmentFirst = 0, lastActiveSegment = 0, losslessSegments = 0, pad1003 = 0;
  Av1GrainParameters grain;
  u16 pad1170 = 0;
  u32 pad1172[12] = {};

  struct GlobalMotion {
    i32 type = 0, matrix[6] = {}, pad28[4] = {};
  };
  // One for each reference, as in frameRefs. Seven of 44 bytes end at 1528, where the tiles begin.
  GlobalMotion globalMotion[7];

  // By row and column.
  struct Tile {
    u32 offset = 0, bytes = 0;
  };
  // Tile columns times rows must stay within 256, although the tables of starts have room for 64
  // of each.
  Tile tiles[256];
};
static_assert(offsetof(Av1GrainParameters, scalingShift) == 72 &&
              offsetof(Av1GrainParameters, cbOffset) == 152 &&
              offsetof(Av1GrainParameters, grainSeed) == 164);
static_assert(offsetof(Av1Block, filterLevel) == 19 && offsetof(Av1Block, deltaQScale) == 43 &&
              offsetof(Av1Block, tileColumnStarts) == 60 && offsetof(Av1Block, maxWidth) == 580 &&
              offsetof(Av1Block, frameRefs) == 644 && offsetof(Av1Block, featureData) == 660 &&
              offsetof(Av1Block, cdefY) == 926 && offsetof(Av1Block, outputConversion) == 996 &&
              offsetof(Av1Block, grain) == 1004 && offsetof(Av1Block, globalMotion) == 1220 &&
              offsetof(Av1Block, tiles) == 1528 && sizeof(Av1Block) == 3576);

}  // namespace roz
