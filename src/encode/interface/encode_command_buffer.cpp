#include "encode/interface/encode_command_buffer.h"

#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"

namespace roz {

namespace {

using Packet = EncodeCommandPacket;

struct ContextPacket : Packet {
  u32 contextId = 0;
  Address workSurface;
  u32 word20 = 12;
};

struct FrameHeaderPacket : Packet {
  u32 groupBytes = 0;  // with this packet
  u32 fenceValue = 0;
};

struct GeometryPacket : Packet {
  u32 alignedWidth = 0, alignedHeight = 0;
  u32 paddingX = 0, paddingY = 0;
  u32 word24 = 0;
  u32 lumaPitch = 0, chromaPitch = 0;
  u32 words36[6] = {64, 0, 64, 0, 3, 0};
};

struct InputPacket : Packet {
  Address luma, chroma;
  u32 lumaPitch = 0, chromaPitch = 0;  // in pixels of each plane
  u8 flags[4] = {};
  Address status;  // where the engine writes fence values
};

struct PicturePacket : Packet {
  u32 word8 = 0;
  u32 chromaOffset = 0;  // from luma
  u32 lumaPitch = 0, chromaPitch = 0;
  Address luma;
};

struct SizedPicturePacket : Packet {
  Address luma;
  u32 chromaOffset = 0;
  u32 width = 0, height = 0;
  u32 lumaPitch = 0;
};

const SurfaceBase& GetPlane(VideoResource* resource, u32 plane) {
  return *GetFramePlane(resource, plane);
}

u32 GetChromaOffset(VideoResource* picture) {
  return u32(GetPlane(picture, 1).offset - GetPlane(picture, 0).offset);
}

u32 GetLumaPitch(VideoResource* picture) {
  return GetPlane(picture, 0).GetPitchInFormat(SurfaceFormat::R8);
}

}  // namespace

Result EncodeCommandBuffer::Open(VideoDevice* device) {
  constexpr u32 kContextBytes = 32768, kContextAlignment = 128;
  return binding_.Open(device, kEngineEncodeCommand, kContextBytes, kContextAlignment);
}

void EncodeCommandBuffer::WriteAddress(VideoResource* resource, u32 plane, Packet::Address* out) {
  submission_.WriteAddress(GetPlane(resource, plane), &out->low, &out->high);
}

bool EncodeCommandBuffer::AppendContextPacket(VideoResource* workSurface) {
  auto* const packet = Append<ContextPacket>();
  if (packet == nullptr) return false;
  packet->type = Packet::kContext;
  packet->contextId = binding_.contextId;
  WriteAddress(workSurface, 0, &packet->workSurface);
  return true;
}

bool EncodeCommandBuffer::AppendPlainPacket(Packet::Type type) {
  auto* const packet = Append<Packet>();
  if (packet == nullptr) return false;
  packet->type = type;
  return true;
}

bool EncodeCommandBuffer::AppendGeometryPacket(u32 width, u32 height) {
  auto* const packet = Append<GeometryPacket>();
  if (packet == nullptr) return false;
  packet->type = Packet::kGeometry;
  packet->alignedWidth = RoundUp(width, 64);
  packet->alignedHeight = RoundUp(height, 16);
  packet->paddingX = packet->alignedWidth - width;
  packet->paddingY = packet->alignedHeight - height;
  packet->lumaPitch = packet->chromaPitch = RoundUp(packet->alignedWidth, 256);
  return true;
}

bool EncodeCommandBuffer::AppendInputPacket(const Input& input) {
  auto* const packet = Append<InputPacket>();
  if (packet == nullptr) return false;
  packet->type = Packet::kInput;
  WriteAddress(input.picture, 0, &packet->luma);
  WriteAddress(input.picture, 1, &packet->chroma);
  packet->lumaPitch = GetLumaPitch(input.picture);
  packet->chromaPitch = GetPlane(input.picture, 1).GetPitchInFormat(SurfaceFormat::RG8);
  WriteAddress(input.statusBuffer, 0, &packet->status);
  return submission_.UseResource(input.picture, true);
}

bool EncodeCommandBuffer::AppendPicturePacket(VideoResource* picture, Packet::Type type) {
  auto* const packet = Append<PicturePacket>();
  if (packet == nullptr) return false;
  packet->type = type;
  packet->chromaOffset = GetChromaOffset(picture);
  packet->lumaPitch = packet->chromaPitch = GetLumaPitch(picture);
  WriteAddress(picture, 0, &packet->luma);
  return type != Packet::kReference || submission_.UseResource(picture, true);
}

bool EncodeCommandBuffer::AppendSizedPicturePacket(VideoResource* picture) {
  auto* const packet = Append<SizedPicturePacket>();
  if (packet == nullptr) return false;
  packet->type = Packet::kOutput;
  WriteAddress(picture, 0, &packet->luma);
  packet->chromaOffset = GetChromaOffset(picture);
  packet->width = picture->width;
  packet->height = picture->height;
  packet->lumaPitch = GetLumaPitch(picture);
  return submission_.UseResource(picture, false);
}

bool EncodeCommandBuffer::BeginGroup(u32 fenceValue) {
  groupStart_ = submission_.GetSize();
  auto* const packet = Append<FrameHeaderPacket>();
  if (packet == nullptr) return false;
  packet->type = Packet::kFrameHeader;
  packet->fenceValue = fenceValue;
  groupBytes_ = &packet->groupBytes;
  return true;
}

void EncodeCommandBuffer::EndGroup() {
  *groupBytes_ = (submission_.GetSize() - groupStart_) * sizeof(u32);
}

void EncodeCommandBuffer::Reset() { submission_.Clear(); }

Result EncodeCommandBuffer::Submit(VideoDevice* device) {
  return submission_.Submit(device, *binding_.writer);
}

}  // namespace roz
