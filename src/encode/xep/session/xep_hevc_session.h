#pragma once

#include "encode/xep/session/hevc_parameters.h"
#include "encode/xep/session/xep_codec_session.h"

namespace roz {

class PictureRequest;
class XepFirmwareInterface;

class XepHevcSession : public XepCodecSession {
 public:
  XepHevcSession();

  Result Initialize(const XepEncodeOptions& options);

  // All that is derived from the settings, for those who need it before the first picture.
  void ProcessPicture(HevcHeaderParameters* parameters);

  bool SetVuiPart(u32 kind, const void* data) override;

  HevcHdrMetadataBlock hdrMetadata;  // goes out with every request

 private:
  Result WriteTopic(Topic topic, XepFirmwareInterface& packages) override;
  Result FillBlocks(PictureRequest& request) override;
  HevcRateControlConfig ReadEncodeConfig();

  HevcSequenceBlock vui_;  // only these parts of it
};

}  // namespace roz
