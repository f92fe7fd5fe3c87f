#include "shader/pipeline/shader_pipeline.h"

#include <algorithm>
#include <optional>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/commands/command_writer.h"
#include "shader/pipeline/pipeline_rows.h"
#include "shader/pipeline/point_sampling.h"

namespace roz {
namespace {

const PipelineRow* FindRow(u32 operation) {
  for (const auto rows : {GetPipelineStages(), GetPipelineDraws()}) {
    const auto row = std::ranges::find(rows, operation, &PipelineRow::id);
    if (row != rows.end()) return &*row;
  }
  return nullptr;
}

bool HasParameters(const PipelineRow& row, const PipelineCall& call) {
  return row.parameterBytes == 0 ||
         (call.parameters != nullptr && call.parameterBytes >= row.parameterBytes);
}

bool HasSurfaces(const PipelineRow& row, const PipelineCall& call) {
  if (row.surfaceCount == 0) return true;
  const PipelineRow::Options& options = row.options;
  const size_t count = call.surfaces.size();
  if (count < row.surfaceCount || count > std::max(row.surfaceCount, options.mostSurfaces)) {
    return false;
  }
  for (u32 i = 0; i < count; ++i) {
    if (call.surfaces[i] == nullptr) return false;
    const u32 lastPlane = (options.threePlanes >> i & 1) != 0 ? 2 : options.twoPlanes >> i & 1;
    if (!options.takesFields && call.GetPlane(i, lastPlane) == nullptr) return false;
  }
  return true;
}

std::optional<ColorConversionMatrix> MakeMatrix(PipelineMatrix kind, const PipelineCall& call) {
  constexpr u32 kProcAmp = 12, kMatrixId = 17;
  switch (kind) {
    case PipelineMatrix::None:
      return std::nullopt;
    case PipelineMatrix::FromBt601:
      return ColorConversionMatrix(call.device, kMatrixFromBt601, nullptr, true, false);
    case PipelineMatrix::FromBt709Full:
      return ColorConversionMatrix(call.device, kMatrixFromBt709ToStudio, nullptr, true, false);
    default: {
      f32 procAmp[4];
      for (u32 i = 0; i < 4; ++i) procAmp[i] = call.GetFloat(kProcAmp + i);
      const bool isOnlyCallers = kind == PipelineMatrix::OnlyCallers;
      return ColorConversionMatrix(call.device, TruncateTo<u32>(call.GetFloat(kMatrixId)), procAmp,
                                   !isOnlyCallers, isOnlyCallers);
    }
  }
}

}  // namespace

Result ShaderPipeline::Run(const PipelineCall& call) {
  const PipelineRow* const row = FindRow(call.operation);
  if (row == nullptr || call.device == nullptr || !HasParameters(*row, call)) {
    ROZ_LOG(kLogVideoProcess);
    return kResultFailed;
  }
  const std::optional<ColorConversionMatrix> matrix = MakeMatrix(row->options.matrix, call);
  Result result = kResultFailed;
  if (HasSurfaces(*row, call)) {
    std::optional<PointSampling> pointSampling;
    if (row->options.samplesPoints) pointSampling.emplace(call.device);
    result = row->run({call, matrix.has_value() ? &*matrix : nullptr});
  }
  if (matrix.has_value()) {
    f32 rows[12];
    matrix->GetWithScaledOffsets(rows);
    std::ranges::transform(rows, call.parameters,
                           [](f32 value) { return std::bit_cast<u32>(value); });
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogVideoProcess);
    return result;
  }
  call.device->GetWriter(kEngineMain)->FinishFrame(call.device);
  return kResultOk;
}

}  // namespace roz
