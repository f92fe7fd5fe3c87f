/*
 * Makes a single black picture when it is first asked for, and keeps it until Release.
 */
#include "encode/xep/pipeline/black_picture.h"

#include <utility>

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "encode/engine/resource_use.h"

namespace roz {

void BlackPicture::Resemble(const VideoResource& picture) {
  // Only the form is noted here. A picture that already exists stays as it is, and the new form
  // counts after Release.
  form_ = {picture.width, picture.height, picture.protectedContent, picture.format};
}

VideoResource* BlackPicture::Get(VideoDevice* device) {
  if (picture_ != nullptr) return picture_;
  picture_ = CreateEncoderPicture(device, form_);
  if (picture_ != nullptr) FillWithBlack(device, picture_);
  return picture_;
}

void BlackPicture::Release(VideoDevice* device) {
  if (picture_ != nullptr) device->DestroyResource(std::exchange(picture_, nullptr));
}

}  // namespace roz
