#pragma once

#include <initializer_list>
#include <memory>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "encode/engine/engine_submission.h"
#include "encode/kex/task/kex_packages.h"

namespace roz {

class KexGpuBuffer;

// What a slot of a task holds: words, or a buffer whose address the firmware gets.
struct KexPackage {
  const void* payload = nullptr;
  VideoResource* buffer = nullptr;
  KexGpuBuffer* input = nullptr;
  u32 value = 0;  // size of a ring, count of feedback records
};

// Whether tasks for the engine get there: some front ends have no context of their own for it.
bool HasKexEngine(const VideoDevice& device, EngineKind engine);

// Turns the tasks of a KEX session into packages and hands them to the engine. A submission is
//   BeginCommandBuffer, {BeginTask, SetPackage..., WriteTask}..., SubmitUnlessTossed, Reset
// and Reset ends it also when a step failed. Where the settings keep tasks from the GPU, all works
// but nothing arrives.
class KexPackageWriter : public RootObject {
 public:
  KexPackageWriter(EngineKind engine, u32 loadClass);
  ~KexPackageWriter() override;

  Result Open(VideoDevice* device);
  void Close(VideoDevice* device);  // before it is deleted

  Result BeginCommandBuffer(VideoDevice* device);
  void BeginTask(u32 operation, u32 referenceDependency, u32 colocatedDependency, u32 feedbackIndex,
                 u32 ringIndex);
  Result SetPackage(u32 slot, const KexPackage& package);  // 0 for a third input picture
  virtual Result WriteTask(VideoDevice* device);           // 0 also when there is no room for it
  Result SubmitUnlessTossed(VideoDevice* device);
  void Reset();

  // Power and order. The load class is one of the driver's levels, the rate in macroblocks.
  Result ReportLoad(VideoDevice* device, u32 loadClass);
  Result ReportRate(u32 rate);
  Result ClearRate();
  Result GetFence(u32* value);  // of all that was submitted
  Result WaitFence(u32 value);

  const EngineKind engine;
  u32 loadClass;

 protected:
  // What tasks are written from, also for writers that get their words elsewhere.
  EngineSubmission submission_{kKexCommandBytes / sizeof(u32)};
  KexPackage packages_[kKexSlotCount];

 private:
  u32* AddPackage(u32 id, u32 bytes, const void* payload = nullptr);
  bool AddPackages(std::initializer_list<u32> slots);  // those that are set
  bool AddBuffer(u32 id, u32 slot, bool withValue = true);
  bool WriteAddress(u32* highAndLow, const SurfacePlanes* planes, u32 plane = 0);
  bool WriteAddress(u32* highAndLow, VideoResource* buffer);
  // Of a picture that the encoder writes for the application.
  bool WriteTargetAddress(u32* highAndLow, const SurfacePlanes* planes);

  bool WriteOperation(VideoDevice& device);
  bool WriteStart(VideoDevice& device);
  bool WriteConfiguration();
  bool WriteEncode();
  bool WriteInputAddresses(u32* luma, u32* chroma);
  bool WriteOperation5();
  bool WriteOperation10();

  CommandWriter* commands_ = nullptr;  // null: tasks go nowhere
  u32 registration_ = 0;               // in the SharedPageRegistry
  u32 sessionId_ = 0, pageReference_ = 0;
  u32 inputCount_ = 0;  // of the submission
  u32 operation_ = 0;
  KexTaskInfo taskInfo_;
};

// Fails, without a writer, when the engine can't be had.
Result CreatePackageWriter(VideoDevice* device, std::unique_ptr<KexPackageWriter>* out,
                           EngineKind engine, u32 loadClass);

}  // namespace roz
