#include "d3d9/video/video_caps.h"

#include <algorithm>
#include <memory>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "d3d9/resource/d3d_format.h"
#include "d3d9/services/service_factory.h"
#include "d3d9/services/video_service.h"
#include "frontend/decoder_config.h"
#include "frontend/video_guids.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

HResult AnswerOverlay(const DeviceShell& shell, HostOverlayCaps* out) {
  const bool hasOverlay = shell.platform != nullptr && shell.platform->adapter.hasOverlay != 0;
  if (!hasOverlay) {
    if (out != nullptr) std::fill(std::begin(out->words4), std::end(out->words4), 0);
    return kHrOk;
  }
  if (out == nullptr) return kHrInvalidArgument;
  out->words4[0] |= 0x1F;
  out->words4[1] |= 0x3;
  out->words4[2] |= 0x4F;
  out->words4[3] = 1;
  out->words4[4] = 32;
  out->maxBandwidth = 512'000;
  return kHrOk;
}

// --- Decoders

HResult AnswerDecoderGuids(const DeviceShell& shell, const VideoCapsRequest& request) {
  Guid guids[kMaxDecoderGuids];
  const u32 count = ListDecoderGuids(shell, VideoApi::Direct3D9, guids);
  if (request.type == kCapsDecoderCount) {
    *static_cast<u32*>(request.out) = count;
  } else {
    std::copy_n(guids, count, static_cast<Guid*>(request.out));
  }
  return kHrOk;
}

HResult AnswerBuffers(const GpuFamilyCaps& caps, u32 codec, const D3DDDI_VIDEODESC& video,
                      DxvaDecodeBuffer* out) {
  CompressedBufferRecord records[6];
  u32 count = 0;
  if (caps.GetCodecClass(codec, &count) != kResultOk ||
      caps.GetAuxBufferRequirements(codec, video.width, video.height, records) != kResultOk) {
    return kHrFail;
  }
  for (u32 i = 0; i < count; ++i) {
    const CompressedBufferRecord& record = records[i];
    const u32 format = D3dFormatFromSurfaceFormat(ResourceFormat(record.kind));
    const bool isKnownPool = record.one == 1 || record.one == 3 || record.one == 4;
    out[i] = {format, record.unit, record.count, isKnownPool ? record.one : 1};
  }
  return kHrOk;
}

HResult AnswerConfigs(const GpuFamilyCaps& caps, u32 codec, DxvaDecodeConfig* out) {
  u32 count = 0;
  u64 ids = 0;
  if (GetDecoderConfigs(caps, codec, &count, &ids) != kResultOk) return kHrFail;
  for (u32 id = 0; id < 64; ++id) {
    if ((ids >> id & 1) == 0) continue;
    if (GetDecoderConfig(caps, id, out++) != kResultOk) return kHrFail;
  }
  return kHrOk;
}

HResult AnswerDecoder(const GpuFamilyCaps& caps, const VideoCapsRequest& request) {
  const u32 type = request.type;
  const auto& input = *static_cast<const DxvaDecodeInput*>(request.in);
  const bool isOnlyGuid = type == kCapsDecoderFormatCount || type == kCapsDecoderFormats;
  const Guid* const guid = isOnlyGuid ? static_cast<const Guid*>(request.in) : input.guid;
  if (guid == nullptr) return kHrInvalidArgument;

  const bool failsPlainly = type == kCapsDecoderBufferCount || type == kCapsDecoderConfigs;
  const HResult refusal = failsPlainly ? kHrFail : kHrInvalidArgument;
  const u32 codec = FindDecoderCodec(*guid, VideoApi::Direct3D9);
  if (codec == 0) return refusal;

  u32* const words = static_cast<u32*>(request.out);
  ResourceFormat formats[2];
  switch (type) {
    case kCapsDecoderFormatCount:
      *words = caps.GetOutputFormats(codec, formats);
      return kHrOk;
    case kCapsDecoderFormats: {
      const u32 count = caps.GetOutputFormats(codec, formats);
      std::transform(formats, formats + count, words, D3dFormatFromSurfaceFormat);
      return kHrOk;
    }
    case kCapsDecoderBufferCount:
      return caps.GetCodecClass(codec, words) == kResultOk ? kHrOk : kHrFail;
    case kCapsDecoderBuffers:
      return AnswerBuffers(caps, codec, input.video, static_cast<DxvaDecodeBuffer*>(request.out));
    default:
      break;
  }

  if (!IsDecoderSizeOffered(caps, codec, input.video.width, input.video.height)) return refusal;
  if (type == kCapsDecoderConfigs) {
    return AnswerConfigs(caps, codec, static_cast<DxvaDecodeConfig*>(request.out));
  }
  u64 ids = 0;
  return GetDecoderConfigs(caps, codec, words, &ids) == kResultOk ? kHrOk : kHrFail;
}

// --- Processors

HResult AnswerProcessorGuids(DeviceShell* shell, const VideoCapsRequest& request) {
  const auto& video = *static_cast<const D3DDDI_VIDEODESC*>(request.in);
  u32 count = 0;
  if (request.type == kCapsProcessors) {
    return ListVideoProcessorGuids(static_cast<Guid*>(request.out), &count, shell, video);
  }
  const HResult result = ListVideoProcessorGuids(nullptr, &count, shell, video);
  *static_cast<u32*>(request.out) = count;
  return result == kHrOk && count != 0 ? kHrOk : kHrInvalidArgument;
}

HResult AnswerProcessor(DeviceShell* shell, const VideoCapsRequest& request) {
  const Guid* const guid = static_cast<const DxvaProcessorInput*>(request.in)->guid;
  if (guid == nullptr) return kHrInvalidArgument;
  std::unique_ptr<VideoService> service;
  const HResult result = CreateVideoProcessService(&service, shell, *guid);
  if (result != kHrOk) return result;
  const auto query = ServiceQuery(request.type - kCapsProcessorCount);
  return service->Query(query, request.out, shell, request.in);
}

HResult Answer(DeviceShell& shell, const VideoCapsRequest& request) {
  const u32 type = request.type;
  if (type == kCapsOverlay) return AnswerOverlay(shell, static_cast<HostOverlayCaps*>(request.out));
  if (type == kCapsExtensions) return kHrOk;  // there are none
  if (type < kCapsDecoderCount || type > kCapsExtensions) return kHrInvalidArgument;
  if (request.out == nullptr) return kHrInvalidArgument;
  if (type == kCapsExtensionCount) {
    *static_cast<u32*>(request.out) = 0;
    return kHrOk;
  }

  const bool needsInput = type > kCapsDecoders;
  if (needsInput && request.in == nullptr) return kHrInvalidArgument;
  if (type >= kCapsProcessorTargetFormatCount) return AnswerProcessor(&shell, request);
  if (type >= kCapsProcessorCount) return AnswerProcessorGuids(&shell, request);
  if (shell.familyCaps == nullptr) return kHrFail;
  return needsInput ? AnswerDecoder(*shell.familyCaps, request)
                    : AnswerDecoderGuids(shell, request);
}

}  // namespace

HResult QueryShellVideoCaps(DeviceShell* shell, const VideoCapsRequest* request) {
  if (shell == nullptr) return kHrInvalidCall;
  if (request == nullptr) return kHrFail;
  const HResult result = Answer(*shell, *request);
  if (result != kHrOk) ROZ_LOG(kLogDeviceShell);
  return result;
}

HResult ListVideoProcessorGuids(Guid* outOrNull, u32* count, DeviceShell* shell,
                                const D3DDDI_VIDEODESC& video) {
  // The first one speaks for all processors.
  constexpr const Guid* kAsked[] = {&kProcessorGuids[0], &kCompositionGuid, &kFeatureStateGuid,
                                    &kComputeGuid};
  *count = 0;
  for (const Guid* const guid : kAsked) {
    std::unique_ptr<VideoService> service;
    HResult result = CreateVideoProcessService(&service, shell, *guid);
    if (result != kHrOk) return result;
    if (outOrNull != nullptr) {
      result = service->Query(ServiceQuery::DeviceGuids, outOrNull + *count, shell, &video);
      if (result != kHrOk) return result;
    }
    u32 found = 0;
    result = service->Query(ServiceQuery::DeviceGuidCount, &found, shell, &video);
    if (result != kHrOk) return result;
    *count += found;
  }
  return kHrOk;
}

}  // namespace roz
