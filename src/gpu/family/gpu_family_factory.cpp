#include "gpu/family/gpu_family_factory.h"

#include <utility>

#include "capability/description/cap_eval_context.h"
#include "compute/kernel_library.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_context.h"
#include "core/device/device_shell.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "decode/kdx_decoder.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/commands/sampler_color_table.h"
#include "gpu/commands/thread_trace_controller.h"
#include "gpu/family/engine_params.h"
#include "gpu/family/family_features.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/gpu_address_heap.h"
#include "gpu/surfaces/family_surface.h"
#include "gpu/surfaces/overlay_plane.h"
#include "gpu/surfaces/surface_base.h"
#include "gpu/surfaces/surface_layout.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "vp/video_processor_caps.h"

namespace roz {

// --- Descriptions of the family

std::unique_ptr<GpuFamilyCaps> GpuFamilyFactory::CreateGpuFamilyCaps(DriverSettings* settings,
                                                                     PlatformInfo* platform) {
  if (settings == nullptr || platform == nullptr) {
    ROZ_LOG(kLogDecodeDevice);
    return nullptr;
  }
  return Make<GpuFamilyCaps>(variant, *settings, *platform);
}

std::unique_ptr<EngineParams> GpuFamilyFactory::CreateEngineParams() {
  return Make<EngineParams>(variant);
}

std::unique_ptr<FamilyFeatureDefaults> GpuFamilyFactory::CreateFamilyFeatureDefaults() {
  return Make<FamilyFeatureDefaults>(variant);
}

std::unique_ptr<FamilyFeatureFlags> GpuFamilyFactory::CreateFamilyFeatureFlags() {
  return Make<FamilyFeatureFlags>(variant);
}

std::unique_ptr<VideoProcessorCaps> GpuFamilyFactory::CreateVideoProcessorCaps() {
  const bool takesP010 = variant == GpuVariant::k130c || variant >= GpuVariant::k141a;
  return Make<VideoProcessorCaps>(takesP010);
}

std::unique_ptr<CapEvalContext> GpuFamilyFactory::CreateCapEvalContext() {
  return Make<CapEvalContext>(variant);
}

std::unique_ptr<RootObject> GpuFamilyFactory::CreateShellToken() {
  const bool hasToken = variant == GpuVariant::k135a || variant == GpuVariant::k135b ||
                        variant == GpuVariant::k135c || variant == GpuVariant::k142a ||
                        variant == GpuVariant::k142b;
  return hasToken ? Make<RootObject>() : nullptr;
}

// --- Commands, surfaces and memory

std::unique_ptr<CommandWriter> GpuFamilyFactory::CreateCommandWriter(
    std::unique_ptr<DeviceContext> context) {
  return Make<CommandWriter>(variant, std::move(context));
}

std::unique_ptr<RegisterProgrammer> GpuFamilyFactory::CreateRegisterProgrammer() {
  return Make<RegisterProgrammer>(variant);
}

std::unique_ptr<SamplerColorTable> GpuFamilyFactory::CreateSamplerColorTable() {
  return Make<SamplerColorTable>(variant);
}

std::unique_ptr<ThreadTraceController> GpuFamilyFactory::CreateThreadTraceController() {
  return Make<ThreadTraceController>(variant);
}

std::unique_ptr<SurfaceBase> GpuFamilyFactory::CreateSurfaceBase() {
  return Make<FamilySurface>(variant);
}

std::unique_ptr<SurfaceLayout> GpuFamilyFactory::CreateSurfaceLayout() {
  return Make<SurfaceLayout>(variant);
}

std::unique_ptr<OverlayPlane> GpuFamilyFactory::CreateOverlayPlane() {
  return Make<OverlayPlane>();
}

std::unique_ptr<GpuAddressHeap> GpuFamilyFactory::CreateGpuAddressHeap() {
  return Make<GpuAddressHeap>(variant);
}

// --- Engines

std::unique_ptr<KdxDecoder> GpuFamilyFactory::CreateKdxDecoder() { return Make<KdxDecoder>(); }

std::unique_ptr<ShaderEngine> GpuFamilyFactory::CreateShaderEngine() {
  return roz::CreateShaderEngine(variant);
}

std::unique_ptr<KnvKernelLibrary> GpuFamilyFactory::CreateKnvKernelLibrary() {
  return Make<KnvKernelLibrary>(GetKernelLibraryTables(variant));
}

std::unique_ptr<GpuFamilyFactory> CreateGpuFamilyFactory(DeviceShell& shell) {
  const AdapterDescription& adapter = shell.platform->adapter;
  GpuVariant variant;
  if (!ChooseGpuVariant(adapter.familyId, adapter.revisionId, &variant)) return nullptr;
  return Make<GpuFamilyFactory>(variant);
}

}  // namespace roz
