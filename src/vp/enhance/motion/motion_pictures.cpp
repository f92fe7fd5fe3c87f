/*
 * Keeps two image pyramids and two pairs of vector pyramids and swaps their roles by index, so
 * that nothing is copied when a new picture comes. AddFrame makes everything anew when the size,
 * level count or protection changes, then overwrites the older of the two pictures. FilterVectors
 * works through spare_, which has the same layout as the other vector pyramids.
 */
#include "vp/enhance/motion/motion_pictures.h"

#include <bit>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {

void MotionPictures::Release() {
  for (ImagePyramid& pyramid : pictures_) pyramid.Release();
  for (auto& pair : vectors_) {
    for (VectorPyramid& pyramid : pair) pyramid.Release();
  }
  spare_.Release();
  noSceneChange_.Release();
  // A width of 0 matches no real picture, so the next AddFrame has to create everything again.
  width_ = height_ = frameCount_ = 0;
}

Result MotionPictures::Create(VideoDevice* device, const VideoResource& like, u32 levels) {
  Release();
  Result result = kResultOk;
  for (ImagePyramid& pyramid : pictures_) {
    if (result == kResultOk) result = pyramid.Create(device, like, levels);
  }
  const auto create = [&](VectorPyramid& pyramid) {
    if (result == kResultOk) result = pyramid.Create(device, like.width, like.height, levels);
  };
  for (auto& pair : vectors_) {
    for (VectorPyramid& pyramid : pair) create(pyramid);
  }
  create(spare_);

  constexpr u32 kNoChange[] = {std::bit_cast<u32>(1.0f), 1};
  if (result == kResultOk) {
    result = noSceneChange_.Ensure(device, 4, 1, ResourceFormat::XRGB8888,
                                   {.heapType = kHeapPreferSecondAgp});
  }
  if (result == kResultOk) {
    result = WriteBuffer(device, noSceneChange_.Get(), kLockWriteOnly, kNoChange, sizeof kNoChange);
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogSceneChange);
    Release();
    return result;
  }
  // Set last: after a failure the size stays 0 and the next picture tries again.
  width_ = like.width;
  height_ = like.height;
  levels_ = levels;
  isProtected_ = like.protectedContent;
  return kResultOk;
}

Result MotionPictures::AddFrame(VideoDevice* device, VideoResource* picture, u32 levels) {
  if (picture->width != width_ || picture->height != height_ || levels != levels_ ||
      picture->protectedContent != isProtected_) {
    const Result result = Create(device, *picture, levels);
    if (result != kResultOk) return result;
  }
  newest_ ^= 1;
  ++frameCount_;
  return pictures_[newest_].Build(device, picture);
}

VideoResource* MotionPictures::GetSceneChange(VideoResource* measured) const {
  constexpr u32 kEnough = 6;
  // The first five pictures, or a missing measurement, get the constant buffer that Create filled.
  return frameCount_ >= kEnough && measured != nullptr ? measured : noSceneChange_.Get();
}

Result MotionPictures::FilterVectors(VideoDevice* device, VectorPyramid* pyramid, u32 entry,
                                     bool isSecondVersion) {
  // A median reads the neighbours of each block, so it is written to the spare field, and the swap
  // makes that one current. After a failure the unfiltered field stays in place.
  const MotionVectorBuffer &from = *pyramid->GetField(entry), &to = *spare_.GetField(entry);
  const Result result = RunPictureKernel(
      device, isSecondVersion ? kMedianFilter3x3Ver2 : kMedianFilter3x3,
      {from.vectors.Get(), from.information.Get(), to.vectors.Get(), to.information.Get()});
  if (result == kResultOk) pyramid->SwapField(&spare_, entry);
  return result;
}

}  // namespace roz
