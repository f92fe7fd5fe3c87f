#include "encode/pipeline/black_picture.h"

#include <utility>

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "encode/engine/resource_use.h"

namespace roz {

void BlackPicture::Resemble(const VideoResource& picture) {
  form_ = {picture.width, picture.height, picture.protectedContent, picture.format};
}

VideoResource* BlackPicture::Get(VideoDevice* device) {
  if (picture_ != nullptr) return picture_;
  picture_ = CreateEncoderPicture(device, form_);
  if (picture_ == nullptr || device->surfaceBlitter == nullptr) return picture_;

  constexpr u32 kBlackYuv = 0x108080;
  const EncoderCopy work(device, picture_);
  device->surfaceBlitter->ColorFill(device, picture_, picture_->IsRgbFormat() ? 0 : kBlackYuv);
  return picture_;
}

void BlackPicture::Release(VideoDevice* device) {
  if (picture_ != nullptr) device->DestroyResource(std::exchange(picture_, nullptr));
}

}  // namespace roz
