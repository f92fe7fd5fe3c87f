#include "encode/xep/firmware/xep_unified_firmware_interface.h"

#include <iterator>

#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr u32 kTilingModes = 1u << 0 | 1u << 1 | 1u << 5 | 1u << 9;  // by swizzle mode

bool IsTilingKnown(const SurfaceBase& surface) {
  const u32 mode = surface.GetSwizzleMode();
  return mode < 32 && (kTilingModes >> mode & 1) != 0;
}

}  // namespace

Result XepUnifiedFirmwareInterface::AppendSessionInfo(VideoResource* workBuffer) {
  return Write(GetFormat(kPackageInterfaceInfo), {version_.versionWord}, {{3, workBuffer}});
}

Result XepUnifiedFirmwareInterface::AppendUnifiedTaskHeader() { return BeginTask(1, 0); }

Result XepUnifiedFirmwareInterface::AppendUnifiedSessionConfig(
    const XepAnalysisSessionInitRecord& record) {
  const u32 area = record.codedWidth * record.codedHeight;
  const auto writeInit = [&] {
    return WriteSessionInit({.codedWidth = record.codedWidth,
                             .codedHeight = record.codedHeight,
                             .widthPadding = record.widthPadding,
                             .heightPadding = record.heightPadding});
  };
  if (GetCodec() == XepCodec::Hevc) {
    return WriteTogether(
        writeInit, [&] { return WriteHevcSliceConfig(0, area / 64, area / 64); },
        [&] { return WriteHevcLoopFilter({.deblockingDisabled = 1, .saoDisabled = true}); },
        [&] {
          return WriteHevcConfig({.amp = record.amp,
                                  .strongIntraSmoothing = record.strongIntraSmoothing,
                                  .constrainedIntraPred = record.constrainedIntraPred,
                                  .codingToolFlagC = record.codingToolFlagC,
                                  .codingToolFlagD = record.codingToolFlagD});
        });
  }
  return WriteTogether(
      writeInit, [&] { return WriteH264SliceConfig(0, area / 16); },
      [&] { return WriteH264Extra(true, 0, 0); },
      [&] {
        return WriteH264Config({.constrainedIntraPred = record.constrainedIntraPred,
                                .codingToolFlagC = record.codingToolFlagC,
                                .codingToolFlagD = record.codingToolFlagD});
      });
}

Result XepUnifiedFirmwareInterface::AppendEncodeConfig(const XepAnalysisConfigRecord& record) {
  if (GetCodec() == XepCodec::Hevc) {
    HevcRateControlConfig config = record.hevc;
    config.method = record.mode;
    config.configFlagM = record.configFlagM;
    config.configFlagK = config.configFlagL = true;
    return WritePictureControl(config);
  }

  static constexpr u32 kModes[] = {0, 3, 1, 4, 2, 5};
  if (record.mode >= std::size(kModes)) return kResultFailed;
  H264EncodeConfigRecord config = record.h264;
  config.mode = kModes[record.mode];
  config.flag = record.configFlagM;
  return WritePictureControl(config);
}

Result XepUnifiedFirmwareInterface::AppendOp9(u32 preset) {
  return preset == 0 ? Write({0x1000009, 8}, {}) : kResultInvalid;
}

Result XepUnifiedFirmwareInterface::AppendPackage8(u32 qp) {
  return WriteLayerPictureParams({.qpIntra = qp, .minQpIntra = 1, .maxQpIntra = 51}, true);
}

Result XepUnifiedFirmwareInterface::AppendPictureStore(VideoResource* buffer, u32 pitch,
                                                       u32 chromaOffset) {
  ContextLayout layout{.lumaPitch = pitch, .chromaPitch = pitch, .slotCount = 1};
  layout.slots[0].chroma = chromaOffset;
  return WriteContextLayout(buffer, layout);
}

Result XepUnifiedFirmwareInterface::AppendInputPicture(VideoResource* picture, u32 outputSlotSize) {
  constexpr u32 kPredicted = 1, kNoType = 3;
  const SurfaceBase* const luma = GetFramePlane(picture, 0);
  const SurfaceBase* const chroma = GetFramePlane(picture, 1);
  if (luma == nullptr || chroma == nullptr || !IsTilingKnown(*luma)) return kResultInvalid;

  InputPictureRecord noReferences;
  for (H264ReferencePicture& reference : noReferences.references) reference.codingType = kNoType;
  return WriteTogether(
      [&] {
        // Whatever its format is, it's told as NV12.
        return Write(
            GetFormat(kPackageInputPicture),
            {kPredicted, outputSlotSize, 0, 0, 0, 0, luma->GetPitchInFormat(SurfaceFormat::R8),
             chroma->GetPitchInFormat(SurfaceFormat::RG8), luma->GetSwizzleMode(), 0xFFFF},
            {{4, picture, 0, BufferUse::Read}, {6, picture, 1, BufferUse::Read}});
      },
      [&] { return WriteReferences(noReferences); });
}

Result XepUnifiedFirmwareInterface::AppendReferencePair(const ReferencePairRecord& record) {
  constexpr u32 kId = 23;
  if (record.outputBuffer == nullptr) return kResultFailed;
  const SurfaceBase* const luma = GetFramePlane(record.secondPicture, 0);
  if (luma == nullptr) return kResultInvalid;

  const u32 granularity = record.granularity <= 4 ? record.granularity : 0;
  const Address output = {4, record.outputBuffer, 0, BufferUse::Written};
  const Address second = {6, record.secondPicture, 0, BufferUse::Read};
  if (version_.interface == FirmwareInterface::V14) {
    return Write({kId, 36}, {granularity, record.outputKinds}, {output, second});
  }

  if (!IsTilingKnown(*luma)) return kResultInvalid;
  return Write(
      {kId, 56},
      {granularity, record.outputKinds, 0, 0, 0, 0, 0, 0, luma->GetPitchInFormat(SurfaceFormat::R8),
       luma->GetPitchInFormat(SurfaceFormat::RG8), luma->GetSwizzleMode()},
      {output, second, {8, record.secondPicture, 1, BufferUse::Read}});
}

Result XepUnifiedFirmwareInterface::AppendPictureOp() { return Write({0x100000A, 8}, {}); }

}  // namespace roz
