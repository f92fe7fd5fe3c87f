#include "decode/codecs/table_codec_decoder.h"

#include "gpu/family/gpu_family_caps.h"

namespace roz {

Result KdxTableCodecDecoder::CreateTables(VideoDevice* device, u32 matrixBytes) {
  DecodeBufferRing::Options options = {.count = bufferCount_,
                                       .bytes = matrixBytes,
                                       .memoryRegion = traits_.regions.bitstream,
                                       .takesTurns = takesTurns_};
  const Result result = matrixRing_.Create(device, options);
  if (result != kResultOk || !traits_.hasFilterTable) return result;
  filterTable_.sourceWidth = width_;
  filterTable_.sourceHeight = height_;
  options.bytes = u32(filterTable_.GetBytes().size());
  return filterRing_.Create(device, options);
}

Result KdxTableCodecDecoder::ReleaseResources(VideoDevice* device) {
  matrixRing_.Release(device);
  filterRing_.Release(device);
  matrices_ = filter_ = nullptr;
  return KdxCodecDecoder::ReleaseResources(device);
}

Result KdxTableCodecDecoder::Resize(VideoDevice* device, u32 width, u32 height) {
  const Result result = KdxCodecDecoder::Resize(device, width, height);
  if (result != kResultOk) return result;
  filterTable_.sourceWidth = width_;
  filterTable_.sourceHeight = height_;
  if (filterRing_.IsCreated() && downscaleMode) {
    filterTable_.Update(downscaledWidth, downscaledHeight);
  }
  return kResultOk;
}

Result KdxTableCodecDecoder::SetOutputScaling(const DecodeDescription& output) {
  if (!filterRing_.IsCreated()) return kResultNotHandled;
  return filterTable_.Update(output.width, output.height);
}

Result KdxTableCodecDecoder::WriteTables(VideoDevice* device, const void* matrices, u32 bytes) {
  filter_ = nullptr;
  const Result result = WriteSideBuffer(device, &matrixRing_, matrices, bytes, &matrices_);
  if (result != kResultOk || !downscaleMode || !filterRing_.IsCreated()) return result;
  const std::span<const u8> filter = filterTable_.GetBytes();
  return WriteSideBuffer(device, &filterRing_, filter.data(), u32(filter.size()), &filter_);
}

Result KdxTableCodecDecoder::GetSubmitInfo(DecodeSubmission* out) {
  const Result result = KdxCodecDecoder::GetSubmitInfo(out);
  if (result != kResultOk) return result;
  out->scalingBuffer = matrices_;
  out->scalingBufferSize = matrixRing_.GetCapacity();
  out->filterTableBuffer = filter_;
  return kResultOk;
}

}  // namespace roz
