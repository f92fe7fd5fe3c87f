#pragma once

#include "encode/xep/header/h264_header_writer_base.h"

namespace roz {

class XepGenerationFactory;

// Interlaced pictures, coded as fields. A field refers to the nearest one before it that has its
// parity or is an IDR picture. Their headers go out with the data, not through the firmware.
class H264HeaderWriter : public H264HeaderWriterBase {
 public:
  explicit H264HeaderWriter(XepGenerationFactory& generation) : H264HeaderWriterBase(generation) {}

  Result Initialize(VideoDevice* device, const H264HeaderParameters& parameters,
                    bool usesMotionAreas) override;

 private:
  static constexpr u32 kSlotCount = 4;

  struct Slot {
    u32 codingType = 0;
    u32 field = 0;
    bool isIdr = false;
    u32 pictureOrderCount = 0;
  };

  struct State {
    Slot slots[kSlotCount];  // a ring
    u32 slot = 0;

    bool isIdrRequested = true;  // waits for the first field of a frame
    bool areHeadersDue = false;  // with it
    u32 fieldCount = 0;          // since the last IDR picture
    u32 pictureCount = 0;
    u32 lastIdrTime = 0;
    u16 idrPictureId = 0;
  };

  Result ProcessPicture(VideoDevice* device, XepH264PictureRequest& request) override;
  void PlanField(State& state, XepH264PictureRequest& request) const;
  static const Slot* FindReference(const State& state);
  Result WriteHeaders(State& state, XepH264PictureRequest& request) const;

  State state_;
};

}  // namespace roz
