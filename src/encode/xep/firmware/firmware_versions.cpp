#include "encode/xep/firmware/firmware_versions.h"

#include <algorithm>
#include <span>

namespace roz {
namespace {

constexpr u32 kNoCode = FirmwareVersion::kNoCode;

struct PackageRow {
  FirmwarePackage package;
  PackageFormat formats[4];  // by FirmwareInterface
};

// clang-format off
constexpr PackageRow kPackages[] = {
    {kPackageSubmission,         {{}, {}, {0x30000001, 16}, {0x30000001, 16}}},
    {kPackageInterfaceInfo,      {{1, 24}, {1, 24}, {1, 20}, {1, 24}}},
    {kPackageTask,               {{2, 20}, {2, 20}, {2, 20}, {2, 20}}},
    {kPackageContextLayout,      {{0x10, 596}, {0x0D, 596}, {0x11, 612}, {0x11, 608}}},
    {kPackageFeedbackRing,       {{0x12, 28}, {0x10, 28}, {0x15, 28}, {0x15, 28}}},
    {kPackageFeedbackStatistics, {{0x14, 264}, {0x11, 264}, {0x16, 264}, {0x16, 264}}},
    {kPackageOutputBuffer,       {{0x11, 28}, {0x0E, 28}, {0x12, 28}, {0x12, 28}}},
    {kPackageDefaultTables,      {{}, {}, {0x0E, 36}, {0x0E, 36}}},
    {kPackageTableConfig,        {{}, {}, {0x0C, 36}, {0x0C, 36}}},
    {kPackageTableParams,        {{}, {}, {0x0D, 36}, {0x0D, 36}}},
    {kPackageStart,              {{0x8000001, 8}, {0x1000001, 8}, {0x1000001, 8}, {0x1000001, 8}}},
    {kPackageEnd,                {{0x8000002, 8}, {0x1000002, 8}, {0x1000002, 8}, {0x1000002, 8}}},
    {kPackageEncode,             {{0x8000003, 8}, {0x1000003, 8}, {0x1000003, 8}, {0x1000003, 8}}},
    {kPackagePreset,             {{0x8000006, 8}, {0x1000006, 8}, {0x1000006, 8}, {0x1000006, 8}}},
    {kPackageSessionInit,        {{3, 32}, {3, 40}, {3, 44}, {3, 40}}},
    {kPackageLayerConfig,        {{4, 16}, {4, 16}, {4, 16}, {4, 16}}},
    {kPackageSelectLayer,        {{5, 12}, {5, 12}, {5, 12}, {5, 12}}},
    {kPackageModeParams,         {{0x08, 16}, {6, 16}, {6, 16}, {6, 16}}},
    {kPackageLayerParams,        {{0x09, 40}, {7, 40}, {7, 40}, {7, 40}}},
    {kPackageLayerPictureParams, {{0x0A, 36}, {8, 36}, {8, 36}, {8, 36}}},
    {kPackageOptionParams,       {{0x0D, 20}, {9, 24}, {9, 28}, {9, 28}}},
    {kPackagePictureFlag,        {{}, {0x10000006, 12}, {0x10000006, 12}, {0x10000006, 12}}},
    {kPackageEncodeMode,         {{0x10000002, 116}, {0x10000002, 24}, {0x10000002, 24}, {0x10000002, 24}}},
    {kPackageHeaderData,         {{0x13, 16}, {0x20, 16}, {0x0A, 16}, {0x0A, 16}}},
    {kPackageSliceHeader,        {{0x0B, 200}, {0x0A, 200}, {0x0B, 200}, {0x0B, 200}}},
    {kPackageInputPicture,       {{0x0C, 84}, {0x0B, 52}, {0x0F, 52}, {0x0F, 52}}},
    {kPackageSliceControl,       {{0x0F, 20}, {0x0C, 20}, {0x10, 20}, {0x10, 20}}},
    {kPackageTargetPicture,      {{0x10000003, 32}, {0x10000003, 32}, {0x10000003, 32}, {0x10000003, 32}}},
    {kPackageSecondInput,        {{}, {0x10000009, 32}, {0x1000000A, 36}, {0x1000000A, 32}}},
    {kPackageReadBuffer,         {{}, {0x0F, 20}, {0x13, 20}, {0x13, 20}}},
    {kPackageQpMap,              {{}, {0x21, 24}, {0x14, 24}, {0x14, 24}}},
    {kPackageTargetBuffer,       {{}, {0x10000008, 20}, {0x10000005, 20}, {0x10000009, 20}}},
    {kPackageControlWord,        {{0x15, 12}, {0x22, 12}, {0x18, 12}, {0x18, 12}}}};

constexpr PackageRow kHevcPackages[] = {
    {kPackageSliceConfig,        {{0x06, 20}, {0x100001, 20}, {0x100001, 20}, {0x100001, 20}}},
    {kPackageConfig,             {{0x07, 36}, {0x100002, 36}, {0x100002, 36}, {0x100002, 36}}},
    {kPackageLoopFilter,         {{0x0E, 32}, {0x100003, 32}, {0x100003, 36}, {0x100003, 36}}},
    {kPackageEncodeConfig,       {{}, {0x10100001, 72}, {0x10100001, 72}, {0x10100001, 72}}}};

constexpr PackageRow kH264Packages[] = {
    {kPackageSliceConfig,        {{}, {0x200001, 16}, {0x200001, 16}, {0x200001, 16}}},
    {kPackageConfig,             {{}, {0x200002, 36}, {0x200002, 44}, {0x200002, 36}}},
    {kPackageLoopFilter,         {{}, {0x200004, 28}, {0x200004, 28}, {0x200004, 28}}},
    {kPackageEncodeConfig,       {{}, {0x10200001, 72}, {0x10200001, 84}, {0x10200001, 76}}},
    {kPackageReferences,         {{}, {0x200003, 24}, {0x200003, 76}, {0x200003, 24}}}};
// clang-format on

constexpr u32 Modes(std::initializer_list<u32> swizzleModes) {
  u32 bits = 0;
  for (const u32 mode : swizzleModes) bits |= 1u << mode;
  return bits;
}

constexpr FirmwareVersion WithPackages(FirmwareVersion version) {
  const auto fill = [&](std::span<const PackageRow> rows) {
    for (const PackageRow& row : rows) {
      version.packages[row.package] = row.formats[u32(version.interface)];
    }
  };
  fill(kPackages);
  version.codec == XepCodec::Hevc ? fill(kHevcPackages) : fill(kH264Packages);
  return version;
}

constexpr FirmwareVersion Hevc(FirmwareVersion version) {
  version.codec = XepCodec::Hevc;
  version.highestMethod = 3;
  version.highestOptionMode = 1;
  version.copyInstruction = 2;
  return WithPackages(version);
}

// What H.264 has in common with HEVC of the same version stays.
constexpr FirmwareVersion H264(FirmwareVersion version, u32 highestMethod, u32 highestOptionMode,
                               u32 tilingModes) {
  constexpr u32 kHeaders[] = {0, 2, 3, 4, 5, kNoCode, kNoCode};
  constexpr u32 kInstructions[] = {0, 1, 0x20000, 0x20001, kNoCode, kNoCode, kNoCode, kNoCode};
  version.codec = XepCodec::H264;
  version.highestMethod = highestMethod;
  version.highestOptionMode = highestOptionMode;
  version.tilingModes = tilingModes;
  std::ranges::copy(kHeaders, version.headerCodes);
  std::ranges::copy(kInstructions, version.sliceInstructions);
  version.copyInstruction = 1;
  return WithPackages(version);
}

constexpr FirmwareVersion kHevcV3 =
    Hevc({.interface = FirmwareInterface::V3,
          .versionWord = 0x10003,
          .tilingModes = Modes({0, 2, 6, 10}),
          .headerCodes = {1, 2, 3, 4, 5, kNoCode, kNoCode},
          .sliceInstructions = {0, 1, 2, 3, 4, 5, kNoCode, kNoCode},
          .context = {.pitches = 6, .secondPitches = 77, .areas = {147, 148}}});

constexpr FirmwareVersion kHevcV12 =
    Hevc({.interface = FirmwareInterface::V12,
          .versionWord = 0x1000C,
          .tilingModes = Modes({0, 1, 5, 9, 21, 25}),
          .headerCodes = {0, 1, 2, 3, 5, kNoCode, kNoCode},
          .sliceInstructions = {0, 0x10000, 1, 0x10001, 0x10002, 0x10003, kNoCode, kNoCode},
          .context = {.marker = 4, .pitches = 5, .secondPitches = 76, .areas = {146, 147}}});

constexpr FirmwareVersion kHevcV13 = Hevc(
    {.interface = FirmwareInterface::V13,
     .versionWord = 0x1000D,
     .tilingModes = Modes({0, 1, 5, 9, 25, 27}),
     .headerCodes = {0, 1, 2, 3, 5, 6, 7},
     .sliceInstructions = {0, 0x10000, 1, 0x10001, 0x10002, 0x10003, 0x10004, 0x10005},
     .context = {
         .pitches = 5, .secondPitches = 77, .areas = {147, 148, 149}, .motionAreas = {151, 152}}});

constexpr FirmwareVersion kHevcV14 =
    Hevc({.interface = FirmwareInterface::V14,
          .versionWord = 0x1000E,
          .tilingModes = Modes({0, 1, 5, 9, 25, 27}),
          .headerCodes = {0, 1, 2, 3, 5, 6, 7},
          .sliceInstructions = {0, 0x10000, 1, 0x10001, 0x10002, 0x10003, 0x10004, 0x10005},
          .context = {.pitches = 5, .secondPitches = 76, .areas = {149, 150, 151}}});

constexpr FirmwareVersion kVersions[] = {kHevcV3,
                                         kHevcV12,
                                         kHevcV13,
                                         kHevcV14,
                                         H264(kHevcV12, 3, 1, Modes({0, 1, 5, 9, 21, 25})),
                                         H264(kHevcV13, 4, 2, Modes({0, 1, 5, 9, 21, 25, 27})),
                                         H264(kHevcV14, 4, 2, Modes({0, 1, 5, 9, 21, 25, 27}))};

}  // namespace

const FirmwareVersion& GetFirmwareVersion(XepCodec codec, FirmwareInterface interface) {
  const u32 index = u32(interface);
  return kVersions[codec == XepCodec::Hevc || index == 0 ? index : index + 3];
}

}  // namespace roz
