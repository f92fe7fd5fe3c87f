/*
 * Finds the row for an operation number, checks the call against it and runs its function. The
 * tables are searched in order, and those of a higher set than the handler's are skipped. Where no
 * row is found or its condition isn't met, the shader pipeline gets the call instead. The frame is
 * finished only after success.
 */
#include "vp/operations/operation_handler.h"

#include <algorithm>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu_family_factory.h"

namespace roz {
namespace {

// Both kernel conditions need the setting at exactly 1; the stricter one also needs a GPU variant
// that isn't ordered before k143a.
bool IsMet(OperationCondition condition, const VideoDevice& device) {
  if (condition == OperationCondition::Always) return true;
  return device.GetSettingValue(kSetting_EnableOCLShaders) == 1 &&
         (condition == OperationCondition::PrefersKernels ||
          device.shell->factory->variant >= GpuVariant::k143a);
}

bool HasAll(const OperationRow& row, const PipelineCall& call) {
  const size_t count = call.surfaces.size();
  // The count must match exactly unless the row takes more.
  if (count < row.surfaceCount || (count > row.surfaceCount && !row.takesMoreSurfaces)) {
    return false;
  }
  // Rows that ask for no bytes accept a null pointer.
  if (row.parameterBytes != 0 &&
      (call.parameters == nullptr || call.parameterBytes < row.parameterBytes)) {
    return false;
  }
  return std::ranges::all_of(call.surfaces, [&](VideoResource* surface) {
    return surface != nullptr && (row.takesFields || surface->GetPlaneSet(kFrame) != nullptr);
  });
}

}  // namespace

const OperationRow* VpOperationHandler::FindRow(const VideoDevice& device, u32 operation) const {
  const struct {
    std::span<const OperationRow> rows;
    OperationSet set = OperationSet::Base;
  } kTables[] = {{GetKernelOperations()},
                 {GetPictureOperations()},
                 {GetConstantOperations()},
                 {GetScalingOperations()},
                 {GetCompositionOperations()},
                 {GetPlaneOperations(), OperationSet::Compute},
                 {GetHdrOperations(), OperationSet::Hdr}};
  for (const auto& table : kTables) {
    if (table.set > set_) continue;
    const auto row = std::ranges::find(table.rows, operation, &OperationRow::id);
    // The first match ends the search: an unmet condition gives null, even if a later table had
    // the same number.
    if (row != table.rows.end()) return IsMet(row->condition, device) ? &*row : nullptr;
  }
  return nullptr;
}

Result VpOperationHandler::PerformOperation(VideoDevice* device, u32 operation, u32 count,
                                            VideoResource* const* surfaces, u32* parameters,
                                            u32 parameterBytes) {
  constexpr u32 kReserved = 117;  // the program exists, but only filters run it
  if (device == nullptr || operation == kReserved || (count != 0 && surfaces == nullptr)) {
    return kResultFailed;
  }
  const PipelineCall call = {device, operation, {surfaces, count}, parameters, parameterBytes};
  const OperationRow* const row = FindRow(*device, operation);
  // Has to come before the run, as the functions of the rows rely on the counts checked here.
  if (row != nullptr && !HasAll(*row, call)) {
    ROZ_LOG(kLogVideoProcess);
    return kResultFailed;
  }
  const Result result = row != nullptr ? row->run(call) : ShaderPipeline::Run(call);
  if (result == kResultOk) device->GetWriter(kEngineMain)->FinishFrame(device);
  return result;
}

}  // namespace roz
