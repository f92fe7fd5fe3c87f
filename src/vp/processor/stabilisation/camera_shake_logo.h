#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Shows a logo for a while when it is asked for. It comes again only after nobody has asked for a
// long time. Times are in milliseconds.
class LogoTimer {
 public:
  struct Times {
    u32 shown = 0, hidden = 0, fadeIn = 0, fadeOut = 0;
  };
  f32 Update(u64 now, bool isAsked, const Times&);  // the opacity

 private:
  enum class State : u8 { Idle, Resting, Showing } state_ = State::Idle;
  u64 since_ = 0;
};

// A small picture in a corner of stabilised video. It comes from a file in the system folder;
// without the file there is no logo.
class CameraShakeLogo : public RootObject {
 public:
  CameraShakeLogo() = default;
  ~CameraShakeLogo() override { Release(); }
  CameraShakeLogo(const CameraShakeLogo&) = delete;
  CameraShakeLogo& operator=(const CameraShakeLogo&) = delete;

  void Draw(VideoDevice*, VideoResource* to, bool isAsked);
  void Release();

 private:
  bool Load(VideoDevice*);

  VideoDevice* device_ = nullptr;
  VideoResource* images_[4] = {};  // the higher the video, the larger
  bool isTried_ = false;
  LogoTimer timer_;
};

// The file holds four bitmap files, one behind the other, in a simple cipher; the same function
// writes and reads it.
void ScrambleLogo(std::span<u8> file);

// Where a logo stands in a video.
struct LogoPlace {
  u32 corner = 0;  // 1 top right, 2 bottom right, 3 bottom left, else top left
  u32 leastDistance = 0, fullDistance = 0;  // from the edges; the latter for 1,080 rows
};
FloatRect PlaceLogo(const LogoPlace&, u32 width, u32 height, u32 logoWidth, u32 logoHeight);

}  // namespace roz
