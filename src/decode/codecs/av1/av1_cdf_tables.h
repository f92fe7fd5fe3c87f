#pragma once

#include "platform/types.h"

// The default CDFs of the AV1 standard, named after the syntax elements that they decode. Each is
// stored as its cumulative values without the last, which is always 32768.
namespace roz::av1 {

extern const u16 kNewMv[6][1];
extern const u16 kZeroMv[2][1];
extern const u16 kRefMv[6][1];
extern const u16 kDrlMode[3][1];
extern const u16 kCompoundType[22][1];
extern const u16 kInterIntra[3][1];
extern const u16 kWedgeInterIntra[22][1];
extern const u16 kUseObmc[22][1];
extern const u16 kCompMode[5][1];
extern const u16 kSingleRef[18][1];
extern const u16 kCompRefType[5][1];
extern const u16 kUniCompRef[9][1];
extern const u16 kCompRef[9][1];
extern const u16 kCompBwdRef[6][1];
extern const u16 kTxfmSplit[21][1];
extern const u16 kSkipMode[3][1];
extern const u16 kSkip[3][1];
extern const u16 kIsInter[4][1];
extern const u16 kHasPaletteY[21][1];
extern const u16 kHasPaletteUv[2][1];
extern const u16 kUseFilterIntra[22][1];
extern const u16 kUseWiener[1][1];
extern const u16 kUseSgrproj[1][1];
extern const u16 kUseIntrabc[1][1];
extern const u16 kSegIdPredicted[3][1];
extern const u16 kCompoundIdx[6][1];
extern const u16 kCompGroupIdx[6][1];
extern const u16 kMotionMode[22][2];
extern const u16 kRestorationType[1][2];
extern const u16 kInterpFilter[16][2];
extern const u16 kTxDepth8[3][1];
extern const u16 kTxDepth16[3][2];
extern const u16 kTxDepth32[3][2];
extern const u16 kTxDepth64[3][2];
extern const u16 kInterIntraMode[3][3];
extern const u16 kDeltaQAbs[1][3];
extern const u16 kDeltaLfAbs[1][3];
extern const u16 kFilterIntraMode[1][4];
extern const u16 kPaletteSizeY[7][6];
extern const u16 kPaletteSizeUv[7][6];
extern const u16 kAngleDelta[8][6];
extern const u16 kCompoundMode[8][7];
extern const u16 kPalette2ColorY[5][1];
extern const u16 kPalette3ColorY[5][2];
extern const u16 kPalette4ColorY[5][3];
extern const u16 kPalette5ColorY[5][4];
extern const u16 kPalette6ColorY[5][5];
extern const u16 kPalette7ColorY[5][6];
extern const u16 kPalette8ColorY[5][7];
extern const u16 kPalette2ColorUv[5][1];
extern const u16 kPalette3ColorUv[5][2];
extern const u16 kPalette4ColorUv[5][3];
extern const u16 kPalette5ColorUv[5][4];
extern const u16 kPalette6ColorUv[5][5];
extern const u16 kPalette7ColorUv[5][6];
extern const u16 kPalette8ColorUv[5][7];
extern const u16 kCflAlphaSigns[1][7];
extern const u16 kSegmentId[3][7];
extern const u16 kPartition8[4][3];
extern const u16 kPartition16[4][9];
extern const u16 kPartition32[4][9];
extern const u16 kPartition64[4][9];
extern const u16 kPartition128[4][7];
extern const u16 kYMode[4][12];
extern const u16 kIntraFrameYMode[25][12];
extern const u16 kUvModeNoCfl[13][12];
extern const u16 kUvModeCfl[13][13];
extern const u16 kWedgeIndex[22][15];
extern const u16 kIntraTxSet1[26][6];
extern const u16 kIntraTxSet2[13][4];
extern const u16 kInterTxSet1[2][15];
extern const u16 kInterTxSet2[1][11];
extern const u16 kInterTxSet3[4][1];
extern const u16 kCflAlpha[6][15];

// Motion vectors; [2] is the component.
extern const u16 kMvSign[1][1];
extern const u16 kMvClass0Hp[1][1];
extern const u16 kMvHp[1][1];
extern const u16 kMvClass0Bit[1][1];
extern const u16 kMvBit[10][1];
extern const u16 kMvJoint[1][3];
extern const u16 kMvClass0Fr[2][2][3];
extern const u16 kMvFr[2][1][3];
extern const u16 kMvClass[2][1][10];

// Coefficients; [4] is the context of the quantiser.
extern const u16 kAllZero[4][65][1];
extern const u16 kEobExtra[4][90][1];
extern const u16 kDcSign[4][6][1];
extern const u16 kCoeffBaseEob[4][40][2];
extern const u16 kCoeffBase[4][420][3];
extern const u16 kCoeffBr[4][210][3];
extern const u16 kEobPt16[4][4][4];
extern const u16 kEobPt32[4][4][5];
extern const u16 kEobPt64[4][4][6];
extern const u16 kEobPt128[4][4][7];
extern const u16 kEobPt256[4][4][8];
extern const u16 kEobPt512[4][2][9];
extern const u16 kEobPt1024[4][2][10];

}  // namespace roz::av1
