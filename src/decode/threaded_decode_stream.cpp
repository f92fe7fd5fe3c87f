#include "decode/threaded_decode_stream.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "decode/kdx_decoder.h"

namespace roz {

Result ThreadedDecodeDeviceWrapper::Create(VideoDevice*) {
  isStarted_ = false;
  return kResultOk;
}

void ThreadedDecodeDeviceWrapper::Destroy(VideoDevice*) { JoinWorker(); }

Result ThreadedDecodeDeviceWrapper::Initialize(VideoDevice* device,
                                               const DecodeCreateRequest& request) {
  if (isStarted_) return kResultOk;
  const Result result = decoder_.Open(device, request);
  if (result != kResultOk) return result;
  isStarted_ = true;

  // Whoever writes commands is on the application's thread: this one submits nothing.
  const auto create = [this, device] {
    const Result created = decoder_.CreateCodecDecoder(device, false);
    if (created != kResultOk) ROZ_LOG(kLogDecode);
    return created;
  };
  return worker_.Start(create) ? Result(kResultOk) : create();
}

Result ThreadedDecodeDeviceWrapper::Execute(VideoDevice* device) {
  const Result result = DecodeStream::Execute(device);
  if (executeCount_ >= decoder_.GetSynchronousFrames()) return result;
  ++executeCount_;
  VideoResource* const target = decoder_.GetDecodeTarget();
  if (target != nullptr && target->Lock(device, kLockNoFlush) == kResultOk) target->Unlock(device);
  return result;
}

}  // namespace roz
