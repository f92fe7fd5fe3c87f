#include "encode/kex/interface/kex_parameter_commands.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "encode/kex/interface/kex_extension_chain.h"
#include "encode/kex/session/kex_display_session.h"
#include "gpu/family/gpu.h"

namespace roz {

namespace {

struct ListEntry {
  u32 group;
  u32 address;
};

struct LayerRateBlock {
  u32 temporalLayer, qualityLayer;
  u32 address;  // of the rate control's block
};

EncodeStatus ReadGroup(const KexCommandCall& call, KexParameterGroup group, u32 layer) {
  u32* const block = GetKexBlock(call.output->values[0]);
  if (block == nullptr) return kEncodeBadArgument;
  const KexH264SessionRoot& session = call.GetSession();
  KexSessionConfig config;
  session.GetConfig(&config);
  const u32 macroblocks = session.mode != kKexDisplay ? session.GetMacroblockCount() : 0;
  ReadKexGroup(group, {.level = call.level, .macroblockCount = macroblocks}, config, layer, block);
  return kEncodeOk;
}

bool WriteGroup(const KexCommandCall& call, const ListEntry& entry, KexSessionConfig* config) {
  if (entry.address == 0 || entry.group == 0 || entry.group > kKexGroupNineteen) return false;
  const bool isLayered = call.level >= kKexSvcLevel && call.GetSession().mode == kKexSvc;
  const auto group = KexParameterGroup(entry.group);
  const u32* block = GetKexBlock(entry.address);
  u32 layer = 0;
  if (group == kKexGroupLayers && !isLayered) return false;
  if (group == kKexGroupLayerRate) {
    const auto& request = *GetKexBlock<LayerRateBlock>(entry.address);
    if (!isLayered || request.address == 0 ||
        !call.GetSession().IsLayerValid(request.temporalLayer, request.qualityLayer)) {
      return false;
    }
    layer = GetKexLayerIndex(request.temporalLayer, request.qualityLayer);
    block = GetKexBlock(request.address);
  }
  return WriteKexGroup(group, {.level = call.level}, block, layer, config);
}

// Extensions hold the address of their block, which may be missing.
u32* FindExtensionBlock(KexExtension id, u32 chainAddress) {
  const u32* const address = FindExtension(id, chainAddress, sizeof(u32));
  return address != nullptr ? GetKexBlock(*address) : nullptr;
}

EncodeStatus Apply(const KexCommandCall& call, KexSessionConfig* config) {
  return KexResultToStatus(call.GetSession().SetConfig(call.device, config));
}

}  // namespace

EncodeStatus GetKexParameters(const KexCommandCall& call, KexParameterGroup group) {
  const bool needsPictures = group == kKexGroupPicture || group == kKexGroupLayers;
  if (needsPictures && call.GetSession().mode == kKexDisplay) return kEncodeFailed;
  return ReadGroup(call, group, 0);
}

EncodeStatus GetKexLayerRateControl(const KexCommandCall& call) {
  const u32 temporalLayer = call.input->values[0], qualityLayer = call.input->values[1];
  if (!call.GetSession().IsLayerValid(temporalLayer, qualityLayer)) return kEncodeBadArgument;
  return ReadGroup(call, kKexGroupLayerRate, GetKexLayerIndex(temporalLayer, qualityLayer));
}

EncodeStatus SetKexParameters(const KexCommandCall& call) {
  const u32 count = call.input->values[0];
  const auto* const entries = GetKexBlock<ListEntry>(call.input->values[1]);
  if (entries == nullptr) return kEncodeBadArgument;
  if (call.GetSession().mode == kKexDisplay) return kEncodeFailed;

  KexSessionConfig config;
  call.GetSession().GetConfig(&config);
  config.groups = 0;
  for (u32 i = 0; i < count; ++i) {
    if (!WriteGroup(call, entries[i], &config)) return kEncodeBadArgument;
  }
  if (const u32* const block = FindExtensionBlock(kKexPerformanceSwitch, call.input->values[2])) {
    config.enablePerfLogging = block[1];
    config.groups |= kKexPerformanceLogging;
  }
  return config.groups != 0 ? Apply(call, &config) : kEncodeOk;
}

EncodeStatus GetKexDisplayParameters(const KexCommandCall& call) {
  u32* const block = GetKexBlock(call.output->values[0]);
  if (block == nullptr) return kEncodeBadArgument;
  KexSessionConfig config;
  call.GetSession().GetConfig(&config);
  ReadKexDisplayGroup(call.level, config, block);
  if (u32* const words = FindExtensionBlock(kKexDisplayWords, call.input->values[0])) {
    ReadKexDisplayWords(config, words);
  }
  return kEncodeOk;
}

EncodeStatus SetKexDisplayParameters(const KexCommandCall& call) {
  const u32* const block = GetKexBlock(call.input->values[0]);
  if (block == nullptr || call.GetSession().mode != kKexDisplay) return kEncodeBadArgument;
  const auto& session = static_cast<const KexH264DisplaySession&>(call.GetSession());
  constexpr u32 kWirelessDisplay = 1, kDisc = 2;
  constexpr u32 kBaseline = 66, kMain = 77;

  KexSessionConfig config;
  session.GetConfig(&config);
  config.groups = 0;
  const u32 profile = session.GetStream().profile;
  if (session.GetStreamMode() == kWirelessDisplay && profile == kBaseline) {
    config.pictureControl.constraintSetFlags = 64;
  }
  if (profile >= kMain && call.device->shell->gpu->kex.generation >= 2) {
    config.pictureControl.cabacEnable = 1;
  }
  WriteKexDisplayGroup(call.level, block, &config);
  if (call.level >= 5 && session.GetStreamMode() == kDisc) {
    config.rateControl[0].method = 6;
    config.rateControl[0].enforceHrd = 1;
  }
  const u32* const words = FindExtensionBlock(kKexDisplayWords, call.input->values[1]);
  if (words != nullptr && !WriteKexDisplayWords(words, &config)) return kEncodeBadArgument;
  return Apply(call, &config);
}

}  // namespace roz
