/*
 * Plays pictures through the host's device-function table, as an application would. Open makes the
 * decoder, one target and the compressed buffers that the library lists for them. Each picture
 * then takes Begin, Submit and End in that order, on the decoder and target that Open left in the
 * members. Submit turns one content byte into the bytes of the buffers and hands on those that got
 * any. Close gives everything back.
 */
#include "standin/dx9_player.h"
#include "gpu/family/gpu_family_caps.h"

#include <algorithm>

namespace roz {
namespace {

constexpr u32 kNv12 = MakeFourCc("NV12");
constexpr u32 kFirstBufferFormat = 149;  // and the buffer's type gives its format

}  // namespace

Dx9Player::Dx9Player(Dx9Host& host, const Guid& guid, const SampleStream& stream)
    : block(host.memory, host.variant), host_(host), guid_(guid), stream_(stream) {
  block.AttachTo(host.gpu);
}

HResult Dx9Player::CreateDecoder(const Guid& guid, u32 width, u32 height) {
  const DxvaDecodeConfig config = {};
  D3DDDIARG_CREATEDECODEDEVICE create = {
      .guid = &guid, .video = {width, height, 3, kNv12, {30, 1}, {30, 1}}, .config = &config};
  const HResult result = host_.Call(69, &create);
  // The handle is taken over even when the call fails, which is why Open tests both. It replaces
  // the one before, so DestroyDecoder comes first when there is one.
  decoder = create.decoder;
  return result;
}

void Dx9Player::DestroyDecoder() {
  if (decoder != nullptr) host_.Call(70, decoder);
  decoder = nullptr;
}

bool Dx9Player::Open() {
  if (CreateDecoder(guid_, kWidth, kHeight) != 0 || decoder == nullptr) {
    return false;
  }
  target = host_.CreateResource(kNv12, kWidth, kHeight, kResourceDecodeTarget);
  DxvaDecodeInput input = {&guid_, {kWidth, kHeight, 3, kNv12}};
  u32 count = 0;
  // The library is asked twice: for the number of buffers, which sizes the vector, then for their
  // descriptions, with the room given in bytes.
  VideoCapsRequest request = {kCapsDecoderBufferCount, &input, &count, sizeof(count)};
  host_.library.queryShellVideoCaps(host_.shell, &request);
  std::vector<DxvaDecodeBuffer> wanted(count);
  request = {kCapsDecoderBuffers, &input, wanted.data(), u32(sizeof(DxvaDecodeBuffer) * count)};
  host_.library.queryShellVideoCaps(host_.shell, &request);
  for (const DxvaDecodeBuffer& buffer : wanted) {
    const u32 resource =
        host_.CreateResource(buffer.format, buffer.width, buffer.height, kResourceCompressedBuffer);
    // What was made so far stays in the members, where Close finds it.
    if (resource == 0) return false;
    // The type is the distance from the first buffer format: format 151 gives type 2.
    buffers.push_back({.hostResource = resource, .bufferType = buffer.format - kFirstBufferFormat});
  }
  return target != 0 && count != 0;
}

void Dx9Player::Close() {
  DestroyDecoder();
  for (const D3DDDI_DECODEBUFFERDESC& buffer : buffers) host_.DestroyResource(buffer.hostResource);
  buffers.clear();
  host_.DestroyResource(target);
  target = 0;
}

HResult Dx9Player::Begin() {
  D3DDDIARG_SETDECODERENDERTARGET set = {decoder, target, 0};
  const HResult result = host_.Call(71, &set);
  D3DDDIARG_DECODEFRAME begin = {decoder};
  // A frame doesn't begin on a target that was refused; the caller gets that first error.
  return result == 0 ? host_.Call(72, &begin) : result;
}

// The bytes must fit into the buffer, as nothing here compares the sizes. GetPixels waits for the
// GPU first, so a picture still being decoded keeps its data.
void Dx9Player::Fill(DxvaBufferType type, const std::vector<u8>& bytes) {
  for (D3DDDI_DECODEBUFFERDESC& buffer : buffers) {
    if (buffer.bufferType != type) continue;
    u8* const content = host_.GetPixels(buffer.hostResource);
    std::ranges::copy(bytes, content);
    if (host_.changes != nullptr) host_.changes->ChangeContent({content, bytes.size()});
    buffer.dataSize = u32(bytes.size());
  }
}

HResult Dx9Player::Submit(u8 content) {
  std::vector<D3DDDI_DECODEBUFFERDESC> filled;
  for (D3DDDI_DECODEBUFFERDESC& buffer : buffers) {
    if (buffer.bufferType == kDxvaMacroblocks) buffer.macroblockCount = SampleStream::kMacroblocks;
    Fill(DxvaBufferType(buffer.bufferType), stream_.MakeBuffer(buffer.bufferType, content));
    // The copy is made after Fill, so that it carries the new size. Types for which the stream
    // makes no bytes end with size 0 and stay out of the list.
    if (buffer.dataSize != 0) filled.push_back(buffer);
  }
  return Execute(filled);
}

HResult Dx9Player::Execute(const std::vector<D3DDDI_DECODEBUFFERDESC>& list) {
  D3DDDIARG_DECODEEXECUTE execute = {decoder, u32(list.size()), list.data()};
  return host_.Call(74, &execute);
}

HResult Dx9Player::End() {
  D3DDDIARG_DECODEFRAME end = {decoder};
  return host_.Call(73, &end);
}

HResult Dx9Player::Extend(u32 function, const DxvaPrivateBuffer* in, DxvaPrivateBuffer* out) {
  D3DDDIARG_DECODEEXTENSIONEXECUTE call = {decoder, function, in, out};
  return host_.Call(75, &call);
}

}  // namespace roz
