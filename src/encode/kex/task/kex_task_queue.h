#pragma once

#include <atomic>
#include <cstdio>
#include <memory>

#include "encode/engine/completion_worker.h"
#include "encode/kex/task/kex_firmware_base.h"
#include "encode/kex/task/kex_parameter_package.h"
#include "encode/kex/task/kex_work_surface.h"

namespace roz {

u32 GetKexTaskCount(const KexEncodeOptions& options);  // one of them always stays empty

// The tasks of a session in a ring, on their way to the firmware and back: handed out and filled,
// committed, submitted, finished, and released when their output has been read. The queue decides
// when committed tasks are submitted. With two bitstream rings two pictures can go at once, each to
// a ring of its own; the firmware then works on them side by side.
class KexTaskQueue : public KexFirmwareBase {
 public:
  KexTaskQueue(KexPackageWriter* writer, KexTaskKind kind, const KexWorkSurfaceParams& params)
      : params_(params), writer_(writer), kind_(kind) {}
  ~KexTaskQueue() override;

  Result Initialize(VideoDevice* device, const KexNotification& notification) override;
  Result Release(VideoDevice* device) override;

  Result AcquireTask(VideoDevice* device, KexPackageSet** task) override;
  u32 GetFreeTaskCount() const override;
  u32 GetNextTaskId() override { return nextTaskId_++; }
  Result Submit(VideoDevice* device) override;  // the task that was acquired last
  Result Drain(VideoDevice* device) override;

  Result QueryOutputs(VideoDevice* device, u32* count, KexOutputDescriptor* outputs,
                      bool wait) override;
  Result ReleaseOutputs(VideoDevice* device, u32 taskId) override;

  void ReclaimTasks(VideoDevice* device) override;
  Result SetWorkSurfaceProtection(VideoDevice* device, bool protectedContent) override;

 protected:
  u32 GetTaskCount() const { return taskCount_; }
  u32 GetCurrentTask() const { return writeIndex_; }

  const KexWorkSurfaceParams params_;

 private:
  // Tasks that go to the firmware together, from submitIndex_ on.
  struct Batch {
    u32 count = 0;
    u32 pictureCount = 0;
    bool usesOneRing = false;  // for the next one
  };
  // How the second picture of a batch needs the first.
  struct Dependencies {
    bool reference = false, colocated = false;
  };

  Result CreateBuffers(VideoDevice* device);
  Result CreateTasks();
  Result CreateWorkSurface(VideoDevice* device, bool protectedContent);
  Result StartWorker(const KexNotification& notification);
  void OpenStatsFile(const VideoDevice& device);

  Result Schedule(VideoDevice* device);
  Result RestartFirmware(VideoDevice* device);
  bool GetFreeRingBytes(u32 (&freeBytes)[2]) const;  // false: enough is in flight
  bool ApplyPairingWindow(const VideoDevice& device, u32 (&freeBytes)[2], bool* usesOneRing) const;
  Batch ChooseTasks(const VideoDevice& device);
  bool CanPair(const Batch& batch, Dependencies* dependencies) const;
  Result SubmitBatch(VideoDevice* device, Batch batch);
  Result WriteTask(VideoDevice* device, u32 index, u32 referenceDependency,
                   u32 colocatedDependency);
  void NoteSubmission(VideoDevice* device, const Batch& batch);
  void CompleteInFirmwaresPlace(u32 count);

  u32 Advance(u32 index, u32 count = 1) const { return (index + count) % taskCount_; }
  u32 GetDistance(u32 from, u32 to) const { return (to + taskCount_ - from) % taskCount_; }
  u32 GetCompletionIndex() const;  // the retire index when the firmware's makes no sense
  void Retire(VideoDevice* device);
  void WaitForFirmware() const;
  bool IsFinished(u64 submittedTasks) const;  // all that was submitted until then; for any thread

  KexPackageWriter* const writer_;
  const KexTaskKind kind_;
  bool isOpen_ = false;

  // Shared with the firmware.
  VideoResource *bitstreamBuffer_ = nullptr, *feedbackBuffer_ = nullptr;
  volatile u32* retireIndex_ = nullptr;      // ours: the oldest task that was not released
  volatile u32* completionIndex_ = nullptr;  // the firmware's: behind the last finished one
  KexOutputMemory memory_;
  std::unique_ptr<u8[]> staging_[2];

  std::unique_ptr<std::unique_ptr<KexParameterPackage>[]> tasks_;
  u32 taskCount_ = 0;
  u32 writeIndex_ = 0;   // handed out next
  u32 submitIndex_ = 0;  // from here on committed but not submitted
  u32 nextTaskId_ = 1;

  std::atomic<u64> submittedTasks_ = 0;  // the next one has submitIndex_

  u32 submittedPictures_ = 0;
  bool usesOneRing_ = false;  // for the pictures of the next batch
  u32 lastFence_ = 0;         // of the last picture

  // The firmware left a task unfinished: it and what follows have to be submitted again.
  bool isStalled_ = false;
  u32 stallIndex_ = 0;

  CompletionWorker worker_;
  std::FILE* statsFile_ = nullptr;
};

}  // namespace roz
