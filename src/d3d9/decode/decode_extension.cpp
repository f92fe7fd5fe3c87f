#include "d3d9/decode/decode_extension.h"

#include <cstring>

#include "core/device/device_shell.h"
#include "d3d9/decode/dx9_decode_handle.h"
#include "d3d9/device/dx9_video_device.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

enum FunctionCode : u32 {
  kGetHandle = 0x725,
  kSharedBitstreamOn = 0x800,
  kSharedBitstreamOff = 0x801,
  kSetHostFlag = 0x1,
  kMemoryPool = 0xFFFF1F2F,
  kAuxiliaryPool = 0xFFFF1F4F
};

// Only the low byte of these counts.
enum FunctionByte : u32 { kGetStatus = 0x07, kCreateOutput = 0x96, kReleaseOutput = 0x97 };

struct OutputSurfaceRequest {
  u32 words[3];
  u32 sizeMode, width, height, kind;
};
static_assert(sizeof(OutputSurfaceRequest) == 28);

constexpr u32 kPitchOffset = 4;  // in the answer

bool HasData(const DxvaPrivateBuffer* buffer) {
  return buffer != nullptr && buffer->data != nullptr;
}

HResult AnswerHandle(const Dx9DecodeHandle* handle, const DxvaPrivateBuffer& out) {
  if (out.bytes < sizeof(handle)) return kHrInvalidArgument;
  std::memcpy(out.data, &handle, sizeof(handle));
  return kHrOk;
}

HResult SetHostFlag(VideoDevice* device, const DxvaPrivateBuffer& in) {
  if (in.bytes == 0) return kHrInvalidArgument;
  const bool isOn = *static_cast<const u8*>(in.data) == 1;
  return !isOn || device->SetHostFlag(true) == kResultOk ? kHrOk : kHrFail;
}

}  // namespace

HResult Dx9DecodeHandle::GetStatus(VideoDevice* device, const DxvaPrivateBuffer& out) {
  // Unlike Direct3D 11, nothing for MPEG-4.
  constexpr u32 kCodecs = kCodecsWithStatus & ~u32{kCodecMpeg4};
  if ((codec_ & kCodecs) == 0) return kHrNotAvailable;
  const Result result = stream_->GetStatusReport(device, out.data, out.bytes);
  return result == kResultOk ? kHrOk : kHrNotAvailable;
}

// Copies of the pictures for the processor.
HResult Dx9DecodeHandle::CreateOutputSurface(VideoDevice* device, const DxvaPrivateBuffer& in,
                                             const DxvaPrivateBuffer& out) {
  constexpr ResourceFormat kFormats[] = {ResourceFormat::NV12, ResourceFormat::YV12,
                                         ResourceFormat::YUY2};
  constexpr u32 kLargestSizeMode = 2, kPackedKind = 2;

  OutputSurfaceRequest request;
  u32 pitch = 0;
  if (in.bytes < sizeof(request) || out.bytes < kPitchOffset + sizeof(pitch)) {
    return kHrInvalidArgument;
  }
  std::memcpy(&request, in.data, sizeof(request));
  if (request.sizeMode != 0 && (request.width == 0 || request.height == 0)) {
    return kHrInvalidArgument;
  }
  if (stream_ == nullptr) return kHrUnexpected;
  if (request.sizeMode > kLargestSizeMode || request.kind >= std::size(kFormats)) {
    return kHrInvalidArgument;
  }
  if (request.kind == kPackedKind) {
    request.width = stream_->GetCodecWidth();
    request.height = stream_->GetCodecHeight();
  }
  if (stream_->SetAuxBufferFormat(device, &pitch, kFormats[request.kind], request.sizeMode,
                                  request.width, request.height) != kResultOk) {
    return kHrFail;
  }
  if (request.width == 0 && request.height == 0) pitch = 0;
  std::memcpy(static_cast<u8*>(out.data) + kPitchOffset, &pitch, sizeof(pitch));
  return kHrOk;
}

HResult Dx9DecodeHandle::Extension(VideoDevice* device,
                                   const D3DDDIARG_DECODEEXTENSIONEXECUTE& call) {
  const bool hasBoth = HasData(call.in) && HasData(call.out);
  switch (call.function) {
    case kGetHandle:
      return HasData(call.out) ? AnswerHandle(this, *call.out) : kHrUnexpected;
    case kSharedBitstreamOn:
    case kSharedBitstreamOff: {
      const bool isOn = call.function == kSharedBitstreamOn;
      return stream_ != nullptr && stream_->SetCodecMode(device, isOn) == kResultOk ? kHrOk
                                                                                    : kHrFail;
    }
    case kMemoryPool:
    case kAuxiliaryPool:
      return kHrInvalidArgument;  // no adapter has such pools
    case kSetHostFlag:
      return HasData(call.in) ? SetHostFlag(device, *call.in) : kHrUnexpected;
  }
  switch (call.function & 0xFF) {
    case kGetStatus:
      if (call.out == nullptr || stream_ == nullptr) return kHrUnexpected;
      return GetStatus(device, *call.out);
    case kCreateOutput:
      if (!hasBoth) return kHrUnexpected;
      if (!device->shell->familyCaps->adtEnabled) return kHrNotImplemented;
      return CreateOutputSurface(device, *call.in, *call.out);
    case kReleaseOutput:
      if (!hasBoth || stream_ == nullptr) return kHrUnexpected;
      if (!device->shell->familyCaps->adtEnabled) return kHrNotImplemented;
      stream_->ReleaseAuxBuffers(device);
      return kHrOk;
  }
  return kHrUnexpected;
}

HResult DecodeExtensionExecute(HostDevice host, const D3DDDIARG_DECODEEXTENSIONEXECUTE* arguments) {
  if (host == 0 || arguments == nullptr || arguments->decoder == nullptr) return kHrFail;
  VideoDevice* const device = GetVideoDevice(host);
  if (device == nullptr) return kHrFail;
  return static_cast<Dx9DecodeHandle*>(arguments->decoder)->Extension(device, *arguments);
}

}  // namespace roz
