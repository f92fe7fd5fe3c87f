#include "d3d11/decoder/decoder_caps.h"

#include <algorithm>

#include "core/device/device_shell.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "d3d11/device/dx11_video_device.h"
#include "d3d11/resource/dxgi_formats.h"
#include "frontend/decoder_config.h"
#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/d3d11_video_ddi.h"

namespace roz {
namespace {

const GpuFamilyCaps* GetCaps(const Dx11VideoDevice* device) {
  return device != nullptr ? device->shell->familyCaps.get() : nullptr;
}

u32 FindCodec(const Guid& profile) { return FindDecoderCodec(profile, VideoApi::Direct3D11); }

DecodeDescription Describe(const DecoderDescription11* description) {
  if (description == nullptr) return {};
  return {.width = description->width,
          .height = description->height,
          .format = MapDxgiFormatToSurfaceFormat(description->dxgiFormat, 0, false)};
}

// --- Profiles

void ListProfiles(Dx11VideoDevice* device) {
  static_assert(Dx11VideoDevice::kMaxProfiles >= kMaxDecoderGuids);
  if (device->hasProfiles || GetCaps(device) == nullptr) return;
  device->profileCount = ListDecoderGuids(*device->shell, VideoApi::Direct3D11, device->profiles);
  device->hasProfiles = true;
}

void GetVideoDecoderProfileCount(Dx11VideoDevice* device, u32* count) {
  if (device == nullptr || count == nullptr) return;
  ListProfiles(device);
  *count = device->profileCount;
}

void GetVideoDecoderProfile(Dx11VideoDevice* device, u32 index, Guid* profile) {
  if (device == nullptr || profile == nullptr) return;
  ListProfiles(device);
  if (index < device->profileCount) *profile = device->profiles[index];
}

// --- Formats and configurations

bool HasOutputFormat(const GpuFamilyCaps& caps, u32 codec, ResourceFormat format) {
  ResourceFormat formats[2];
  const u32 count = caps.GetOutputFormats(codec, formats);
  return std::find(formats, formats + count, format) != formats + count;
}

void CheckVideoDecoderFormat(Dx11VideoDevice* device, const Guid* profile, u32 dxgiFormat,
                             u32* isSupported) {
  if (isSupported == nullptr) return;
  *isSupported = 0;
  const GpuFamilyCaps* const caps = GetCaps(device);
  if (caps == nullptr || profile == nullptr) return;
  const u32 codec = FindCodec(*profile);
  const ResourceFormat format = MapDxgiFormatToSurfaceFormat(dxgiFormat, 0, false);
  *isSupported = codec != 0 && HasOutputFormat(*caps, codec, format);
}

u32 FindConfigs(const Dx11VideoDevice* device, const DecoderDescription11* description, u64* ids) {
  const GpuFamilyCaps* const caps = GetCaps(device);
  if (caps == nullptr || description == nullptr) return 0;
  const u32 codec = FindCodec(description->profile);
  if (codec == 0 || !IsDecoderSizeOffered(*caps, codec, description->width, description->height)) {
    return 0;
  }
  u32 count = 0;
  GetDecoderConfigs(*caps, codec, &count, ids);
  return count;
}

void GetVideoDecoderConfigCount(Dx11VideoDevice* device, const DecoderDescription11* description,
                                u32* count) {
  u64 ids = 0;
  if (count != nullptr) *count = FindConfigs(device, description, &ids);
}

void GetVideoDecoderConfig(Dx11VideoDevice* device, const DecoderDescription11* description,
                           u32 index, DxvaDecodeConfig* config) {
  u64 ids = 0;
  if (config == nullptr || index >= FindConfigs(device, description, &ids)) return;
  for (u32 id = 0; id < 64; ++id) {
    if ((ids >> id & 1) == 0 || index-- != 0) continue;
    GetDecoderConfig(*device->shell->familyCaps, id, config);
    return;
  }
}

// --- Buffers that the host has to bring

void GetVideoDecoderBufferTypeCount(Dx11VideoDevice* device,
                                    const DecoderDescription11* description, u32* count) {
  if (count == nullptr) return;
  *count = 0;
  const GpuFamilyCaps* const caps = GetCaps(device);
  if (caps == nullptr || description == nullptr) return;
  const u32 codec = FindCodec(description->profile);
  if (codec != 0) caps->GetCodecClass(codec, count);
}

void GetVideoDecoderBufferInfo(Dx11VideoDevice* device, const DecoderDescription11* description,
                               u32 index, DecoderBufferInfo11* info) {
  constexpr u32 kUsage = 3;
  u32 count = 0;
  GetVideoDecoderBufferTypeCount(device, description, &count);
  if (index >= count || info == nullptr) return;
  CompressedBufferRecord records[6];
  if (device->shell->familyCaps->GetAuxBufferRequirements(FindCodec(description->profile),
                                                          description->width, description->height,
                                                          records) != kResultOk) {
    return;
  }
  const CompressedBufferRecord& record = records[index];
  *info = {GetDecoderBufferType(ResourceFormat(record.kind)), record.unit * record.count, kUsage};
}

// --- Conversion, scaling and histograms while decoding

void CheckConversion(const GpuFamilyCaps& caps, DecoderConversion11* record) {
  record->isSupported = record->isRealTime = 0;
  if (record->input == nullptr) return;
  const u32 codec = FindCodec(record->input->profile);
  if (record->inputColorSpace != record->outputColorSpace) {
    ROZ_LOG(kLogDecodeDevice);
    if (codec != kCodecH264) return;
  }
  const bool isPossible =
      codec != 0 && caps.CanReconfigure(codec, Describe(record->input), Describe(record->output));
  record->isSupported = record->isRealTime = isPossible;
}

void Recommend(const GpuFamilyCaps& caps, DecoderRecommendation11* record) {
  if (record->input == nullptr || record->output == nullptr) return;
  const u32 codec = FindCodec(record->input->profile);
  if (codec == 0) return;
  record->outputColorSpace = record->inputColorSpace;
  DecodeDescription output;
  caps.ChooseDecodeOutput(codec, Describe(record->input), &output);
  record->output->width = output.width;
  record->output->height = output.height;
  record->output->dxgiFormat = MapSurfaceFormatToDxgi(output.format);
}

bool ConvertsOutput(const GpuFamilyCaps& caps, u32 codec) {
  return caps.SupportsDownscale(codec) || caps.SupportsTenBitOutput(codec);
}

void GetOptions(const GpuFamilyCaps& caps, DecoderOptions11* record) {
  constexpr u32 kConverts = 1, kHasOption = 4, kUnsupported = 8;
  const u32 codec = FindCodec(record->profile);
  record->bits = 0;
  if (codec == 0 || !IsDecoderSizeOffered(caps, codec, record->width, record->height)) {
    record->bits = kUnsupported;
  } else if (ConvertsOutput(caps, codec)) {
    record->bits = kConverts | (caps.IsCodecOptionSupported(codec) ? kHasOption : 0);
  }
}

void CheckOutputFormat(const GpuFamilyCaps& caps, DecoderFormat11* record) {
  const u32 codec = FindCodec(record->profile);
  const ResourceFormat format = MapDxgiFormatToSurfaceFormat(record->dxgiFormat, 0, false);
  record->isSupported =
      codec != 0 && ConvertsOutput(caps, codec) && HasOutputFormat(caps, codec, format);
}

void GetHistogram(const GpuFamilyCaps& caps, DecoderHistogram11* record) {
  record->components = 0;
  const u32 codec = FindCodec(record->description.profile);
  u32 info[3];
  if (codec == 0 || caps.GetCodecExtraInfo(codec, info) != kResultOk) return;
  // Y, U, V, then R, G, B, which share their bits, then A.
  record->components = (info[0] & 7) | (info[0] >> 3 & 7) | (info[0] >> 3 & 8);
  record->binCount = info[1];
  record->counterBits = info[2];
}

template <typename Record>
void Answer(void (*answer)(const GpuFamilyCaps&, Record*), const GpuFamilyCaps& caps, u32 bytes,
            void* data) {
  if (bytes != sizeof(Record)) ROZ_LOG(kLogDecodeDevice);
  if (bytes >= sizeof(Record)) answer(caps, static_cast<Record*>(data));
}

void GetVideoCapabilities(Dx11VideoDevice* device, u32 type, u32 bytes, void* data) {
  const GpuFamilyCaps* const caps = GetCaps(device);
  if (caps == nullptr || data == nullptr) {
    ROZ_LOG(kLogDecodeDevice);
    return;
  }
  switch (type) {
    case kCapabilityDecoderConversion:
      return Answer(CheckConversion, *caps, bytes, data);
    case kCapabilityDecoderRecommendation:
      return Answer(Recommend, *caps, bytes, data);
    case kCapabilityDecoderOptions:
      return Answer(GetOptions, *caps, bytes, data);
    case kCapabilityDecoderFormat:
      return Answer(CheckOutputFormat, *caps, bytes, data);
    case kCapabilityDecoderHistogram:
      return Answer(GetHistogram, *caps, bytes, data);
    default:
      return;
  }
}

}  // namespace

void FillDecoderCapsFunctions(const VideoFunctionTables& tables) {
  SetEntry<GetVideoDecoderProfileCount>(tables.video, 0);
  SetEntry<GetVideoDecoderProfile>(tables.video, 1);
  SetEntry<CheckVideoDecoderFormat>(tables.video, 2);
  SetEntry<GetVideoDecoderConfigCount>(tables.video, 3);
  SetEntry<GetVideoDecoderConfig>(tables.video, 4);
  SetEntry<GetVideoDecoderBufferTypeCount>(tables.video, 5);
  SetEntry<GetVideoDecoderBufferInfo>(tables.video, 6);
  SetEntry<GetVideoCapabilities>(tables.laterA, 1);
}

}  // namespace roz
