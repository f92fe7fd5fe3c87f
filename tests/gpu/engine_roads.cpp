#include "tests/gpu/engine_roads.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "d3d11/device/device_creation.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "standin/dx11_player.h"
#include "standin/dx9_player.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr u32 kPictures = 4;  // of each kind, one after the other
constexpr i32 kWidth = SampleStream::kWidth, kHeight = SampleStream::kHeight;
constexpr i32 kEncodedWidth = EncoderSession::kWidth, kEncodedHeight = EncoderSession::kHeight;
constexpr i32 kScreenWidth = 1920, kScreenHeight = 1080;

class EngineRoad : public FrameRoad {
 public:
  EngineRoad(HostCost& cost, const FakeGpu& gpu, EngineQueues& engines,
             const EngineActivity& activity)
      : FrameRoad(cost, gpu, engines, activity.times), activity_(activity) {}

  bool Play() override {
    const u32 picture = frame_++ % kPictures;
    for (u32 video = 0; video < activity_.videos; ++video) {
      if (!Decode(video, picture)) return false;
      if (activity_.shows != EngineActivity::kHidden && !Show(video, picture)) return false;
    }
    if (session_ == nullptr) return true;
    if (!Convert(picture) || !session_->Submit()) return false;
    FinishOldFrame();
    return session_->Fetch();
  }

 protected:
  virtual bool Decode(u32 video, u32 picture) = 0;
  virtual bool Show(u32 video, u32 picture) = 0;
  virtual bool Convert(u32 picture) = 0;  // the encoder's source becomes its next picture

  const EngineActivity activity_;
  std::unique_ptr<EncoderSession> session_;

 private:
  u32 frame_ = 0;
};

class EngineRoad9 : public EngineRoad {
 public:
  EngineRoad9(GpuVariant variant, const EngineActivity& activity, EncoderSession::Type encoder)
      : EngineRoad(host_.cost, host_.gpu, host_.engines, activity),
        host_(mmdllInitUMDFuncs, variant),
        encoder_(encoder) {
    host_.keepsSubmissions = false;
    host_.memory.reusesStorage = true;
  }

  bool Open() override {
    if (!host_.CreateDevice()) return false;
    for (u32 i = 0; i < activity_.videos; ++i) {
      Video& video = videos_.emplace_back();
      video.player = std::make_unique<Dx9Player>(host_);
      if (!video.player->Open() || !video.player->Play(u8(i))) return false;
      std::ranges::copy_if(video.player->buffers, std::back_inserter(video.filled),
                           [](const auto& buffer) { return buffer.dataSize != 0; });
      for (u32& picture : video.pictures) {
        picture = host_.CreateResource(kNv12, kWidth, kHeight, kResourceDecodeTarget);
      }
    }
    videos_[0].player->block.AttachTo(host_.gpu);
    screen_ =
        host_.CreateResource(kD3dX8R8G8B8, kScreenWidth, kScreenHeight, kResourceProcessorTarget);
    window_ = host_.CreateResource(kNv12, kWidth, kHeight, 0);
    return OpenProcessor(kD3dX8R8G8B8, &toScreen_) && (activity_.encodes == 0 || OpenEncoder());
  }
  void Close() override {
    for (void* const processor : {toScreen_, toEncoder_, channel_}) {
      if (processor != nullptr) host_.Call(77, processor);
    }
    for (const Video& video : videos_) video.player->Close();
    host_.DestroyDevice();
  }

 private:
  static constexpr u32 kNv12 = MakeFourCc("NV12"), kProgressive = 2;

  struct Video {
    std::unique_ptr<Dx9Player> player;
    std::vector<D3DDDI_DECODEBUFFERDESC> filled;
    u32 pictures[kPictures] = {};
  };

  bool OpenProcessor(u32 targetFormat, void** processor) {
    const D3DDDI_VIDEODESC video = {kWidth, kHeight, kProgressive, kNv12, {30, 1}, {30, 1}};
    Guid guids[kProcessorGuidCount] = {};
    VideoCapsRequest request = {kCapsProcessorCount + 1, &video, guids, sizeof(guids)};
    host_.library.queryShellVideoCaps(host_.shell, &request);
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &guids[0], .video = video, .targetFormat = targetFormat};
    const bool isOpen = host_.Call(76, &create) == 0;
    *processor = create.processor;
    return isOpen;
  }
  bool OpenEncoder() {
    for (u32 i = 0; i < kPictures; ++i) {
      encoded_[i] = host_.CreateResource(kNv12, kEncodedWidth, kEncodedHeight, 0);
      camera_[i] = host_.CreateResource(kNv12, kEncodedWidth, kEncodedHeight, 0);
    }
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &kEncodeGuid,
        .video = {encoder_, 0, kProgressive, kNv12, {30, 1}, {30, 1}},
        .targetFormat = kD3dX8R8G8B8};
    if (!OpenProcessor(kNv12, &toEncoder_) || host_.Call(76, &create) != 0) return false;
    channel_ = create.processor;
    session_ = EncoderSession::Make(encoder_, host_.memory, [this](u32* command) {
      const DxvaVideoSample samples[2] = {{}, {.hostResource = toEncode_}};
      const D3DDDIARG_VIDEOPROCESSBLT blt = {.processor = channel_,
                                             .filters = {i32(reinterpret_cast<u32>(command))},
                                             .samples = samples,
                                             .sampleCount = 2};
      return host_.Call(81, &blt) == 0 && command[2] == 0;
    });
    session_->keepsPictures = true;
    session_->AttachTo(host_.gpu);
    toEncode_ = encoded_[0];
    return session_->Open(*host_.device);
  }

  bool Decode(u32 video, u32 picture) override {
    Video& one = videos_[video];
    const u32 own = std::exchange(one.player->target, one.pictures[picture]);
    const bool isOk =
        one.player->Begin() == 0 && one.player->Execute(one.filled) == 0 && one.player->End() == 0;
    one.player->target = own;
    return isOk;
  }
  bool Show(u32 video, u32 picture) override {
    const u32 from = videos_[video].pictures[picture];
    if (activity_.shows == EngineActivity::kCopied) return Copy(from, window_, kWidth, kHeight);
    return Draw(toScreen_, from, screen_, kScreenWidth, kScreenHeight);
  }
  bool Convert(u32 picture) override {
    toEncode_ = encoded_[picture];
    if (activity_.encodes == EngineActivity::kVideo) {
      return Draw(toEncoder_, videos_[0].pictures[picture], toEncode_, kEncodedWidth,
                  kEncodedHeight);
    }
    return Copy(camera_[picture], toEncode_, kEncodedWidth, kEncodedHeight);
  }
  bool Copy(u32 from, u32 to, i32 width, i32 height) {
    const HostBltRequest copy = {.fromRect = {0, 0, width, height},
                                 .toRect = {0, 0, width, height},
                                 .fromResource = from,
                                 .toResource = to};
    return host_.callbacks.blt(Dx9Host::kDeviceHandle, &copy) != 0;
  }
  bool Draw(void* processor, u32 from, u32 to, i32 width, i32 height) {
    constexpr i32 kOne = 0x10000;
    constexpr i64 kTicks = 333'333;
    const i64 start = ++drawn_ * kTicks;
    const DxvaVideoSample sample = {.start = start,
                                    .end = start + kTicks,
                                    .format = kProgressive,
                                    .hostResource = from,
                                    .source = {0, 0, kWidth, kHeight},
                                    .destination = {0, 0, width, height},
                                    .planarAlpha = kOne};
    const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET target = {processor, to, 0};
    const D3DDDIARG_VIDEOPROCESSBLT blt = {.targetFrame = start,
                                           .processor = processor,
                                           .target = {0, 0, width, height},
                                           .procAmp = {0, kOne, 0, kOne},
                                           .alpha = kOne,
                                           .samples = &sample,
                                           .sampleCount = 1};
    const D3DDDIARG_VIDEOPROCESSENDFRAME end = {processor};
    return host_.Call(78, processor) == 0 && host_.Call(80, &target) == 0 &&
           host_.Call(81, &blt) == 0 && host_.Call(79, &end) == 0;
  }

  Dx9Host host_;
  const EncoderSession::Type encoder_;
  std::vector<Video> videos_;
  u32 screen_ = 0, window_ = 0, encoded_[kPictures] = {}, camera_[kPictures] = {}, toEncode_ = 0;
  void *toScreen_ = nullptr, *toEncoder_ = nullptr, *channel_ = nullptr;
  i64 drawn_ = 0;
};

class EngineRoad11 : public EngineRoad {
 public:
  EngineRoad11(GpuVariant variant, const EngineActivity& activity, EncoderSession::Type encoder)
      : EngineRoad(host_.cost, host_.gpu, host_.engines, activity),
        host_(RozDxxCreateDevice, variant),
        encoder_(encoder),
        block_(host_.memory, variant) {
    host_.keepsRecords = false;
    host_.memory.reusesStorage = true;
  }

  bool Open() override {
    if (!host_.CreateDevice()) return false;
    block_.AttachTo(host_.gpu);
    const ContentDescription11 content = {.inputRate = {30, 1},
                                          .inputWidth = kWidth,
                                          .inputHeight = kHeight,
                                          .outputRate = {30, 1},
                                          .outputWidth = kScreenWidth,
                                          .outputHeight = kScreenHeight};
    const ProcessorCreate11 create = {&enumerator_, 0};
    if (host_.CallVideo(15, &content, &enumerator_) != 0 ||
        host_.CallVideo(23, &create, &toScreen_, 0u) != 0 ||
        host_.CallVideo(23, &create, &toEncoder_, 0u) != 0) {
      return false;
    }
    for (u32 i = 0; i < activity_.videos; ++i) {
      if (!OpenVideo(videos_.emplace_back())) return false;
    }
    return OpenOutput(host_.CreateResource(kBgra8, kScreenWidth, kScreenHeight), &screen_) &&
           (activity_.encodes == 0 || OpenEncoder());
  }
  void Close() override {
    for (Video& video : videos_) {
      for (Picture& picture : video.pictures) {
        host_.CallVideo(50, &picture.target);
        host_.CallVideo(53, &picture.input);
      }
      video.player->Close();
    }
    if (session_ != nullptr) host_.CallVideo(9, &channel_);
    for (HostObject11& output : outputs_) host_.CallVideo(56, &output);
    for (HostObject11& input : cameras_) host_.CallVideo(53, &input);
    host_.CallVideo(56, &screen_);
    host_.CallVideo(24, &toScreen_);
    host_.CallVideo(24, &toEncoder_);
    host_.CallVideo(16, &enumerator_);
    host_.DestroyDevice();
  }

 private:
  static constexpr u32 kNv12 = 103, kBgra8 = 87;

  struct Picture {
    HostObject11 target, input;  // views
  };
  struct Video {
    std::unique_ptr<Dx11Player> player;
    std::vector<DecoderBuffer11> filled;
    Picture pictures[kPictures];
  };

  bool OpenVideo(Video& video) {
    video.player = std::make_unique<Dx11Player>(host_);
    if (!video.player->Open() || !video.player->Play(1)) return false;
    std::ranges::copy_if(video.player->buffers, std::back_inserter(video.filled),
                         [](const auto& buffer) { return buffer.dataSize != 0; });
    for (Picture& picture : video.pictures) {
      Dx11Resource* const resource =
          host_.CreateResource(kNv12, kWidth, kHeight, {.usage = kUsageDecodeOutput11});
      const DecoderViewCreate11 target = {.resource = resource, .profile = kH264Decoder};
      if (host_.CallVideo(49, &target, &picture.target, 0u) != 0 ||
          !OpenInput(resource, &picture.input)) {
        return false;
      }
    }
    return true;
  }
  bool OpenInput(Dx11Resource* resource, HostObject11* view) {
    const InputViewCreate11 create = {.resource = resource, .enumerator = &enumerator_};
    return host_.CallVideo(52, &create, view, 0u) == 0;
  }
  bool OpenOutput(Dx11Resource* resource, HostObject11* view) {
    const OutputViewCreate11 create = {.resource = resource, .enumerator = &enumerator_};
    return host_.CallVideo(55, &create, view, 0u) == 0;
  }
  bool OpenEncoder() {
    for (u32 i = 0; i < kPictures; ++i) {
      encoded_[i] = host_.CreateResource(kNv12, kEncodedWidth, kEncodedHeight);
      if (!OpenOutput(encoded_[i], &outputs_[i]) ||
          !OpenInput(host_.CreateResource(kBgra8, kEncodedWidth, kEncodedHeight), &cameras_[i])) {
        return false;
      }
    }
    const DecoderCreate11 create = {.description = {kEncodeGuid, encoder_, 0, 0}};
    if (host_.CallVideo(8, &create, &channel_, 0u) != 0) return false;
    session_ = EncoderSession::Make(encoder_, host_.memory, [this](u32* command) {
      const u32 slice = 0;
      const void* input[] = {command, &slice};
      DecoderExtension11 call = {
          .in = input, .inBytes = sizeof(input), .resourceCount = 1, .resources = &toEncode_};
      return host_.CallVideo(10, &channel_, &call) == 0 && command[2] == 0;
    });
    session_->keepsPictures = true;
    session_->AttachTo(host_.gpu);
    toEncode_ = encoded_[0];
    return session_->Open(*host_.device);
  }

  bool Decode(u32 video, u32 picture) override {
    Video& one = videos_[video];
    const DecoderBeginFrame11 begin = {.view = &one.pictures[picture].target};
    const bool isOk =
        host_.CallVideo(11, &one.player->decoder, &begin) == 0 &&
        host_.CallVideo(13, &one.player->decoder, u32(one.filled.size()), one.filled.data()) == 0;
    host_.CallVideo(12, &one.player->decoder);
    return isOk;
  }
  bool Show(u32 video, u32 picture) override {
    return Draw(toScreen_, videos_[video].pictures[picture].input, screen_);
  }
  bool Convert(u32 picture) override {
    toEncode_ = encoded_[picture];
    const bool isCamera = activity_.encodes == EngineActivity::kCamera;
    return Draw(toEncoder_, isCamera ? cameras_[picture] : videos_[0].pictures[picture].input,
                outputs_[picture]);
  }
  bool Draw(HostObject11& processor, HostObject11& from, HostObject11& to) {
    const BltStream11 stream = {.isEnabled = 1, .input = &from};
    return host_.CallVideo(47, &processor, &to, 0u, 1u, &stream) == 0;
  }

  Dx11Host host_;
  const EncoderSession::Type encoder_;
  DecoderBlock block_;
  std::vector<Video> videos_;
  HostObject11 enumerator_, toScreen_, toEncoder_, screen_, channel_;
  HostObject11 outputs_[kPictures], cameras_[kPictures];
  Dx11Resource *encoded_[kPictures] = {}, *toEncode_ = nullptr;
};

}  // namespace

std::unique_ptr<FrameRoad> MakeEngineRoad9(GpuVariant variant, const EngineActivity& activity,
                                           EncoderSession::Type encoder) {
  return std::make_unique<EngineRoad9>(variant, activity, encoder);
}

std::unique_ptr<FrameRoad> MakeEngineRoad11(GpuVariant variant, const EngineActivity& activity,
                                            EncoderSession::Type encoder) {
  return std::make_unique<EngineRoad11>(variant, activity, encoder);
}

}  // namespace roz
