#include "encode/xep/session/xep_analysis_session.h"

#include "core/log/trace_logger.h"
#include "encode/xep/property/analysis_properties.h"
#include "encode/xep/session/record_fields.h"
#include "platform/rounding.h"

namespace roz {
namespace {

using enum AnalysisProperty::Id;

enum Topic : u32 { kSessionInit = 0x1, kEncodeConfig = 0x2, kPreset = 0x8 };  // packagesKnown
enum Block : u32 { kPicture = 0x2 };                                          // blocksKnown

}  // namespace

XepAnalysisSession::XepAnalysisSession() : XepSession(kAnalysisPropertyTable) {
  packagesKnown = kEncodeConfig;
}

Result XepAnalysisSession::Initialize() {
  const Result result = BuildProperties({});
  if (result == kResultOk) ReadEncodeConfig();  // a change from now on replaces the preset
  return result;
}

void XepAnalysisSession::SelectPreset() {
  packagesKnown |= kEncodeConfig;
  packagesKnown &= ~kPreset;
}

void XepAnalysisSession::Release() {
  configurationOpen = true;
  packagesKnown = kEncodeConfig;
  blocksKnown = 0;
}

void XepAnalysisSession::ApplyProperties(XepAnalysisParameterRecord* record) {
  const XepAnalysisSessionInitRecord init = ReadSessionInit();
  const PropertyReader read{*this, {.blocks = kPicture}};
  const PropertyReader readOnly{*this, {}};
  *record = {.codedWidth = init.codedWidth,
             .codedHeight = init.codedHeight,
             .pitch = RoundUp(init.codedWidth, 256),
             .outputKinds = readOnly(OutputKinds),
             .granularity = readOnly(Granularity),
             .codec = read(Codec).word == AnalysisProperty::kHevc ? XepCodec::Hevc : XepCodec::H264,
             .inputPicture = read(InputPictureResource),
             .secondPicture = read(SecondPictureResource),
             .outputBuffer = read(OutputBufferResource),
             .qp = read(Qp)};
}

Result XepAnalysisSession::ProcessPicture(VideoDevice*, XepUnifiedFirmwareInterface& packages) {
  if (configurationOpen) ROZ_LOG(kLogXepEncode);
  Result result = kResultOk;
  if (!(packagesKnown & kSessionInit)) {
    result = packages.AppendUnifiedSessionConfig(ReadSessionInit());
    if (result != kResultOk) return result;
    packagesKnown |= kSessionInit;
  }

  // Either the encode configuration holds or the preset.
  if (!(packagesKnown & kEncodeConfig)) {
    result = packages.AppendEncodeConfig(ReadEncodeConfig());
  } else if (!(packagesKnown & kPreset)) {
    result = packages.AppendOp9(0);
  }
  if (result != kResultOk) return result;
  packagesKnown |= kEncodeConfig | kPreset;

  if (blocksKnown & kPicture) return kResultOk;
  XepAnalysisParameterRecord picture;
  ApplyProperties(&picture);
  result = packages.AppendPackage8(picture.qp);
  if (result == kResultOk) blocksKnown |= kPicture;
  return result;
}

XepAnalysisSessionInitRecord XepAnalysisSession::ReadSessionInit() {
  const PropertyReader read{*this, {.packages = kSessionInit}};
  const u32 width = read(PictureWidth), height = read(PictureHeight);
  const u32 codedWidth = RoundUp(width, 64), codedHeight = RoundUp(height, 16);
  const u32 flags = read(CodingToolFlags);
  return {.codedWidth = codedWidth,
          .codedHeight = codedHeight,
          .widthPadding = codedWidth - width,
          .heightPadding = codedHeight - height,
          .amp = read(AmpEnable),
          .strongIntraSmoothing = read(StrongIntraSmoothing),
          .constrainedIntraPred = read(ConstrainedIntraPred),
          .codingToolFlagC = flags >= 1,
          .codingToolFlagD = flags >= 2};
}

XepAnalysisConfigRecord XepAnalysisSession::ReadEncodeConfig() {
  const PropertyReader read{*this, {.packages = kEncodeConfig}};
  XepAnalysisConfigRecord record = {.mode = read(EncodeConfigMode),
                                    .configFlagM = read(EncodeConfigFlagM),
                                    .h264 = {.mask = read(EncodeConfigMask),
                                             .configFlagA = read(EncodeConfigFlagA),
                                             .level = read(EncodeConfigLevel),
                                             .configFlagB = read(EncodeConfigFlagB),
                                             .configFlagC = read(EncodeConfigFlagC),
                                             .offsetA = read(EncodeConfigOffsetA),
                                             .offsetB = read(EncodeConfigOffsetB),
                                             .configFlagD = read(EncodeConfigFlagD)},
                                    .hevc = {.flag = read(EncodeConfigFlag),
                                             .configFlagE = read(EncodeConfigFlagE),
                                             .configFlagF = read(EncodeConfigFlagF),
                                             .configFlagG = read(EncodeConfigFlagG),
                                             .select = read(EncodeConfigSelect),
                                             .configFlagH = read(EncodeConfigFlagH),
                                             .configFlagI = read(EncodeConfigFlagI),
                                             .configFlagJ = read(EncodeConfigFlagJ),
                                             .configFlagN = read(EncodeConfigFlagN),
                                             .configFlagO = read(EncodeConfigFlagO)}};
  for (u32 i = 0; i < 8; ++i) {
    record.h264.pairs[i] = read(H264ConfigPair1A + i);
    record.hevc.pairs[i] = read(HevcConfigPair1A + i);
  }
  for (u32 i = 0; i < 4; ++i) record.hevc.rangeValues[i] = read(ConfigRangeValueB + i);
  return record;
}

}  // namespace roz
