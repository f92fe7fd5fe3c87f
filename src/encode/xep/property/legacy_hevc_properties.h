#pragma once

#include "platform/types.h"

namespace roz {

// What applications can set on the older HEVC encoder. Names that end in a letter or a number stand
// for values that only the firmware understands.
struct LegacyHevcProperty {
  enum Id : u32 {
    // Sequence
    SequenceModeCode = 0,
    PictureWidth,
    PictureHeight,
    Profile,
    TierFlag,
    Level,
    ReferenceFrameCount,
    CtbSize,
    MinCodingBlockSize,
    PictureFormatCode,

    // Slices
    SliceMode = 10,
    SliceSizeInCtbs,
    StaticSliceSizeInCtbs,
    SliceCount,

    // When IDR pictures and headers come
    IdrTimeBased = 14,
    GopCount,
    IdrPeriod,
    IdrPeriodTime,
    IdrControlValue,
    HeaderRepeatMode,

    // Temporal layers and long-term references
    TemporalLayerCount = 20,
    ActiveTemporalLayerCount,
    SequenceFlagA,
    SequenceFlagB,
    LayerIndex,
    LongTermRefCount,
    MarkLongTermRef,
    LongTermRefIndex,
    LongTermRefMask,
    UseLongTermRef,

    // Coding tools
    IntraRefreshMode = 30,
    IntraRefreshPeriod,
    AmpEnable,
    StrongIntraSmoothing,
    ConstrainedIntraPred,
    ParallelMergeSize,
    CodingToolMode,
    MaxMergeCandidates,

    // Rate control
    RateControlMethod = 38,
    FrameRateNumerator,
    FrameRateDenominator,
    TargetBitrate,
    PeakBitrate,
    LayerBufferSize,
    RateControlLimit,

    // Quantisers of a layer
    LayerLimitValue = 45,
    LayerMaxQp1,
    LayerMinQp1,
    LayerQp1,
    LayerMaxQp2,
    LayerMinQp2,
    LayerQp2,
    LayerOptionA,
    LayerFlagB,
    LayerFlagC,

    // Adaptive quantisers, loop filters
    QpAdaptMode = 55,
    RateControlPercent,
    RateControlQp,
    DeblockingDisable,
    LoopFilterAcrossSlices,
    DeblockingOffsetA,
    DeblockingOffsetB,
    ChromaQpOffsetA,
    ChromaQpOffsetB,

    // Encode configuration
    EncodeConfigMode = 64,
    EncodeConfigFlag,
    CodingToolFlagC,
    CodingToolFlagD,
    EncodeConfigFlagE,
    EncodeConfigFlagF,
    EncodeConfigFlagG,
    ConfigPair1A,
    ConfigPair1B,
    ConfigPair2A,
    ConfigPair2B,
    ConfigPair4A,
    ConfigPair4B,
    ConfigPair3A,
    ConfigPair3B,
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
    EncodeConfigFlagM,

    // Of the next picture
    InputPicture = 90,
    PictureTimestamp,
    TargetPicture,
    PictureTypeRequest,
    ForceHeaders,
    PictureFlagB,

    // Others
    PictureFormatFlag = 105,
    PictureFormatFlagB,
    EncodeConfigFlagN,
    EncodeConfigFlagO
  };
};

}  // namespace roz
