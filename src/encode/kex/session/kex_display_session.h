#pragma once

#include "encode/kex/session/kex_h264_session_root.h"

namespace roz {

// What an application asks of a session for the display's picture.
struct KexDisplayParams {
  KexStreamParams stream;
  u32 outputMode = 0;         // 1 to 6: which streams come out, and how they are wrapped
  u32 streamMode = 0;         // 1: transport streams for wireless displays; 0, 2: as on discs
  u32 protectionVersion = 0;  // of the content protection; 0x20 and 0x21 are named in the stream
  u32 sessionOption = 0, startValue = 1;  // for the firmware
  u32 feedbackCount = 0;                  // outputs that may wait; 0: as many as usual
};

// Encodes what the display shows: it is started and stopped, not fed. It can wrap the pictures
// into a transport stream; the firmware multiplexes it from tables and numbers that the session
// prepares.
class KexH264DisplaySession : public KexH264SessionRoot {
 public:
  explicit KexH264DisplaySession(const KexDisplayParams& params);

  u32 GetStreamMode() const { return params_.streamMode; }

  Result Initialize(VideoDevice* device) override;
  Result SetConfig(VideoDevice* device, KexSessionConfig* config) override;  // with the audio
  Result EncodePicture(VideoDevice*, const KexPictureItems&, u32*) override {
    return kResultFailed;
  }
  Result ReInitialize(VideoDevice*, const KexReInitParams&) override { return kResultFailed; }
  Result Control(VideoDevice* device, u32 code) override;  // 1 starts, 4 stops

 protected:
  bool CheckStream(VideoDevice* device) override;
  KexConfigTraits GetTraits(const VideoDevice& device) const override;
  EngineKind GetEngine(const VideoDevice& device) const override;
  bool FillStartTask(const VideoDevice& device, KexPackageSet* task) const override;

 private:
  u32 GetDisplayLoadClass(const VideoDevice& device) const;
  Result CreateFirmware(VideoDevice* device);
  bool IsMultiplexed() const;
  KexStreamParameters DescribeStream(const VideoDevice& device) const;
  void DescribeMultiplex(u32 generation, KexStreamParameters* stream) const;
  Result Start(VideoDevice* device);

  const KexDisplayParams params_;
  u32 audioConfig_ = 0;   // codec in the low bits; the AAC channels from bit 12 on
  u32 tableVersion_ = 0;  // of the program map
};

// The stream must have 23 to 60 pictures per second.
Result CreateDisplaySession(VideoDevice* device, const KexDisplayParams& params,
                            std::unique_ptr<KexH264SessionRoot>* out);

}  // namespace roz
