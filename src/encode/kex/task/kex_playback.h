#pragma once

#include <cstdio>
#include <memory>

#include "encode/kex/task/kex_gpu_buffer_pool.h"
#include "encode/kex/task/kex_package_writer.h"
#include "encode/kex/task/kex_task_queue.h"

namespace roz {

// For diagnosis, a session can be played from files in the current directory: for each task the
// words that the firmware once got, its input picture if it had one, and what in the words must be
// changed for the buffers of today.
class KexPlaybackFiles {
 public:
  std::FILE* Open(const char* prefix) const;  // of the current task
  void Advance() { ++task_; }

  // The rows of luma, then those of chroma. It is no failure when there is no picture.
  Result LoadInputPicture(VideoDevice* device, VideoResource* surface, bool* hasPicture) const;

 private:
  u32 task_ = 1;
};

// Takes the words of every task from its files.
class KexPackagePlayback : public KexPackageWriter {
 public:
  using KexPackageWriter::KexPackageWriter;

  Result WriteTask(VideoDevice* device) override;
  bool HadInputPicture() const { return hadInputPicture_; }  // the last task

 private:
  Result LoadPackage(VideoDevice* device);
  Result ApplyPatchInfo(const VideoDevice& device);
  bool ApplyPatch(const VideoDevice& device, u32 kind, std::FILE* file);
  const SurfaceBase* GetPatchPlane(u32 kind) const;
  bool GetPatchValue(const VideoDevice& device, u32 kind, u32* value, u32* bytes) const;

  KexPlaybackFiles files_;
  bool hadInputPicture_ = false;
};

// With a surface for the input picture of each task.
class KexPlaybackTaskQueue : public KexTaskQueue {
 public:
  KexPlaybackTaskQueue(KexPackageWriter* writer, const KexWorkSurfaceParams& params)
      : KexTaskQueue(writer, kKexTask, params) {}
  ~KexPlaybackTaskQueue() override;

  Result Initialize(VideoDevice* device, const KexNotification& notification) override;
  Result Release(VideoDevice* device) override;

  KexGpuBuffer* BindInputSurface(VideoDevice* device);  // of the task acquired last; or null

 private:
  std::unique_ptr<VideoResource*[]> inputs_;  // by task
  std::unique_ptr<KexGpuBufferPool> pool_;
};

}  // namespace roz
