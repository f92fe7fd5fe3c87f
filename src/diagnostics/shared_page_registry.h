#pragma once

#include <compare>
#include <mutex>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Clocks in 10 kHz: two of the video engines, by which rows are ranked first, then engine and
// memory.
struct LevelRow {
  u32 values[4] = {};

  auto operator<=>(const LevelRow&) const = default;
};

// The clocks that encoders need. Each registers with a level, and the kernel driver is asked for
// the highest that any of them wants; there is one request for each of two heaps of engines.
// Encoders come on threads of the host, changes of the engines' state on one of the library.
class SharedPageRegistry : public RootObject {
 public:
  LevelRow levels[6];  // the first for encoders without a wish, then those for levels 0 to 4

  Result Refresh(VideoDevice* device);  // reads the levels, if nobody has yet
  u32 GetEncoderClock(VideoDevice* device);

  // The first encoder on an engine of a device also gets a page, which stands for the host's
  // context of the engine and lives until the last one is gone; where no request is open for its
  // heap, or power is managed by context, each gets one. Without a page the two words stay as they
  // are, and so does the index for an engine without levels.
  Result Register(VideoDevice* device, u32 level, EngineKind engine, u32* index, u32* pageAddress,
                  u32* pageHandle);
  Result Unregister(VideoDevice* device, u32 index);
  Result SetLevel(VideoDevice* device, u32 index, u32 level);

  // Asks again, after the state of the engines has changed.
  Result Rebind(VideoDevice* device, u32 heap);
  bool IsHeapInUse(VideoDevice* device, u32 heap) const;  // Rebind would have something to ask for

 private:
  struct Registration {
    bool isInUse = false;
    const VideoDevice* device = nullptr;  // only to compare
    u32 level = 0;
    EngineKind engine = kEngineKex;
    u32 heap = 0;

    bool hasPage = false;
    u32 pageAddress = 0, pageHandle = 0;
  };

  // The same for those who hold the mutex.
  Result RefreshLocked(VideoDevice& device);
  Result UnregisterLocked(VideoDevice& device, u32 index);
  Result RebindLocked(VideoDevice& device, u32 heap);

  Result LoadLevels(VideoDevice& device);
  bool HasRegistration(u32 heap) const;
  const Registration* FindHighest(VideoDevice& device, u32 heap, LevelRow* row) const;
  Result RequestLevel(VideoDevice& device, const Registration& registration, const LevelRow& row);

  Result OpenPage(VideoDevice& device, Registration& registration) const;
  Result ClosePage(VideoDevice& device, Registration& registration);

  mutable std::mutex mutex_;  // for all below and the levels
  Registration registrations_[100];
  u32 heapHandles_[2] = {};  // the driver's, of the requests; 0: there is none
  bool isLoaded_ = false;
};

}  // namespace roz
