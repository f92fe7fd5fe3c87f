#include "encode/xep/interface/legacy_hevc_session_handle.h"

#include <algorithm>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "encode/xep/interface/legacy_hevc_factory.h"
#include "gpu/byte_buffer.h"

namespace roz {

namespace {

enum ControlCommand : u32 { kOpenSession = 0x8000001, kCloseSession = 0x8000002 };

}  // namespace

Result LegacyHevcSessionHandle::Open(VideoDevice* device, u32 instance) {
  const LegacyHevcEncodeOptions* const options = device->hevcEncodeOptions.get();
  if (options == nullptr || !options->hevcEncEnabled) return kResultNotHandled;

  constexpr ResourceCreateDesc kDesc = {.heapType = kHeapOnlyLocal,
                                        .flags = kCreateHeapGiven | kCreateAccessedPhysically,
                                        .value = 256};
  constexpr u32 kRows = 512;  // of 256 bytes
  if (device->CreateResource(&contextBuffer_, 256, kRows, ResourceFormat::X8, kDesc) != kResultOk) {
    return kResultOutOfMemory;
  }
  Result result = channel_.Init(device, instance);
  if (result == kResultOk) result = session_.Initialize();
  if (result != kResultOk) Close(device);
  return result;
}

void LegacyHevcSessionHandle::Close(VideoDevice* device) {
  if (state != kIdle) Stop(device);
  session_.ReleasePropertyTable(device);
  channel_.Uninit();
  device->DestroyResource(contextBuffer_);
  contextBuffer_ = nullptr;
}

Result LegacyHevcSessionHandle::Start(VideoDevice* device) {
  Result result = Build(device);
  if (result == kResultOk) {
    session_.CloseConfiguration();
    result = SendControl(device, kOpenSession);
  }
  if (result != kResultOk) Release(device);
  return result;
}

Result LegacyHevcSessionHandle::Build(VideoDevice* device) {
  HevcHeaderParameters parameters;
  session_.GetConfigSnapshot(&parameters);
  stages_ = Make<Stages>(channel_, parameters);
  if (stages_ == nullptr) return kResultOutOfMemory;

  const HevcSequenceBlock& sequence = parameters.sequence;
  Result result = stages_->headers.WriteParameterSets(device, parameters);
  if (result == kResultOk) {
    result = stages_->encoder.AllocateBuffer(device, sequence.codedWidth, sequence.codedHeight,
                                             sequence.sliceCount);
  }
  if (result != kResultOk) return result;
  stages_->tasks = Make<LegacyHevcTaskPool>(channel_, stages_->encoder, contextBuffer_);
  return stages_->tasks != nullptr ? kResultOk : kResultOutOfMemory;
}

// Three packets: the context, the head of a task without a picture, the command. Addresses have
// their high word first.
Result LegacyHevcSessionHandle::SendControl(VideoDevice* device, u32 command) {
  const u32 words[] = {24, 1, channel_.GetContextId(), 0, 0, 0, 20, 2, 28, 0, 0, 8, command};
  const EngineAddress address = {
      .plane = GetBufferSurface(contextBuffer_), .lowByte = 20, .highByte = 16};
  return channel_.Submit(device, {.words = words, .addresses = {&address, 1}});
}

void LegacyHevcSessionHandle::Stop(VideoDevice* device) {
  if (SendControl(device, kCloseSession) != kResultOk) ROZ_LOG(kLogHevcEncode);
  stages_->encoder.WaitIdle(device);
  Release(device);
}

void LegacyHevcSessionHandle::Release(VideoDevice* device) {
  if (!session_.configurationOpen) session_.Release();
  if (stages_ == nullptr) return;
  stages_->encoder.Release(device);
  stages_->headers.Release(device);
  stages_.reset();
}

EncodeStatus LegacyHevcSessionHandle::SetPreset(u32 preset) {
  return ApplyLegacyHevcPreset(session_, preset);
}

u32 LegacyHevcSessionHandle::WriteHeader(PropertyCommand which, ByteSink& sink) {
  HevcHeaderParameters parameters;
  session_.GetConfigSnapshot(&parameters);
  const LegacyHevcHeader header = which == PropertyCommand::GetVps   ? LegacyHevcHeader::Vps
                                  : which == PropertyCommand::GetSps ? LegacyHevcHeader::Sps
                                                                     : LegacyHevcHeader::Pps;
  return WriteLegacyHevcHeader(header, parameters, sink);
}

Result LegacyHevcSessionHandle::SubmitPicture(VideoDevice* device, u32* pictureId) {
  LegacyHevcTask* const task = stages_->tasks->AcquireTask();
  if (task == nullptr) return kResultFailed;
  *pictureId = task->id;

  Result result = session_.Process(device, *task);
  if (result == kResultOk) result = stages_->headers.Process(device, *task);
  if (result == kResultOk) result = stages_->rateControl.Process(device, *task);
  if (result == kResultOk) result = stages_->encoder.Process(device, task, *stages_->tasks);
  if (result != kResultOk) stages_->tasks->Put(task);
  return result;
}

Result LegacyHevcSessionHandle::QueryOutput(VideoDevice* device, u32 (&words)[kMaxOutputs]) {
  LegacyHevcOutputPiece piece;
  const Result result = stages_->encoder.QueryOutput(device, piece);
  if (result != kResultOk) return result;
  const u32 values[] = {piece.taskId,
                        reinterpret_cast<u32>(piece.data),
                        piece.size,
                        piece.isFirst,
                        piece.isLast,
                        piece.isValid,
                        u32(piece.longTermIndex),
                        piece.longTermUsed,
                        piece.encodingTime,
                        piece.frameFlag + 1};
  std::ranges::copy(values, words);
  return kResultOk;
}

}  // namespace roz
