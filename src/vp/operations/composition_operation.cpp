/*
 * Composes layers onto an output surface: the caller's counts are checked, each entry becomes a
 * request in the composer's list, and once all requests succeed one call draws that list over the
 * whole output.
 */
#include <cstring>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/family/gpu_variant.h"
#include "vp/compose/composer.h"
#include "vp/operations/operation_row.h"

namespace roz {
namespace {

// Puts the other surfaces onto the first one. The parameters: a reserved word, how many layers
// there are, and an entry for each of them.
Result Compose(const PipelineCall& call) {
  constexpr u32 kHeaderBytes = 8;
  const u32 count = call.GetWord(1);
  // The first surface is the output, so two layers need three surfaces and 8 + 2 *
  // sizeof(PcomStreamEntry) bytes.
  if (count > kMaxPcomStreams || count >= call.surfaces.size() ||
      call.parameterBytes < kHeaderBytes + count * sizeof(PcomStreamEntry)) {
    return kResultFailed;
  }
  VideoResource* const to = call.surfaces[0];
  const bool usesKernels = UsesComputePasses(*call.device->shell, kSetting_EnableOCLShaders);
  PcomComposer composer(usesKernels ? ComposeVariant::Kernels : ComposeVariant::Passes);
  PcomBltRequestList& layers = composer.GetRequestList(0);
  u32 result = kPcomOk;
  for (u32 i = 0; i < count && result == kPcomOk; ++i) {
    PcomStreamEntry entry;
    std::memcpy(static_cast<void*>(&entry), &call.parameters[2 + i * sizeof(entry) / sizeof(u32)],
                sizeof(entry));
    result = layers.CreatePcomBltRequest(call.device, call.surfaces[1 + i], entry);
  }
  composer.SetOutputFormat(u32(to->format));
  if (result == kPcomOk) {
    result =
        composer.ComposeFrame(call.device, to, FloatRect::FromSize(to->width, to->height), &layers);
  }
  // Reached after a failed request too, which is why the loop stops by its condition and doesn't
  // return.
  composer.Close(call.device);
  return result == kPcomOk ? kResultOk : kResultFailed;
}

// The row asks for the output and the two header words; Compose checks what depends on the count.
constexpr OperationRow kRows[] = {{204, 1, 8, Compose, {}, true}};

}  // namespace

std::span<const OperationRow> GetCompositionOperations() { return kRows; }

}  // namespace roz
