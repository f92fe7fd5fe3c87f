#include "vp/deinterlace/motion_adaptive_deinterlacer.h"

#include <optional>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/family/gpu_variant.h"
#include "vp/deinterlace/kernel_deinterlacer.h"

namespace roz {
namespace {

constexpr u32 kFilter = 29, kCaf7yFilter = 34;  // for traces

SurfaceBase* GetSurface(VideoResource* map) {
  return map != nullptr ? GetFramePlane(map, 0) : nullptr;
}

}  // namespace

MotionAdaptiveDeinterlacer::MotionAdaptiveDeinterlacer(MotionMethod method)
    : method_(method),
      lumaFrame_(method == MotionMethod::Ma2 ? DeinterlaceShader::Ma2LumaFrame
                                             : DeinterlaceShader::Caf7yFrame) {}

MotionAdaptiveDeinterlacer::~MotionAdaptiveDeinterlacer() {
  if (passes_.luma != nullptr) ROZ_LOG(kLogVideoProcess);
}

bool MotionAdaptiveDeinterlacer::TakesPicture(const PassFieldTable& fields) {
  if (fields.current == nullptr) return false;
  const VideoResource& picture = *fields.current->owner;
  return picture.IsNv12Family() || picture.format == ResourceFormat::YV12;
}

void MotionAdaptiveDeinterlacer::ReleaseResources(VideoDevice* device) {
  passes_ = {};
  MotionMapDeinterlacer::ReleaseResources(device);
  isReady_ = false;
}

bool MotionAdaptiveDeinterlacer::CheckLayoutFlags(VideoDevice* device) {
  return MotionMapDeinterlacer::CheckLayoutFlags(device) &&
         ShaderDeinterlacePass::IsAvailable(*device, DeinterlaceShader::Ma2ChromaFrame);
}

Result MotionAdaptiveDeinterlacer::Execute(VideoDevice* device, const PassFieldTable& fields,
                                           const FloatRect& rect, const FloatPoint* point,
                                           bool secondField) {
  std::optional<FilterProfileScope> outerScope;
  if (method_ == MotionMethod::Caf7y) outerScope.emplace(device, kCaf7yFilter);
  const FilterProfileScope scope(device, kFilter);
  return TakesPicture(fields) ? RunPasses(device, fields, rect, point, secondField, false)
                              : kResultFailed;
}

Result MotionAdaptiveDeinterlacer::UpdateMotionMaps(VideoDevice* device,
                                                    const PassFieldTable& fields,
                                                    const FloatRect& rect, const FloatPoint* point,
                                                    bool secondField) {
  return TakesPicture(fields) ? RunPasses(device, fields, rect, point, secondField, true)
                              : kResultOk;
}

Result MotionAdaptiveDeinterlacer::RunPasses(VideoDevice* device, const PassFieldTable& fields,
                                             const FloatRect& rect, const FloatPoint* point,
                                             bool secondField, bool onlyMaps) {
  const SurfacePlanes* const reference = singleSurface ? fields.outputFrame : fields.current;
  if (reference == nullptr) return kResultFailed;
  Result result = Prepare(device, *reference);
  if (result == kResultOk) result = CommitResources(device);
  if (result != kResultOk) return result;

  PassSurfaceSet maps;
  AddMaps(&maps, secondField);
  return RenderPlanes(
      fields, maps, rect, point,
      [&](u32 plane, const PassSurfaceSet& set, const FloatRect& planeRect, FloatPoint to) {
        if (onlyMaps) return UpdateMap(device, plane, set, planeRect, to, secondField);
        DeinterlacePass* const pass = GetPass(plane);
        return pass != nullptr ? pass->Render(device, set, planeRect, to, secondField)
                               : Result(kResultFailed);
      });
}

// The pass knows only maps of luma, so that of chroma takes their place. YV12 has none.
Result MotionAdaptiveDeinterlacer::UpdateMap(VideoDevice* device, u32 plane, PassSurfaceSet set,
                                             const FloatRect& rect, FloatPoint to,
                                             bool secondField) {
  if (plane != 0) {
    if (chromaMaps_[0] == nullptr) return kResultOk;
    set.surfaces[kPassLumaMap] = set.surfaces[kPassChromaMap];
    set.surfaces[kPassFrameLumaMap] = set.surfaces[kPassFrameChromaMap];
  }
  DeinterlacePass& pass = singleSurface ? motionMapFrame_ : *passes_.motionMap;
  return pass.Render(device, set, rect, to, secondField);
}

Result MotionAdaptiveDeinterlacer::Prepare(VideoDevice* device, const SurfacePlanes& reference) {
  if (isReady_ && FitsSource(reference)) return kResultOk;
  ReleaseResources(device);
  Result result = CreateResources(device, reference);
  if (result == kResultOk) result = CreatePasses(device, reference.owner->IsNv12Family());
  if (result != kResultOk) {
    ReleaseResources(device);
    return result;
  }
  isReady_ = true;
  return kResultOk;
}

Result MotionAdaptiveDeinterlacer::CreatePasses(VideoDevice* device, bool isNv12) {
  const bool isMa2 = method_ == MotionMethod::Ma2;
  passes_.luma =
      CreateDeinterlacePass(*device, isMa2 ? DeinterlaceShader::Ma2Luma : DeinterlaceShader::Caf7y);
  passes_.chroma = CreateDeinterlacePass(
      *device, isNv12 ? DeinterlaceShader::Ma2Chroma : DeinterlaceShader::Bob);
  passes_.motionMap = CreateDeinterlacePass(*device, DeinterlaceShader::MotionMap);
  return passes_.luma != nullptr && passes_.chroma != nullptr && passes_.motionMap != nullptr
             ? kResultOk
             : kResultFailed;
}

// Each parity has a map of its own, which its next field rewrites.
void MotionAdaptiveDeinterlacer::AddMaps(PassSurfaceSet* set, bool secondField) const {
  if (singleSurface) {
    set->surfaces[kPassFrameLumaMap] = GetSurface(lumaMaps_[0]);
    set->surfaces[kPassFrameChromaMap] = GetSurface(chromaMaps_[0]);
    return;
  }
  const u32 same = secondField ? 1 : 0, other = 1 - same;
  set->surfaces[kPassLumaMap] = GetSurface(lumaMaps_[same]);
  set->surfaces[kPassOtherLumaMap] = GetSurface(lumaMaps_[other]);
  set->surfaces[kPassChromaMap] = GetSurface(chromaMaps_[same]);
  set->surfaces[kPassOtherChromaMap] = GetSurface(chromaMaps_[other]);
}

// No pass writes the chroma planes of YV12 to a single surface.
DeinterlacePass* MotionAdaptiveDeinterlacer::GetPass(u32 plane) {
  if (!singleSurface) return plane == 0 ? passes_.luma.get() : passes_.chroma.get();
  if (plane == 0) return &lumaFrame_;
  return chromaMaps_[0] != nullptr ? &chromaFrame_ : nullptr;
}

std::unique_ptr<Deinterlacer> CreateMotionAdaptiveDeinterlacer(const VideoDevice& device,
                                                               MotionMethod method) {
  if (UsesComputePasses(*device.shell, kSetting_EnableOCLShaders)) {
    return Make<KernelDeinterlacer>(method);
  }
  return Make<MotionAdaptiveDeinterlacer>(method);
}

}  // namespace roz
