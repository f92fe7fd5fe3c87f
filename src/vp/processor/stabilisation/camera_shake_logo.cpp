/*
 * Blends a small picture into a corner of a video surface, fading it in and out by the clock. Each
 * draw first checks the user's choice, the planes and the height, then makes sure the images are
 * loaded, and only then lets the timer turn the request into an opacity. The images are read on
 * the first draw that gets that far and stay until they are released. A failed load is remembered
 * too, so a missing file costs one attempt and not one for each picture.
 */
#include "vp/processor/stabilisation/camera_shake_logo.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include "capability/featurestate/feature_state.h"
#include "compute/surface_views.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/os/files.h"
#include "core/resource/bitmap_resource.h"
#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/os.h"
#include "shader/operations/blend_draws.h"

namespace roz {
namespace {

constexpr u32 kFilter = 13;  // for traces
constexpr u32 kFirstKey = 0x52F1C3A7, kKeyStep = 0x9E3779B9;

// A unique_ptr doesn't call its deleter for null, so a file that failed to open never reaches
// fclose.
struct Closer {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Closer>;

struct Bytes {
  std::unique_ptr<u8[]> data;
  u32 count = 0;
};

// Each failure, be it a missing or empty file, a short read or no memory, ends in a count of 0, so
// the caller has one thing to test.
Bytes ReadFile(const char* name) {
  const File file(OpenFile(name, true, kOpenRead));
  if (file == nullptr || std::fseek(file.get(), 0, SEEK_END) != 0) return {};
  const long size = std::ftell(file.get());
  if (size <= 0) return {};
  std::rewind(file.get());
  Bytes bytes = {std::unique_ptr<u8[]>(new (std::nothrow) u8[size]), u32(size)};
  const bool isRead = bytes.data != nullptr &&
                      std::fread(bytes.data.get(), 1, bytes.count, file.get()) == bytes.count;
  return isRead ? std::move(bytes) : Bytes{};
}

// The result is an index into the four loaded images: 480 rows give 1, 481 give 2, and more than
// 720 give 3.
u32 ChooseImage(u32 height) {
  return height <= 360 ? 0 : height <= 480 ? 1 : height <= 720 ? 2 : 3;
}

}  // namespace

// Goes from Idle to Showing to Resting and back. Entering a state restarts the clock and returns
// 0, so the picture that starts the logo doesn't show it yet. With shown 5000, fadeIn 1000 and
// fadeOut 500, an elapsed time of 250 gives 0.25, 3000 gives 1 and 4900 gives 100 / 500 = 0.2.
f32 LogoTimer::Update(u64 now, bool isAsked, const Times& times) {
  const u64 elapsed = now - since_;
  const auto enter = [&](State state) {
    state_ = state;
    since_ = now;
    return 0.0f;
  };
  switch (state_) {
    case State::Idle:
      return isAsked ? enter(State::Showing) : 0;
    case State::Resting:
      // A request during the rest starts the rest anew, so the hidden time counts from the last
      // request.
      if (isAsked) return enter(State::Resting);
      if (elapsed > times.hidden) state_ = State::Idle;
      return 0;
    case State::Showing:
      break;
  }
  // This test comes first so that the subtraction below can't wrap. A fade time of 0 fails its
  // comparison and is never divided by.
  if (elapsed >= times.shown) return enter(State::Resting);
  if (elapsed < times.fadeIn) return f32(elapsed) / f32(times.fadeIn);
  const u64 left = times.shown - elapsed;
  return left < times.fadeOut ? f32(left) / f32(times.fadeOut) : 1;
}

// XOR undoes itself, and word n is always combined with the first key plus n steps, modulo 2^32. A
// size that isn't a multiple of four leaves the data untouched.
void ScrambleLogo(std::span<u8> file) {
  if (file.size() % sizeof(u32) != 0) return;
  u32 key = kFirstKey;
  for (size_t i = 0; i < file.size(); i += sizeof(u32), key += kKeyStep) {
    u32 word;
    std::memcpy(&word, &file[i], sizeof(word));
    word ^= key;
    std::memcpy(&file[i], &word, sizeof(word));
  }
}

// The distance shrinks with the video but doesn't grow beyond 1,080 rows, and is rounded up to an
// even number. With fullDistance 60, 720 rows give 40; a logo of 100 x 50 at corner 2 of 1280 x
// 720 then covers 1140, 630 to 1240, 680.
FloatRect PlaceLogo(const LogoPlace& place, u32 width, u32 height, u32 logoWidth, u32 logoHeight) {
  constexpr u32 kFullHeight = 1080;
  u32 distance = std::min(height, kFullHeight) * place.fullDistance / kFullHeight;
  distance = std::max(distance, place.leastDistance);
  distance += distance % 2;

  const bool isRight = place.corner == 1 || place.corner == 2;
  const bool isLow = place.corner == 2 || place.corner == 3;
  // Subtracting as floats lets a logo wider than the video start left of 0 instead of wrapping
  // around.
  const f32 left = isRight ? f32(width) - f32(distance + logoWidth) : f32(distance);
  const f32 top = isLow ? f32(height) - f32(distance + logoHeight) : f32(distance);
  return {left, top, left + f32(logoWidth), top + f32(logoHeight)};
}

// The device is the one Load stored. Clearing isTried_ lets the next draw read the file again,
// while the timer goes on from its state.
void CameraShakeLogo::Release() {
  for (VideoResource*& image : images_) {
    if (image != nullptr) device_->DestroyResource(image);
    image = nullptr;
  }
  isTried_ = false;
}

bool CameraShakeLogo::Load(VideoDevice* device) {
  if (isTried_) return images_[0] != nullptr;
  isTried_ = true;
  device_ = device;
  const bool isFirstVersion = device->GetSettingValue(kSetting_CameraShakeDisplayLogoVersion) == 1;
  const Bytes file = ReadFile(isFirstVersion ? "kelvvsva.dat" : "kelvvsvl.dat");
  if (file.count == 0) return false;
  ScrambleLogo({file.data.get(), file.count});
  return CreateResourceFromBitmap(device, images_, file.data.get(), file.count) == kResultOk;
}

void CameraShakeLogo::Draw(VideoDevice* device, VideoResource* to, bool isAsked) {
  constexpr u32 kTooLow = 240;
  const FilterProfileScope scope(device, kFilter);
  const FeatureState* const user = device->shell->featureState.get();
  SurfaceBase* const luma = GetFramePlane(to, 0);
  SurfaceBase* const chroma = GetFramePlane(to, 1);
  // Load stands last because it reads a file, which is needless when another condition already
  // forbids the logo.
  if (user == nullptr || !user->GetChoices().shakeLogo || luma == nullptr || chroma == nullptr ||
      luma->height <= kTooLow || !Load(device)) {
    return;
  }

  const auto get = [=](SettingId setting) { return device->GetSettingValue(setting); };
  const f32 opacity = timer_.Update(os::GetCurrentTimeMs(), isAsked,
                                    {.shown = get(kSetting_CameraShakeTimeLogoON),
                                     .hidden = get(kSetting_CameraShakeTimeLogoOFF),
                                     .fadeIn = get(kSetting_CameraShakeTimeFadeIn),
                                     .fadeOut = get(kSetting_CameraShakeTimeFadeOut)});
  if (opacity == 0) return;

  const auto getField = [=](PlaneSetKind field) {
    SurfacePlanes* const planes = to->GetPlaneSet(field);
    return planes != nullptr ? planes->GetPlane(0) : nullptr;
  };
  SurfaceBase* const logo = GetFramePlane(images_[ChooseImage(luma->height)], 0);
  const ColorConversionMatrix toRgb(device, kMatrixFromBt709, nullptr, false, false);
  const ColorConversionMatrix toYuv(device, kMatrixToBt709, nullptr, false, false);
  const LogoPlace place = {.corner = get(kSetting_CameraShakeDispCorner),
                           .leastDistance = get(kSetting_CameraShakeDispEdgeSizeMin),
                           .fullDistance = get(kSetting_CameraShakeDispEdgeSizeMax)};
  DrawLogo(device, {getField(kTopField), getField(kBottomField), chroma}, luma, chroma, logo,
           opacity, toRgb, toYuv,
           PlaceLogo(place, luma->width, luma->height, logo->width, logo->height));
}

}  // namespace roz
