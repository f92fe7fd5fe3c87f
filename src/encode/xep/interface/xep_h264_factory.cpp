/*
 * Supplies what is particular to H.264 in an encode session: command numbers, output properties,
 * codec constants and the hooks of XepSessionHandle. TakeParameters gathers the properties into
 * parameters_, which SelectTables and MakeStages then read, so it has to run before them.
 * WriteHeader fills a record of its own instead, and a header request leaves the parameters of the
 * running stream alone. DescribeOutput turns a feedback record into words that kOutputs assigns to
 * properties by position.
 */
#include "encode/xep/interface/xep_h264_factory.h"

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "encode/xep/header/h264_header_writer.h"
#include "encode/xep/header/h264_svc_header_writer.h"
#include "encode/xep/pipeline/xep_rate_control_stage.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/session/xep_table_stage.h"

namespace roz {

namespace {

using enum PropertyCommand;
// Numbered from 1 by position. Unsupported holds number 10, so that GetSps stays 11 and GetPps 12;
// dropping it would shift every later command.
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
                                         GetSps,
                                         GetPps,
                                         SubmitPicture,
                                         QueryOutput,
                                         DestroySession,
                                         SetConfigBlock,
                                         QueryDeviceValue,
                                         CreateSessionWithCallback};

// In the order of DescribeOutput.
constexpr OutputProperty kOutputs[] = {
    {96, ValueType::Unsigned}, {97, ValueType::Unsigned2}, {98, ValueType::Unsigned},
    {99, ValueType::Bool},     {100, ValueType::Bool},     {101, ValueType::Unsigned},
    {102, ValueType::Signed},  {103, ValueType::Unsigned}, {104, ValueType::Unsigned},
    {117, ValueType::Bool},    {118, ValueType::Unsigned}, {119, ValueType::Unsigned}};

// The application's codes 0 and 1 both mean the first encoder; code 2 means instance 1 and code 3
// instance 2.
constexpr u8 kInstances[] = {0, 0, 1, 2};

const PropertyInterface kInterface = {.version = {.minor = 0, .major = 17},
                                      .commands = kCommands,
                                      .idCount = 133,
                                      .outputs = kOutputs,
                                      .instances = kInstances,
                                      .create = []() -> std::unique_ptr<PropertySessionHandle> {
                                        return Make<XepH264SessionHandle>();
                                      }};

}  // namespace

XepH264Factory::XepH264Factory() : PropertyEncodeFactory(kInterface) {}

// Property ids and constants by which the shared session code handles this codec. isAvailable
// points to a member of the options, not to a value, so one table serves every device.
const XepSessionHandle::Codec XepH264SessionHandle::kCodec = {
    .type = XepSessionType::H264,
    .isAvailable = &XepEncodeOptions::h264Available,
    .width = H264Property::PictureWidth,
    .height = H264Property::PictureHeight,
    .frameRateNumerator = H264Property::FrameRateNumerator,
    .frameRateDenominator = H264Property::FrameRateDenominator,
    .controlWord = H264Property::SessionControlWord,
    .blockSize = 16,
    .blockWeight = 1,
    .copyMode = 1,
    .vuiPartCount = 5};

// The same isThirdInstance_ goes to the header stage in MakeStages, so that session and headers
// are set up for the same instance.
Result XepH264SessionHandle::Initialize(const XepEncodeOptions& options) {
  return session_.Initialize(options, isThirdInstance_);
}

// Whatever isn't GetSps is answered with a PPS. That holds because the command list above has no
// other header command. Both writers need just the sequence block.
u32 XepH264SessionHandle::WriteHeader(PropertyCommand which, ByteSink& sink) {
  H264HeaderParameters parameters;
  session_.ProcessPicture(&parameters);
  return which == GetSps ? WriteH264Sps(parameters.sequence, sink)
                         : WriteH264Pps(parameters.sequence, sink);
}

// Keeps the full parameters for the later hooks and returns the few values that aren't specific to
// a codec. bytesPerSample isn't named here, so it keeps the default of Stream; HEVC sets it by bit
// depth.
XepSessionHandle::Stream XepH264SessionHandle::TakeParameters() {
  session_.ProcessPicture(&parameters_);
  const H264SequenceBlock& sequence = parameters_.sequence;
  return {.codedWidth = sequence.codedWidth,
          .codedHeight = sequence.codedHeight,
          .sliceCount = sequence.sliceCount,
          .mode = sequence.sequenceModeCode,
          .tableParams = {.optionF = sequence.tableOptionF,
                          .optionG = sequence.tableOptionG,
                          .optionH = sequence.tableOptionH}};
}

// Reads the sequence block that TakeParameters stored, so the tables match the stream being
// started.
Result XepH264SessionHandle::SelectTables(VideoDevice* device, XepTableStage& stage) {
  return stage.SelectDefaultTables(device, parameters_.sequence);
}

Result XepH264SessionHandle::MakeStages(VideoDevice* device) {
  std::unique_ptr<H264HeaderWriterBase> headers;
  // The flag decides only the class of the writer. Both share H264HeaderWriterBase, so the steps
  // below are the same for either.
  if (parameters_.sequence.isProgressive) {
    headers = Make<H264SvcHeaderWriter>(*generation_);
  } else {
    headers = Make<H264HeaderWriter>(*generation_);
  }
  rateControl_ = Make<XepRateControlStage>(*device->xepEncodeOptions, parameters_);
  requests_ = Make<XepH264RequestPool>(*generation_);
  // One check covers all three objects, and it must stand before the first use of headers.
  if (headers == nullptr || rateControl_ == nullptr || requests_ == nullptr) {
    return kResultOutOfMemory;
  }
  // The move below empties the local pointer but doesn't move the object, so this reference stays
  // valid for Initialize. By then headers_ owns the writer, even if Initialize fails.
  H264HeaderWriterBase& stage = *headers;
  headers_ = std::move(headers);
  return stage.Initialize(device, parameters_, isThirdInstance_);
}

// Writes twelve words, which is all that kMaxOutputs allows, so another output needs a larger
// limit too.
void XepH264SessionHandle::DescribeOutput(const XepFeedbackRecord& record, u32* words) const {
  // The data pointer travels as one word, so this builds only where pointers have 32 bits. A
  // negative index keeps its bit pattern and reads as negative again, since property 102 is
  // Signed. Of the mask the low 16 bits remain: 0x12345 becomes 0x2345. Without auxiliary data its
  // two words are 0 rather than whatever the record holds.
  const u32 values[] = {record.taskId,
                        reinterpret_cast<u32>(record.data),
                        record.size,
                        record.isFirst,
                        record.isLast,
                        record.segment,
                        u32(record.longTermIndex),
                        record.longTermMask & 0xFFFF,
                        record.pictureKind,
                        record.hasAuxiliary,
                        record.hasAuxiliary ? record.auxiliary[0] : 0,
                        record.hasAuxiliary ? record.auxiliary[1] : 0};
  // Compares the counts, not the order: swapping two values would still build but give them to the
  // wrong properties.
  static_assert(std::size(values) == std::size(kOutputs));
  std::ranges::copy(values, words);
}

}  // namespace roz
