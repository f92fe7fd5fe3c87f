#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "compute/kernel_library.h"
#include "compute/program.h"
#include "core/device/video_device.h"
#include "d3d11/resource/dx11_resource.h"
#include "diagnostics/gpu_profiler.h"
#include "shader/engine/shader_engine.h"
#include "tests/vp/applications.h"

// Whatever a processor has done before, it shows the next film as a new one does: by the same
// programs, which read and write the same kinds of surfaces and get the same constants.
namespace roz {
namespace {

using enum ResourceFormat;

// --- Situations

struct Filter {
  const char* name;
  FeatureId feature;
  u32 modes;
};
constexpr Filter kFilters[] = {{"noise", FeatureId::Denoise, 1},
                               {"noise by motion", FeatureId::Denoise, 2},
                               {"detail", FeatureId::DetailEnhancement, 1},
                               {"detail by range", FeatureId::DetailEnhancement, 2},
                               {"stabilisation", FeatureId::ImageStabilization, 1},
                               {"stabilisation by motion", FeatureId::ImageStabilization, 2},
                               {"frame rate", FeatureId::FrameRateConv, 1},
                               {"frame rate 2", FeatureId::FrameRateConv, 2},
                               {"contrast", FeatureId::DynamicContrast, 1},
                               {"combined contrast", FeatureId::DynamicContrast, 4},
                               {"mosquito noise", FeatureId::MosquitoNR, 1},
                               {"enlarged noise", FeatureId::MosquitoNR, 2},
                               {"blocks", FeatureId::DeBlocking, 1},
                               {"contours", FeatureId::FalseContour, 1},
                               {"gamma", FeatureId::StaticGamma, 1},
                               {"colours", FeatureId::ColorVibrance, 1},
                               {"films", FeatureId::Pulldown, 1}};

enum Aspect : u32 {
  kSource,
  kTarget,
  kSize,
  kPlace,
  kFields,
  kTurn,
  kEyes,
  kProtection,
  kLayers,
  kFilter,
  kOtherFilter,
  kEvent,  // only before the last film
  kAspectCount
};
// One value for each aspect; the first one is the usual.
using Situation = std::array<u32, kAspectCount>;

std::vector<const char*> GetNames(u32 aspect) {
  static const std::vector<const char*> kNames[] = {
      {"NV12", "P010", "YUY2", "RGB"},
      {"as RGB", "as video", "as deep RGB", "as deep video", "as half floats"},
      {"", "larger", "smaller"},
      {"", "cropped", "between bars", "enlarged"},
      {"", "interlaced", "interlaced with references"},
      {"", "turned", "upside down"},
      {"", "for two eyes"},
      {"", "protected"},
      {"", "under a subtitle", "under another video", "translucent"}};
  if (aspect == kEvent) return {"", "out of view", "short of memory", "later short of memory"};
  if (aspect < std::size(kNames)) return kNames[aspect];
  std::vector<const char*> names = {""};
  for (const Filter& filter : kFilters) names.push_back(filter.name);
  names.push_back("all filters for single pictures");
  return names;
}

std::string Describe(const Situation& situation) {
  std::string text;
  for (u32 aspect = 0; aspect < kAspectCount; ++aspect) {
    const std::string name = GetNames(aspect)[situation[aspect]];
    if (!name.empty()) text += (text.empty() ? "\n  " : ", ") + name;
  }
  return text;
}

// Later films are like the one before, but for a few aspects.
std::vector<Situation> MakeSequence(u32 seed, bool isDirect3D9) {
  std::mt19937 random(seed);
  const auto choose = [&](u32 aspect) -> u32 {
    constexpr u32 kSources[] = {0, 0, 0, 0, 1, 1, 2, 3}, kTargets[] = {0, 0, 0, 1, 2, 2, 3, 4};
    const bool isKnown = !isDirect3D9 || (aspect != kTurn && aspect != kEyes && aspect != kLayers);
    const u32 last = u32(GetNames(aspect).size()) - 1, any = random(),
              value = random() % (last + 1);
    if (aspect == kSource) return kSources[any % 8];
    if (aspect == kTarget) return kTargets[any % 8];
    if (aspect == kFilter && any % 3 != 0) return any % 3 == 1 ? last : value;
    return isKnown && any % 4 == 0 ? value : 0;
  };
  std::vector<Situation> films(2 + random() % 2);
  for (u32 i = 0; i < films.size(); ++i) {
    if (i != 0) films[i] = films[i - 1];
    for (u32 aspect = 0; aspect < kAspectCount; ++aspect) {
      if (i == 0 || aspect == kEvent || random() % 3 == 0) films[i][aspect] = choose(aspect);
    }
  }
  films.back()[kEvent] = 0;
  return films;
}

LayeredPicture MakeRequest(const Situation& situation) {
  constexpr ResourceFormat kSources[] = {NV12, P010, YUY2, XRGB8888},
                           kTargets[] = {XRGB8888, NV12, RGB2101010, P010, R16G16B16A16F};
  constexpr HostSize11 kSizes[] = {{160, 120}, {240, 160}, {80, 60}};
  const auto [width, height] = kSizes[situation[kSize]];
  const FloatRect whole = FloatRect::FromSize(width, height);
  Layer layer = {kSources[situation[kSource]], width, height, whole, whole};
  LayeredPicture request = {kTargets[situation[kTarget]], width, height, whole, {}};
  if (situation[kPlace] == 1) layer.from = {16, 8, whole.right - 16, whole.bottom - 8};
  if (situation[kPlace] == 2) layer.to = {0, 16, whole.right, whole.bottom - 16};
  if (situation[kPlace] == 3) {
    request.width *= 2;
    request.height *= 2;
    request.target = layer.to = FloatRect::FromSize(request.width, request.height);
  }
  if (situation[kEvent] == 1) layer.to = {2 * whole.right, 0, 3 * whole.right, whole.bottom};
  layer.rotation = situation[kTurn] * 90;
  if (situation[kLayers] == 3) layer.alpha = 0.5f;
  request.layers = {layer};
  const FloatRect small = {0, 0, 64, 32}, place = {8, 8, 72, 40};
  if (situation[kLayers] == 1) request.layers.push_back({ARGB8888, 64, 32, small, place, 0, 1});
  if (situation[kLayers] == 2) request.layers.push_back({NV12, 64, 32, small, place});
  request.isInterlaced = situation[kFields] != 0;
  request.deinterlacing = 8 + 4 + 2 + 1;
  request.pastCount = situation[kFields] == 2 ? 2 : 0;
  request.isStereo = situation[kEyes] != 0;
  request.isProtected = situation[kProtection] != 0;
  return request;
}

// --- What programs do

class ProgramLog : public ProgramObserver {
 public:
  void Watch(PictureApplication& application) {
    device_ = &application.GetDevice();
    memory_ = &application.GetMemory();
  }

  void Begin(VideoResource& picture) override { eyes_.erase(&picture); }
  void Read(SurfaceBase& surface, const u8*, u32 width, u32 height) override {
    Use(surface);
    if (isOn) inputs_ += " " + Describe(surface) + ":" + ToText(width) + "x" + ToText(height);
  }
  void BindTarget(SurfaceBase& surface, SurfaceFormat view, bool isExchanged) override {
    BeginProgram();
    if (isOn) inputs_ += " >" + Describe(surface) + ":" + ToText(view) + (isExchanged ? "s" : "");
  }
  void BindConstants(SurfaceBase& buffer, u32 bytes, u32 offset, u32) override {
    BeginProgram();
    if (isOn) constants_.push_back({memory_->At(buffer.GetGpuAddress() + offset, 1), bytes});
  }
  void BindElements(SurfaceBase& surface, u32 bytes, u32) override {
    Use(surface);
    if (isOn) inputs_ += " elements " + ToText(bytes);
  }
  void Finish(SurfaceBase& surface) override {
    const bool isFirst = !std::exchange(isDone_, true);
    u32 eyes = 0;
    for (const VideoResource* const picture : pictures_) {
      if (picture != surface.GetResource()) eyes |= eyes_[picture];
    }
    eyes_[surface.GetResource()] = eyes;
    areEyesMixed |= eyes == (kLeftEye | kRightEye);
    if (isOn && isFirst) NoteProgram();
    if (isOn) text += " ~" + Describe(surface) + "\n";
  }

  enum Eyes : u32 { kLeftEye = 1, kRightEye };
  void Name(const VideoResource* picture, const char* name, u32 eyes) {
    names_[picture] = name;
    if (eyes != 0) eyes_[picture] = eyes;
  }
  void ForgetNames() { names_.clear(); }

  bool isOn = false;
  std::string text;
  bool areEyesMixed = false;  // in one surface

 private:
  template <typename Number>
  static std::string ToText(Number number) {
    return std::to_string(u32(number));
  }
  void BeginProgram() {
    if (!std::exchange(isDone_, false)) return;
    inputs_.clear();
    constants_.clear();
    pictures_.clear();
  }
  void Use(const SurfaceBase& surface) {
    BeginProgram();
    if (surface.height > 1) pictures_.push_back(surface.GetResource());  // tones count for both
  }
  void NoteProgram() {
    const u32 kernel = device_->gpuProfiler->currentKernelId;
    if (kernel != 0) {
      const KnvKernel& program = *device_->kernelLibrary->GetKernel(device_, kernel);
      constants_ = {{program.constants, program.constantBytes}};
    }
    u32 hash = 0;
    for (const std::span<const u8> bytes : constants_) {
      for (const u8 byte : bytes) hash = hash * 31 + byte;
    }
    text += kernel != 0 ? "kernel " + ToText(kernel)
                        : "shader " + ToText(device_->shaderEngine->currentOperation);
    text += inputs_ + " #" + ToText(hash);
  }
  std::string Describe(const SurfaceBase& surface) const {
    const VideoResource* const picture = surface.GetResource();
    const auto name = names_.find(picture);
    return std::string(name != names_.end() ? name->second : "own") + "." + ToText(surface.width) +
           "x" + ToText(surface.height) + "." + ToText(surface.format) +
           (picture != nullptr && picture->protectedContent ? "!" : "");
  }

  VideoDevice* device_ = nullptr;
  GpuMemory* memory_ = nullptr;
  std::map<const VideoResource*, const char*> names_;
  std::map<const VideoResource*, u32> eyes_;  // whose pictures are in it
  bool isDone_ = true;

  // Of one program.
  std::string inputs_;
  std::vector<const VideoResource*> pictures_;
  std::vector<std::span<const u8>> constants_;
};

// --- Films one after the other

class Theatre {
 public:
  using Make = std::unique_ptr<PictureApplication>(GpuVariant, ProgramObserver&);
  Theatre(GpuVariant variant, Make* make) : application_(make(variant, log_)) {
    log_.Watch(*application_);
  }

  // One processor shows all of them, the last one until its filters have seen enough of it. Then
  // this is what it does.
  std::string Show(std::span<const Situation> films) {
    constexpr u32 kFew = 2, kSettled = 6, kSettledBetweenFrames = 20, kSeen = 2;
    const Situation& last = films.back();
    application_->keepsProcessor = false;
    if (!Prepare(last)) return "refused";  // it is made for that one
    application_->keepsProcessor = true;
    for (const Situation& film : films) {
      if (!Prepare(film)) return "refused";
      constexpr u32 kRefusedCalls[] = {0, 0, 1, 5};
      application_->RefuseCall(kRefusedCalls[film[kEvent]]);
      const u32 settled = rateConversion_ != 0 ? kSettledBetweenFrames : kSettled;
      const u32 count = &film != &last ? kFew : settled;
      for (u32 i = 0; i < count; ++i) application_->Draw();
    }
    application_->GetObserved().ForgetConstants();
    log_.text.clear();
    log_.areEyesMixed = false;
    log_.isOn = true;
    isShown = true;
    const u32 bytes = application_->GetCost().pictureBytes;
    for (u32 i = 0; i < kSeen; ++i) {
      const HResult result = application_->Draw();
      isShown &= result == 0;
      log_.text += std::to_string(result) + "\n";
    }
    log_.isOn = false;
    areEyesMixed = log_.areEyesMixed && last[kEyes] != 0;
    return log_.text + std::to_string(application_->GetCost().pictureBytes - bytes) + " bytes";
  }

  // Of the last film:
  bool isShown = false;
  bool areEyesMixed = false;  // what one eye sees comes from both eyes' pictures

 private:
  bool Prepare(const Situation& film) {
    GrantedFeatures& features = application_->GetObserved().features;
    std::map<FeatureId, u32> modes;
    for (u32 i = 0; i < std::size(kFilters); ++i) {
      const bool isRate = kFilters[i].feature == FeatureId::FrameRateConv;
      const bool isChosen = film[kFilter] == i + 1 || film[kOtherFilter] == i + 1 ||
                            (film[kFilter] > std::size(kFilters) && !isRate);
      modes[kFilters[i].feature] |= isChosen ? kFilters[i].modes : 0;
    }
    for (const auto& [feature, granted] : modes) features.Grant(feature, granted);
    rateConversion_ = modes[FeatureId::FrameRateConv] != 0;
    LayeredPicture request = MakeRequest(film);
    request.rateConversion = rateConversion_;
    if (!application_->Prepare(request)) return false;

    log_.ForgetNames();
    const auto name = [&](VideoResource* picture, const char* left, const char* right,
                          bool isRead) {
      log_.Name(picture, left, isRead * ProgramLog::kLeftEye);
      if (!request.isStereo) return;
      log_.Name(static_cast<Dx11Resource*>(picture)->GetSubresource(1), right,
                isRead * ProgramLog::kRightEye);
    };
    name(application_->target, "out", "right out", false);
    for (VideoResource* const picture : application_->pictures)
      name(picture, "in", "right in", true);
    return true;
  }

  ProgramLog log_;
  std::unique_ptr<PictureApplication> application_;
  u32 rateConversion_ = 0;
};

std::string FindDifference(const std::string& found, const std::string& expected) {
  const u32 place = u32(std::ranges::mismatch(found, expected).in1 - found.begin());
  const u32 start = place != 0 ? u32(found.rfind('\n', place - 1) + 1) : 0;
  const auto getLine = [=](const std::string& text) {
    return "\n" + text.substr(start, text.find('\n', start) - start);
  };
  return getLine(found) + "\na new one:" + getLine(expected);
}

// As long as it still fails.
template <typename Fails>
void Shorten(std::vector<Situation>* films, const Fails& fails) {
  const auto keep = [&](const std::vector<Situation>& simpler) {
    if (simpler == *films || !fails(simpler)) return false;
    *films = simpler;
    return true;
  };
  while (films->size() > 2 &&
         (keep({films->begin() + 1, films->end()}) || keep({films->front(), films->back()}))) {
  }
  for (u32 aspect = 0; aspect < kAspectCount; ++aspect) {
    std::vector<Situation> usual = *films;
    for (Situation& film : usual) film[aspect] = 0;
    if (keep(usual)) continue;
    for (u32 i = 0; i < films->size(); ++i) {
      std::vector<Situation> one = *films;
      one[i][aspect] = 0;
      keep(one);
    }
  }
}

class Sequences : public testing::TestWithParam<u32> {
 protected:
  void Compare(Theatre::Make* make) {
    Theatre theatre(GpuVariant(GetParam()), make);
    const auto differs = [&](const std::vector<Situation>& films) {
      const std::string last = theatre.Show(films);
      return last != theatre.Show({&films.back(), 1});
    };
    const auto mixesEyes = [&](const std::vector<Situation>& films) {
      theatre.Show({&films.back(), 1});
      return theatre.areEyesMixed;
    };
    // Filters that can't work on a film leave it as it is.
    const auto isHidden = [&](const std::vector<Situation>& films) {
      Situation film = films.back();
      theatre.Show({&film, 1});
      if (theatre.isShown) return false;
      film[kFilter] = film[kOtherFilter] = 0;
      theatre.Show({&film, 1});
      return theatre.isShown;
    };
    // Each of the first has shown a fault on some GPU; every GPU adds others.
    const u32 seeds[] = {3894,  5481,   13595,          144919,
                         16542, 309787, 2 * GetParam(), 2 * GetParam() + 1};
    for (const u32 seed : seeds) {
      std::vector<Situation> films = MakeSequence(seed, make == MakeApplication9);
      if (differs(films)) {
        Shorten(&films, differs);
        std::string text;
        for (const Situation& film : films) text += Describe(film);
        ADD_FAILURE() << "seed " << seed << text
                      << FindDifference(theatre.Show(films), theatre.Show({&films.back(), 1}));
      } else if (theatre.areEyesMixed) {
        Shorten(&films, mixesEyes);
        ADD_FAILURE() << "seed " << seed << ", eyes are mixed:" << Describe(films.back());
      } else if (!theatre.isShown && isHidden(films)) {
        Shorten(&films, isHidden);
        ADD_FAILURE() << "seed " << seed << ", filters refuse:" << Describe(films.back());
      }
    }
  }
};

TEST_P(Sequences, EndLikeNewProcessorsInDirect3D11) { Compare(MakeApplication11); }
TEST_P(Sequences, EndLikeNewProcessorsInDirect3D9) { Compare(MakeApplication9); }

INSTANTIATE_TEST_SUITE_P(Families, Sequences, testing::Range(0u, kGpuVariantCount));

}  // namespace
}  // namespace roz
