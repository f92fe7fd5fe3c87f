#pragma once

#include "platform/types.h"

namespace roz {

// What applications can set on the third type of session, which runs the first steps of an H.264 or
// HEVC encoder and gives out what they find. The values of the two encode configurations stand for
// what those of the other sessions with the same names do.
struct AnalysisProperty {
  enum Id : u32 {
    PictureWidth = 0,
    PictureHeight,
    Granularity,  // each step above 1 has a quarter of the blocks
    CodingToolFlags,
    OutputKinds,  // a bit for each kind of result
    InputPictureResource,
    SecondPictureResource,
    OutputBufferResource,
    Codec,
    Qp,
    EncodeConfigMode,
    ConstrainedIntraPred,
    EncodeConfigFlagM,

    // HEVC
    AmpEnable = 13,
    StrongIntraSmoothing,
    EncodeConfigFlag,
    EncodeConfigFlagE,
    EncodeConfigFlagF,
    EncodeConfigFlagG,
    HevcConfigPair1A,
    HevcConfigPair1B,
    HevcConfigPair2A,
    HevcConfigPair2B,
    HevcConfigPair3A,
    HevcConfigPair3B,
    HevcConfigPair4A,
    HevcConfigPair4B,
    EncodeConfigSelect,
    ConfigRangeValueB,
    ConfigRangeValueC,
    ConfigRangeValueD,
    ConfigRangeValueE,
    EncodeConfigFlagH,
    EncodeConfigFlagI,
    EncodeConfigFlagJ,
    EncodeConfigFlagK,
    EncodeConfigFlagL,
    EncodeConfigFlagN,
    EncodeConfigFlagO,

    // H.264
    H264ConfigPair1A = 39,
    H264ConfigPair1B,
    H264ConfigPair2A,
    H264ConfigPair2B,
    H264ConfigPair3A,
    H264ConfigPair3B,
    H264ConfigPair4A,
    H264ConfigPair4B,
    EncodeConfigMask,
    EncodeConfigFlagA,
    EncodeConfigLevel,
    EncodeConfigFlagB,
    EncodeConfigFlagC,
    EncodeConfigOffsetA,
    EncodeConfigOffsetB,
    EncodeConfigFlagD
  };

  enum CodecValue : u32 { kH264 = 0, kHevc = 1 };
};

}  // namespace roz
