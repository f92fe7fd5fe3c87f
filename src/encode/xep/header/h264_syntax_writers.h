#pragma once

#include "encode/xep/firmware/firmware_records.h"
#include "encode/xep/header/rbsp_bit_writer.h"
#include "encode/xep/session/h264_parameters.h"

namespace roz {

// Whole units with their start codes. They answer their size in bytes.
u32 WriteH264Sps(const H264SequenceBlock& sequence, ByteSink& sink);
u32 WriteH264Pps(const H264SequenceBlock& sequence, ByteSink& sink);
u32 WriteH264Aud(u32 codingType, ByteSink& sink);
u32 WriteH264PrefixNal(bool isIdr, bool isReference, u32 temporalId, ByteSink& sink);

struct H264SliceHeaderParams {
  u32 codingType = 0;  // 0 intra, 1 and 2 predicted
  u32 field = 0;       // 0 frame, 1 top, 2 bottom
  bool isIdr = false, isReference = false;
  u32 frameNumber = 0, idrPictureId = 0;

  bool hasPictureOrderCount = false;
  u32 log2MaxPocLsbMinus4 = 0, pictureOrderCount = 0;

  // The picture that list 0 begins with, when it isn't the one before.
  bool refersToLongTerm = false;
  u32 longTermPictureNumber = 0;
  u32 reorderingDistance = 0;  // of a short-term one, less 1; 0: none

  // What becomes of the references.
  i32 releaseDistance = -1;  // of a short-term one that goes, less 1; negative: none
  bool becomesLongTerm = false;
  u32 longTermIndex = 0;
  u32 longTermIndexLimit = 0;  // 0: stays

  bool cabac = false;
  u32 cabacInitMode = 0;
  bool deblockingDisabled = false;
  i32 deblockingOffsetA = 0, deblockingOffsetB = 0;
};

// Leaves out the slice's place and quantiser, which the firmware writes.
SliceHeaderTemplate WriteH264SliceHeader(const H264SliceHeaderParams& params);

u32 ComputeLog2MaxPocLsbMinus4(u32 bPictureCount);

}  // namespace roz
