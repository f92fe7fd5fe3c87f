#pragma once

#include <span>

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"
#include "decode/submission/decode_target_readback.h"
#include "gpu/family/gpu_decoder.h"

namespace roz {

struct DecodeSubmission;

// Turns the work of one decoding session into commands for the decoder block. Used on the thread
// that drives the session.
class KdxSubmissionBase : public RootObject {
 public:
  explicit KdxSubmissionBase(const DecodeFamilyTraits& traits) : traits_(traits) {}

  // The engine's context for the session. Not every engine gives a handle.
  virtual Result Open(VideoDevice* device, u32* handle, u32* hostReference) = 0;
  virtual Result Close(VideoDevice* device, u32 handle, u32 hostReference) = 0;

  // execute: a picture, else a create or destroy message.
  virtual Result Submit(VideoDevice* device, const DecodeSubmission& work, bool execute) = 0;

  // Copies of the decode targets for the processor; DecodeTargetReadback tells what they mean.
  virtual Result SetAuxBufferFormat(VideoDevice* device, u32* pitch, ResourceFormat format,
                                    u32 sizeMode, u32 width, u32 height) = 0;
  virtual void ReleaseAuxBuffers(VideoDevice* device) = 0;
  virtual Result Resize(VideoDevice* device, u32 width, u32 height) = 0;

  // What every later target is told.
  void SetTargetReportOption(bool on) { reportsTargets_ = on; }
  void SetTargetMarkOption(bool on) { marksTargets_ = on; }

 protected:
  // The engine's writer with room for one submission, or null.
  static CommandWriter* BeginCommands(VideoDevice* device, EngineKind engine);
  // Hands the writer's commands over, in order with what else uses the targets.
  void CommitCommands(VideoDevice* device, CommandWriter* writer, VideoResource* bitstream,
                      std::span<VideoResource* const> targets);
  static bool DiscardsCommands(VideoDevice* device);
  void UpdateTargetRecord(VideoDevice* device, VideoResource* target);

  const DecodeFamilyTraits traits_;
  bool isOpened_ = false;

 private:
  bool reportsTargets_ = false, marksTargets_ = false;
};

// The submission of all codecs that the decoder engine itself decodes.
class KdxSubmission : public KdxSubmissionBase {
 public:
  using KdxSubmissionBase::KdxSubmissionBase;

  Result Open(VideoDevice* device, u32* handle, u32* hostReference) override;
  Result Close(VideoDevice* device, u32 handle, u32 hostReference) override;
  Result Submit(VideoDevice* device, const DecodeSubmission& work, bool execute) override;
  Result SetAuxBufferFormat(VideoDevice* device, u32* pitch, ResourceFormat format, u32 sizeMode,
                            u32 width, u32 height) override;
  void ReleaseAuxBuffers(VideoDevice* device) override;
  Result Resize(VideoDevice* device, u32 width, u32 height) override;

 private:
  void WriteRegisters(VideoDevice* device, CommandWriter* writer, const DecodeSubmission& work);
  void WritePacket(VideoDevice* device, CommandWriter* writer, const DecodeSubmission& work);
  void RegisterReferences(CommandWriter* writer, const DecodeSubmission& work);
  void AlignCommands(VideoDevice* device, CommandWriter* writer);

  u32 handle_ = 0;
  DecodeTargetReadback readback_;
};

}  // namespace roz
