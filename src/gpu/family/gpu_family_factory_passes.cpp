#include "gpu/family/gpu_family_factory.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/operations/picture_draws.h"
#include "shader/passes/deinterlace_pass.h"
#include "shader/passes/deinterlace_stage.h"
#include "shader/passes/field_deinterlacer.h"
#include "shader/passes/motion_adaptive_deinterlacer.h"
#include "shader/passes/multi_stage_shader_pass.h"
#include "shader/passes/overlay_blend_pass.h"
#include "shader/passes/shader_deinterlace_pass.h"
#include "shader/passes/shader_denoise_filter.h"
#include "shader/passes/temporal_mix_pass.h"
#include "vp/compose/composer.h"
#include "vp/convert/chroma_lut_filter.h"
#include "vp/convert/kernel_picture_converter.h"
#include "vp/convert/yuv_converters.h"
#include "vp/enhance/adaptivity/ha_container.h"
#include "vp/enhance/cadence_detection_filter.h"
#include "vp/enhance/compute_denoise_filter.h"
#include "vp/enhance/denoise_strength_estimator.h"
#include "vp/enhance/detail_enhance_v2.h"
#include "vp/enhance/mnr_filter_v1.h"
#include "vp/enhance/motion/frc_v1.h"
#include "vp/enhance/motion/frc_v2.h"
#include "vp/enhance/two_pass_shader_filter.h"
#include "vp/hdr/hdr_processor.h"
#include "vp/kernels/deinterlace_kernels.h"
#include "vp/kernels/gamma_pass.h"
#include "vp/kernels/procamp_kernels.h"
#include "vp/kernels/stereo_kernels.h"
#include "vp/kernels/substream_kernels.h"
#include "vp/operations/operation_handler.h"
#include "vp/passes/kernel_deinterlacer.h"
#include "vp/passes/plane_layout_converter.h"
#include "vp/passes/silver_dc_filter.h"
#include "vp/passes/warp_fuse_pass.h"
#include "vp/processor/color/legacy_color_enhance.h"
#include "vp/processor/contrast/dynamic_contrast_filter.h"
#include "vp/processor/contrast/histogram_contrast_filter.h"
#include "vp/processor/enhance/chroma_corrector_filter.h"
#include "vp/processor/enhance/field_window_filter.h"
#include "vp/processor/enhance/legacy_detail_enhance.h"
#include "vp/processor/enhance/multi_scale_detail_filter.h"
#include "vp/processor/enhance/temporal_denoise_filter.h"
#include "vp/processor/extension_operation_handler.h"
#include "vp/processor/passes/procamp_shader_pass.h"
#include "vp/processor/passes/substream_blend_shaders.h"
#include "vp/processor/passes/two_source_shader_filters.h"
#include "vp/processor/stabilisation/camera_shake_filter.h"
#include "vp/processor/stabilisation/motion_statistics_filter.h"
#include "vp/processor/video_processor.h"
#include "vp/processor/yuy2_input_converter.h"
#include "vp/scale/scaling_operation.h"

namespace roz {
namespace {

// Earlier families have no compute kernels for video.
bool HasKernels(GpuVariant variant) { return variant >= GpuVariant::k130a; }

bool HasHdrKernels(GpuVariant variant) {
  return variant == GpuVariant::k130c || variant >= GpuVariant::k141a;
}

bool UsesKernels(const VideoDevice& device) {
  return UsesComputePasses(*device.shell, kSetting_EnableOCLShaders);
}

std::unique_ptr<DeinterlacePass> MakePass(const VideoDevice& device, DeinterlaceShader shader,
                                          DeinterlaceKernel kernel) {
  if (UsesKernels(device)) return Make<DeinterlaceOclPass>(kernel);
  return Make<ShaderDeinterlacePass>(shader);
}

std::unique_ptr<Deinterlacer> MakeDeinterlacer(const VideoDevice& device, MotionMethod method) {
  if (UsesKernels(device)) return Make<KernelDeinterlacer>(method);
  return Make<MotionAdaptiveDeinterlacer>(method);
}

}  // namespace

// --- Video processors

std::unique_ptr<VideoProcessor> GpuFamilyFactory::CreateVideoProcessor() {
  return Make<VideoProcessor>();
}

std::unique_ptr<PcomComposer> GpuFamilyFactory::CreatePcomComposer(VideoDevice* device) {
  const bool usesKernels = UsesComputePasses(*device->shell, kSetting_EnablePCOMShaders);
  return Make<PcomComposer>(usesKernels ? ComposeVariant::Kernels : ComposeVariant::Passes);
}

std::unique_ptr<VpOperationHandler> GpuFamilyFactory::CreateVpOperationHandler() {
  if (HasHdrKernels(variant)) return Make<VpOperationHandler>(OperationSet::Hdr);
  return Make<VpOperationHandler>(HasKernels(variant) ? OperationSet::Compute : OperationSet::Base);
}

std::unique_ptr<ExtensionOperationHandler> GpuFamilyFactory::CreateExtensionOperationHandler() {
  return Make<ExtensionOperationHandler>();
}

std::unique_ptr<PlaneLayoutConverter> GpuFamilyFactory::CreatePlaneLayoutConverter() {
  return Make<PlaneLayoutConverter>();
}

// --- Deinterlacing

std::unique_ptr<DeinterlaceStage> GpuFamilyFactory::CreateDeinterlaceStage() {
  return Make<DeinterlaceStage>();
}

std::unique_ptr<FieldWindowFilter> GpuFamilyFactory::CreateFieldWindowFilter() {
  return Make<FieldWindowFilter>();
}

std::unique_ptr<CadenceDetectionFilter> GpuFamilyFactory::CreateCadenceDetectionFilter() {
  return Make<CadenceDetectionFilter>();
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateMa2Deinterlacer(VideoDevice* device) {
  return MakeDeinterlacer(*device, MotionMethod::Ma2);
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateCaf7yDeinterlacer(VideoDevice* device) {
  return MakeDeinterlacer(*device, MotionMethod::Caf7y);
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateMa1Deinterlacer(VideoDevice* device) {
  return Make<FieldDeinterlacer>(FieldMethod::Ma1, UsesKernels(*device));
}

std::unique_ptr<Deinterlacer> GpuFamilyFactory::CreateBobDeinterlacer(VideoDevice* device) {
  return Make<FieldDeinterlacer>(FieldMethod::Bob, UsesKernels(*device));
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMa2LumaPass(VideoDevice* device) {
  return MakePass(*device, DeinterlaceShader::Ma2Luma, DeinterlaceKernel::Ma2Luma);
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMa2ChromaPass(VideoDevice* device) {
  return MakePass(*device, DeinterlaceShader::Ma2Chroma, DeinterlaceKernel::Ma2Chroma);
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateCaf7yPass(VideoDevice* device) {
  return MakePass(*device, DeinterlaceShader::Caf7y, DeinterlaceKernel::Caf7y);
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMa1Pass(VideoDevice* device) {
  return MakePass(*device, DeinterlaceShader::Ma1, DeinterlaceKernel::Ma1);
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateMotionMapPass(VideoDevice* device) {
  return MakePass(*device, DeinterlaceShader::MotionMap, DeinterlaceKernel::MotionMap);
}

std::unique_ptr<DeinterlacePass> GpuFamilyFactory::CreateBobPass(VideoDevice* device) {
  return MakePass(*device, DeinterlaceShader::Bob, DeinterlaceKernel::Bob);
}

// --- Scaling, conversion and blending

std::unique_ptr<PictureConverter> GpuFamilyFactory::CreatePictureConverter(VideoDevice* device) {
  if (UsesComputePasses(*device->shell, kSetting_EnableOCLShaders))
    return Make<KernelPictureConverter>();
  return Make<PictureConverter>();
}

std::unique_ptr<ScalingOperation> GpuFamilyFactory::CreateScalingOperation() {
  if (HasHdrKernels(variant)) return Make<HdrProcessor>();
  return Make<ScalingOperation>();
}

std::unique_ptr<MultiStageShaderPass> GpuFamilyFactory::CreateMultiStageShaderPass() {
  return Make<MultiStageShaderPass>();
}

std::unique_ptr<YuvConverter> GpuFamilyFactory::CreateYuvConverter(VideoDevice*) {
  if (variant >= GpuVariant::k143a) return Make<Nv12ToYuy2Converter>();
  return Make<ShaderYuvConverter>();
}

std::unique_ptr<Yuy2InputConverter> GpuFamilyFactory::CreateYuy2InputConverter() {
  return Make<Yuy2InputConverter>();
}

std::unique_ptr<SubstreamBlendPass> GpuFamilyFactory::CreateSubstreamBlendPass(
    VideoDevice* device) {
  if (UsesComputePasses(*device->shell, kSetting_EnableOCLShaders))
    return Make<SubstreamBlendOclPass>();
  return Make<SubstreamBlendShaderFilter>();
}

std::unique_ptr<SubstreamBlendCscPass> GpuFamilyFactory::CreateSubstreamBlendCscPass(
    VideoDevice* device) {
  if (UsesComputePasses(*device->shell, kSetting_EnableOCLShaders))
    return Make<SubstreamBlendCscOclPass>();
  return Make<SubstreamBlendCscShaderFilter>();
}

std::unique_ptr<ComposeViewsPass> GpuFamilyFactory::CreateComposeViewsPass(VideoDevice* device) {
  if (UsesComputePasses(*device->shell, kSetting_EnableOCLShaders))
    return Make<ComposeViewsOclPass>();
  return Make<ShaderFilterSlot50>();
}

std::unique_ptr<AnaglyphPass> GpuFamilyFactory::CreateAnaglyphPass(VideoDevice* device) {
  if (UsesComputePasses(*device->shell, kSetting_EnableOCLShaders)) return Make<AnaglyphOclPass>();
  return Make<ShaderFilterSlot51>();
}

std::unique_ptr<OverlayBlendPass> GpuFamilyFactory::CreateOverlayBlendPass() {
  return Make<OverlayBlendPass>();
}

std::unique_ptr<TemporalMixPass> GpuFamilyFactory::CreateTemporalMixPass() {
  return Make<TemporalMixPass>();
}

// --- Colour and contrast

std::unique_ptr<ProcAmpPass> GpuFamilyFactory::CreateProcAmpPass(VideoDevice* device) {
  if (UsesComputePasses(*device->shell, kSetting_EnableOCLShaders)) return Make<ProcAmpOclPass>();
  return Make<ProcAmpShaderPass>();
}

std::unique_ptr<ChromaLutFilter> GpuFamilyFactory::CreateChromaLutFilter() {
  return Make<ChromaLutFilter>();
}

std::unique_ptr<ChromaCorrectorFilter> GpuFamilyFactory::CreateChromaCorrectorFilter() {
  return Make<ChromaCorrectorFilter>();
}

std::unique_ptr<LegacyColorEnhance> GpuFamilyFactory::CreateLegacyColorEnhance() {
  return Make<LegacyColorEnhance>();
}

std::unique_ptr<GammaPass> GpuFamilyFactory::CreateGammaPass() { return Make<GammaPass>(); }

std::unique_ptr<HistogramContrastFilter> GpuFamilyFactory::CreateHistogramContrastFilter() {
  return Make<HistogramContrastFilter>();
}

std::unique_ptr<DynamicContrastFilter> GpuFamilyFactory::CreateDynamicContrastFilter() {
  return Make<DynamicContrastFilter>();
}

std::unique_ptr<SilverDcFilter> GpuFamilyFactory::CreateSilverDcFilter() {
  return HasKernels(variant) && variant < GpuVariant::k143a ? Make<SilverDcFilter>() : nullptr;
}

// --- Detail and noise

std::unique_ptr<HaContainer> GpuFamilyFactory::CreateHaContainer() { return Make<HaContainer>(); }

std::unique_ptr<LegacyDetailEnhance> GpuFamilyFactory::CreateLegacyDetailEnhance() {
  return Make<LegacyDetailEnhance>();
}

std::unique_ptr<DetailEnhanceV2> GpuFamilyFactory::CreateDetailEnhanceV2() {
  return Make<DetailEnhanceV2>();
}

std::unique_ptr<MultiScaleDetailFilter> GpuFamilyFactory::CreateMultiScaleDetailFilter() {
  return Make<MultiScaleDetailFilter>();
}

std::unique_ptr<ShaderDenoiseFilter> GpuFamilyFactory::CreateShaderDenoiseFilter(
    VideoDevice* device) {
  if (UsesKernels(*device)) return Make<ComputeDenoiseFilter>();
  return Make<ShaderDenoiseFilter>();
}

std::unique_ptr<TemporalDenoiseFilter> GpuFamilyFactory::CreateTemporalDenoiseFilter() {
  return Make<TemporalDenoiseFilter>();
}

std::unique_ptr<DenoiseStrengthEstimator> GpuFamilyFactory::CreateDenoiseStrengthEstimator() {
  return variant < GpuVariant::k143a ? Make<DenoiseStrengthEstimator>() : nullptr;
}

std::unique_ptr<MnrFilterV1> GpuFamilyFactory::CreateMnrFilterV1() { return Make<MnrFilterV1>(); }

// --- Motion

std::unique_ptr<MotionStatisticsFilter> GpuFamilyFactory::CreateMotionStatisticsFilter() {
  return variant < GpuVariant::k143a ? Make<MotionStatisticsFilter>() : nullptr;
}

std::unique_ptr<TwoPassShaderFilter> GpuFamilyFactory::CreateTwoPassShaderFilter() {
  return Make<TwoPassShaderFilter>();
}

std::unique_ptr<WarpFusePass> GpuFamilyFactory::CreateWarpFusePass() {
  if (variant < GpuVariant::k130a) return Make<WarpFusePass>(WarpFuseKind::SevenFrames);
  const bool is135 = variant >= GpuVariant::k135a && variant <= GpuVariant::k135c;
  return Make<WarpFusePass>(is135 ? WarpFuseKind::OneFrame : WarpFuseKind::Kernels);
}

std::unique_ptr<CameraShakeFilter> GpuFamilyFactory::CreateCameraShakeFilter() {
  return Make<CameraShakeFilter>();
}

std::unique_ptr<FrcBase> GpuFamilyFactory::CreateFrcV1() { return Make<FrcV1>(); }

std::unique_ptr<FrcBase> GpuFamilyFactory::CreateFrcV2() { return Make<FrcV2>(); }

}  // namespace roz
