#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/kex/task/kex_packages.h"

namespace roz {

class KexPackageSet;

// One piece of output, as sessions and applications read it. What does not apply stays as it was.
struct KexOutputDescriptor {
  u32 number = 0;  // of its task; releases it
  u32 status = 0;  // 1 complete, 2 broken, 3 not finished; 4 to 6 from the firmware
  u32 type = 0;    // 4 a stream of H.264; the Display session has others
  u8* data = nullptr;
  u32 size = 0;
  u32 word5 = 0;
  u32 streamWords[2] = {};
  u32 recordBytes = 0;  // the firmware's own record of the task
  const u8* record = nullptr;
  u32 pictureType = 0;  // 1 IDR, 2 I, 3 P, 4 B, 5 the second kind of P
  u8 flags[4] = {};
  u8 hasReferenceIndex = 0, hasValue5 = 0, bytes50[2] = {};
  u32 referenceIndex = 0;
  u16 value5 = 0, half58 = 0;
  u32 extra[2] = {};  // from here on the Display session's words lie differently
  u32 words17[11] = {};
  u8* data2 = nullptr;
  u32 size2 = 0;
};
static_assert(sizeof(KexOutputDescriptor) == 30 * 4);

// Called once for each finished picture, on a thread of the library.
struct KexNotification {
  void* context = nullptr;
  void (*function)(void* context) = nullptr;
};

inline constexpr Result kKexResultNoTask = 5;  // all are in use: collect outputs first

// How a session reaches the firmware: it takes a task, fills its packages and submits it, and later
// finds what came out.
class KexFirmwareBase : public RootObject {
 public:
  virtual Result Initialize(VideoDevice* device, const KexNotification& notification) = 0;
  virtual Result Release(VideoDevice* device) = 0;  // before it is deleted

  // The task is the caller's until Submit. kKexResultNoTask is a failure too.
  virtual Result AcquireTask(VideoDevice* device, KexPackageSet** task) = 0;
  virtual u32 GetFreeTaskCount() const = 0;
  virtual u32 GetNextTaskId() { return 0; }
  virtual void ReclaimTasks(VideoDevice* device) {}  // that are finished and have no output
  virtual Result Submit(VideoDevice* device) = 0;
  // At the end of a session: returns when nothing is in flight. The application hears no more of
  // it.
  virtual Result Drain(VideoDevice* device) { return kResultOk; }
  // Makes the work surface anew where it must change; its pictures are lost then. kKexResultNoTask:
  // others wait that still refer to them.
  virtual Result SetWorkSurfaceProtection(VideoDevice* device, bool protectedContent) {
    return kResultOk;
  }

  // `count` says how many there is room for, then how many there are. Without outputs it only
  // counts.
  virtual Result QueryOutputs(VideoDevice* device, u32* count, KexOutputDescriptor* outputs,
                              bool wait) = 0;
  virtual Result ReleaseOutputs(VideoDevice* device, u32 number) = 0;  // up to this one

  // Known after Initialize.
  VideoResource* pictureSurface = nullptr;
  u32 bitstreamBufferSize = 0;  // most bytes of one picture
  u32 lumaPitch = 0, chromaPitch = 0;
  KexWorkAreas workAreas;    // where the engine keeps what it works with
  u32 blackPicture[3] = {};  // size of the encoder's part, offsets of luma and chroma
};

}  // namespace roz
