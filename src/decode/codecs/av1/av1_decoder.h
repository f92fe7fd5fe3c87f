/*
 * Plugs AV1 into the shared adaptive decoder by overriding its steps. The six Fill methods each
 * take the application's picture parameters, while the parameter block, the picture data and the
 * grain generator are members and so keep their contents from call to call.
 */
#pragma once

#include "decode/codecs/adaptive_codec_decoder.h"
#include "decode/codecs/av1/av1_film_grain.h"

namespace roz {

// Decodes AV1, and makes the film grain for the decoder block.
class KdxAv1Decoder : public KdxAdaptiveCodecDecoder {
 public:
  using KdxAdaptiveCodecDecoder::KdxAdaptiveCodecDecoder;

  Result BeginFrame(VideoDevice* device) override;

 protected:
  // The section is the whole block, 3576 bytes with its table of tiles.
  KdxSectionSize GetParameterSection() const override { return {kSectionAv1, sizeof(Av1Block)}; }
  u64 GetDpbSize() const override;
  u64 GetWorkBufferSize() const override { return 36411904; }
  Result CreateResources(VideoDevice* device) override;
  void WriteDefaults(u8* to) const override;
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  Result ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8* slices,
                          u32 slicesSize) override;
  Result PrepareFrame(VideoDevice* device) override;
  Result RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) override;

 private:
  void FillTools(const Av1PictureParameters& in);
  void FillFrame(const Av1PictureParameters& in);
  void FillReferences(const Av1PictureParameters& in);
  void FillFilters(const Av1PictureParameters& in);
  void FillSegmentation(const Av1PictureParameters& in);
  void FillGrain(const Av1PictureParameters& in);

  Av1Block block_;
  Av1PictureData pictureData_;
  // Its random register is seeded again before the noise of each plane, so nothing carries over
  // between pictures.
  Av1FilmGrain grain_;
};

}  // namespace roz
