#include "decode/codecs/adaptive_codec_decoder.h"

#include <algorithm>
#include <cstring>

#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

Result KdxAdaptiveCodecDecoder::CreatePictureData(VideoDevice* device, u32 bytes) {
  return pictureRing_.Create(device, {.count = bufferCount_,
                                      .bytes = bytes,
                                      .memoryRegion = traits_.regions.bitstream,
                                      .takesTurns = takesTurns_});
}

Result KdxAdaptiveCodecDecoder::FillWorkBuffer(VideoDevice* device, VideoResource* buffer) const {
  const Result result = buffer->Lock(device, kLockNoFlush);
  if (result != kResultOk) return result;
  u8* const to = GetPicturePlane(buffer)->cpuAddress;
  std::memset(to, 0, size_t(GetWorkBufferSize()));
  WriteDefaults(to);
  return buffer->Unlock(device);
}

Result KdxAdaptiveCodecDecoder::ReleaseResources(VideoDevice* device) {
  pictureRing_.Release(device);
  pictureData_ = nullptr;
  return KdxCodecDecoder::ReleaseResources(device);
}

Result KdxAdaptiveCodecDecoder::BeginFrame(VideoDevice* device) {
  bitstreamBytes_ = 0;
  return KdxCodecDecoder::BeginFrame(device);
}

Result KdxAdaptiveCodecDecoder::ProcessBitstream(VideoDevice* device, const u8* data, u32 size,
                                                 const u8*, u32) {
  const Result result = AppendBitstream(device, data, size);
  if (result == kResultOk) bitstreamBytes_ += size;
  return result;
}

Result KdxAdaptiveCodecDecoder::WritePictureData(VideoDevice* device, const void* data, u32 bytes) {
  return WriteSideBuffer(device, &pictureRing_, data, bytes, &pictureData_);
}

Result KdxAdaptiveCodecDecoder::SetPictureSize(u32 width, u32 height, bool hasReferences) {
  constexpr u32 kLargestSide = 65536;  // in both codecs
  if (width > kLargestSide || height > kLargestSide) return kResultFailed;
  if (hasReferences && !HasFixedReferences() && !FitsSession(width, height)) return kResultFailed;
  return ReserveCodedSize(width, height);
}

void KdxAdaptiveCodecDecoder::SetReferences(bool isTenBit, u8 current,
                                            const u8 (&indices)[kReferenceCount]) {
  message_.frame.flags |= kFrameHasReferences;
  references_ = {.tenBit = isTenBit, .currentId = current, .referenceCount = kReferenceCount};
  std::ranges::fill(references_.referenceIds, KdxReferenceList::kNone);
  std::ranges::copy(indices, references_.referenceIds);
}

void KdxAdaptiveCodecDecoder::OnOutputAssigned(KdxOutputEntry* entry) {
  entry->feedbackNumber = message_.feedbackNumber;
  entry->currentPicture = currentPicture_;
}

Result KdxAdaptiveCodecDecoder::GetSubmitInfo(DecodeSubmission* out) {
  const Result result = KdxCodecDecoder::GetSubmitInfo(out);
  if (result != kResultOk) return result;
  out->decodeTarget = decodeTarget;  // also beside a scaled one
  out->codecBuffer = pictureData_;
  out->codecBufferSize = pictureRing_.GetCapacity();
  return kResultOk;
}

}  // namespace roz
