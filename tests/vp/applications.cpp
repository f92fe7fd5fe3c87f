#include "tests/vp/applications.h"

#include <gtest/gtest.h>

#include <bit>

#include "core/device/feature_params.h"
#include "core/settings/driver_settings.h"
#include "core/video/stream_desc.h"
#include "d3d11/device/device_creation.h"
#include "d3d11/resource/dx11_resource.h"
#include "d3d11/resource/dxgi_formats.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "standin/machine.h"

namespace roz {
namespace {

class Application11 : public PictureApplication {
 public:
  Application11(GpuVariant variant, ProgramObserver& observer)
      : host_(RozDxxCreateDevice, variant) {
    host_.keepsRecords = false;
    if (host_.CreateDevice()) observed_.emplace(*host_.device, observer);
  }
  ~Application11() override {
    Close();
    observed_.reset();
    host_.DestroyDevice();
    EXPECT_EQ(host_.CountObjects(), 0u);
  }

  VideoDevice& GetDevice() override { return *host_.device; }
  ObservedDevice& GetObserved() override { return *observed_; }
  const HostCost& GetCost() const override { return host_.cost; }
  void RefuseCall(u32 next) override { host_.failCall = host_.callCount + next; }
  GpuMemory& GetMemory() override {
    host_.engines.FinishAll();
    return host_.memory;
  }

  bool Prepare(const LayeredPicture& request) override {
    keepsProcessor ? ClosePictures() : Close();
    observed_->ForgetConstants();
    observed_->features.Grant(FeatureId::Deinterlacing,
                              request.isInterlaced ? request.deinterlacing : 0);
    if (processor_.object == nullptr && !OpenProcessor(request)) return false;
    isStereo_ = request.isStereo;
    pastCount_ = request.pastCount;
    isInterlaced_ = request.isInterlaced;
    firstTurn_ += std::exchange(turn_, 0);
    const u32 bind = request.isShownAlone ? kBindUnderlayA11 | kBindUnderlayB11 : 0;
    Dx11Resource* const to =
        MakePicture(request, request.format, request.width, request.height, bind);
    const OutputViewCreate11 output = {
        .resource = to, .enumerator = &enumerator_, .sliceCount = isStereo_ ? 2u : 0u};
    if (to == nullptr || host_.CallVideo(55, &output, &output_, 0u) != 0) return false;
    target = to;
    SetOutput(request);

    inputs_.resize(request.layers.size());
    rightInputs_.resize(isStereo_ ? inputs_.size() : 0);
    for (u32 i = 0; i < inputs_.size(); ++i) {
      const Layer& layer = request.layers[i];
      Dx11Resource* const from = MakePicture(request, layer.format, layer.width, layer.height);
      InputViewCreate11 input = {.resource = from, .enumerator = &enumerator_};
      if (from == nullptr || host_.CallVideo(52, &input, &inputs_[i], 0u) != 0) return false;
      pictures.push_back(from);
      input.firstSlice = 1;
      if (isStereo_ && host_.CallVideo(52, &input, &rightInputs_[i], 0u) != 0) return false;
      SetStream(i, layer);
    }
    const u32 fields = request.isInterlaced ? kFrameTopFirst11 : kFrameProgressive11;
    host_.CallVideo(33, &processor_, 0u, fields);
    host_.CallVideo(44, &processor_, 0u, kBrightness, 1u, i32(request.brightness * 10));
    host_.CallVideo(44, &processor_, 0u, kContrast, 1u, i32(request.contrast * 100));
    return true;
  }

  HResult Draw() override {
    if (isPaused) --turn_;
    const u32 frame = firstTurn_ + turn_, fields = isInterlaced_ ? 2 : 1;
    const std::vector<HostObject11*> past(pastCount_, &inputs_[0]);
    const std::vector<HostObject11*> rightPast(pastCount_, rightInputs_.data());
    std::vector<BltStream11> streams;
    for (u32 i = 0; i < inputs_.size(); ++i) {
      streams.push_back({.isEnabled = 1,
                         .outputIndex = isInterlaced_ ? turn_ % 2 : turn_,
                         .inputFrame = frame / fields,
                         .pastCount = i == 0 ? pastCount_ : 0,
                         .past = past.data(),
                         .input = &inputs_[i],
                         .rightPast = rightPast.data(),
                         .rightInput = isStereo_ ? &rightInputs_[i] : nullptr});
    }
    ++turn_;
    return host_.CallVideo(47, &processor_, &output_, frame, u32(streams.size()), streams.data());
  }

 private:
  enum Filter : u32 { kBrightness, kContrast };
  static constexpr u32 kSeparatePictures = 3;

  bool OpenProcessor(const LayeredPicture& request) {
    const ContentDescription11 content = {
        .frameFormat = request.isInterlaced ? u32(kFrameTopFirst11) : u32(kFrameProgressive11),
        .inputRate = {30, 1},
        .inputWidth = request.layers[0].width,
        .inputHeight = request.layers[0].height,
        .outputRate = {60, 1},
        .outputWidth = request.width,
        .outputHeight = request.height};
    const ProcessorCreate11 create = {&enumerator_, request.rateConversion};
    return host_.CallVideo(15, &content, &enumerator_) == 0 &&
           host_.CallVideo(23, &create, &processor_, 0u) == 0;
  }

  static HostRect11 ToHost(const FloatRect& rect) {
    return {i32(rect.left), i32(rect.top), i32(rect.right), i32(rect.bottom)};
  }

  Dx11Resource* MakePicture(const LayeredPicture& request, ResourceFormat format, u32 width,
                            u32 height, u32 bind = 0) {
    Dx11Resource* const picture = host_.CreateResource(
        MapSurfaceFormatToDxgi(format), width, height, {.bind = bind, .arraySize = 1u + isStereo_});
    for (u32 slice = 0; picture != nullptr && slice < 1u + isStereo_; ++slice) {
      Dx11Resource& surface = *picture->GetSubresource(slice);
      observed_->Observe(surface);
      surface.protectedContent = request.isProtected;
    }
    return picture;
  }

  void SetOutput(const LayeredPicture& request) {
    const HostRect11 rect = ToHost(request.target);
    host_.CallVideo(25, &processor_, 1u, &rect);
    host_.CallVideo(30, &processor_, u32(request.isStereo));
    if (request.constriction) host_.CallVideo(29, &processor_, 1u, *request.constriction);
    if (request.background) {
      host_.CallVideo(26, &processor_, u32(request.isBackgroundYCbCr), &*request.background);
    }
    if (request.space) host_.Call(host_.functions.laterFunctionsA[6], &processor_, *request.space);
    if (request.displayLuminance == 0) return;
    constexpr u32 kHdr10 = 1;
    const Hdr10Metadata11 hdr = {
        .primaries = {32'000, 16'500, 15'000, 30'000, 7'500, 3'000, 15'635, 16'450},
        .maxLuminance = request.displayLuminance};
    host_.Call(host_.functions.laterFunctionsB[0], &processor_, kHdr10, u32(sizeof(hdr)), &hdr);
  }
  void SetStream(u32 index, const Layer& layer) {
    const HostRect11 from = ToHost(layer.from), to = ToHost(layer.to);
    host_.CallVideo(36, &processor_, index, 1u, &from);
    host_.CallVideo(37, &processor_, index, 1u, &to);
    host_.CallVideo(38, &processor_, index, u32(!layer.IsOpaque()), layer.alpha);
    host_.CallVideo(79, &processor_, index, 1u, layer.rotation / 90);
    const u32 stereo = isStereo_, format = isStereo_ ? kSeparatePictures : 0;
    host_.CallVideo(42, &processor_, index, stereo, format, stereo, stereo, 0u, 0);
    if (layer.space) {
      host_.Call(host_.functions.laterFunctionsA[7], &processor_, index, *layer.space);
    }
  }
  void Close() {
    for (u32 i = 0; i < 2; ++i) ClosePictures();
    if (processor_.object != nullptr) host_.CallVideo(24, &processor_);
    if (enumerator_.object != nullptr) host_.CallVideo(16, &enumerator_);
    firstTurn_ = turn_ = 0;
  }
  void ClosePictures() {
    for (std::vector<HostObject11>* const views : {&inputs_, &rightInputs_}) {
      for (HostObject11& input : *views) {
        if (input.object != nullptr) host_.CallVideo(53, &input);
      }
      views->clear();
    }
    if (output_.object != nullptr) host_.CallVideo(56, &output_);
    for (VideoResource* const picture : lastPictures_) {
      host_.DestroyResource(static_cast<Dx11Resource*>(picture));
    }
    lastPictures_ = std::exchange(pictures, {});
    if (target != nullptr) lastPictures_.push_back(std::exchange(target, nullptr));
  }

  Dx11Host host_;
  std::optional<ObservedDevice> observed_;
  HostObject11 enumerator_, processor_, output_;
  std::vector<HostObject11> inputs_, rightInputs_;
  std::vector<VideoResource*> lastPictures_;  // none of the next request's gets their address
  bool isStereo_ = false, isInterlaced_ = false;
  u32 pastCount_ = 0;
  u32 firstTurn_ = 0, turn_ = 0;  // pictures of earlier requests, and of this one
};

class Application9 : public PictureApplication {
 public:
  Application9(GpuVariant variant, ProgramObserver& observer) : host_(mmdllInitUMDFuncs, variant) {
    host_.keepsSubmissions = false;
    if (host_.CreateDevice()) observed_.emplace(*host_.device, observer);
  }
  ~Application9() override {
    Close();
    observed_.reset();
    host_.DestroyDevice();
    EXPECT_EQ(host_.CountObjects(), 0u);
  }

  VideoDevice& GetDevice() override { return *host_.device; }
  ObservedDevice& GetObserved() override { return *observed_; }
  const HostCost& GetCost() const override { return host_.cost; }
  void RefuseCall(u32 next) override { host_.failCall = host_.callCount + next; }
  GpuMemory& GetMemory() override {
    host_.engines.FinishAll();
    return host_.memory;
  }

  bool Prepare(const LayeredPicture& request) override {
    keepsProcessor ? ClosePictures() : Close();
    observed_->ForgetConstants();
    observed_->features.Grant(FeatureId::Deinterlacing,
                              request.isInterlaced ? request.deinterlacing : 0);
    const Layer& main = request.layers[0];
    const u32 kind = request.isInterlaced ? kSampleEvenFirst : kSampleProgressive;
    if (processor_ == nullptr && !OpenProcessor(request, kind)) return false;

    const u32 to = MakePicture(request, request.format, request.width, request.height);
    if (to == 0) return false;
    target = host_.GetWrapper(to);
    for (const Layer& layer : request.layers) {
      const u32 from = MakePicture(request, layer.format, layer.width, layer.height);
      if (from == 0) return false;
      pictures.push_back(host_.GetWrapper(from));
      const bool isMain = &layer == &main;
      DxvaVideoSample sample = {
          .format = (isMain ? kind : u32(kSampleSubStream)) | DescribeColors(layer.space),
          .hostResource = from,
          .planarAlpha = kOne};
      SetRect(layer.from, sample.source);
      SetRect(layer.to, sample.destination);
      samples_.insert(samples_.end(), isMain ? request.pastCount + 1 : 1, sample);
    }
    mainCount_ = request.pastCount + 1;
    isInterlaced_ = request.isInterlaced;
    blt_ = {.processor = processor_,
            .background = {0x8000, 0x8000, 0x1000, 0xFFFF},
            .format = kSampleProgressive | DescribeColors(request.space),
            .procAmp = {i32(request.brightness * kOne), i32(request.contrast * kOne), 0, kOne},
            .alpha = kOne,
            .samples = samples_.data(),
            .sampleCount = u32(samples_.size())};
    SetRect(request.target, blt_.target);
    const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET set = {processor_, to, 0};
    return host_.Call(80, &set) == 0;
  }

  HResult Draw() override {
    constexpr i64 kDuration = 1000;
    const i64 step = isInterlaced_ ? kDuration / 2 : kDuration;
    if (isPaused) time_ -= step;
    for (u32 i = 0; i < samples_.size(); ++i) {
      const i64 before = i < mainCount_ ? mainCount_ - 1 - i : 0;
      samples_[i].start = time_ / kDuration * kDuration - before * kDuration;
      samples_[i].end = samples_[i].start + kDuration;
    }
    blt_.targetFrame = time_;
    time_ += step;
    D3DDDIARG_VIDEOPROCESSENDFRAME end = {processor_};
    if (const HResult result = host_.Call(78, processor_)) return result;
    const HResult result = host_.Call(81, &blt_);
    host_.Call(79, &end);
    return result;
  }

 private:
  static constexpr i32 kOne = 0x10000;  // fixed point

  bool OpenProcessor(const LayeredPicture& request, u32 kind) {
    const Layer& main = request.layers[0];
    const u32 mode =
        request.isInterlaced ? BitFlagToIndex(std::bit_floor(request.deinterlacing)) : 0;
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &kProcessorGuids[mode],
        .video = {main.width,
                  main.height,
                  kind,
                  D3dFormatFromSurfaceFormat(main.format),
                  {30, 1},
                  {60, 1}},
        .targetFormat = D3dFormatFromSurfaceFormat(request.format),
        .subStreamCount = u32(request.layers.size()) - 1};
    if (host_.Call(76, &create) != 0) return false;
    processor_ = create.processor;
    return true;
  }

  static void SetRect(const FloatRect& from, i32 to[4]) {
    to[0] = i32(from.left);
    to[1] = i32(from.top);
    to[2] = i32(from.right);
    to[3] = i32(from.bottom);
  }
  // Range and matrix.
  static u32 DescribeColors(std::optional<u32> space) {
    constexpr u32 kFull = 1 << 12, kStudio = 2 << 12, kBt709 = 1 << 15, kBt601 = 2 << 15;
    switch (space.value_or(~0u)) {
      case kSpaceRgb:
        return kFull;
      case kSpaceRgbStudio:
        return kStudio;
      case kSpaceSd:
        return kStudio | kBt601;
      case kSpaceSdFull:
        return kFull | kBt601;
      case kSpaceHd:
        return kStudio | kBt709;
      case kSpaceHdFull:
        return kFull | kBt709;
      default:
        return 0;
    }
  }

  u32 MakePicture(const LayeredPicture& request, ResourceFormat format, u32 width, u32 height) {
    const u32 picture = host_.CreateResource(D3dFormatFromSurfaceFormat(format), width, height, 0);
    if (picture == 0) return 0;
    resources_.push_back(picture);
    observed_->Observe(*host_.GetWrapper(picture));
    host_.GetWrapper(picture)->protectedContent = request.isProtected;
    return picture;
  }
  void Close() {
    if (processor_ != nullptr) host_.Call(77, processor_);
    processor_ = nullptr;
    time_ = 0;
    for (u32 i = 0; i < 2; ++i) ClosePictures();
  }
  void ClosePictures() {
    for (const u32 resource : lastResources_) host_.DestroyResource(resource);
    lastResources_ = std::exchange(resources_, {});
    samples_.clear();
    pictures.clear();
    target = nullptr;
  }

  Dx9Host host_;
  std::optional<ObservedDevice> observed_;
  void* processor_ = nullptr;
  std::vector<u32> resources_, lastResources_;
  std::vector<DxvaVideoSample> samples_;
  u32 mainCount_ = 0;  // of them are the video's, the newest one last
  bool isInterlaced_ = false;
  i64 time_ = 0;
  D3DDDIARG_VIDEOPROCESSBLT blt_ = {};
};

}  // namespace

std::unique_ptr<PictureApplication> MakeApplication11(GpuVariant variant,
                                                      ProgramObserver& observer) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  return std::make_unique<Application11>(variant, observer);
}

std::unique_ptr<PictureApplication> MakeApplication9(GpuVariant variant,
                                                     ProgramObserver& observer) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  return std::make_unique<Application9>(variant, observer);
}

}  // namespace roz
