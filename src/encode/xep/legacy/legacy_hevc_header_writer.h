#pragma once

#include "core/forward.h"
#include "encode/h264/rbsp_bit_writer.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class LegacyHevcTask;

enum class LegacyHevcHeader : u32 { Vps, Sps, Pps };

// A whole unit with its start code. Answers its size in bytes.
u32 WriteLegacyHevcHeader(LegacyHevcHeader header, const HevcHeaderParameters& parameters,
                          ByteSink& sink);

// Decides to which pictures each one refers, and writes what stands before its data.
class LegacyHevcHeaderWriter {
 public:
  Result WriteParameterSets(VideoDevice* device, const HevcHeaderParameters& parameters);  // once
  Result Process(VideoDevice* device, LegacyHevcTask& task);
  void Release(VideoDevice* device);
};

}  // namespace roz
