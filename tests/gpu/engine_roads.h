#pragma once

#include <memory>

#include "gpu/family/gpu_variant.h"
#include "tests/gpu/encoder_sessions.h"
#include "tests/gpu/frame_roads.h"

namespace roz {

// What an application does with each frame, so that several engines have work at the same time.
struct EngineActivity {
  u32 videos = 1;                                                   // that are decoded
  enum Showing : u32 { kHidden, kDrawn, kCopied } shows = kHidden;  // each; copies are the host's
  enum Source : u32 { kNothing, kVideo, kCamera } encodes = kNothing;
  EngineTimes times;
};

std::unique_ptr<FrameRoad> MakeEngineRoad9(GpuVariant, const EngineActivity&, EncoderSession::Type);
std::unique_ptr<FrameRoad> MakeEngineRoad11(GpuVariant, const EngineActivity&,
                                            EncoderSession::Type);

}  // namespace roz
