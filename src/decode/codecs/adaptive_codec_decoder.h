#pragma once

#include "decode/codecs/codec_decoder.h"

namespace roz {

// Decoders of codecs whose probabilities adapt from picture to picture: the decoder block keeps
// them in the working buffer, which begins with defaults, and takes one more buffer with each
// picture.
class KdxAdaptiveCodecDecoder : public KdxCodecDecoder {
 public:
  using KdxCodecDecoder::KdxCodecDecoder;

  Result BeginFrame(VideoDevice* device) override;
  Result GetSubmitInfo(DecodeSubmission* out) override;

 protected:
  // Into the first bytes of the working buffer; the rest is 0.
  virtual void WriteDefaults(u8* to) const = 0;

  // After the base's resources.
  Result CreatePictureData(VideoDevice* device, u32 bytes);
  Result ReleaseResources(VideoDevice* device) override;
  // Takes the whole buffer: the decoder block finds its way.
  Result ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8* slices,
                          u32 slicesSize) override;
  // For PrepareFrame.
  Result WritePictureData(VideoDevice* device, const void* data, u32 bytes);

  bool UsesAuxOutput() const override { return traits_.usesAuxOutput; }
  DecodeBufferAccess GetWorkBufferAccess() const override { return kBufferForCpu; }
  Result FillWorkBuffer(VideoDevice* device, VideoResource* buffer) const override;
  void OnOutputAssigned(KdxOutputEntry* entry) override;

  // 0 for a size that can't be. Sessions also take smaller pictures. Where the references' places
  // follow from the session's size, it only grows with a picture that refers to no other.
  Result SetPictureSize(u32 width, u32 height, bool hasReferences);
  virtual bool HasFixedReferences() const { return false; }  // they stay when the session grows

  static constexpr u32 kReferenceCount = 8, kPictureCount = kReferenceCount + 1;
  void SetReferences(bool isTenBit, u8 current, const u8 (&indices)[kReferenceCount]);

  u8 currentPicture_ = 0;   // as the application's status records have it
  u32 bitstreamBytes_ = 0;  // of the picture so far, without padding

 private:
  DecodeBufferRing pictureRing_;
  VideoResource* pictureData_ = nullptr;
};

}  // namespace roz
