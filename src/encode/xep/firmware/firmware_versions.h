#pragma once

#include "platform/types.h"

namespace roz {

enum class XepCodec : u32 { H264, Hevc };

// Versions of the interface between driver and encoder firmware.
enum class FirmwareInterface : u32 { V3, V12, V13, V14 };

// What packages are about.
enum FirmwarePackage : u32 {
  kPackageSubmission,
  kPackageInterfaceInfo,
  kPackageTask,
  kPackageContextLayout,
  kPackageFeedbackRing,
  kPackageFeedbackStatistics,
  kPackageOutputBuffer,
  kPackageDefaultTables,
  kPackageTableConfig,
  kPackageTableParams,
  kPackageStart,
  kPackageEnd,
  kPackageEncode,
  kPackagePreset,  // the first of three
  kPackageSessionInit,
  kPackageLayerConfig,
  kPackageSelectLayer,
  kPackageSliceConfig,
  kPackageConfig,
  kPackageLoopFilter,
  kPackageModeParams,
  kPackageLayerParams,
  kPackageLayerPictureParams,
  kPackageOptionParams,
  kPackagePictureFlag,
  kPackageEncodeMode,
  kPackageEncodeConfig,
  kPackageHeaderData,
  kPackageSliceHeader,
  kPackageInputPicture,
  kPackageReferences,  // H.264 only
  kPackageSliceControl,
  kPackageTargetPicture,
  kPackageSecondInput,
  kPackageReadBuffer,
  kPackageQpMap,
  kPackageTargetBuffer,
  kPackageControlWord,
  kPackageCount
};

struct PackageFormat {
  u32 id = 0;
  u32 bytes = 0;  // 0: the version has no such package
};

// One version for one codec.
struct FirmwareVersion {
  static constexpr u32 kNoCode = ~0u;  // for what the version can't carry

  XepCodec codec = {};
  FirmwareInterface interface = {};
  u32 versionWord = 0;
  PackageFormat packages[kPackageCount] = {};

  u32 highestMethod = 0, highestOptionMode = 0;  // of rate control
  u32 tilingModes = 0;                           // of input pictures: a bit for each swizzle mode

  u32 headerCodes[7] = {};        // by kind of header
  u32 sliceInstructions[8] = {};  // by kind of instruction
  u32 copyInstruction = 0;        // the kind that has a count of bits

  // Words of the package that holds the context layout; 0: it has no such word.
  struct {
    u32 marker = 0;  // is 1
    u32 pitches = 0, secondPitches = 0;
    u32 areas[3] = {}, motionAreas[2] = {};
  } context;
};

// There is no V3 for H.264.
const FirmwareVersion& GetFirmwareVersion(XepCodec codec, FirmwareInterface interface);

}  // namespace roz
