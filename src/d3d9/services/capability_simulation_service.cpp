#include "d3d9/services/capability_simulation_service.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/hardware_info.h"
#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/video/stream_desc.h"
#include "d3d9/resource/dx9_resource.h"
#include "decode/decode_records.h"

namespace roz {
namespace {

struct SimulationReport {
  u32 version = 1, size = 296;
  u32 status = 0;             // 1: the description is of another version, or there is no picture
  u32 decodeStreams[2] = {};  // classes of them that can be decoded, first and second
  u32 composition = 0, reserved = 0;
  u32 maxComposedWidth = 0, maxComposedHeight = 0, maxComposedDepth = 0, maxComposedFrameRate = 0;
  u32 available = 0, supported = 0, current = 0;  // see PackFeatures
  HardwareDescription description;
};
static_assert(sizeof(SimulationReport) == 296);

struct SimulationRequest {
  const HardwareDescription* description;
  SimulationReport* report;
};

// Each feature in its place, as many of its bits as fit there.
template <typename Query>
u32 PackFeatures(const Query& query) {
  struct Place {
    FeatureId feature;
    u8 shift, bits;
  };
  using enum FeatureId;
  constexpr Place kPlaces[] = {
      {Deinterlacing, 0, 8},      {Denoise, 8, 1},
      {Pulldown, 9, 1},           {Scaling, 10, 1},
      {DetailEnhancement, 11, 1}, {ColorVibrance, 12, 1},
      {DynamicContrast, 13, 1},   {FleshtoneEnhancement, 14, 1},
      {TrueWhite, 15, 1},         {ComprArtifRemov, 16, 1},
      {LcdOverdrive, 17, 1},      {FrameRateConv, 18, 1},
      {BlueStretch, 19, 1},       {StaticGamma, 20, 1},
      {MosquitoNR, 21, 1},        {DeBlocking, 22, 1},
      {ColorRange, 23, 2},        {DemoMode, 25, 2},
      {ComprArtifRemov, 27, 1},
  };
  u32 packed = 0;
  for (const Place& place : kPlaces) {
    packed |= (query(place.feature) & ((1u << place.bits) - 1)) << place.shift;
  }
  return packed;
}

// The manager and its core for one simulation.
class Simulation {
 public:
  Simulation(VideoDevice* device, const HardwareDescription& description)
      : device_(device), manager_(*device->GetCapManager()), given_(description) {}

  Result InstallPlatform();
  void Restart();
  void Play(VideoResource* picture);
  void Stop();
  void Report(SimulationReport* out) const;

 private:
  u32 GetStreamCount() const { return std::min(given_.decoderCount, 2u); }
  u32 GetStreamMode() const;

  VideoDevice* const device_;
  CapManager& manager_;
  const HardwareDescription& given_;
};

Result Simulation::InstallPlatform() {
  std::unique_ptr<HardwareInfo> platform(new (std::nothrow) HardwareInfo(*device_->shell, given_));
  if (platform == nullptr) return kResultOutOfMemory;
  const Result result = platform->Attach(device_);
  if (result != kResultOk) return kResultOutOfMemory;
  // Nobody else may look at the old one meanwhile.
  CapEventFrontEnd* const events = device_->shell->capEvents.get();
  if (events != nullptr) events->PauseEvents();
  {
    const ManagerLock lock(manager_);
    device_->platformInfoProvider->Detach();
    device_->platformInfoProvider = std::move(platform);
  }
  if (events != nullptr) events->ResumeEvents();
  return kResultOk;
}

void Simulation::Restart() {
  const ManagerLock lock(manager_);
  manager_.Release();
  if (manager_.Initialize(*device_->shell) == kResultOk) manager_.NotifyDeviceInitialized(device_);
}

u32 Simulation::GetStreamMode() const {
  if (given_.appliesStreamMode == 0) return 0;
  const u32 mode = given_.deinterlaceMode;  // 1 to 4
  return mode <= 4 ? mode : 0;
}

void Simulation::Play(VideoResource* picture) {
  for (u32 i = 0; i < GetStreamCount(); ++i) {
    DecodeCreateRequest request;
    request.width = given_.decodeWidth[i];
    request.format = ResourceFormat(given_.decodeFormat[i]);
    request.codec = given_.decodeKind[i];
    manager_.RegisterDecodeStream(device_, request, i + 1);
  }

  const FloatRect rect = {given_.left, given_.top, given_.right, given_.bottom};
  SampleDesc samples[3];
  SampleDesc* list[3];
  for (u32 i = 0; i < 3; ++i) {
    samples[i].surface = picture;
    samples[i].source = samples[i].source2 = samples[i].destination = rect;
    list[i] = &samples[i];
  }
  constexpr f32 kNoAdjustment[4] = {};
  StreamDesc request = StreamDesc::CreateBasic(GetStreamMode(), list, false, kNoAdjustment);

  const ManagerLock lock(manager_);
  CapCore* const core = manager_.GetCore();
  if (core == nullptr) return;
  manager_.UpdateDecodeStreamRegisteration(device_);
  if (given_.isComposing) core->SetStreamInfoPCOM(device_, {.usePcom = 1});
  manager_.NotifyZelEvent(device_);
  StreamInfoDX9 info;
  manager_.BuildStreamInfo(device_, request, picture, &info);
  core->SetStreamInfoDX9(device_, info);
}

void Simulation::Report(SimulationReport* out) const {
  const CapCore* const core = manager_.GetCore();
  if (core == nullptr) return;
  const ModeSet all = core->GetAllSupportedModes(), composed = core->GetPcomSupportedModes();
  const auto decode = [&](u32 modes) {
    return manager_.QueryFeature(FeatureId::Decode1stStream, modes, true);
  };
  out->decodeStreams[0] = decode(all.decode1stStream.modes | composed.decode1stStream.modes);
  out->decodeStreams[1] = decode(all.decode2ndStream.modes | composed.decode2ndStream.modes);
  out->composition = manager_.QuerySupportedFeature(FeatureId::Mcom);
  out->maxComposedWidth = composed.maxPcomWidth;
  out->maxComposedHeight = composed.maxPcomHeight;
  out->maxComposedDepth = composed.maxPcomDepth;
  out->maxComposedFrameRate = composed.maxPcomFrameRate;
  out->available = PackFeatures([&](FeatureId id) { return manager_.QueryAvailableFeature(id); });
  out->supported = PackFeatures([&](FeatureId id) { return manager_.QuerySupportedFeature(id); });
  out->current = PackFeatures([&](FeatureId id) { return manager_.QueryCurrentFeature(id); });
}

void Simulation::Stop() {
  for (u32 i = GetStreamCount(); i != 0; --i) manager_.UnregisterDecodeStream(device_, i);
  const ManagerLock lock(manager_);
  manager_.UpdateDecodeStreamRegisteration(device_);
}

}  // namespace

HResult CapabilitySimulationService::Blt(VideoDevice* device,
                                         const D3DDDIARG_VIDEOPROCESSBLT* blt) {
  const auto* const request = GetRequestBlock<SimulationRequest>(*blt);
  if (request == nullptr || request->description == nullptr || request->report == nullptr) {
    return 0;
  }
  DeviceWorker& worker = *device->shell->worker;
  worker.RunPendingJobs(device);

  // A shorter description may end where its size says.
  const HardwareDescription& from = *request->description;
  const bool isKnown =
      from.version == HardwareDescription::kVersion && from.size == sizeof(HardwareDescription);
  SimulationReport report;
  std::memcpy(&report.description, &from, std::clamp<u32>(from.size, 8, sizeof(from)));
  report.status = isKnown ? 0 : 1;

  Simulation simulation(device, report.description);
  const Result result = isKnown ? simulation.InstallPlatform() : Result(kResultFailed);
  VideoResource* const picture = blt->sampleCount != 0 && blt->samples != nullptr
                                     ? GetResourceFromHandles(device, blt->samples[0].hostResource,
                                                              blt->samples[0].subResource)
                                     : nullptr;
  if (picture != nullptr) {
    simulation.Restart();
    simulation.Play(picture);
    simulation.Report(&report);
    simulation.Stop();
  } else {
    report.status = 1;
  }
  simulation.Restart();  // for those who play on
  *request->report = report;
  worker.StartJobQueue(device);
  return HResult(result);
}

}  // namespace roz
