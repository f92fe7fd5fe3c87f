#include "encode/kex/session/kex_playback_session.h"

#include <cstdio>
#include <new>

#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "core/os/files.h"
#include "encode/kex/session/kex_stream_limits.h"

namespace roz {

namespace {

// The recorded session, in a file of its own.
struct SessionRecord {
  u32 width = 0, height = 0;
  u32 fieldFlag = 0;  // 1: pictures are fields
};
static_assert(sizeof(SessionRecord) == 12);

bool ReadRecord(SessionRecord* record) {
  std::FILE* const file = OpenFile("kexSessionInitParams.bin", false, kOpenRead);
  if (file == nullptr) return false;
  const bool isWhole = std::fread(record, sizeof(*record), 1, file) == 1;
  std::fclose(file);
  constexpr u32 kMaxSize = 16'384;
  return isWhole && record->width - 1 < kMaxSize && record->height - 1 < kMaxSize;
}

}  // namespace

Result KexH264PlaybackSession::Create(VideoDevice* device,
                                      std::unique_ptr<KexH264SessionRoot>* out) {
  SessionRecord record;
  if (device == nullptr || out == nullptr || !ReadRecord(&record)) return kResultFailed;
  const KexFullParams params{.stream = {.width = record.width,
                                        .height = record.height,
                                        .frameRateNum = 60,
                                        .frameRateDen = 1,
                                        .profile = 4,
                                        .preset = 5,
                                        .fieldMode = record.fieldFlag == 1}};
  out->reset(new (std::nothrow) KexH264PlaybackSession(params));
  return *out != nullptr ? StartKexSession(device, out) : kResultOutOfMemory;
}

Result KexH264PlaybackSession::Initialize(VideoDevice* device) {
  if (device == nullptr || device->kexEncodeOptions == nullptr ||
      (device->kexEncodeOptions->modeMask & kKexFull) == 0) {
    return kResultFailed;
  }
  if (CreatePlayer(device) != kResultOk || CreateQueue(device) != kResultOk) return kResultFailed;
  macroblockCount_ =
      GetMacroblocks(stream_.width, stream_.fieldMode ? stream_.height / 2 : stream_.height);
  isInitialized_ = true;
  SetDefaultConfig(device);
  u32 taskId = 0;
  return PlayNextTask(device, &taskId);
}

Result KexH264PlaybackSession::CreatePlayer(VideoDevice* device) {
  auto player = Make<KexPackagePlayback>(GetEngine(*device), GetLoadClass());
  if (player == nullptr || player->Open(device) != kResultOk) return kResultFailed;
  player_ = player.get();
  packageWriter_ = std::move(player);
  return kResultOk;
}

Result KexH264PlaybackSession::CreateQueue(VideoDevice* device) {
  const KexWorkSurfaceParams params{.width = stream_.width,
                                    .height = stream_.height,
                                    .fieldMode = stream_.fieldMode,
                                    .referenceCount = maxReferences_,
                                    .compact = true};
  auto queue = Make<KexPlaybackTaskQueue>(player_, params);
  if (queue == nullptr) return kResultFailed;
  if (queue->Initialize(device, {}) != kResultOk) {
    queue->Release(device);
    return kResultFailed;
  }
  inputs_ = queue.get();
  tasks_ = std::move(queue);
  return kResultOk;
}

Result KexH264PlaybackSession::PlayNextTask(VideoDevice* device, u32* taskId) {
  KexPackageSet* task = nullptr;
  const Result result = tasks_->AcquireTask(device, &task);
  if (result != kResultOk) return result;

  task->operation = kKexPlayback;
  const KexEncodePackage picture{.allowedMaxBitstreamSize = tasks_->bitstreamBufferSize};
  KexGpuBuffer* const input = inputs_->BindInputSurface(device);
  if (input == nullptr) return kResultFailed;
  if (task->SetInput(input) != kResultOk) {
    input->ReturnToPool(device);
    return kResultFailed;
  }
  if (task->SetPackage(kKexSlotEncode, picture) != kResultOk) return kResultFailed;
  *taskId = task->taskId = tasks_->GetNextTaskId();
  return tasks_->Submit(device) == kResultOk ? kResultOk : kResultFailed;
}

Result KexH264PlaybackSession::EncodePicture(VideoDevice* device, const KexPictureItems&,
                                             u32* taskId) {
  if (device == nullptr || taskId == nullptr || !isInitialized_) return kResultFailed;
  do {
    const Result result = PlayNextTask(device, taskId);
    if (result != kResultOk) return result;
  } while (!player_->HadInputPicture());
  return kResultOk;
}

}  // namespace roz
