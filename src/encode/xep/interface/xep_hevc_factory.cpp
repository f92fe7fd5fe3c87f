/*
 * Supplies the HEVC side of an encode session to the same shared code as H.264, with a VPS, HDR
 * metadata and samples of two bytes in addition. Properties flow through session_ into parameters_
 * when TakeParameters runs, and SelectTables and MakeStages build on that copy. WriteHeader takes
 * a fresh copy for each request. HDR metadata bypasses the properties: SetSideBlock writes it
 * directly into the session.
 */
#include "encode/xep/interface/xep_hevc_factory.h"

#include <algorithm>
#include <iterator>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "encode/xep/header/hevc_header_writer.h"
#include "encode/xep/header/hevc_syntax_writers.h"
#include "encode/xep/pipeline/xep_rate_control_stage.h"
#include "encode/xep/property/hevc_properties.h"
#include "encode/xep/session/xep_hevc_encode_task.h"
#include "encode/xep/session/xep_table_stage.h"

namespace roz {

namespace {

using enum PropertyCommand;
// Numbered from 1 by position, with number 10 kept free. GetVps takes 11, so later numbers differ
// from those of H.264: SubmitPicture is 14 here and 13 there.
constexpr PropertyCommand kCommands[] = {QueryVersion,
                                         CreateSession,
                                         SetSessionState,
                                         GetProperty,
                                         SetProperty,
                                         GetPropertyRange,
                                         GetPropertyValueList,
                                         IsPropertySupported,
                                         SetPreset,
                                         Unsupported,
                                         GetVps,
                                         GetSps,
                                         GetPps,
                                         SubmitPicture,
                                         QueryOutput,
                                         DestroySession,
                                         SetConfigBlock,
                                         SetSideBlock,
                                         QueryDeviceValue,
                                         CreateSessionWithCallback};

// In the order of DescribeOutput.
constexpr OutputProperty kOutputs[] = {{100, ValueType::Unsigned}, {101, ValueType::Unsigned2},
                                       {102, ValueType::Unsigned}, {103, ValueType::Bool},
                                       {104, ValueType::Bool},     {105, ValueType::Unsigned},
                                       {106, ValueType::Signed},   {107, ValueType::Unsigned},
                                       {108, ValueType::Unsigned}, {110, ValueType::Unsigned}};

// Codes 0 and 1 both mean the first encoder; from there on the instance is the code less one, up
// to code 5 for instance 4.
constexpr u8 kInstances[] = {0, 0, 1, 2, 3, 4};

const PropertyInterface kInterface = {.version = {.minor = 0, .major = 16},
                                      .commands = kCommands,
                                      .idCount = 133,
                                      .outputs = kOutputs,
                                      .instances = kInstances,
                                      .create = []() -> std::unique_ptr<PropertySessionHandle> {
                                        return Make<XepHevcSessionHandle>();
                                      }};

}  // namespace

XepHevcFactory::XepHevcFactory() : PropertyEncodeFactory(kInterface) {}

// Blocks are 64 wide here against 16 for H.264. The weight of 16 equals the number of 16x16 blocks
// in a 64x64 one, (64 / 16) squared, where H.264 has 1.
const XepSessionHandle::Codec XepHevcSessionHandle::kCodec = {
    .type = XepSessionType::Hevc,
    .isAvailable = &XepEncodeOptions::hevcAvailable,
    .width = HevcProperty::PictureWidth,
    .height = HevcProperty::PictureHeight,
    .frameRateNumerator = HevcProperty::FrameRateNumerator,
    .frameRateDenominator = HevcProperty::FrameRateDenominator,
    .controlWord = HevcProperty::SessionControlWord,
    .blockSize = 64,
    .blockWeight = 16,
    .copyMode = 4,
    .vuiPartCount = 6};

Result XepHevcSessionHandle::Initialize(const XepEncodeOptions& options) {
  // Kept because WriteHeader needs it for the PPS but isn't given the options.
  transformSkip_ = options.qmc3Flag;
  return session_.Initialize(options);
}

// The PPS is handled first, as it needs no reference structure. VPS and SPS are written from the
// same structure, chosen by the number of temporal layers, so the two agree. Whatever is neither
// GetPps nor GetVps gives an SPS.
u32 XepHevcSessionHandle::WriteHeader(PropertyCommand which, ByteSink& sink) {
  HevcHeaderParameters parameters;
  session_.ProcessPicture(&parameters);
  const HevcSequenceBlock& sequence = parameters.sequence;
  if (which == GetPps) return WriteHevcPps(sequence, parameters.pictureB, transformSkip_, sink);
  const HevcReferenceStructure& structure = GetHevcReferenceStructure(sequence.temporalLayerCount);
  return which == GetVps ? WriteHevcVps(sequence, structure, sink)
                         : WriteHevcSps(sequence, structure, sink);
}

// HDR metadata: a mode, then the values as the interface has them. A mode that there isn't switches
// them off.
EncodeStatus XepHevcSessionHandle::SetSideBlock(u32 kind, const void* data, u32 mode) {
  // Must precede the lookup in kWordCounts, which has entries for kinds 0 and 1 only.
  if (kind > 1) return kEncodeBadArgument;
  constexpr u32 kWordCounts[] = {10, 2};
  HevcHdrMetadataBlock& metadata = session_.hdrMetadata;
  // Points at the mode word of the chosen part. The copy below starts at the word after it, so in
  // HevcHdrMetadataBlock the values must directly follow their mode, ten words for kind 0 and two
  // for kind 1.
  u32* const part = kind == 0 ? &metadata.masteringDisplayMode : &metadata.lightLevelMode;
  if (mode > 1) {
    *part = 0;
    return kEncodeBadArgument;
  }
  // Without data the call succeeds and changes nothing: metadata set earlier stays in force. With
  // data the mode is stored one higher, because 0 means off: mode 0 becomes 1 and mode 1 becomes
  // 2.
  if (data == nullptr) return kEncodeOk;
  *part = mode + 1;
  std::copy_n(static_cast<const u32*>(data), kWordCounts[kind], part + 1);
  return kEncodeOk;
}

// Has to run before SelectTables and MakeStages, which read parameters_. Samples take two bytes
// when highBitDepth is 1, otherwise one.
XepSessionHandle::Stream XepHevcSessionHandle::TakeParameters() {
  session_.ProcessPicture(&parameters_);
  const HevcSequenceBlock& sequence = parameters_.sequence;
  return {.codedWidth = sequence.codedWidth,
          .codedHeight = sequence.codedHeight,
          .bytesPerSample = sequence.tableParams.highBitDepth == 1 ? 2u : 1u,
          .sliceCount = sequence.sliceCount,
          .mode = sequence.sequenceMode,
          .tableParams = sequence.tableParams};
}

Result XepHevcSessionHandle::SelectTables(VideoDevice* device, XepTableStage& stage) {
  return stage.SelectDefaultTables(device, parameters_.sequence);
}

// All three objects are checked before the writer is used. The reference outlives the move into
// headers_, which owns the writer by the time the parameter sets are written, so a failure there
// doesn't leak it.
Result XepHevcSessionHandle::MakeStages(VideoDevice* device) {
  auto headers = Make<HevcHeaderWriter>(*generation_);
  rateControl_ = Make<XepRateControlStage>(*device->xepEncodeOptions, parameters_);
  requests_ = Make<XepHevcTaskCache>(*generation_);
  if (headers == nullptr || rateControl_ == nullptr || requests_ == nullptr) {
    return kResultOutOfMemory;
  }
  HevcHeaderWriter& stage = *headers;
  headers_ = std::move(headers);
  return stage.WriteParameterSets(device, parameters_);
}

// Fills ten words, two fewer than kMaxOutputs, and leaves the rest of the array untouched.
void XepHevcSessionHandle::DescribeOutput(const XepFeedbackRecord& record, u32* words) const {
  constexpr u32 kKindCount = 6, kCra = 1;
  // Unlike H.264, the picture kind is reported one higher than the record has it. The NAL kind is
  // too, after kinds outside 0 to 5 are replaced by kCra: 5 gives 6, while 6 or 9 gives 2.
  const u32 values[] = {record.taskId,
                        reinterpret_cast<u32>(record.data),
                        record.size,
                        record.isFirst,
                        record.isLast,
                        record.segment,
                        u32(record.longTermIndex),
                        record.longTermMask & 0xFFFF,
                        record.pictureKind + 1,
                        (record.nalKind < kKindCount ? record.nalKind : kCra) + 1};
  // Guards the number of values only; their order has to be kept in step with kOutputs by hand.
  static_assert(std::size(values) == std::size(kOutputs));
  std::ranges::copy(values, words);
}

}  // namespace roz
