#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

// Makes everything whose behaviour depends on the GPU's family. It keeps nothing: who asks for an
// object owns it and initialises it. A creator answers null when memory is short, and where the
// family has no such object. Creators that take a device choose between a compute kernel and a
// shader, which also depends on the settings.
class GpuFamilyFactory : public RootObject {
 public:
  explicit GpuFamilyFactory(GpuVariant variant) : variant(variant) {}

  const GpuVariant variant;

  // Descriptions of the family.
  std::unique_ptr<GpuFamilyCaps> CreateGpuFamilyCaps(DriverSettings*, PlatformInfo*);
  std::unique_ptr<EngineParams> CreateEngineParams();
  std::unique_ptr<FamilyFeatureDefaults> CreateFamilyFeatureDefaults();
  std::unique_ptr<FamilyFeatureFlags> CreateFamilyFeatureFlags();
  std::unique_ptr<VideoProcessorCaps> CreateVideoProcessorCaps();
  std::unique_ptr<CapEvalContext> CreateCapEvalContext();
  std::unique_ptr<RootObject> CreateShellToken();  // there where underlays may be shown

  // Commands, surfaces and memory.
  std::unique_ptr<CommandWriter> CreateCommandWriter(std::unique_ptr<DeviceContext>);
  std::unique_ptr<RegisterProgrammer> CreateRegisterProgrammer();
  std::unique_ptr<SamplerColorTable> CreateSamplerColorTable();
  std::unique_ptr<ThreadTraceController> CreateThreadTraceController();
  std::unique_ptr<SurfaceBase> CreateSurfaceBase();
  std::unique_ptr<SurfaceLayout> CreateSurfaceLayout();
  std::unique_ptr<OverlayPlane> CreateOverlayPlane();
  std::unique_ptr<GpuAddressHeap> CreateGpuAddressHeap();

  // Engines.
  std::unique_ptr<KdxDecoder> CreateKdxDecoder();
  std::unique_ptr<ShaderEngine> CreateShaderEngine();
  std::unique_ptr<KnvKernelLibrary> CreateKnvKernelLibrary();

  // Video processors.
  std::unique_ptr<VideoProcessor> CreateVideoProcessor();
  std::unique_ptr<PcomComposer> CreatePcomComposer(VideoDevice*);
  std::unique_ptr<VpOperationHandler> CreateVpOperationHandler();
  std::unique_ptr<ExtensionOperationHandler> CreateExtensionOperationHandler();
  std::unique_ptr<PlaneLayoutConverter> CreatePlaneLayoutConverter();

  // Deinterlacing.
  std::unique_ptr<DeinterlaceStage> CreateDeinterlaceStage();
  std::unique_ptr<FieldWindowFilter> CreateFieldWindowFilter();
  std::unique_ptr<CadenceDetectionFilter> CreateCadenceDetectionFilter();
  std::unique_ptr<Deinterlacer> CreateMa2Deinterlacer(VideoDevice*);
  std::unique_ptr<Deinterlacer> CreateCaf7yDeinterlacer(VideoDevice*);
  std::unique_ptr<Deinterlacer> CreateMa1Deinterlacer(VideoDevice*);
  std::unique_ptr<Deinterlacer> CreateBobDeinterlacer(VideoDevice*);
  std::unique_ptr<DeinterlacePass> CreateMa2LumaPass(VideoDevice*);
  std::unique_ptr<DeinterlacePass> CreateMa2ChromaPass(VideoDevice*);
  std::unique_ptr<DeinterlacePass> CreateCaf7yPass(VideoDevice*);
  std::unique_ptr<DeinterlacePass> CreateMa1Pass(VideoDevice*);
  std::unique_ptr<DeinterlacePass> CreateMotionMapPass(VideoDevice*);
  std::unique_ptr<DeinterlacePass> CreateBobPass(VideoDevice*);

  // Scaling, conversion and blending.
  std::unique_ptr<PictureConverter> CreatePictureConverter(VideoDevice*);
  std::unique_ptr<ScalingOperation> CreateScalingOperation();
  std::unique_ptr<MultiStageShaderPass> CreateMultiStageShaderPass();
  std::unique_ptr<YuvConverter> CreateYuvConverter(VideoDevice*);
  std::unique_ptr<Yuy2InputConverter> CreateYuy2InputConverter();
  std::unique_ptr<SubstreamBlendPass> CreateSubstreamBlendPass(VideoDevice*);
  std::unique_ptr<SubstreamBlendCscPass> CreateSubstreamBlendCscPass(VideoDevice*);
  std::unique_ptr<ComposeViewsPass> CreateComposeViewsPass(VideoDevice*);
  std::unique_ptr<AnaglyphPass> CreateAnaglyphPass(VideoDevice*);
  std::unique_ptr<OverlayBlendPass> CreateOverlayBlendPass();
  std::unique_ptr<TemporalMixPass> CreateTemporalMixPass();

  // Colour and contrast.
  std::unique_ptr<ProcAmpPass> CreateProcAmpPass(VideoDevice*);
  std::unique_ptr<ChromaLutFilter> CreateChromaLutFilter();
  std::unique_ptr<ChromaCorrectorFilter> CreateChromaCorrectorFilter();
  std::unique_ptr<LegacyColorEnhance> CreateLegacyColorEnhance();
  std::unique_ptr<GammaPass> CreateGammaPass();
  std::unique_ptr<HistogramContrastFilter> CreateHistogramContrastFilter();
  std::unique_ptr<DynamicContrastFilter> CreateDynamicContrastFilter();
  std::unique_ptr<SilverDcFilter> CreateSilverDcFilter();

  // Detail and noise.
  std::unique_ptr<HaContainer> CreateHaContainer();
  std::unique_ptr<LegacyDetailEnhance> CreateLegacyDetailEnhance();
  std::unique_ptr<DetailEnhanceV2> CreateDetailEnhanceV2();
  std::unique_ptr<MultiScaleDetailFilter> CreateMultiScaleDetailFilter();
  std::unique_ptr<ShaderDenoiseFilter> CreateShaderDenoiseFilter(VideoDevice*);
  std::unique_ptr<TemporalDenoiseFilter> CreateTemporalDenoiseFilter();
  std::unique_ptr<DenoiseStrengthEstimator> CreateDenoiseStrengthEstimator();
  std::unique_ptr<MnrFilterV1> CreateMnrFilterV1();

  // Motion.
  std::unique_ptr<MotionStatisticsFilter> CreateMotionStatisticsFilter();
  std::unique_ptr<TwoPassShaderFilter> CreateTwoPassShaderFilter();
  std::unique_ptr<WarpFusePass> CreateWarpFusePass();
  std::unique_ptr<CameraShakeFilter> CreateCameraShakeFilter();
  std::unique_ptr<FrcBase> CreateFrcV1();
  std::unique_ptr<FrcBase> CreateFrcV2();
};

// The factory for the shell's adapter, or null if the library doesn't know it.
std::unique_ptr<GpuFamilyFactory> CreateGpuFamilyFactory(DeviceShell&);

}  // namespace roz
