/*
 * Turns one field into a whole picture, plane by plane, with shaders taken from a table row that
 * the method given at construction selects. GatherViews collects as many neighbouring fields as
 * that row asks for; Execute then draws plane 0 with the method's own pass and the other planes
 * with Bob. Between calls it keeps its passes but no picture data.
 */
#include "vp/deinterlace/field_deinterlacer.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "diagnostics/profile_scopes.h"
#include "vp/deinterlace/motion_map_deinterlacer.h"
#include "vp/deinterlace/shader_deinterlace_pass.h"

namespace roz {
namespace {

struct Method {
  u32 filter, kernelFilter;  // for traces
  // Used for plane 0 alone: `luma` for the pass kept between calls, `lumaFrame` when writing to a
  // single surface.
  DeinterlaceShader luma, lumaFrame;
  FieldReach reach;
  bool takesRgb;
};

constexpr Method kMethods[] = {  // by FieldMethod
    {21, 63, DeinterlaceShader::Bob, DeinterlaceShader::BobFrame, {0, 0}, true},
    {20, 64, DeinterlaceShader::Ma1, DeinterlaceShader::Ma1Frame, {1, 0}, false}};

// A range test, so it holds only while the video formats stay together in the enum.
bool IsVideo(ResourceFormat format) {
  return format >= ResourceFormat::NV12Tiled && format <= ResourceFormat::UYVY;
}

}  // namespace

// Logs if passes are still held, that is, if ReleaseResources did not follow the last Execute.
FieldDeinterlacer::~FieldDeinterlacer() {
  if (lumaPass_ != nullptr) ROZ_LOG(kLogVideoProcess);
}

void FieldDeinterlacer::ReleaseResources(VideoDevice*) {
  lumaPass_.reset();
  otherPass_.reset();
}

bool FieldDeinterlacer::CheckLayoutFlags(VideoDevice* device) {
  return !usesKernels_ && UsesTiledNv12(*device) &&
         ShaderDeinterlacePass::IsAvailable(*device, kMethods[u32(method_)].lumaFrame);
}

void FieldDeinterlacer::GatherViews(PassFieldTable* out, VideoResource* output,
                                    const StreamDesc& streams) {
  GatherFieldViews(out, output, streams, kMethods[u32(method_)].reach, singleSurface);
}

// Makes both passes or neither, which is why testing lumaPass_ alone is enough. After a failure
// the next Execute tries again.
Result FieldDeinterlacer::CreatePasses(VideoDevice* device) {
  if (lumaPass_ != nullptr) return kResultOk;
  lumaPass_ = CreateDeinterlacePass(*device, kMethods[u32(method_)].luma);
  otherPass_ = CreateDeinterlacePass(*device, DeinterlaceShader::Bob);
  if (lumaPass_ != nullptr && otherPass_ != nullptr) return kResultOk;
  ReleaseResources(device);
  return kResultFailed;
}

Result FieldDeinterlacer::Execute(VideoDevice* device, const PassFieldTable& fields,
                                  const FloatRect& rect, const FloatPoint* point,
                                  bool secondField) {
  const Method& method = kMethods[u32(method_)];
  const FilterProfileScope scope(device, usesKernels_ ? method.kernelFilter : method.filter);
  if (fields.current == nullptr) return kResultFailed;
  // Ma1 refuses RGB pictures here, before any pass is made.
  if (!method.takesRgb && !IsVideo(fields.current->owner->format)) return kResultFailed;
  const Result result = CreatePasses(device);
  if (result != kResultOk) return result;

  ShaderDeinterlacePass lumaFrame(method.lumaFrame), otherFrame(DeinterlaceShader::BobFrame);
  return RenderPlanes(
      fields, {}, rect, point,
      [&](u32 plane, const PassSurfaceSet& set, const FloatRect& planeRect, FloatPoint to) {
        DeinterlacePass& luma = singleSurface ? lumaFrame : *lumaPass_;
        DeinterlacePass& other = singleSurface ? otherFrame : *otherPass_;
        return (plane == 0 ? luma : other).Render(device, set, planeRect, to, secondField);
      });
}

}  // namespace roz
