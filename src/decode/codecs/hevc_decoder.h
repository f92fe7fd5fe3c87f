#pragma once

#include "decode/codecs/hevc_records.h"
#include "decode/codecs/table_codec_decoder.h"

namespace roz {

// Decodes HEVC.
class KdxHevcDecoder : public KdxTableCodecDecoder {
 public:
  using KdxTableCodecDecoder::KdxTableCodecDecoder;

 protected:
  KdxSectionSize GetParameterSection() const override { return {kSectionHevc, sizeof(HevcBlock)}; }
  bool UsesAuxOutput() const override { return traits_.usesAuxOutput; }
  KdxCreateInfo GetCreateInfo() const override;
  u64 GetDpbSize() const override;
  u64 GetWorkBufferSize() const override;
  Result CreateResources(VideoDevice* device) override;
  bool HasCompleteFrame() const override;
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  Result ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8* slices,
                          u32 slicesSize) override;
  Result PrepareFrame(VideoDevice* device) override;
  void OnOutputAssigned(KdxOutputEntry* entry) override;
  Result RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) override;

  // What the decoder block keeps between pictures, beside them.
  virtual u64 GetContextSize() const;

  // Pictures that the buffers hold, by a stream's own number or for any stream of this size.
  u32 CountPictures(u32 ownCount) const;

  // What a stream says that counts for the sizes of buffers.
  struct Sequence {
    u32 pictureCount = 0;  // 0: not known yet
    u32 ctbLog2 = 0;       // size of a coding tree block
    bool isTenBit = false;
    bool operator==(const Sequence&) const = default;
  };
  Sequence sequence_;
  HevcBlock block_;

 private:
  Result ProcessPicture(const u8* data, u32 size);
  void FillBlock(const HevcPictureParameters& in);

  HevcScalingLists scaling_;
  bool isScalingReady_ = false;  // lists came once, or are not needed
  u8 currentPicture_ = 0;
};

// Decodes HEVC with up to 10 bits, and can turn them into another 10-bit layout.
class KdxHevcMain10Decoder : public KdxHevcDecoder {
 public:
  using KdxHevcDecoder::KdxHevcDecoder;

 protected:
  u64 GetDpbSize() const override;
  u64 GetContextSize() const override;
  Result PrepareFrame(VideoDevice* device) override;
};

}  // namespace roz
