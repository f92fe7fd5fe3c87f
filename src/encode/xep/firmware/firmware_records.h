#pragma once

#include "core/forward.h"
#include "encode/engine/engine_submission.h"

namespace roz {

// An address that packages lack until the submission writes it.
struct ResourceReference {
  VideoResource* resource = nullptr;
  u32 plane = 0;   // of the frame
  u32 offset = 0;  // of its low half, in bytes from the first package; the high half follows
  BufferUse use = BufferUse::Own;
};

// Byte offsets of a reconstructed picture in the encoder's context buffer.
struct ContextSlot {
  u32 luma = 0, chroma = 0;
};

// How the context buffer is divided. The second set, of smaller pictures, may be missing.
struct ContextLayout {
  static constexpr u32 kMaxSlots = 34;

  u32 lumaPitch = 0, chromaPitch = 0;
  u32 slotCount = 0;
  ContextSlot slots[kMaxSlots];

  u32 secondLumaPitch = 0, secondChromaPitch = 0;
  ContextSlot secondSlots[kMaxSlots];

  u32 areas[3] = {};        // with the second set
  u32 motionAreas[2] = {};  // H.264 only
};

// A picture that H.264 pictures refer to.
struct H264ReferencePicture {
  u32 codingType = 0;
  bool isLongTerm = false;
  u32 field = 0;
  u32 pictureOrderCount = 0;
};

// The picture to encode.
struct InputPictureRecord {
  u32 codingType = 0;  // 0 intra, 1 and 2 predicted
  u32 bytesPerPicture = 0;
  VideoResource* picture = nullptr;
  i32 referenceSlot = -1, ownSlot = 0;  // in the context buffer; -1: none

  // H.264 only.
  u32 field = 0;  // 0 frame, 1 top, 2 bottom
  u32 pictureOrderCount = 0;
  u32 fieldStorage = 0;  // 0 a frame; of a field 1 when the resource stacks fields, else 2
  H264ReferencePicture references[3];
};

// A slice header that the firmware completes for each slice: it copies prepared bits and writes
// what only it knows between them. The codecs have kinds of instructions of their own.
struct SliceHeaderTemplate {
  struct Instruction {
    u32 kind = 0;      // 0: the end
    u32 bitCount = 0;  // of a copy
  };

  u32 bits[16] = {};  // the first byte of each word is its highest
  Instruction instructions[16];
};
using HevcSliceHeaderTemplate = SliceHeaderTemplate;

}  // namespace roz
