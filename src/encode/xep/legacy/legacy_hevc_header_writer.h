#pragma once

#include "encode/xep/header/context_buffer.h"
#include "encode/xep/header/hevc_picture_order.h"
#include "encode/xep/header/rbsp_bit_writer.h"

namespace roz {

class LegacyHevcTask;

enum class LegacyHevcHeader : u32 { Vps, Sps, Pps };

// A whole unit with its start code. Answers its size in bytes.
u32 WriteLegacyHevcHeader(LegacyHevcHeader header, const HevcHeaderParameters& parameters,
                          ByteSink& sink);

// Decides to which pictures each one refers, and writes what stands before its data. The decoded
// pictures lie in a buffer of its own.
class LegacyHevcHeaderWriter {
 public:
  Result WriteParameterSets(VideoDevice* device, const HevcHeaderParameters& parameters);  // once
  Result Process(VideoDevice* device, LegacyHevcTask& task);
  void Release(VideoDevice* device) { context_.Release(device); }

 private:
  Result CreateContextBuffer(VideoDevice* device);
  void WriteHeaders(LegacyHevcTask& task, const HevcPicturePlan& plan) const;
  Result WriteSlices(LegacyHevcTask& task, const HevcPicturePlan& plan) const;
  void Place(LegacyHevcTask& task, const HevcPicturePlan& plan) const;

  HevcHeaderParameters parameters_;
  HevcPictureOrder order_;
  HevcPictureOrder lastOrder_;  // without the last picture, in case it is lost
  u32 lastTask_ = 0;

  ContextBuffer context_;
  ContextSlot extra_;
  bool hasSecondSet_ = false;
};

}  // namespace roz
