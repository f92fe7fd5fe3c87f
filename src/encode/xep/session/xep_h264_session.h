#pragma once

#include "encode/xep/session/h264_parameters.h"
#include "encode/xep/session/xep_codec_session.h"

namespace roz {

class PictureRequest;
class XepFirmwareInterface;

class XepH264Session : public XepCodecSession {
 public:
  XepH264Session();

  // `modeFlag`: it is on the third encoder instance.
  Result Initialize(const XepEncodeOptions& options, bool modeFlag);

  // All that is derived from the settings, for those who need it before the first picture.
  void ProcessPicture(H264HeaderParameters* parameters);

  bool SetVuiPart(u32 kind, const void* data) override;

 private:
  Result WriteTopic(Topic topic, XepFirmwareInterface& packages) override;
  Result FillBlocks(PictureRequest& request) override;
  H264EncodeConfigRecord ReadEncodeConfig();

  bool modeFlag_ = false;
  H264SequenceBlock vui_;  // only these parts of it
};

}  // namespace roz
