#pragma once

#include "platform/types.h"

namespace roz {

// What applications can set on an H.264 session. Names that end in a letter or a number stand for
// values that only the firmware understands.
struct H264Property {
  enum Id : u32 {
    // Sequence
    SequenceModeCode = 0,
    FieldCoding,
    PictureWidth,
    PictureHeight,
    Profile,
    Level,
    ConstraintFlags,
    ReferenceFrameCount,
    PicOrderCountType,
    SecondPictureMode,
    SessionInitFlag,

    // Slices
    SliceMode = 11,
    SliceSizeInMbs,
    SliceCount,

    // When IDR pictures and headers come
    IdrTimeBased = 14,
    IdrPeriod,
    IdrPeriodTime,
    IdrControlValue,
    HeaderRepeatMode,

    // Temporal layers and long-term references
    TemporalLayerCount = 19,
    ActiveTemporalLayerCount,
    LayerIndex,
    LongTermRefCount,
    MarkLongTermRef,
    LongTermRefIndex,
    LongTermRefMask,
    UseLongTermRef,

    // Coding tools
    IntraRefreshMode = 27,
    IntraRefreshPeriod,
    ConstrainedIntraPred,
    CabacEnable,
    CabacInitMode,

    // Rate control
    RateControlMethod = 32,
    FrameRateNumerator,
    FrameRateDenominator,
    TargetBitrate,
    PeakBitrate,
    LayerBufferSize,
    RateControlLimit,
    SpareQpValue,

    // Quantisers of a layer
    LayerLimitValue = 40,
    LayerMaxQpIntra,
    LayerMinQpIntra,
    LayerQpIntra,
    LayerMaxQpInter,
    LayerMinQpInter,
    LayerQpInter,
    LayerOptionA,
    LayerFlagB,
    LayerFlagC,

    // Adaptive quantisers, deblocking
    QpAdaptMode = 50,
    RateControlPercent,
    RateControlQp,
    DeblockingDisable,
    DeblockingOffsetA,
    DeblockingOffsetB,
    SpareOffsetA,
    SpareOffsetB,

    // Encode configuration
    EncodeConfigMode = 58,
    CodingToolFlagC = 60,
    CodingToolFlagD,
    ConfigPair1A = 63,
    ConfigPair1B,
    ConfigPair2A,
    ConfigPair2B,
    ConfigPair3A,
    ConfigPair3B,
    ConfigPair4A,
    ConfigPair4B,
    EncodeConfigMask,
    EncodeConfigFlag = 80,
    EncodeConfigFlagA = 82,
    EncodeConfigLevel,
    EncodeConfigFlagB,
    EncodeConfigFlagC,
    EncodeConfigOffsetA,
    EncodeConfigOffsetB,
    EncodeConfigFlagD,

    // Of the next picture
    InputPictureResource = 89,
    FieldParityFlag,
    PictureTimestamp,
    TargetPicture,
    PictureTypeRequest,
    ForceHeaders,
    PictureFlagB,
    ReadBuffer = 105,
    QpMap,
    PitchedBufferMode,

    // Device and tables
    CapabilityWord = 108,
    ExtendedOptionA,
    ExtendedOptionB,
    ExtendedOptionC,
    ExtendedOptionD,
    ExtendedOptionE,
    ExtendedOptionF,
    ExtendedOptionG,
    ExtendedOptionH,

    // Others
    SessionControlWord = 120,
    StatisticsMode,
    QpAdaptStrength,
    InsertAud,
    BPictureCount,
    PictureBlockAValue,
    PictureBlockAFlag,
    WeightedBipredMode,
    AuxiliaryMode,
    TargetBuffer,
    Kind10BufferFlag,
    SecondInput,
    LongTermRefMode
  };
};

}  // namespace roz
