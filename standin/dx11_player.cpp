#include "standin/dx11_player.h"

#include <algorithm>

namespace roz {
namespace {

constexpr u32 kNv12 = 103;

}  // namespace

bool Dx11Player::Open() {
  DecoderCreate11 create = {.description = {guid_, kWidth, kHeight, kNv12}};
  u32 configCount = 0;
  host_.CallVideo(3, &create.description, &configCount);
  if (configCount == 0) return false;
  host_.CallVideo(4, &create.description, 0u, &create.config);
  if (host_.CallVideo(8, &create, &decoder, 0u) != 0) return false;

  target = host_.CreateResource(kNv12, kWidth, kHeight, {.usage = kUsageDecodeOutput11});
  const DecoderViewCreate11 createView = {.resource = target, .profile = guid_};
  if (target == nullptr || host_.CallVideo(49, &createView, &view, 0u) != 0) return false;

  u32 bufferCount = 0;
  host_.CallVideo(5, &create.description, &bufferCount);
  for (u32 i = 0; i < bufferCount; ++i) {
    DecoderBufferInfo11 info = {};
    host_.CallVideo(6, &create.description, i, &info);
    Dx11Resource* const resource = host_.CreateResource(
        0, info.bytes, 1, {.dimension = kBuffer11, .decoderBufferType = info.type});
    if (resource == nullptr) return false;
    buffers.push_back({.resource = resource, .type = info.type});
  }
  return bufferCount != 0;
}

void Dx11Player::Close() {
  host_.CallVideo(9, &decoder);
  host_.CallVideo(50, &view);
  for (const DecoderBuffer11& buffer : buffers) host_.DestroyResource(buffer.resource);
  buffers.clear();
  host_.DestroyResource(target);
  target = nullptr;
}

void Dx11Player::Fill(u32 buffer, const std::vector<u8>& bytes) {
  u8* const content = host_.GetPixels(buffers[buffer].resource);
  std::ranges::copy(bytes, content);
  if (host_.changes != nullptr) host_.changes->ChangeContent({content, bytes.size()});
  buffers[buffer].dataSize = u32(bytes.size());
}

HResult Dx11Player::Submit(u8 content) {
  std::vector<DecoderBuffer11> filled;
  for (u32 i = 0; i < buffers.size(); ++i) {
    DecoderBuffer11& buffer = buffers[i];
    if (buffer.type == kDxvaMacroblocks) buffer.macroblockCount = SampleStream::kMacroblocks;
    Fill(i, stream_.MakeBuffer(buffer.type, content));
    if (buffer.dataSize != 0) filled.push_back(buffer);
  }
  return host_.CallVideo(13, &decoder, u32(filled.size()), filled.data());
}

bool Dx11Player::Play(u8 content) {
  const DecoderBeginFrame11 begin = {.view = &view};
  if (host_.CallVideo(11, &decoder, &begin) != 0 || Submit(content) != 0) return false;
  host_.CallVideo(12, &decoder);
  return true;
}

}  // namespace roz
