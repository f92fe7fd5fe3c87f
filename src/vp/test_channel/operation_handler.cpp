/*
 * Looks up the table row for an operation number, holds the caller's surfaces and parameters
 * against it and runs the row's function. The state of the GPU and a setting take part in the
 * choice, so one number can lead to different functions. Parameters are checked first because a
 * matrix may be made from them, then the surfaces. The function runs only if both suffice, and
 * only its success finishes the frame.
 */
#include "vp/test_channel/operation_handler.h"

#include <algorithm>
#include <optional>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/color_conversion.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"

namespace roz {
namespace {

// While it exists, samplers take single texels whatever a draw asks for.
class PointSampling {
 public:
  explicit PointSampling(VideoDevice* device)
      : options_(device->bltProfilingOptions), before_(options_.profiling) {
    constexpr u32 kNoFilter = 2;
    options_.profiling |= kNoFilter;
  }
  ~PointSampling() { options_.profiling = before_; }
  PointSampling(const PointSampling&) = delete;

 private:
  // Must stay declared ahead of before_, whose initializer reads through it.
  BltProfilingOptions& options_;
  const u32 before_;
};

bool IsMet(const OperationRow::Options& options, const VideoDevice& device) {
  const Gpu& gpu = *device.shell->gpu;
  if (options.needed != nullptr && !(gpu.*options.needed)) return false;
  if (options.condition == OperationCondition::Always) return true;
  return device.GetSettingValue(kSetting_EnableOCLShaders) == 1 &&
         (options.condition == OperationCondition::PrefersKernels || gpu.hasOnlyKernels);
}

bool HasParameters(const OperationRow& row, const OperationCall& call) {
  return row.parameterBytes == 0 ||
         (call.parameters != nullptr && call.parameterBytes >= row.parameterBytes);
}

bool HasSurfaces(const OperationRow& row, const OperationCall& call) {
  if (row.surfaceCount == 0) return true;
  const OperationRow::Options& options = row.options;
  const size_t count = call.surfaces.size();
  // With mostSurfaces at 0 the maximum is surfaceCount itself: a row with 2 and 0 takes exactly 2
  // surfaces, one with 2 and 4 takes 2 to 4.
  const bool areTooMany = options.mostSurfaces != OperationRow::kAnyNumber &&
                          count > std::max(row.surfaceCount, options.mostSurfaces);
  if (count < row.surfaceCount || areTooMany) return false;
  for (u32 i = 0; i < count; ++i) {
    if (call.surfaces[i] == nullptr) return false;
    // Bit i stands for surface i, so 0b10 asks for a second plane of surface 1 alone. Surfaces
    // from 16 on have no bit and need just their first plane; the test of i also keeps the shift
    // within the width of the integer.
    const auto isMarked = [i](u16 surfaces) { return i < 16 && (surfaces >> i & 1) != 0; };
    const u32 lastPlane = isMarked(options.threePlanes) ? 2 : isMarked(options.twoPlanes) ? 1 : 0;
    if (!options.takesFields && call.GetPlane(i, lastPlane) == nullptr) return false;
  }
  return true;
}

std::optional<ColorConversionMatrix> MakeMatrix(OperationMatrix kind, const OperationCall& call) {
  constexpr u32 kProcAmp = 12, kMatrixId = 17;
  switch (kind) {
    case OperationMatrix::None:
      return std::nullopt;
    case OperationMatrix::FromBt601:
      return ColorConversionMatrix(call.device, kMatrixFromBt601, nullptr, true, false);
    case OperationMatrix::FromBt709Full:
      return ColorConversionMatrix(call.device, kMatrixFromBt709ToStudio, nullptr, true, false);
    default: {
      f32 procAmp[4];
      for (u32 i = 0; i < 4; ++i) procAmp[i] = call.GetFloat(kProcAmp + i);
      const bool isOnlyCallers = kind == OperationMatrix::OnlyCallers;
      return ColorConversionMatrix(call.device, TruncateTo<u32>(call.GetFloat(kMatrixId)), procAmp,
                                   !isOnlyCallers, isOnlyCallers);
    }
  }
}

}  // namespace

const OperationRow* VpOperationHandler::FindRow(const VideoDevice& device, u32 operation) const {
  for (const auto rows : {GetColorOperations(), GetNoiseOperations(), GetFieldOperations(),
                          GetMotionOperations(), GetScalingOperations(), GetConversionOperations(),
                          GetCompositionOperations(), GetHdrOperations(), GetKernelOperations()}) {
    // The first row that holds wins, so a conditional row has to stand ahead of its fallback with
    // the same number.
    const auto row = std::ranges::find_if(rows, [&](const OperationRow& candidate) {
      return candidate.id == operation && IsMet(candidate.options, device);
    });
    if (row != rows.end()) return &*row;
  }
  return nullptr;
}

Result VpOperationHandler::PerformOperation(VideoDevice* device, u32 operation, u32 count,
                                            VideoResource* const* surfaces, u32* parameters,
                                            u32 parameterBytes) {
  if (device == nullptr || (count != 0 && surfaces == nullptr)) return kResultFailed;
  OperationCall call = {device, operation, {surfaces, count}, parameters, parameterBytes};
  const OperationRow* const row = FindRow(*device, operation);
  if (row == nullptr || !HasParameters(*row, call)) {
    ROZ_LOG(kLogVideoProcess);
    return kResultFailed;
  }
  // Has to wait for HasParameters, since the callers' kinds read up to parameter 17, which ends at
  // byte 72.
  const std::optional<ColorConversionMatrix> matrix = MakeMatrix(row->options.matrix, call);
  Result result = kResultFailed;
  if (HasSurfaces(*row, call)) {
    // Lives until row->run has returned; the end of the block then restores the old sampling, on
    // failure too.
    std::optional<PointSampling> pointSampling;
    if (row->options.samplesPoints) pointSampling.emplace(device);
    call.matrix = matrix.has_value() ? &*matrix : nullptr;
    result = row->run(call);
  }
  // Comes after the run because these twelve values overwrite parameters 0 to 11, where the row's
  // function may still read its rectangles. To repeat a call, a caller has to fill them in again.
  if (matrix.has_value()) {
    f32 rows[12];
    matrix->GetWithScaledOffsets(rows);
    std::ranges::transform(rows, parameters, [](f32 value) { return std::bit_cast<u32>(value); });
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogVideoProcess);
    return result;
  }
  device->GetWriter(kEngineMain)->FinishFrame(device);
  return kResultOk;
}

}  // namespace roz
