#pragma once

#include <memory>

#include "decode/codecs/codec_decoder_base.h"

namespace roz {

// Keeps the message and the bitstream of the pictures in flight in memory, for a look at them from
// a debugger. A picture's copy goes when its feedback comes.
class DecodeFrameCapture : public DecodeFeedbackListener {
 public:
  struct Slot {
    const VideoResource* target;  // null: free
    u32 frameNumber;
    u8 message[136720];
    u8 bitstream[4194304];
    u32 bitstreamBytes;  // of all of it, also when the copy is shorter
  };

  Result Open();  // 0: no memory

  void CaptureMessage(VideoDevice* device, const VideoResource* target, u32 frameNumber,
                      VideoResource* message, u32 bytes);
  void CaptureBitstream(VideoDevice* device, const VideoResource* target, u32 frameNumber,
                        VideoResource* bitstream, u32 bytes, u32 offset);
  const Slot* Find(const VideoResource* target) const;  // null: none

  void OnFeedback(VideoResource* target, FeedbackForm form, std::span<const u8> feedback) override;

 private:
  struct FreeMemory {
    void operator()(Slot* slots) const { std::free(slots); }
  };
  static constexpr u32 kSlotCount = 16;

  Slot* TakeSlot(const VideoResource* target, u32 frameNumber);

  std::unique_ptr<Slot, FreeMemory> slots_;
};

}  // namespace roz
