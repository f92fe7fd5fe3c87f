/*
 * Serves sessions in which the firmware analyses pictures and writes its findings straight into a
 * buffer of the application. Open claims the submitter and prepares the property session; Start
 * builds buffers and packages and sends a first task without a picture; each SubmitPicture then
 * sends one task more. The task, the room check and the layout answer each read the properties
 * anew through ApplyProperties. generation_, packages_ and pictureStore_ exist between Start and
 * Release, so a picture can't be submitted outside that span.
 */
#include "encode/xep/interface/xep_analysis_factory.h"

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "encode/xep/property/analysis_properties.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"

namespace roz {

namespace {

using enum PropertyCommand;
// The place in the list is the application's command number, counted from 1: GetOutputLayout is 10
// and DestroySession 12. Moving an entry renumbers the ones after it.
constexpr PropertyCommand kCommands[] = {
    QueryVersion, CreateSession,    SetSessionState,      GetProperty,
    SetProperty,  GetPropertyRange, GetPropertyValueList, IsPropertySupported,
    SetPreset,    GetOutputLayout,  SubmitPicture,        DestroySession};

// With no instances listed there is one encoder, so Open ignores its instance argument.
// SubmitPicture likewise leaves the picture id unwritten, which givesPictureIds = false announces.
const PropertyInterface kInterface = {.version = {.minor = 2, .major = 1},
                                      .commands = kCommands,
                                      .idCount = 55,
                                      .givesPictureIds = false,
                                      .create = []() -> std::unique_ptr<PropertySessionHandle> {
                                        return Make<XepAnalysisSessionHandle>();
                                      }};

// Partial blocks at the right and bottom edges count as whole ones: 1920x1080 has 120 * 68 = 8160
// blocks of 16, or 30 * 17 = 510 blocks of 64.
u32 CountBlocks(const XepAnalysisParameterRecord& parameters, u32 blockSize) {
  return DivideUp(parameters.codedWidth, blockSize) * DivideUp(parameters.codedHeight, blockSize);
}

}  // namespace

XepAnalysisFactory::XepAnalysisFactory() : PropertyEncodeFactory(kInterface) {}

// The option check comes before anything is claimed, so a refused device needs no cleanup. If the
// property session fails to initialize, the submitter is ended again and nothing stays held.
Result XepAnalysisSessionHandle::Open(VideoDevice* device, u32) {
  const XepEncodeOptions* const options = device->xepEncodeOptions.get();
  if (options == nullptr || !options->aswAvailable) return kResultNotHandled;
  Result result = submitter_.Begin(device);
  if (result != kResultOk) return result;
  result = session_.Initialize();
  if (result != kResultOk) submitter_.End();
  return result;
}

void XepAnalysisSessionHandle::Close(VideoDevice* device) {
  if (state != kIdle) Stop(device);
  session_.ReleasePropertyTable(device);
  submitter_.End();
}

// Each step runs only if the ones before it succeeded, and any failure ends in Release, which
// copes with a half-built session.
Result XepAnalysisSessionHandle::Start(VideoDevice* device) {
  Result result = Build(device);
  if (result == kResultOk) {
    // Closed only once Build has succeeded. Release looks at configurationOpen to decide whether
    // the session has anything to undo.
    session_.CloseConfiguration();
    result = BeginTask();
  }
  if (result == kResultOk) result = packages_->WriteStreamStart();
  if (result == kResultOk) result = session_.ProcessPicture(device, *packages_);
  if (result == kResultOk) result = Submit(device);
  if (result != kResultOk) Release(device);
  return result;
}

Result XepAnalysisSessionHandle::Build(VideoDevice* device) {
  const XepEncodeOptions& options = *device->xepEncodeOptions;
  XepAnalysisParameterRecord parameters;
  session_.ApplyProperties(&parameters);
  const bool isHevc = parameters.codec == XepCodec::Hevc;
  generation_ = ChooseGeneration(
      options, isHevc ? XepSessionType::AnalysisHevc : XepSessionType::AnalysisH264);
  if (generation_ == nullptr) return kResultFailed;
  // Set before the buffers are allocated, and handed to the firmware again with every input
  // picture, so it must not change while the session runs.
  generation_->outputSlotSize =
      ComputeOutputSlotSize(options, parameters.codedWidth, parameters.codedHeight);
  Result result = generation_->AllocateBuffers(device);
  if (result != kResultOk) return result;

  pitch_ = parameters.pitch;
  // Luma comes first, then chroma at half its size, both rounded up to 256 bytes. Pitch 176 and
  // height 144 give a chroma offset of 25344; its half, 12672, rounds up to 12800, for 38144 bytes
  // in all.
  chromaOffset_ = RoundUp(parameters.pitch * parameters.codedHeight, 256);
  const u32 size = chromaOffset_ + RoundUp(chromaOffset_ / 2, 256);
  result = generation_->CreateBuffer(device, size, &pictureStore_);
  if (result != kResultOk) return result;

  packages_ = generation_->CreateUnifiedFirmwareInterface();
  return packages_ != nullptr ? kResultOk : kResultOutOfMemory;
}

// Opens every task, the one of Start as well as those of pictures. Reset has to come first, since
// packages_ is reused from task to task.
Result XepAnalysisSessionHandle::BeginTask() {
  packages_->Reset();
  const XepGenerationFactory::Buffer& output = generation_->GetOutputBuffer();
  Result result = packages_->AppendSessionInfo(generation_->GetWorkBuffer().resource);
  if (result == kResultOk) result = packages_->AppendUnifiedTaskHeader();
  if (result == kResultOk) result = packages_->WriteOutputBuffer(output.resource, output.size);
  return result;
}

Result XepAnalysisSessionHandle::SubmitPicture(VideoDevice* device, u32*) {
  // Noted before ProcessPicture can change them. If the task isn't sent, the old values return,
  // and the next picture doesn't count on something the firmware never received.
  const u32 packagesKnown = session_.packagesKnown, blocksKnown = session_.blocksKnown;
  Result result = BeginTask();
  if (result == kResultOk) result = session_.ProcessPicture(device, *packages_);
  if (result == kResultOk) result = AddPicture();
  if (result == kResultOk) result = Submit(device);
  if (result != kResultOk) {  // the firmware has heard of no change
    session_.packagesKnown = packagesKnown;
    session_.blocksKnown = blocksKnown;
  }
  return result;
}

// A picture without an output buffer is still processed, just without the reference pair. A buffer
// that is too small gives kResultInvalid before Submit, so the firmware never sees the task.
Result XepAnalysisSessionHandle::AddPicture() {
  XepAnalysisParameterRecord parameters;
  session_.ApplyProperties(&parameters);
  Result result = packages_->AppendPictureStore(pictureStore_, pitch_, chromaOffset_);
  if (result == kResultOk) {
    result = packages_->AppendInputPicture(parameters.inputPicture, generation_->outputSlotSize);
  }
  if (result == kResultOk && parameters.outputBuffer != nullptr) {
    if (!HasRoomForOutput(parameters.outputBuffer)) return kResultInvalid;
    result = packages_->AppendReferencePair({.secondPicture = parameters.secondPicture,
                                             .outputBuffer = parameters.outputBuffer,
                                             .outputKinds = parameters.outputKinds,
                                             .granularity = parameters.granularity});
  }
  return result == kResultOk ? packages_->AppendPictureOp() : result;
}

// Regions lie back to back, so the end of the last one is the room needed. GetOutputLayout gives
// at least one region, which keeps count - 1 in range.
bool XepAnalysisSessionHandle::HasRoomForOutput(VideoResource* buffer) {
  OutputRegion regions[kMaxRegions];
  u32 count = 0;
  GetOutputLayout(regions, &count);
  const SurfaceBase* const plane = GetFramePlane(buffer, 0);
  const OutputRegion& last = regions[count - 1];
  return plane != nullptr && last.offset + last.size <= plane->GetSize();
}

Result XepAnalysisSessionHandle::Submit(VideoDevice* device) {
  const Result result = packages_->EndTask();
  if (result != kResultOk) return result;
  EngineAddress addresses[XepFirmwareInterface::kMaxReferences];
  return submitter_.Submit(device, packages_->GetTask(addresses));
}

void XepAnalysisSessionHandle::Stop(VideoDevice* device) { Release(device); }

// Also runs after a failed Start, hence the checks for what was never made. The packages go before
// the generation that created them.
void XepAnalysisSessionHandle::Release(VideoDevice* device) {
  if (!session_.configurationOpen) session_.Release();
  packages_.reset();
  if (pictureStore_ != nullptr) device->DestroyResource(pictureStore_);
  pictureStore_ = nullptr;
  if (generation_ != nullptr) generation_->ReleaseBuffers(device);
  generation_.reset();
}

EncodeStatus XepAnalysisSessionHandle::SetPreset(u32 preset) {
  if (preset != 0) return kEncodeBadArgument;
  session_.SelectPreset();
  return kEncodeOk;
}

// Works from the properties alone, so it needs no running session. A 1920x1080 picture takes 32640
// bytes per kind with either codec: 8160 * 4 for H.264, 510 * 64 for HEVC.
Result XepAnalysisSessionHandle::GetOutputLayout(OutputRegion* regions, u32* count) {
  enum OutputKind : u32 { kFirst = 1, kSecond = 2, kSummary = 4 };
  XepAnalysisParameterRecord parameters;
  session_.ApplyProperties(&parameters);
  const bool isHevc = parameters.codec == XepCodec::Hevc;
  const u32 kinds = parameters.outputKinds, step = parameters.granularity - 1;

  u32 size = isHevc ? 64 * CountBlocks(parameters, 64) : 4 * CountBlocks(parameters, 16);
  // Each step of granularity quarters the size: 1 keeps 32640 bytes, 2 gives 8160, 3 gives 2040, 4
  // gives 510. Larger values give 0, and so does granularity 0, because step then wraps around to
  // the largest u32.
  size = step < 4 ? size >> 2 * step : 0;
  if (kinds == 0) size *= 2;

  OutputRegion* next = regions;
  u32 offset = 0;
  const auto add = [&](u32 kind, u32 bytes) {
    *next++ = {.kind = kind, .offset = offset, .size = bytes};
    offset += bytes;
  };
  // This region is added whatever the kinds are; with none chosen it has kind 0 and the doubled
  // size. With all three chosen the offsets are 0, 32640 and 65280 in the example above, which
  // fills the caller's kMaxRegions.
  add(kinds & kFirst, size);
  if ((kinds & kFirst) && (kinds & kSecond)) add(kSecond, size);
  if (kinds & kSummary) add(kSummary, 1);
  *count = u32(next - regions);
  return kResultOk;
}

}  // namespace roz
