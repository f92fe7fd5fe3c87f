#include "gpu/family/gpu_family_factory.h"

#include <new>
#include <utility>

#include "capability/description/cap_eval_context.h"
#include "compute/kernel_library.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_context.h"
#include "core/device/device_shell.h"
#include "core/first_form.h"
#include "core/root_object.h"
#include "decode/kdx_decoder.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/commands/sampler_color_table.h"
#include "gpu/commands/thread_trace_controller.h"
#include "gpu/family/engine_params.h"
#include "gpu/family/family_features.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/family/gpu_variant.h"
#include "gpu/gpu_address_heap.h"
#include "gpu/surfaces/overlay_plane.h"
#include "gpu/surfaces/surface_base.h"
#include "gpu/surfaces/surface_layout.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/operations/picture_draws.h"
#include "shader/passes/deinterlace_pass.h"
#include "shader/passes/deinterlace_stage.h"
#include "shader/passes/multi_stage_shader_pass.h"
#include "shader/passes/overlay_blend_pass.h"
#include "shader/passes/shader_denoise_filter.h"
#include "shader/passes/temporal_mix_pass.h"
#include "vp/compose/composer.h"
#include "vp/convert/bicubic_scaler.h"
#include "vp/convert/chroma_lut_filter.h"
#include "vp/enhance/adaptivity/ha_container.h"
#include "vp/enhance/cadence_detection_filter.h"
#include "vp/enhance/denoise_strength_estimator.h"
#include "vp/enhance/detail_enhance_v2.h"
#include "vp/enhance/mnr_filter_v1.h"
#include "vp/enhance/motion/frc_base.h"
#include "vp/enhance/two_pass_shader_filter.h"
#include "vp/kernels/gamma_pass.h"
#include "vp/kernels/pass_interfaces.h"
#include "vp/legacy/color/legacy_color_enhance.h"
#include "vp/legacy/contrast/dynamic_contrast_filter.h"
#include "vp/legacy/contrast/histogram_contrast_filter.h"
#include "vp/legacy/enhance/chroma_corrector_filter.h"
#include "vp/legacy/enhance/field_window_filter.h"
#include "vp/legacy/enhance/legacy_detail_enhance.h"
#include "vp/legacy/enhance/multi_scale_detail_filter.h"
#include "vp/legacy/enhance/temporal_denoise_filter.h"
#include "vp/legacy/extension_operation_handler.h"
#include "vp/legacy/k100_video_process.h"
#include "vp/legacy/stabilisation/camera_shake_filter.h"
#include "vp/legacy/stabilisation/motion_statistics_filter.h"
#include "vp/legacy/yuy2_input_converter.h"
#include "vp/operations/operation_handler.h"
#include "vp/passes/compute_pass_cache.h"
#include "vp/passes/silver_dc_filter.h"
#include "vp/passes/warp_fuse_pass.h"
#include "vp/scale/scaling_operation.h"
#include "vp/video_processor_caps.h"

namespace roz {

GpuFamilyFactory::GpuFamilyFactory(GpuVariant first) : variant(first) {}

std::unique_ptr<KdxDecoder> GpuFamilyFactory::CreateKdxDecoder() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<KdxDecoder>(new (std::nothrow) KdxDecoder);
}

std::unique_ptr<GpuFamilyCaps> GpuFamilyFactory::CreateGpuFamilyCaps(DriverSettings*,
                                                                     PlatformInfo*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<GpuFamilyCaps>(new (std::nothrow) GpuFamilyCaps);
}

std::unique_ptr<K100VideoProcess> GpuFamilyFactory::CreateK100VideoProcess() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<K100VideoProcess>(new (std::nothrow) K100VideoProcess);
}

std::unique_ptr<VideoProcessorCaps> GpuFamilyFactory::CreateVideoProcessorCaps() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<VideoProcessorCaps>(new (std::nothrow) VideoProcessorCaps);
}

std::unique_ptr<DeinterlaceStage> GpuFamilyFactory::CreateDeinterlaceStage() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<DeinterlaceStage>(new (std::nothrow) DeinterlaceStage);
}

std::unique_ptr<SurfaceBase> GpuFamilyFactory::CreateSurfaceBase() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<SurfaceBase>(new (std::nothrow) SurfaceBase);
}

std::unique_ptr<CommandWriter> GpuFamilyFactory::CreateCommandWriter(
    std::unique_ptr<DeviceContext> context) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<CommandWriter>(new (std::nothrow)
                                            CommandWriter(variant, std::move(context)));
}

std::unique_ptr<FieldWindowFilter> GpuFamilyFactory::CreateFieldWindowFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<FieldWindowFilter>(new (std::nothrow) FieldWindowFilter);
}

std::unique_ptr<CadenceDetectionFilter> GpuFamilyFactory::CreateCadenceDetectionFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<CadenceDetectionFilter>(new (std::nothrow) CadenceDetectionFilter);
}

std::unique_ptr<BicubicScaler> GpuFamilyFactory::CreateBicubicScaler(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<BicubicScaler>(new (std::nothrow) BicubicScaler);
}

std::unique_ptr<LegacyDetailEnhance> GpuFamilyFactory::CreateLegacyDetailEnhance() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<LegacyDetailEnhance>(new (std::nothrow) LegacyDetailEnhance);
}

std::unique_ptr<ShaderEngine> GpuFamilyFactory::CreateShaderEngine() {
  return roz::CreateShaderEngine(variant);
}

std::unique_ptr<KnvKernelLibrary> GpuFamilyFactory::CreateKnvKernelLibrary() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<KnvKernelLibrary>(new (std::nothrow)
                                               KnvKernelLibrary(GetKernelLibraryTables(variant)));
}

std::unique_ptr<SubstreamBlendPass> GpuFamilyFactory::CreateSubstreamBlendPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<SubstreamBlendPass>(new (std::nothrow) SubstreamBlendPass);
}

std::unique_ptr<ShaderDenoiseFilter> GpuFamilyFactory::CreateShaderDenoiseFilter(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ShaderDenoiseFilter>(new (std::nothrow) ShaderDenoiseFilter);
}

std::unique_ptr<ProcAmpPass> GpuFamilyFactory::CreateProcAmpPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ProcAmpPass>(new (std::nothrow) ProcAmpPass);
}

std::unique_ptr<ChromaLutFilter> GpuFamilyFactory::CreateChromaLutFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ChromaLutFilter>(new (std::nothrow) ChromaLutFilter);
}

std::unique_ptr<LegacyColorEnhance> GpuFamilyFactory::CreateLegacyColorEnhance() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<LegacyColorEnhance>(new (std::nothrow) LegacyColorEnhance);
}

std::unique_ptr<HaContainer> GpuFamilyFactory::CreateHaContainer() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<HaContainer>(new (std::nothrow) HaContainer);
}

std::unique_ptr<OverlayBlendPass> GpuFamilyFactory::CreateOverlayBlendPass() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<OverlayBlendPass>(new (std::nothrow) OverlayBlendPass);
}

std::unique_ptr<ScalingOperation> GpuFamilyFactory::CreateScalingOperation() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ScalingOperation>(new (std::nothrow) ScalingOperation);
}

std::unique_ptr<HistogramContrastFilter> GpuFamilyFactory::CreateHistogramContrastFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<HistogramContrastFilter>(new (std::nothrow) HistogramContrastFilter);
}

std::unique_ptr<DynamicContrastFilter> GpuFamilyFactory::CreateDynamicContrastFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<DynamicContrastFilter>(new (std::nothrow) DynamicContrastFilter);
}

std::unique_ptr<YuvConverter> GpuFamilyFactory::CreateYuvConverter(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<OverlayPlane> GpuFamilyFactory::CreateOverlayPlane() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<OverlayPlane>(new (std::nothrow) OverlayPlane);
}

std::unique_ptr<VpOperationHandler> GpuFamilyFactory::CreateVpOperationHandler() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<VpOperationHandler>(new (std::nothrow) VpOperationHandler);
}

std::unique_ptr<ExtensionOperationHandler> GpuFamilyFactory::CreateExtensionOperationHandler() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ExtensionOperationHandler>(new (std::nothrow) ExtensionOperationHandler);
}

std::unique_ptr<PcomComposer> GpuFamilyFactory::CreatePcomComposer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<PcomComposer>(new (std::nothrow) PcomComposer(ComposeVariant::Kernels));
}

std::unique_ptr<SurfaceLayout> GpuFamilyFactory::CreateSurfaceLayout() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<SurfaceLayout>(new (std::nothrow) SurfaceLayout);
}

std::unique_ptr<SubstreamBlendCscPass> GpuFamilyFactory::CreateSubstreamBlendCscPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<SubstreamBlendCscPass>(new (std::nothrow) SubstreamBlendCscPass);
}

std::unique_ptr<TemporalMixPass> GpuFamilyFactory::CreateTemporalMixPass() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<TemporalMixPass>(new (std::nothrow) TemporalMixPass);
}

std::unique_ptr<DetailEnhancePass> GpuFamilyFactory::CreateDetailEnhancePass() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<DetailEnhancePass>(new (std::nothrow) DetailEnhancePass);
}

std::unique_ptr<MultiStageShaderPass> GpuFamilyFactory::CreateMultiStageShaderPass() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<MultiStageShaderPass>(new (std::nothrow) MultiStageShaderPass);
}

std::unique_ptr<ComposeViewsPass> GpuFamilyFactory::CreateComposeViewsPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ComposeViewsPass>(new (std::nothrow) ComposeViewsPass);
}

std::unique_ptr<AnaglyphPass> GpuFamilyFactory::CreateAnaglyphPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<AnaglyphPass>(new (std::nothrow) AnaglyphPass);
}

std::unique_ptr<MotionStatisticsFilter> GpuFamilyFactory::CreateMotionStatisticsFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<MotionStatisticsFilter>(new (std::nothrow) MotionStatisticsFilter);
}

std::unique_ptr<BlockMatchShader> GpuFamilyFactory::CreateBlockMatchShader() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<BlockMatchShader>(new (std::nothrow) BlockMatchShader);
}

std::unique_ptr<WarpFusePass> GpuFamilyFactory::CreateWarpFusePass() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<WarpFusePass>(new (std::nothrow) WarpFusePass);
}

std::unique_ptr<CameraShakeFilter> GpuFamilyFactory::CreateCameraShakeFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<CameraShakeFilter>(new (std::nothrow) CameraShakeFilter);
}

std::unique_ptr<TwoPassShaderFilter> GpuFamilyFactory::CreateTwoPassShaderFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<TwoPassShaderFilter>(new (std::nothrow) TwoPassShaderFilter);
}

std::unique_ptr<RegisterProgrammer> GpuFamilyFactory::CreateRegisterProgrammer() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<RegisterProgrammer>(new (std::nothrow) RegisterProgrammer(variant));
}

std::unique_ptr<EngineParams> GpuFamilyFactory::CreateEngineParams() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<EngineParams>(new (std::nothrow) EngineParams(variant));
}

std::unique_ptr<FamilyFeatureDefaults> GpuFamilyFactory::CreateFamilyFeatureDefaults() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<FamilyFeatureDefaults>(new (std::nothrow) FamilyFeatureDefaults(variant));
}

std::unique_ptr<FamilyFeatureFlags> GpuFamilyFactory::CreateFamilyFeatureFlags() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<FamilyFeatureFlags>(new (std::nothrow) FamilyFeatureFlags(variant));
}

std::unique_ptr<SamplerColorTable> GpuFamilyFactory::CreateSamplerColorTable() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<SamplerColorTable>(new (std::nothrow) SamplerColorTable(variant));
}

std::unique_ptr<Yuy2InputConverter> GpuFamilyFactory::CreateYuy2InputConverter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<Yuy2InputConverter>(new (std::nothrow) Yuy2InputConverter);
}

std::unique_ptr<MultiScaleDetailFilter> GpuFamilyFactory::CreateMultiScaleDetailFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<MultiScaleDetailFilter>(new (std::nothrow) MultiScaleDetailFilter);
}

std::unique_ptr<DenoiseStrengthEstimator> GpuFamilyFactory::CreateDenoiseStrengthEstimator() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<DenoiseStrengthEstimator>(new (std::nothrow) DenoiseStrengthEstimator);
}

std::unique_ptr<TemporalDenoiseFilter> GpuFamilyFactory::CreateTemporalDenoiseFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<TemporalDenoiseFilter>(new (std::nothrow) TemporalDenoiseFilter);
}

std::unique_ptr<ChromaCorrectorFilter> GpuFamilyFactory::CreateChromaCorrectorFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ChromaCorrectorFilter>(new (std::nothrow) ChromaCorrectorFilter);
}

std::unique_ptr<DetailEnhanceV2> GpuFamilyFactory::CreateDetailEnhanceV2() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<DetailEnhanceV2>(new (std::nothrow) DetailEnhanceV2);
}

std::unique_ptr<GammaPass> GpuFamilyFactory::CreateGammaPass() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<GammaPass>(new (std::nothrow) GammaPass);
}

std::unique_ptr<MnrFilterV1> GpuFamilyFactory::CreateMnrFilterV1() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<MnrFilterV1>(new (std::nothrow) MnrFilterV1);
}

std::unique_ptr<ComputePassCache> GpuFamilyFactory::CreateComputePassCache() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ComputePassCache>(new (std::nothrow) ComputePassCache);
}

std::unique_ptr<SilverDcFilter> GpuFamilyFactory::CreateSilverDcFilter() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<SilverDcFilter>(new (std::nothrow) SilverDcFilter);
}

std::unique_ptr<GpuAddressHeap> GpuFamilyFactory::CreateGpuAddressHeap() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<GpuAddressHeap>(new (std::nothrow) GpuAddressHeap(variant));
}

std::unique_ptr<CapEvalContext> GpuFamilyFactory::CreateCapEvalContext() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<CapEvalContext>(new (std::nothrow) CapEvalContext);
}

std::unique_ptr<ThreadTraceController> GpuFamilyFactory::CreateThreadTraceController() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<ThreadTraceController>(new (std::nothrow) ThreadTraceController(variant));
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateMa2Deinterlacer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateCaf7yDeinterlacer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateMa1Deinterlacer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateBobDeinterlacer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMa2LumaPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMa2ChromaPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateCaf7yPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMa1Pass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMotionMapPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateBobPass(VideoDevice*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

std::unique_ptr<FrcBase> GpuFamilyFactory::CreateFrcV1() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<FrcBase>(new (std::nothrow) FrcBase);
}

std::unique_ptr<FrcBase> GpuFamilyFactory::CreateFrcV2() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<FrcBase>(new (std::nothrow) FrcBase);
}

std::unique_ptr<RootObject> GpuFamilyFactory::CreateShellToken() {
  ROZ_FIRST_FORM();
  return std::unique_ptr<RootObject>(new (std::nothrow) RootObject);
}

std::unique_ptr<GpuFamilyFactory> CreateGpuFamilyFactory(DeviceShell& shell) {
  ROZ_FIRST_FORM();
  GpuVariant variant;
  const AdapterDescription& a = shell.platform->adapter;
  if (!ChooseGpuVariant(a.familyId, a.revisionId, &variant)) return nullptr;
  return std::unique_ptr<GpuFamilyFactory>(new (std::nothrow) GpuFamilyFactory(variant));
}

}  // namespace roz
