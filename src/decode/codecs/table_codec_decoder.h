#pragma once

#include "decode/codecs/codec_decoder.h"
#include "decode/codecs/downscale_filter_table.h"

namespace roz {

// Decoders whose pictures come with tables in buffers of their own: quantisation matrices and,
// where the decoder block wants it, the filter of a scaled output.
class KdxTableCodecDecoder : public KdxCodecDecoder {
 public:
  using KdxCodecDecoder::KdxCodecDecoder;

  Result Resize(VideoDevice* device, u32 width, u32 height) override;
  Result GetSubmitInfo(DecodeSubmission* out) override;
  Result SetOutputScaling(const DecodeDescription& output) override;

 protected:
  // After the base's resources; a codec that doesn't call it has no tables.
  Result CreateTables(VideoDevice* device, u32 matrixBytes);
  Result ReleaseResources(VideoDevice* device) override;

  // For PrepareFrame.
  Result WriteTables(VideoDevice* device, const void* matrices, u32 bytes);

 private:
  DecodeBufferRing matrixRing_, filterRing_;
  VideoResource* matrices_ = nullptr;
  VideoResource* filter_ = nullptr;
  DownscaleFilterTable filterTable_;
};

}  // namespace roz
