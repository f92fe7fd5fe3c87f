/*
 * Keeps a copy of the twelve floats last written, so that a matrix that stays the same costs a
 * comparison and no upload.
 */
#include "vp/hdr/matrix_buffer.h"

#include <cstring>

#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"

namespace roz {

// Compared bit by bit: what is no number would never be equal.
Result MatrixBuffer::Write(VideoDevice* device, const f32 rows[12]) {
  constexpr u32 kWidth = 60;
  if (isWritten_ && std::memcmp(rows, rows_, sizeof(rows_)) == 0) return kResultOk;
  // Cleared before anything can fail: after a failed write the next call tries again, even with
  // the same rows.
  isWritten_ = false;
  Result result = surface_.Ensure(device, kWidth, 1, ResourceFormat::XRGB8888,
                                  {.heapType = kHeapPreferLocal, .accessKind = 2});
  if (result == kResultOk) {
    result = WriteBuffer(device, surface_.Get(), kLockRewrite, rows, sizeof(rows_));
  }
  if (result != kResultOk) return result;
  std::memcpy(rows_, rows, sizeof(rows_));
  isWritten_ = true;
  return kResultOk;
}

}  // namespace roz
