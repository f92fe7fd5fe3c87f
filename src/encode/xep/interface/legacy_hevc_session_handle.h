#pragma once

#include <memory>

#include "encode/xep/interface/property_commands.h"
#include "encode/xep/legacy/legacy_hevc_channel.h"
#include "encode/xep/legacy/legacy_hevc_config_writer.h"
#include "encode/xep/legacy/legacy_hevc_encoder.h"
#include "encode/xep/legacy/legacy_hevc_header_writer.h"
#include "encode/xep/legacy/legacy_hevc_session.h"

namespace roz {

// An encoder of the older kind.
class LegacyHevcSessionHandle : public PropertySessionHandle {
 public:
  Result Open(VideoDevice* device, u32 instance) override;
  Result Start(VideoDevice* device) override;
  void Stop(VideoDevice* device) override;
  void Close(VideoDevice* device) override;

  XepSession& GetSettings() override { return session_; }
  EncodeStatus SetPreset(u32 preset) override;
  u32 WriteHeader(PropertyCommand which, ByteSink& sink) override;
  Result SubmitPicture(VideoDevice* device, u32* pictureId) override;
  Result QueryOutput(VideoDevice* device, u32 (&words)[kMaxOutputs]) override;

 private:
  // While it runs. Every task passes the stages in this order, behind the session.
  struct Stages {
    Stages(LegacyHevcChannel& channel, const HevcHeaderParameters& parameters)
        : rateControl(parameters), encoder(channel) {}

    LegacyHevcHeaderWriter headers;
    LegacyHevcConfigWriter rateControl;
    LegacyHevcEncoder encoder;
    std::unique_ptr<LegacyHevcTaskPool> tasks;
  };

  Result Build(VideoDevice* device);
  Result SendControl(VideoDevice* device, u32 command);
  void Release(VideoDevice* device);

  VideoResource* contextBuffer_ = nullptr;  // for the firmware
  LegacyHevcChannel channel_;
  LegacyHevcSession session_;
  std::unique_ptr<Stages> stages_;
};

}  // namespace roz
