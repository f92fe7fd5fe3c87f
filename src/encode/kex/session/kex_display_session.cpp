#include "encode/kex/session/kex_display_session.h"

#include <algorithm>
#include <array>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "encode/kex/session/transport_tables.h"
#include "encode/kex/task/kex_firmware_interface.h"
#include "gpu/family/gpu.h"

namespace roz {

namespace {

constexpr u32 kDefaultAudio = 0x1241;  // LPCM
constexpr u32 kWirelessStream = 1;
constexpr u32 kLargePicture = 1280 * 720;

}  // namespace

Result CreateDisplaySession(VideoDevice* device, const KexDisplayParams& params,
                            std::unique_ptr<KexH264SessionRoot>* out) {
  if (device == nullptr || out == nullptr || device->kexEncodeOptions == nullptr ||
      device->kexEncodeOptions->capsFlag) {
    return kResultFailed;
  }
  const u32 num = params.stream.frameRateNum, den = params.stream.frameRateDen;
  if (den == 0 || num / den < 23 || num / den > 60) return kResultFailed;
  *out = Make<KexH264DisplaySession>(params);
  return *out != nullptr ? StartKexSession(device, out) : kResultOutOfMemory;
}

KexH264DisplaySession::KexH264DisplaySession(const KexDisplayParams& params)
    : KexH264SessionRoot(kKexDisplay, params.stream, 1, {}), params_(params) {}

bool KexH264DisplaySession::IsMultiplexed() const {
  const KexOutputMode& mode = kKexOutputModes[params_.outputMode];
  return mode.hasAudio || mode.isWrapped;
}

bool KexH264DisplaySession::CheckStream(VideoDevice* device) {
  if (!CheckStreamRange(device) || params_.outputMode == 0 ||
      params_.outputMode >= std::size(kKexOutputModes)) {
    return false;
  }
  SetDefaultConfig(device);
  validGroups_ = kKexAllGroups;
  config_.group18 = kDefaultAudio;
  if (IsMultiplexed()) audioConfig_ = kDefaultAudio;
  return true;
}

KexConfigTraits KexH264DisplaySession::GetTraits(const VideoDevice& device) const {
  KexConfigTraits traits = KexH264SessionRoot::GetTraits(device);
  traits.enforcesHrd = device.kexEncodeOptions->enforceHrd;
  return traits;
}

EngineKind KexH264DisplaySession::GetEngine(const VideoDevice& device) const {
  const bool usesDual = device.shell->platform->adapter.engineAvailable[kEngineKexDisplay] != 0 &&
                        HasKexEngine(device, kEngineKexDual);
  return usesDual ? kEngineKexDual : kEngineKexDisplay;
}

u32 KexH264DisplaySession::GetDisplayLoadClass(const VideoDevice& device) const {
  const bool isLarge = u64(stream_.width) * stream_.height > kLargePicture;
  const bool isFast = stream_.frameRateNum / stream_.frameRateDen > 30;
  const bool sharesWork = device.kexEncodeOptions->numInstances == 2;
  return isLarge && (isFast || !sharesWork) ? 4 : 3;
}

Result KexH264DisplaySession::Initialize(VideoDevice* device) {
  if (device == nullptr || !CheckStream(device) ||
      CreatePackageWriter(device, &packageWriter_, GetEngine(*device),
                          GetDisplayLoadClass(*device)) != kResultOk ||
      CreateFirmware(device) != kResultOk) {
    return kResultFailed;
  }
  KexPackageSet* const task = AcquireTask(device);
  if (task == nullptr || !FillStartTask(*device, task) ||
      SubmitTask(device, task, kKexStartSession) != kResultOk) {
    return kResultFailed;
  }
  isInitialized_ = true;
  RegisterFootprint(device);
  return kResultOk;
}

Result KexH264DisplaySession::CreateFirmware(VideoDevice* device) {
  constexpr u32 kLeastFeedback = 3, kMostFeedback = 32;
  u32 feedbackCount = params_.feedbackCount;
  if (feedbackCount != 0) {
    feedbackCount = std::clamp(feedbackCount, kLeastFeedback, kMostFeedback);
  }
  tasks_ = Make<KexFirmwareInterface>(
      packageWriter_.get(), KexDisplayOutput{.width = stream_.width,
                                             .height = stream_.height,
                                             .mode = params_.outputMode,
                                             .usesFirstPid = params_.streamMode == kWirelessStream,
                                             .feedbackCount = feedbackCount,
                                             .localMode = device->kexEncodeOptions->localMode});
  if (tasks_ == nullptr) return kResultFailed;
  if (tasks_->Initialize(device, {}) == kResultOk) return kResultOk;
  tasks_->Release(device);
  tasks_ = nullptr;
  return kResultFailed;
}

// --- What the firmware is told

bool KexH264DisplaySession::FillStartTask(const VideoDevice& device, KexPackageSet* task) const {
  const bool isLocal = device.kexEncodeOptions->localMode;
  const std::array<u32, 6> options = {IsMultiplexed(), 1, params_.sessionOption, 0, 0, isLocal};
  if (task->SetPackage(kKexSlotSessionParameters, DescribeStart(device)) != kResultOk ||
      task->SetPackage(kKexSlotSessionOptions, options) != kResultOk ||
      task->SetPackage(kKexSlotStreamParameters, DescribeStream(device)) != kResultOk) {
    return false;
  }
  return !isLocal || task->SetPackage(kKexSlotWorkAreas, tasks_->workAreas) == kResultOk;
}

KexStreamParameters KexH264DisplaySession::DescribeStream(const VideoDevice& device) const {
  const KexOutputMode& mode = kKexOutputModes[params_.outputMode];
  constexpr u64 kTicksPerSecond = 90000;
  const u64 ticks = stream_.frameRateDen * kTicksPerSecond;  // of so many frames:
  const u32 frames = stream_.frameRateNum;
  KexStreamParameters stream = {.hasAudio = mode.hasAudio,
                                .hasVideo = mode.hasVideo,
                                .isSeparate = !mode.isWrapped,
                                .hasSeparateAudio = mode.hasAudio && !mode.isWrapped,
                                .pictureTicks = u32(ticks / frames),
                                .pictureTickFraction = u32((ticks % frames << 32) / frames),
                                .audioConfig = audioConfig_};
  if (IsMultiplexed()) DescribeMultiplex(device.shell->gpu->kex.generation, &stream);
  return stream;
}

void KexH264DisplaySession::DescribeMultiplex(u32 generation, KexStreamParameters* stream) const {
  const bool isFirst = generation == 1, isForWireless = params_.streamMode == kWirelessStream;
  constexpr u32 kAudioCodecBits = 0x1F, kVideoStream = 0xE0, kAacStream = 0xC0, kOtherAudio = 0xBD;
  const TransportProgram program = {
      .version = tableVersion_,
      .isProtectable = isForWireless,
      .isProtected = params_.protectionVersion == 0x20 || params_.protectionVersion == 0x21,
      .profile = stream_.profile,
      .level = stream_.level,
      .videoPid = isForWireless ? 0x1011u : 0x1021u,
      .audioPid = isForWireless ? 0x1100u : 0x1026u,
      .audio = audioConfig_ & kAudioCodecBits,
      .aacChannels = audioConfig_ >> 12 & 0xF};

  stream->isForWireless = isForWireless;
  stream->word4 = isForWireless && isFirst;
  stream->word8 = 1;
  stream->word9 = stream->word37 = stream->word130 = !isFirst;
  stream->word10 = isFirst;
  stream->word12 = isFirst ? 0xB8 : 0x17;
  stream->word13 = 0x17;
  stream->videoPid = program.videoPid;
  stream->videoStreamId = kVideoStream;
  stream->word29 = !isForWireless ? 5 : isFirst ? 7 : 0x17;
  stream->audioPid = program.audioPid;
  stream->audioStreamId = program.audio == kTransportAac ? kAacStream : kOtherAudio;
  stream->word32 = isForWireless ? 0x78E : 0x3CC;
  stream->word33 = isForWireless ? 900 : 0x1C2;
  stream->word34 = isForWireless ? 7 : 5;
  stream->word38 = isForWireless ? 0x780 : 0x3C0;
  stream->word131 = isFirst ? 0 : 0x60;

  constexpr u32 kTableWords = kTransportTableBytes / sizeof(u32);
  stream->tablePlaces[0] = {0, kTableWords};
  stream->tablePlaces[1] = {kTableWords, kTableWords};
  WriteProgramAssociation(stream->tables[0]);
  WriteProgramMap(program, stream->tables[1]);
}

// --- Work

Result KexH264DisplaySession::SetConfig(VideoDevice* device, KexSessionConfig* config) {
  const Result result = KexH264SessionRoot::SetConfig(device, config);
  if (result != kResultOk || (config->groups & kKexGroup18) == 0) return result;

  if (config->group18 != audioConfig_) {
    audioConfig_ = config->group18;
    constexpr u32 kVersions = 32;
    tableVersion_ = (tableVersion_ + 1) % kVersions;
  }
  KexPackageSet* const task = AcquireTask(device);
  if (task == nullptr ||
      task->SetPackage(kKexSlotStreamParameters, DescribeStream(*device)) != kResultOk) {
    return kResultFailed;
  }
  return SubmitTask(device, task, kKexConfigure);
}

Result KexH264DisplaySession::Control(VideoDevice* device, u32 code) {
  if (device == nullptr || !isInitialized_) return kResultFailed;
  enum Code : u32 { kStart = 1, kStop = 4 };
  if (code == kStart) return Start(device);
  if (code != kStop) return kResultOk;
  KexPackageSet* const task = AcquireTask(device);
  return task != nullptr ? SubmitTask(device, task, kKexDisplayStop) : kResultFailed;
}

Result KexH264DisplaySession::Start(VideoDevice* device) {
  if (config_.groups != 0) {
    KexSessionConfig config = config_;
    if (SetConfig(device, &config) != kResultOk) return kResultFailed;
  }
  std::array<u32, 96> picture = {};
  picture[2] = tasks_->bitstreamBufferSize;
  picture[4] = params_.startValue;
  picture[11] = stream_.height;
  picture[12] = stream_.width;
  picture[16] = 3;
  KexPackageSet* const task = AcquireTask(device);
  if (task == nullptr || task->SetPackage(kKexSlotDisplayPicture, picture) != kResultOk) {
    return kResultFailed;
  }
  return SubmitTask(device, task, kKexDisplayPicture);
}

}  // namespace roz
