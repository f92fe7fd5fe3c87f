#pragma once

#include "compute/command_queue.h"
#include "compute/knv_types.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// --- At once

// Between memory objects and host memory. One of the pointers is null. The range is the caller's to
// check.
Result KnvBufferHostTransfer(KnvMemObject* buffer, void* readTo, const void* writeFrom, u32 offset,
                             u32 bytes);
Result KnvImageHostTransfer(KnvMemObject* image, const KnvTransferRequest& request);

// From a region of the picture to that of one of its planes. Only x and y count.
void KnvScalePlaneRegion(const KnvMemObject& image, const KnvPlaneDesc& plane, u32 origin[2],
                         u32 region[2]);

// --- Checks of what applications ask for

inline bool KnvFitsRange(u32 offset, u32 bytes, u32 total) {
  return bytes <= total && offset <= total - bytes;
}

// False also for an empty region, and for none.
bool KnvIsRegionInside(const KnvMemObject& image, const u32 origin[3], const u32 region[3]);

enum KnvMapFlags : u32 {
  kKnvMapRead = 1,
  kKnvMapWrite = 2,
  kKnvMapWriteAll = 4  // what was there before is not wanted
};

// Whether the object lets the host do this. Exactly one flag is allowed.
bool KnvCheckHostAccess(const KnvMemObject& object, u64 mapFlags);

// --- In a queue. All answer 0 or a KnvError; maps answer null for a failure.

i32 KnvEnqueueReadWriteBuffer(KnvCommandQueue* queue, KnvMemObject* buffer, bool isBlocking,
                              u32 offset, u32 bytes, void* readTo, const void* writeFrom,
                              const KnvEventList& events = {});
i32 KnvEnqueueReadWriteImage(KnvCommandQueue* queue, KnvMemObject* image, bool isBlocking,
                             const u32 origin[3], const u32 region[3], u32 rowPitch, u32 slicePitch,
                             void* readTo, const void* writeFrom, const KnvEventList& events = {});

void* KnvEnqueueMapBuffer(KnvCommandQueue* queue, KnvMemObject* buffer, bool isBlocking,
                          u64 mapFlags, u32 offset, u32 bytes, const KnvEventList& events = {},
                          i32* error = nullptr);

// The first plane. The slice pitch may be null.
void* KnvEnqueueMapImage(KnvCommandQueue* queue, KnvMemObject* image, bool isBlocking, u64 mapFlags,
                         const u32 origin[3], const u32 region[3], u32* rowPitch, u32* slicePitch,
                         const KnvEventList& events = {}, i32* error = nullptr);

i32 KnvEnqueueUnmapMemObject(KnvCommandQueue* queue, KnvMemObject* object,
                             const KnvEventList& events = {});

}  // namespace roz
