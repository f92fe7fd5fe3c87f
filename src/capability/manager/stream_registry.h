#pragma once

#include <mutex>
#include <span>
#include <vector>

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/os.h"

namespace roz {

// Decode classes: a bit for each codec and class of resolution, as mode sets and capability records
// allow them.
inline constexpr u32 kInterlacedClasses = 0x0050AE38;
inline constexpr u32 kProgressiveClasses = 0x3FAF51C7;
inline constexpr u32 kHighDefinitionClasses = 0x1B61CFC0;  // and larger
inline constexpr u32 kStandardInterlacedClasses = 0x00102038;
inline constexpr u32 kStandardProgressiveClasses = 0x248A1007;
inline constexpr u32 kUltraHighDefinitionClass = 0x08000000;

// How many pixels the classes of resolution go up to.
inline constexpr u32 kStandardStreamPixels = 442'368;
inline constexpr u32 kHighStreamPixels = 2'088'960;

// One decode stream, as its decoder described it.
struct StreamDescriptor {
  u32 streamId = 0;
  u32 kind = 0;         // one bit of the decoder's codec mask
  bool active = false;  // gave signs of life within the last 30 seconds
  VideoDevice* device = nullptr;
  u32 width = 0, height = 0, format = 0;
  u32 surfaceWidth = 0, surfaceHeight = 0, surfaceFormat = 0;  // of its output
};

// What all streams together are like.
struct StreamLoad {
  u32 activeCount = 0;
  u64 activePixels = 0;  // of the newest active one
  u32 largeCount = 0;    // more than standard definition, active or not
};

// The decode streams that a capability core knows, newest first. Each has a timer that finds out
// when it has gone quiet; the capability manager then hears of a power event, as it does when the
// stream comes to life. Guards itself.
class StreamRegistry : public RootObject {
 public:
  StreamRegistry();
  ~StreamRegistry() override;
  StreamRegistry(const StreamRegistry&) = delete;

  Result AddStream(const StreamDescriptor& stream);  // fails when the id is taken
  Result RemoveStream(u32 streamId);
  void RemoveStreamsOf(const VideoDevice* device);  // null: all

  // For every sign of life.
  Result MarkStreamActive(VideoDevice* device, u32 streamId);

  Result SetStreamSize(u32 width, u32 height, u32 streamId);
  Result SetStreamSurface(u32 width, u32 height, u32 format, u32 streamId);

  u32 GetStreamCount() const;
  u32 GetActiveStreamCount() const;
  StreamLoad GetLoad() const;
  bool HasStreamOfKind(u32 kind) const;

  // The newest streams, as many as fit; what is left of `out` becomes zero.
  void CopyStreamEntries(std::span<StreamDescriptor> out) const;
  void GetDecodeClasses(std::span<u32> out) const;

 private:
  struct Stream {
    StreamDescriptor descriptor;
    os::Timer* timer = nullptr;
    u32 timerKey = 0;   // what the timer knows of the stream
    u32 countdown = 0;  // signs of life until the timer is armed anew
  };

  static void OnTimer(void* timerKey);
  bool EndActivity(u32 timerKey);
  Stream* Find(u32 streamId);
  static Result KeepTimer(Stream& stream);

  mutable std::mutex mutex_;
  std::vector<Stream> streams_;
};

}  // namespace roz
