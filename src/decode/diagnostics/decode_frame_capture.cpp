#include "decode/diagnostics/decode_frame_capture.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "decode/diagnostics/locked_bytes.h"

namespace roz {
namespace {

void Copy(VideoDevice* device, VideoResource* from, u32 offset, u32 bytes, std::span<u8> to) {
  const LockedBytes locked(device, from);
  const std::span<const u8> part = locked.GetPart(offset, std::min(bytes, u32(to.size())));
  std::ranges::copy(part, to.begin());
}

}  // namespace

// The system gives so much zeroed memory only where it is touched.
Result DecodeFrameCapture::Open() {
  slots_.reset(static_cast<Slot*>(std::calloc(kSlotCount, sizeof(Slot))));
  return slots_ != nullptr ? kResultOk : kResultFailed;
}

const DecodeFrameCapture::Slot* DecodeFrameCapture::Find(const VideoResource* target) const {
  if (slots_ == nullptr || target == nullptr) return nullptr;
  const std::span<const Slot> slots(slots_.get(), kSlotCount);
  const auto found = std::ranges::find(slots, target, &Slot::target);
  return found != slots.end() ? &*found : nullptr;
}

// The target's slot or a free one. Null when all are taken: then the target has the first one, with
// nothing in it.
DecodeFrameCapture::Slot* DecodeFrameCapture::TakeSlot(const VideoResource* target,
                                                       u32 frameNumber) {
  if (slots_ == nullptr) return nullptr;
  if (target == nullptr) {
    ROZ_LOG(kLogDecode);
    return nullptr;
  }
  if (const Slot* const own = Find(target)) return const_cast<Slot*>(own);
  const std::span<Slot> slots(slots_.get(), kSlotCount);
  const auto found = std::ranges::find(slots.subspan(1), nullptr, &Slot::target);
  Slot* const slot = found != slots.subspan(1).end() ? &*found : nullptr;
  Slot& taken = slot != nullptr ? *slot : slots[0];
  std::memset(&taken, 0, sizeof(taken));
  taken.target = target;
  if (slot != nullptr) slot->frameNumber = frameNumber;
  return slot;
}

void DecodeFrameCapture::CaptureMessage(VideoDevice* device, const VideoResource* target,
                                        u32 frameNumber, VideoResource* message, u32 bytes) {
  Slot* const slot = TakeSlot(target, frameNumber);
  if (slot != nullptr) Copy(device, message, 0, bytes, slot->message);
}

void DecodeFrameCapture::CaptureBitstream(VideoDevice* device, const VideoResource* target,
                                          u32 frameNumber, VideoResource* bitstream, u32 bytes,
                                          u32 offset) {
  Slot* const slot = TakeSlot(target, frameNumber);
  if (slot == nullptr) return;
  slot->bitstreamBytes = bytes;
  Copy(device, bitstream, offset, bytes, slot->bitstream);
}

void DecodeFrameCapture::OnFeedback(VideoResource* target, FeedbackForm, std::span<const u8>) {
  if (const Slot* const slot = Find(target)) const_cast<Slot*>(slot)->target = nullptr;
}

}  // namespace roz
