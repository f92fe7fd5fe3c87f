#pragma once

#include "platform/types.h"

namespace roz {

// What applications can set on an HEVC session. Names that end in a letter or a number stand for
// values that only the firmware understands.
struct HevcProperty {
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
    SecondPictureMode,
    SessionInitFlag,

    // Slices
    SliceMode = 11,
    SliceSizeInCtbs,
    StaticSliceSizeInCtbs,
    SliceCount,

    // When IDR pictures and headers come
    IdrTimeBased = 15,
    IrapsPerIdr,
    IdrPeriod,
    IdrPeriodTime,
    IdrControlValue,
    HeaderRepeatMode,

    // Temporal layers and long-term references
    TemporalLayerCount = 21,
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
    IntraRefreshMode = 31,
    IntraRefreshPeriod,
    AmpEnable,
    StrongIntraSmoothing,
    ConstrainedIntraPred,
    ParallelMergeSize,
    CabacInitMode,
    MaxMergeCandidates,

    // Rate control
    RateControlMethod = 39,
    FrameRateNumerator,
    FrameRateDenominator,
    TargetBitrate,
    PeakBitrate,
    LayerBufferSize,
    RateControlLimit,
    SpareQpValue,

    // Quantisers of a layer
    LayerLimitValue = 47,
    LayerMaxQpIntra,
    LayerMinQpIntra,
    LayerQpIntra,
    LayerMaxQpInter,
    LayerMinQpInter,
    LayerQpInter,
    LayerOptionA,
    LayerFlagB,
    LayerFlagC,

    // Adaptive quantisers, loop filters
    QpAdaptMode = 57,
    RateControlPercent,
    RateControlQp,
    DeblockingDisable,
    LoopFilterAcrossSlices,
    DeblockingOffsetA,
    DeblockingOffsetB,
    ChromaQpOffsetA,
    ChromaQpOffsetB,

    // Encode configuration
    EncodeConfigMode = 66,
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
    ConfigPair3A,
    ConfigPair3B,
    ConfigPair4A,
    ConfigPair4B,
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
    EncodeConfigFlagN,
    EncodeConfigFlagO,

    // Of the next picture
    InputPictureResource = 94,
    PictureTimestamp,
    TargetPicture,
    PictureTypeRequest,
    ForceHeaders,
    PictureFlagB,
    ReadBuffer = 109,
    QpMap = 111,
    QpMapMode,

    // Device and tables
    CapabilityWord = 113,
    ExtendedOptionA,
    ExtendedOptionB,
    ExtendedOptionC,
    ExtendedOptionD,
    ExtendedOptionE,
    ExtendedOptionF,
    ExtendedOptionG,
    HighBitDepth,
    ExtendedOptionH,

    // Others
    SaoDisable = 123,
    SessionControlWord,
    StatisticsMode,
    QpAdaptStrength,
    InsertAud,
    AuxiliaryMode,
    TargetBuffer,
    Kind10BufferFlag,
    SecondInput,
    LongTermRefMode
  };
};

}  // namespace roz
