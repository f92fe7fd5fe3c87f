#pragma once

#include <bitset>

#include "decode/codecs/adaptive_codec_decoder.h"
#include "decode/codecs/vp9/vp9_records.h"

namespace roz {

// Decodes VP9.
class KdxVp9Decoder : public KdxAdaptiveCodecDecoder {
 public:
  using KdxAdaptiveCodecDecoder::KdxAdaptiveCodecDecoder;

 protected:
  // For 10 bits; their samples are packed, two in three bytes.
  virtual bool IsTenBit() const { return false; }

  KdxSectionSize GetParameterSection() const override { return {kSectionVp9, sizeof(Vp9Block)}; }
  u32 GetReferenceSectionBytes() const override;
  u64 GetDpbSize() const override;
  bool HasFixedReferences() const override {
    return !UsesAuxOutput() && !traits_.usesReferenceLayout;
  }
  u64 GetWorkBufferSize() const override;
  Result CreateResources(VideoDevice* device) override;
  void WriteDefaults(u8* to) const override;
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  Result PrepareFrame(VideoDevice* device) override;
  Result RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) override;

 private:
  void FillBlock(const Vp9PictureParameters& in);
  void FillFilterLevels(const Vp9PictureParameters& in);
  void FillSegmentation(const Vp9PictureParameters& in);
  void DescribeReferences();
  void ReplaceLostReferences();

  Vp9Block block_;
  Vp9Probabilities probabilities_;

  using Pictures = std::bitset<128>;  // by the application's index
  Pictures kept_, lost_;              // in the session's buffer, and with the one before
  u8 newest_ = 0;                     // of those that are kept
};

// Decodes VP9 with 10 bits, and can turn them into another 10-bit layout.
class KdxVp9TenBitDecoder : public KdxVp9Decoder {
 public:
  using KdxVp9Decoder::KdxVp9Decoder;

 protected:
  bool IsTenBit() const override { return true; }
};

}  // namespace roz
