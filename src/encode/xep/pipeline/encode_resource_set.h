#pragma once

#include "encode/xep/pipeline/encode_resource_list.h"
#include "encode/xep/pipeline/encode_stage.h"
#include "encode/xep/session/rate_parameters.h"

namespace roz {

class PictureRequest;
class XepFirmwareInterface;

// Copies every picture of the application before it is encoded, so that the firmware reads a
// surface of the encoder's own, and tells the firmware how to treat these.
class EncodeResourceSet : public EncodeStage {
 public:
  EncodeResourceSet(u32 width, u32 height, const TableParams& params);

  Result Process(VideoDevice* device, PictureRequest* request) override;
  void Release(VideoDevice* device) override;

 private:
  Result Copy(VideoDevice* device, VideoResource* to, VideoResource* from);
  Result WriteConfiguration(XepFirmwareInterface& packages) const;

  const TableParams params_;
  bool isConfigured_ = false;
  EncodeResourceList protectedPictures_, pictures_;
  VideoResource* eightBitPictures_[2] = {};  // the second for protected content
};

}  // namespace roz
