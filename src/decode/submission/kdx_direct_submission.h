#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "decode/submission/kdx_submission.h"

namespace roz {

// The submission of Motion JPEG where it has an engine of its own. That engine is programmed
// picture by picture: it knows no create and destroy messages and writes no readback copies.
class KdxDirectSubmission : public KdxSubmissionBase {
 public:
  using KdxSubmissionBase::KdxSubmissionBase;

  Result Open(VideoDevice* device, u32* handle, u32* hostReference) override;
  Result Close(VideoDevice* device, u32 handle, u32 hostReference) override;
  Result Submit(VideoDevice* device, const DecodeSubmission& work, bool execute) override;
  Result SetAuxBufferFormat(VideoDevice* device, u32* pitch, ResourceFormat format, u32 sizeMode,
                            u32 width, u32 height) override;
  void ReleaseAuxBuffers(VideoDevice* device) override {}
  Result Resize(VideoDevice* device, u32 width, u32 height) override { return kResultOk; }

 private:
  Result SubmitPicture(VideoDevice* device, const DecodeSubmission& work,
                       const DecoderParameters* message);
};

}  // namespace roz
