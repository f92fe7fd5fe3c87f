#pragma once

#include <memory>

#include "encode/engine/encode_command_submitter.h"
#include "encode/xep/interface/property_commands.h"
#include "encode/xep/session/xep_analysis_session.h"
#include "encode/xep/session/xep_generation_factory.h"

namespace roz {

// Runs the first steps of an encoder on pictures, and has the firmware write what it finds into a
// buffer of the application. There is no bitstream and no output to ask for.
class XepAnalysisSessionHandle : public PropertySessionHandle {
 public:
  Result Open(VideoDevice* device, u32 instance) override;
  Result Start(VideoDevice* device) override;
  void Stop(VideoDevice* device) override;
  void Close(VideoDevice* device) override;

  XepSession& GetSettings() override { return session_; }
  EncodeStatus SetPreset(u32 preset) override;
  Result SubmitPicture(VideoDevice* device, u32*) override;
  Result GetOutputLayout(OutputRegion* regions, u32* count) override;

 private:
  static constexpr u32 kMaxRegions = 3;  // of the output

  Result Build(VideoDevice* device);
  Result BeginTask();
  Result AddPicture();
  bool HasRoomForOutput(VideoResource* buffer);
  Result Submit(VideoDevice* device);
  void Release(VideoDevice* device);

  XepAnalysisSession session_;
  EncodeCommandSubmitter submitter_{0};

  // While it runs.
  std::unique_ptr<XepGenerationFactory> generation_;
  std::unique_ptr<XepUnifiedFirmwareInterface> packages_;
  VideoResource* pictureStore_ = nullptr;
  u32 pitch_ = 0, chromaOffset_ = 0;  // in it
};

class XepAnalysisFactory : public PropertyEncodeFactory {
 public:
  XepAnalysisFactory();
};

}  // namespace roz
