#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "core/device/decode_buffer_options.h"
#include "core/device/device_shell.h"
#include "core/resource/resource_create_desc.h"
#include "decode/buffers/decode_buffer_view.h"
#include "decode/codecs/codec_decoder_base.h"
#include "decode/submission/kdx_submission.h"
#include "gpu/family/gpu_family_caps.h"
#include "standin/decoder_block.h"
#include "standin/fake_device.h"

namespace roz {

// A device whose decoder block works, and the way of a codec decoder's messages to it.
class DecodeSession {
 public:
  explicit DecodeSession(GpuVariant variant) : device(variant), block(device.memory, variant) {
    device.decodeBufferOptions = std::make_unique<DecodeBufferOptions>();
    device.decodeBufferOptions->Initialize(*device.shell);
    traits = device.shell->familyCaps->traits;
    device.AddWriter(traits.GetDecodeEngine());
    device.gpu.SetHandler(traits.GetDecodeEngine(), std::ref(block));
  }

  // The codec's decoder object, ready for the first picture.
  void Open(KdxCodecDecoderBase* codec) {
    decoder = codec;
    submission = std::make_unique<KdxSubmission>(traits);
    ASSERT_EQ(submission->Open(&device, &handle_, &hostReference_), kResultOk);
    ASSERT_EQ(decoder->Initialize(&device), kResultOk);
    SetTarget(ResourceFormat::NV12);
    SubmitControl(&KdxCodecDecoderBase::BuildCreateMessage);
  }

  // Nothing of the device's is left, and the block had no complaint.
  void Close() {
    SubmitControl(&KdxCodecDecoderBase::BuildDestroyMessage);
    EXPECT_EQ(decoder->Release(&device), kResultOk);
    EXPECT_EQ(submission->Close(&device, handle_, hostReference_), kResultOk);
    device.DestroyResource(std::exchange(target, nullptr));
    EXPECT_EQ(device.liveResources, 0u);
    EXPECT_TRUE(block.sessions.empty());
    EXPECT_EQ(block.mistakes, std::vector<std::string>());
  }

  // As the decoder device does it when IsRecreateRequested.
  void Recreate() {
    SubmitControl(&KdxCodecDecoderBase::BuildDestroyMessage);
    ASSERT_EQ(decoder->Resize(&device, decoder->GetWidth(), decoder->GetHeight()), kResultOk);
    SubmitControl(&KdxCodecDecoderBase::BuildCreateMessage);
  }

  // A new one, as large as the decoder's pictures.
  void SetTarget(ResourceFormat format) {
    if (target != nullptr) device.DestroyResource(target);
    ASSERT_EQ(device.CreateResource(&target, decoder->GetWidth(), decoder->GetHeight(), format,
                                    {.heapType = kHeapPreferLocal}),
              kResultOk);
    target->tiledLayoutAvailable = target->IsNv12Family();
  }

  struct Buffer {
    ResourceFormat kind;
    std::vector<u8> bytes;
    u32 macroblockCount = 0;
  };

  Result SubmitBuffers(const std::vector<Buffer>& buffers) {
    std::vector<DecodeBufferView> views(buffers.size());
    std::vector<DecodeBufferView*> pointers;
    for (size_t i = 0; i < buffers.size(); ++i) {
      const std::vector<u8>& bytes = buffers[i].bytes;
      device.CreateResource(&views[i].resource, u32(bytes.size()) / 4 + 1, 1, buffers[i].kind,
                            {.heapType = kHeapPreferLocal});
      views[i].resource->Lock(&device, 0);
      views[i].size = u32(bytes.size());
      views[i].macroblockCount = buffers[i].macroblockCount;
      std::ranges::copy(bytes, device.GetPixels(views[i].resource));
      pointers.push_back(&views[i]);
    }
    const Result result = decoder->SubmitBuffers(&device, u32(pointers.size()), pointers.data());
    for (DecodeBufferView& view : views) device.DestroyResource(view.resource);
    return result;
  }

  // Ends a picture and lets the block decode it.
  Result Execute() {
    if (!decoder->FitsInto(*target)) SetTarget(target->format);
    Result result = decoder->ExecuteFrame(&device, target);
    if (result != kResultOk) return result;
    result = decoder->GetSubmitInfo(&submitted);
    return result == kResultOk ? submission->Submit(&device, submitted, true) : result;
  }

  Result Decode(const std::vector<Buffer>& buffers) {
    Result result = decoder->BeginFrame(&device);
    if (result == kResultOk) result = SubmitBuffers(buffers);
    return result == kResultOk ? Execute() : result;
  }

  // What the block finds in one of its buffers.
  std::span<const u8> Read(u32 command, u32 bytes) {
    const u8* const memory = device.memory.At(block.buffers[command], bytes);
    return {memory, memory != nullptr ? bytes : 0};
  }

  FakeVideoDevice device;
  DecoderBlock block;
  DecodeFamilyTraits traits;
  KdxCodecDecoderBase* decoder = nullptr;
  std::unique_ptr<KdxSubmission> submission;
  VideoResource* target = nullptr;
  DecodeSubmission submitted;

 private:
  void SubmitControl(Result (KdxCodecDecoderBase::*build)(VideoDevice*, VideoResource**)) {
    DecodeSubmission work;
    ASSERT_EQ((decoder->*build)(&device, &work.messageBuffer), kResultOk);
    ASSERT_EQ(submission->Submit(&device, work, false), kResultOk);
  }

  u32 handle_ = 0, hostReference_ = 0;
};

}  // namespace roz
