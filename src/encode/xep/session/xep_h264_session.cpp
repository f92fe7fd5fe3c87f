#include "encode/xep/session/xep_h264_session.h"

#include <algorithm>

#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/pipeline/xep_h264_picture_request.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/session/record_fields.h"
#include "platform/rounding.h"

namespace roz {
namespace {

using enum H264Property::Id;

// Fields are coded in macroblocks of their own, so a frame of two has an even number of rows.
SessionInitRecord ReadSize(const PropertyReader& read) {
  constexpr u32 kMacroblock = 16;  // pixels
  return ReadSessionInit<H264Property>(read, kMacroblock,
                                       read(FieldCoding) ? 2 * kMacroblock : kMacroblock);
}

// A field refers to the last one of its parity, which lies a frame back.
u32 ReadReferenceFrameCount(const PropertyReader& read) {
  const u32 count = read(ReferenceFrameCount);
  return read(FieldCoding) ? std::max(count, 2u) : count;
}

H264SequenceBlock ReadSequence(const PropertyReader& read, const H264SequenceBlock& vui) {
  const SessionInitRecord init = ReadSize(read);
  const u32 pitch = RoundUp(init.codedWidth, 256);
  return {.profile = read(Profile),
          .level = read(Level),
          .constraintFlags = read(ConstraintFlags),
          .codedWidth = init.codedWidth,
          .codedHeight = init.codedHeight,
          .lumaPitch = pitch,
          .chromaPitch = pitch,
          .cropRight = init.widthPadding / 2,
          .cropBottom = init.heightPadding / 2,

          .isProgressive = !bool(read(FieldCoding)),
          .picOrderCountType = read(PicOrderCountType),
          .constrainedIntraPred = read(ConstrainedIntraPred),
          .cabac = read(CabacEnable),
          .cabacInitMode = read(CabacInitMode),
          .deblockingDisabled = read(DeblockingDisable),
          .deblockingOffsetA = read(DeblockingOffsetA),
          .deblockingOffsetB = read(DeblockingOffsetB),

          .idrTimeBased = read(IdrTimeBased),
          .idrPeriod = read(IdrPeriod),
          .idrPeriodTime = read(IdrPeriodTime),
          .idrControlValue = read(IdrControlValue),
          .headerRepeatMode = read(HeaderRepeatMode),

          .referenceFrameCount = ReadReferenceFrameCount(read),
          .longTermRefCount = read(LongTermRefCount),
          .longTermRefMode = read(LongTermRefMode),
          .temporalLayerCount = read(TemporalLayerCount),
          .sliceCount = read(SliceCount),
          .bPictureCount = read(BPictureCount),
          .weightedBipredMode = read(WeightedBipredMode),
          .intraRefreshMode = read(IntraRefreshMode),
          .intraRefreshPeriod = read(IntraRefreshPeriod),
          .secondPictureMode = init.secondPictureMode,
          .sessionInitFlag = init.sessionInitFlag,
          .statisticsMode = read(StatisticsMode),

          .aspectRatio = vui.aspectRatio,
          .overscan = vui.overscan,
          .videoSignal = vui.videoSignal,
          .chromaLocation = vui.chromaLocation,
          .timing = vui.timing,

          .sequenceModeCode = read(SequenceModeCode),
          .tableConfig = ReadTableConfig<H264Property>(read),
          .tableOptionF = read(ExtendedOptionF),
          .tableOptionG = read(ExtendedOptionG),
          .tableOptionH = read(ExtendedOptionH)};
}

H264PictureBlockA ReadPictureA(XepSession& session) {
  const PropertyReader read{session, {.blocks = kBlockPictureA}};
  return {.layersInUse = read(ActiveTemporalLayerCount),
          .insertAud = read(InsertAud),
          .value = read(PictureBlockAValue),
          .flag = read(PictureBlockAFlag)};
}

}  // namespace

XepH264Session::XepH264Session() : XepCodecSession(kH264PropertyTable) {}

Result XepH264Session::Initialize(const XepEncodeOptions& options, bool modeFlag) {
  modeFlag_ = modeFlag;
  const Result result = BuildProperties(GetH264PropertyOptions(options, modeFlag));
  if (result == kResultOk) ReadEncodeConfig();  // a change from now on replaces the preset
  return result;
}

void XepH264Session::ProcessPicture(H264HeaderParameters* parameters) {
  parameters->sequence = ReadSequence({*this, {}}, vui_);
  parameters->pictureA = ReadPictureA(*this);
  ReadSharedBlocks<H264Property>(*this, ~0u, *parameters);
}

bool XepH264Session::SetVuiPart(u32 kind, const void* data) {
  switch (kind) {
    case 0:
      return SetPart(vui_.aspectRatio, data);
    case 1:
      return SetPart(vui_.overscan, data);
    case 2:
      return SetPart(vui_.videoSignal, data);
    case 3:
      return SetPart(vui_.chromaLocation, data);
    case 4:
      return SetPart(vui_.timing, data);
    default:
      return false;
  }
}

Result XepH264Session::WriteTopic(Topic topic, XepFirmwareInterface& packages) {
  const PropertyReader read{*this, {.packages = topic}};
  switch (topic) {
    case kPictureSize: {
      SessionInitRecord record = ReadSize(read);
      record.modeFlag = modeFlag_;
      return packages.WriteSessionInit(record);
    }
    case kControlWord:
      return packages.WriteControlWord(read(SessionControlWord));
    case kLayers:
      return packages.WriteLayerConfig(read(TemporalLayerCount), read(ActiveTemporalLayerCount));
    case kSlices:
      return packages.WriteH264SliceConfig(read(SliceMode), read(SliceSizeInMbs));
    case kCodingTools:
      return packages.WriteH264Config({.constrainedIntraPred = read(ConstrainedIntraPred),
                                       .cabac = read(CabacEnable),
                                       .cabacInitMode = read(CabacInitMode),
                                       .codingToolFlagC = read(CodingToolFlagC),
                                       .codingToolFlagD = read(CodingToolFlagD),
                                       .profile = read(Profile),
                                       .level = read(Level),
                                       .hasBPictures = read(BPictureCount),
                                       .weightedBipredMode = read(WeightedBipredMode)});
    case kLoopFilter:
      return packages.WriteH264Extra(read(DeblockingDisable), read(DeblockingOffsetA),
                                     read(DeblockingOffsetB));
    case kEncodeConfig:
      return packages.WritePictureControl(ReadEncodeConfig());
    case kPreset:
      return packages.WriteModeCommand(preset_);
  }
  return kResultFailed;
}

H264EncodeConfigRecord XepH264Session::ReadEncodeConfig() {
  constexpr u32 kLevelOfMask = 31, kMaskOfLevel = 0x70;
  const PropertyReader read{*this, {.packages = kEncodeConfig}};
  H264EncodeConfigRecord record = {.mode = read(EncodeConfigMode),
                                   .flag = read(EncodeConfigFlag),
                                   .mask = read(EncodeConfigMask),
                                   .configFlagA = read(EncodeConfigFlagA),
                                   .level = read(EncodeConfigLevel),
                                   .configFlagB = read(EncodeConfigFlagB),
                                   .configFlagC = read(EncodeConfigFlagC),
                                   .offsetA = read(EncodeConfigOffsetA),
                                   .offsetB = read(EncodeConfigOffsetB),
                                   .configFlagD = read(EncodeConfigFlagD)};
  for (u32 i = 0; i < 8; ++i) record.pairs[i] = read(ConfigPair1A + i);
  if (read(Level).word >= kLevelOfMask) record.mask |= kMaskOfLevel;
  return record;
}

Result XepH264Session::FillBlocks(PictureRequest& request) {
  auto& target = static_cast<XepH264PictureRequest&>(request);
  if (request.blocks & kBlockPictureA) target.pictureA = ReadPictureA(*this);
  ReadSharedBlocks<H264Property>(*this, request.blocks, target);
  if (!(request.blocks & kBlockPictureControl)) return kResultOk;

  const PropertyReader read{*this, {.blocks = kBlockPictureControl}};
  H264PictureControlBlock& control = target.control;
  ReadPictureControl<H264Property>(read, control);
  const u32 fieldOfFrame = read(FieldParityFlag) ? 2 : 1;
  control.field = read(FieldCoding) ? fieldOfFrame : 0;
  control.qpMapMode = read(PitchedBufferMode);
  return TakeInputPicture(read(InputPictureResource), &control.inputPicture) ? kResultOk
                                                                             : kResultOutOfMemory;
}

}  // namespace roz
