#pragma once

#include "encode/xep/session/h264_parameters.h"
#include "encode/xep/session/xep_codec_session.h"

namespace roz {

class XepH264Session : public XepCodecSession {
 public:
  XepH264Session();

  // `modeFlag`: it is on the third encoder instance.
  Result Initialize(const XepEncodeOptions& options, bool modeFlag);

  // All that is derived from the settings, for those who need it before the first picture.
  void ProcessPicture(H264HeaderParameters* parameters);

  bool SetVuiPart(u32 kind, const void* data) override;
  Result Process(VideoDevice* device, PictureRequest* request) override;

 private:
  H264SequenceBlock sequence_;
};

}  // namespace roz
