#pragma once

#include "core/forward.h"
#include "gpu/commands/packet_form.h"
#include "gpu/family/gpu_decoder.h"
#include "gpu/family/gpu_encoders.h"
#include "gpu/family/gpu_variant.h"
#include "gpu/surfaces/surface_form.h"

namespace roz {

struct ShaderEngineFamily;

struct RevisionRange {
  u32 first = 1, last = 0;  // none

  constexpr bool Contains(u32 revision) const { return first <= revision && revision <= last; }
};

// Which features the capability core of the later GPUs weighs against their costs; the latter are
// in capability/afs/decision_model.
enum class FeatureCosts : u8 { Few, FewOf142, All };

// Everything that is constant of a GPU. Whoever wants to know in what GPUs differ asks
// `device.shell->gpu`. A new GPU is a new row in gpus.cpp.
struct Gpu {
  GpuVariant variant;
  u32 family;
  RevisionRange revisions, moreRevisions = {};

  // How it is told what to do.
  PacketForm packets;
  SurfaceForm surfaces;
  const ShaderEngineFamily* shaders;
  HeapType programHeap = kHeapPreferInvisible;
  bool hasSwizzleModes = false;  // of surfaces, in place of tile modes

  // Which programs there are for pictures.
  bool hasKernels = false;         // compute kernels, beside the shaders
  bool hasHdrKernels = false;      // and those that take and put out 10 bits
  bool hasOnlyKernels = false;     // no shaders, but for a few that draw
  bool hasTemporalDenoise = true;  // and what finds flesh tones
  bool hasChromaCorrector = true;  // and the second frame-rate conversion; both with shaders
  bool warpsOneFrame = false;      // pictures are steadied one by one, where kernels do it

  GpuDecoder decoder;
  GpuKexEncoder kex;
  GpuXepEncoder xep;
  bool takesExternalEncoders = false;  // libraries that write the encoder's commands themselves

  // Memory, displays and power.
  bool hasLocalMemory = true;
  bool showsVideoSurfaces = true;  // the display hears where decoded pictures lie
  bool hasUnderlays = false;       // surfaces that the display shows below the desktop
  bool hasPowerContexts = false;   // each engine may ask for clocks
  bool hasFourthClock = false;     // which video engines ask for in place of the third
  bool choosesOwnClocks = false;   // nobody asks
  bool needsHevcClocks = false;    // its HEVC encoder asks for higher ones
  RevisionRange needingEncoderClocks = {40, 49};     // revisions on which all encoders do
  RevisionRange decodingAtFixedClocks = {110, ~0u};  // and then nobody asks for others

  // Capabilities.
  FeatureCosts featureCosts = FeatureCosts::Few;
  bool tellsSustainedClocks = false;    // the driver does; elsewhere the highest ones count
  bool enhancesByItself = true;         // in Direct3D 11, also if the application asks for nothing
  bool usesSimpleCapabilities = false;  // the simpler of the two capability cores
};

const Gpu& GetGpu(GpuVariant);
const Gpu* FindGpu(u32 family, u32 revision);  // null: no such GPU

}  // namespace roz
