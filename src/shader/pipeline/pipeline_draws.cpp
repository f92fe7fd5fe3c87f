#include <algorithm>
#include <array>

#include "compute/kernel_library.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/family/gpu_family_factory.h"
#include "gpu/family/gpu_variant.h"
#include "shader/engine/shader_engine.h"
#include "shader/operations/blend_draws.h"
#include "shader/operations/picture_draws.h"
#include "shader/operations/scaling_draws.h"
#include "shader/operations/scaling_filter_weights.h"
#include "shader/pipeline/field_pass_runners.h"
#include "shader/pipeline/pipeline_rows.h"
#include "vp/operations/operation_rects.h"
#include "vp/operations/scaling_operations.h"
#include "vp/passes/warp_fuse_pass.h"
#include "vp/processor/passes/color_conversion_draws.h"
#include "vp/processor/passes/field_difference_draws.h"
#include "vp/processor/passes/procamp_shader_pass.h"
#include "vp/processor/passes/substream_blend_shaders.h"
#include "vp/processor/passes/surface_draws.h"
#include "vp/processor/stabilisation/histogram_pass.h"
#include "vp/processor/stabilisation/motion_statistics_filter.h"
#include "vp/processor/stabilisation/stabilization_params.h"

// Draws, and passes that have their own ways. The first surface is the output.
namespace roz {
namespace {

// --- Statistics and histograms

template <size_t count>
std::array<SurfaceBase*, count> GetPlanes(const CheckedCall& c, u32 first) {
  std::array<SurfaceBase*, count> planes;
  for (u32 i = 0; i < count; ++i) planes[i] = c.GetPlane(first + i);
  return planes;
}

Result Measure(const CheckedCall& c) {
  const u32 width = c.GetWidth(2), height = c.GetHeight(2);
  const auto first = GetPlanes<2>(c, 0);
  switch (c.operation) {
    case 10:
      return RunShaderOp10(c.device, first[0], first[1], c.GetPlane(2), width, height);
    case 11:
      return RunShaderOp11(c.device, first[0], first[1], c.GetPlane(2), c.GetPlane(3), width,
                           height);
    case 12:
      return RunShaderOp12(c.device, first, c.GetPlane(2), width, height);
    case 13:
      return RunShaderOp13(c.device, first, GetPlanes<2>(c, 2), width, height);
    default:
      return RunShaderOp14(c.device, first, c.GetPlane(2), FloatRect::FromSize(width, height));
  }
}

Result GatherHistograms(const CheckedCall& c) {
  const PlaneSize size(c.GetPlane(8), SurfaceFormat::RGBA32I);
  const auto to = GetPlanes<8>(c, 0);
  return c.operation == 15
             ? RunShaderOp15(c.device, to, GetPlanes<2>(c, 8), size.width, size.height)
             : RunShaderOp16(c.device, to, GetPlanes<8>(c, 8), size.width, size.height);
}

Result CompareFields(const CheckedCall& c) {
  return RenderStage1(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                      c.GetPlane(4), {c.GetByte(0) != 0, c.GetByte(1) != 0});
}

Result ReduceDifferences(const CheckedCall& c) {
  const u32 width = c.GetWidth(1), height = c.GetHeight(1);
  if (c.operation == 7) {
    return RenderStage3(c.device, c.GetPlane(0), c.GetPlane(1), width, height);
  }
  if (c.operation == 8) {
    return RenderStage4(c.device, c.GetPlane(0), c.GetPlane(1), width, height);
  }
  const ResourceFormat format = c.surfaces[0]->format;
  const bool toNumbers = format == ResourceFormat::XRGB8888;
  if (!toNumbers && format != ResourceFormat::NV12) return kResultFailed;
  return RenderStage2(c.device, c.GetPlane(0), c.GetPlane(1), width, height, toNumbers);
}

// --- Contrast and colours

Result MapLuma(const CheckedCall& c) {
  return RunShaderOp17(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                       FloatRect::FromSize(c.GetWidth(1), c.GetHeight(1)), {}, c.GetWord(0));
}

Result ScaleChroma(const CheckedCall& c) {
  return RunShaderOp18(c.device, c.GetPlane(0, 1), c.GetPlane(1, 1), c.GetFloat(0),
                       c.GetWhole(1, 1), {});
}

Result MapInRgb(const CheckedCall& c) {
  const FloatRect rect = FloatRect::FromSize(c.GetWidth(1), c.GetHeight(1));
  SurfaceBase *const luma = c.GetPlane(1), *const chroma = c.GetPlane(1, 1);
  if (c.operation == 20) {
    return RunShaderOp20(c.device, c.GetPlane(0, 1), luma, chroma, c.GetPlane(2), rect, {},
                         *c.matrix);
  }
  return RunShaderOp19(c.device, c.GetPlane(0), luma, chroma, c.GetPlane(2), rect, {}, *c.matrix,
                       TruncateTo<u32>(c.GetFloat(0)));
}

Result MapChroma(const CheckedCall& c) {
  constexpr f32 kParameters[] = {0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f};
  return RunChromaLookup(c.device, c.GetPlane(0, 1), c.GetPlane(1, 1), c.GetPlane(2), c.GetPlane(1),
                         c.GetWhole(1, 1), {}, c.operation, kParameters);
}

// Luma, chroma or packed pixels.
Result Adjust(const CheckedCall& c) {
  f32 procAmp[4];
  for (u32 i = 0; i < 4; ++i) procAmp[i] = c.GetFloat(i);
  const u32 plane = c.operation == 37 ? 1 : 0;
  SurfaceBase *const to = c.GetPlane(0, plane), *const from = c.GetPlane(1, plane);
  const FloatRect rect = c.GetWhole(1, plane);
  if (c.operation == 38) {
    return ProcAmpShaderPass::RenderYuy2(c.device, procAmp, to, from, rect, rect);
  }
  const auto render = plane == 0 ? ProcAmpShaderPass::RenderLuma : ProcAmpShaderPass::RenderChroma;
  return render(c.device, procAmp, to, from, rect, rect);
}

// --- Details and artefacts

Result MergeArtefactMaps(const CheckedCall& c) {
  const auto get = [&](u32 index) { return c.GetFloat(index); };
  const ArtefactWeights weights = {get(0), get(1), get(2), get(3), get(4), get(5), get(6)};
  return RunShaderOp33(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                       weights);
}

Result MapMosquitoNoise(const CheckedCall& c) {
  const auto run = c.operation == 34 ? RunShaderOp34 : RunShaderOp35;
  return run(c.device, c.GetPlane(0), c.GetPlane(1), c.GetFloat(0), c.GetFloat(1));
}

Result MapBlocks(const CheckedCall& c) {
  constexpr f32 kStrength = 0.0625f;
  return c.operation == 66 ? RunShaderOp66(c.device, c.GetPlane(0), c.GetPlane(1))
                           : RunShaderOp67(c.device, c.GetPlane(0), c.GetPlane(1), kStrength);
}

Result Sharpen(const CheckedCall& c) {
  SurfaceBase *const to = c.GetPlane(0), *const from = c.GetPlane(1);
  const FloatRect rect = c.GetWhole(1);
  return c.operation == 52 ? DetailEnhancePass().Render(c.device, to, from, rect, {}, c.GetFloat(0))
                           : SinglePassShader().Render(c.device, to, from, rect, {}, c.GetFloat(0));
}

// --- Several pictures in one

Result BlendOverlay(const CheckedCall& c) {
  SurfaceBase* const overlay = c.GetPlane(1);
  const FloatRect rect = c.GetWhole(1);
  if (c.operation == 27) return RunShaderOp27(c.device, c.GetPlane(0), overlay, rect, rect);
  const OverlayPlacement placement = {c.GetWhole(0), rect, rect};
  SurfaceBase* const chroma = c.GetPlane(0, 1);
  if (chroma == nullptr) return kResultFailed;
  const Result result =
      RunOverlayBlendLuma(c.device, c.GetPlane(0), overlay, placement, c.operation);
  return result == kResultOk
             ? RunOverlayBlendChroma(c.device, chroma, overlay, placement, c.operation)
             : result;
}

// Chroma, too, where the output has any.
Result MixWithPrevious(const CheckedCall& c) {
  const auto run = c.operation == 31 ? RunShaderOp31 : RunShaderOp32;
  const u32 planes = c.GetPlane(0, 1) != nullptr ? 2 : 1;
  Result result = kResultOk;
  for (u32 plane = 0; plane < planes && result == kResultOk; ++plane) {
    SurfaceBase *const first = c.GetPlane(1, plane), *const second = c.GetPlane(2, plane);
    if (first == nullptr || second == nullptr) return kResultFailed;
    result = run(c.device, c.GetPlane(0, plane), first, second, c.GetFloat(0));
  }
  return result;
}

Result MixWithHistory(const CheckedCall& c) {
  return RunShaderOp48(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetFloat(0));
}

Result WeaveFields(const CheckedCall& c) {
  Result result = kResultOk;
  for (u32 plane = 0; plane < 2 && result == kResultOk; ++plane) {
    const FloatRect rect = c.GetWhole(0, plane);
    result = SharedShaderPassB(c.device, c.GetPlane(0, plane), c.GetPlane(1, plane),
                               c.GetPlane(2, plane), rect, rect);
  }
  return result;
}

// Both pictures as large as the video.
Result BlendAndConvert(const CheckedCall& c) {
  const FloatRect video = c.GetWhole(1), substream = c.GetWhole(2);
  const auto getFrame = [&](u32 surface) { return c.surfaces[surface]->GetPlaneSet(kFrame); };
  return SubstreamBlendCscShaderFilter::Render(c.device, getFrame(0), getFrame(1), getFrame(2),
                                               {video, video, video, substream, video}, 0,
                                               *c.matrix, c.GetFloat(0));
}

Result ComposeViews(const CheckedCall& c) {
  constexpr f32 kWeights[][4] = {
      {0.7f, 0.7f, 0.3f, 0.3f}, {1, 1, 0.3f, 1}, {1, 1, 1, 0.3f}};  // by mode
  const u32 mode = c.GetWord(0);
  if (mode >= std::size(kWeights)) return kResultFailed;
  return ShaderOpLaunchC(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetWhole(0), {},
                         {}, kWeights[mode]);
}

Result MakeAnaglyph(const CheckedCall& c) {
  return RunShaderOp69(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetWhole(0), {},
                       {});
}

// --- Conversion and scaling

Result Fill(const CheckedCall& c) {
  SurfaceBase* const to = c.GetPlane(0);
  return SharedShaderPassA(c.device, to, c.GetWhole(0), to->format, c.GetWord(0));
}

// Luma and chroma of NV12, and other pictures as they are.
Result Scale(const CheckedCall& c) {
  const OperationRects rects = OperationRects::FromFloats(c);
  const u32 rotation = TruncateTo<u32>(c.GetFloat(10));
  const auto render = [&](u32 plane, const FloatRect& toRect, const FloatRect& fromRect) {
    SurfaceBase *const to = c.GetPlane(0, plane), *const from = c.GetPlane(1, plane);
    return BicubicScalePass::RenderRgb(c.device, to, from, {toRect, fromRect, rotation}, to->format,
                                       from->format);
  };
  const Result result = render(0, rects.to, rects.from);
  if (result != kResultOk || c.surfaces[1]->format != ResourceFormat::NV12) return result;
  SurfaceBase *const to = c.GetPlane(0, 1), *const from = c.GetPlane(1, 1);
  if (to == nullptr) return kResultFailed;
  return render(1, to->ScaleRectToSurface(rects.to), from->ScaleRectToSurface(rects.from));
}

Result ConvertToRgb(const CheckedCall& c) {
  const OperationRects rects = OperationRects::FromFloats(c);
  return BicubicScalePass::Render1(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1),
                                   {rects.to, rects.from, TruncateTo<u32>(c.GetFloat(10))},
                                   *c.matrix, c.GetFloat(16));
}

Result ConvertWhole(const CheckedCall& c) {
  const FloatRect rect = c.GetWhole(1);
  SurfaceBase *const to = c.GetPlane(0), *const luma = c.GetPlane(1),
                     *const chroma = c.GetPlane(1, 1), *const third = c.GetPlane(1, 2);
  switch (c.operation) {
    case 42:
      return RunShaderOp42B(c.device, to, luma, chroma, rect, rect, 0);
    case 43:
      return RunShaderOp43B(c.device, to, luma, chroma, third, rect, rect, 0);
    case 51:
      return RunShaderOp51(c.device, to, luma, chroma, rect, rect, 0);
    default: {
      SurfaceBase* const planes[] = {luma, chroma, third};
      return BicubicScalePass::Render5(c.device, to, planes, {rect, rect}, *c.matrix,
                                       c.GetFloat(0));
    }
  }
}

Result SplitChroma(const CheckedCall& c) {
  const FloatRect rect = c.GetWhole(1, 1);
  return RunShaderOp50(c.device, c.GetPlane(0, 1), c.GetPlane(0, 2), c.GetPlane(1, 1), rect, rect,
                       0);
}

Result ScaleWithWeights(const CheckedCall& c) {
  VideoResource* weights = nullptr;
  Result result = CreateCubicWeightTexture(c.device, &weights);
  if (result == kResultOk) {
    SurfaceBase* const table = PlaneOf(weights, kFrame, 0);
    const FloatRect toRect = c.GetWhole(0), fromRect = c.GetWhole(1);
    result = c.operation == 47
                 ? RunShaderOp47(c.device, c.GetPlane(0), c.GetPlane(1), table, toRect, fromRect)
                 : RunShaderOp49(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1), table,
                                 toRect, fromRect, 0);
  }
  if (weights != nullptr) c.device->DestroyResource(weights);
  return result;
}

Result ScaleWithGivenWeights(const CheckedCall& c) {
  return c.operation == 40 ? BuildPassChainDual(c, *c.matrix) : BuildPassChainSingle(c);
}

Result Reduce(const CheckedCall& c) {
  const u32 plane = c.operation == 65 ? 1 : 0;
  const auto run = plane == 0 ? RunShaderOp62 : RunShaderOp65;
  return run(c.device, c.GetPlane(0, plane), c.GetPlane(1, plane), c.GetPlane(2),
             c.GetWhole(0, plane), c.GetWhole(1, plane), 0);
}

Result ReduceLast(const CheckedCall& c) {
  const ReductionTuning tuning = {c.GetFloat(0), c.GetFloat(1)};
  if (c.operation == 63) {
    const FloatRect rect = c.GetWhole(0);
    return RunShaderOp63(c.device, c.GetPlane(0), c.GetPlane(1), rect, rect, 0, tuning);
  }
  const FloatRect rect = c.GetWhole(1);
  return RunShaderOp64(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1), rect, rect, 0,
                       tuning);
}

// --- Motion

Result SearchMotion(const CheckedCall& c) {
  const std::span pictures = c.surfaces.subspan<1, 2>();
  const i32 level = i32(c.GetWord(0));
  const bool predicts = c.GetWord(1) != 0;
  return c.operation == 74 ? SearchPictures<StatisticsPass>(c.device, c.surfaces[0], pictures,
                                                            level, predicts, false)
                           : SearchPictures<MotionStatisticsFilter>(
                                 c.device, c.surfaces[0], pictures, level, predicts, true);
}

Result ShowBlocks(const CheckedCall& c) {
  constexpr u32 kBlock = 32;
  const auto count = [](u32 pixels) {
    return pixels > 2 * kBlock ? (pixels - kBlock) / kBlock : 1;  // the edges have none
  };
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  const u32 across = count(width), down = count(height);
  HistogramPass pass;
  const Result result =
      pass.Render(c.device, c.surfaces[0], c.surfaces[1], nullptr,
                  {0, width, height, across, down, across * down, kBlock, kBlock});
  pass.ReleaseResources(c.device);
  return result;
}

constexpr WarpTransform kStandstill = {.rows = {{1, 0, 0, 0}, {0, 1, 0, 0}}};

FloatRect GetPictureRect(const CheckedCall& c, u32 plane) {
  const f32 scale = plane == 0 ? 1 : 0.5f;
  return {0, 0, f32(c.GetWidth(1)) * scale, f32(c.GetHeight(1)) * scale};
}

// 79 goes with several pictures, of which it takes the first.
Result Warp(const CheckedCall& c) {
  constexpr u32 kLuma = 76, kChroma = 77;
  const u32 plane = c.operation == kLuma ? 0 : 1;
  const auto pass = c.device->shell->factory->CreateWarpFusePass();
  if (pass == nullptr) return kResultFailed;
  return pass->WarpQuad(c.device,
                        {.operation = plane == 0 ? kLuma : kChroma,
                         .to = c.GetPlane(0, plane),
                         .from = c.GetPlane(1, plane),
                         .transform = &kStandstill,
                         .rect = GetPictureRect(c, plane),
                         .borderColor = {plane == 0 ? 16 / 255.0f : 0.5f, 0.5f, 0.5f, 0.5f}});
}

// The last surface holds the weights. Missing pictures repeat the last one.
Result Fuse(const CheckedCall& c) {
  constexpr u32 kPictures = 7, kOrder[kPictures] = {0, 1, 2, 3, 4, 5, 6};
  const u32 plane = c.operation == 81 || c.operation == 195 ? 1 : 0;
  const u32 last = u32(c.surfaces.size()) - 1;
  SurfaceBase* pictures[kPictures];
  WarpTransform transforms[kPictures];
  for (u32 i = 0; i < kPictures; ++i) {
    pictures[i] = c.GetPlane(std::min(i + 1, last - 1), plane);
    transforms[i] = kStandstill;
  }
  const bool isWeighted = c.operation == 80 || c.operation == 81;
  const WarpFusion fusion = {.operation = c.operation,
                             .to = c.GetPlane(0, plane),
                             .frames = pictures,
                             .transforms = transforms,
                             .order = kOrder,
                             .rect = GetPictureRect(c, plane),
                             .overlay = c.GetPlane(last, plane),
                             .offset = {8, 8},
                             .usesKernel = !isWeighted,
                             .weight = isWeighted ? 1.0f : 0.0f,
                             .weightFactor = isWeighted ? 1.0f : 0.0f};
  const auto pass = c.device->shell->factory->CreateWarpFusePass();
  if (pass == nullptr) return kResultFailed;
  return isWeighted ? pass->FuseWeighted(c.device, fusion) : pass->Fuse(c.device, fusion);
}

// --- Deinterlacing

Result Deinterlace(const CheckedCall& c) {
  constexpr u32 kUsesKernels = 2;
  const bool reports = c.operation == 1 || c.operation == 3 || c.operation == 22;
  if (reports && c.device->GetSettingValue(kSetting_EnableOCLShaders) == 1) {
    reinterpret_cast<u8*>(c.parameters)[kUsesKernels] = 1;
  }
  return RunFieldPass(c.device, c.operation, c.surfaces, c.GetByte(0) != 0, c.GetByte(1) != 0);
}

// --- What there is

struct ProgramState {
  u8 isAvailable, isCompute, isGraphics, isKernel;
  u32 operation;
  u32 kernel;  // the caller's question
};
static_assert(sizeof(ProgramState) == 12);

Result ListPrograms(const CheckedCall& c) {
  if (c.device->kernelLibrary == nullptr || c.device->shaderEngine == nullptr) return kResultFailed;
  const std::span<const KernelEntry> kernels = c.device->kernelLibrary->GetKernelList();
  auto* const states = reinterpret_cast<ProgramState*>(c.parameters);
  for (u32 i = 0; i < kShaderOperationCount; ++i) {
    const OperationSlot slot = c.device->shaderEngine->GetOperationSlot(i);
    ProgramState& state = states[i];
    state.isAvailable = slot.isAvailable;
    state.isCompute = slot.isCompute;
    state.isGraphics = slot.isGraphics;
    state.operation = slot.operation;
    if (state.kernel == 0) continue;
    const bool isThere =
        std::ranges::find(kernels, state.kernel, &KernelEntry::id) != kernels.end();
    state.isAvailable = state.isKernel = isThere;
  }
  return kResultOk;
}

using enum PipelineMatrix;

constexpr u16 kStateBytes = kShaderOperationCount * sizeof(ProgramState);

constexpr PipelineRow kRows[] = {
    {1, 6, 3, Deinterlace, {.takesFields = true}},
    {3, 6, 3, Deinterlace, {.takesFields = true}},
    {5, 2, 2, Deinterlace, {.takesFields = true}},
    {6, 2, 0, ReduceDifferences},
    {7, 2, 0, ReduceDifferences},
    {8, 2, 0, ReduceDifferences},
    {9, 5, 2, CompareFields},
    {10, 3, 0, Measure},
    {11, 4, 0, Measure},
    {12, 3, 0, Measure},
    {13, 4, 0, Measure},
    {14, 3, 0, Measure},
    {15, 10, 0, GatherHistograms},
    {16, 16, 0, GatherHistograms},
    {17, 4, 4, MapLuma},
    {18, 2, 4, ScaleChroma, {.twoPlanes = 0b11}},
    {19, 3, 48, MapInRgb, {.twoPlanes = 0b10, .matrix = FromBt709Full}},
    {20, 3, 48, MapInRgb, {.twoPlanes = 0b11, .matrix = FromBt709Full}},
    {21, 2, 44, Scale},
    {22, 6, 3, Deinterlace, {.takesFields = true}},
    {24, 2, 4, Sharpen},
    {25, 2, 0, BlendOverlay},
    {26, 2, 0, BlendOverlay},
    {27, 2, 0, BlendOverlay},
    {28, 3, 2, Deinterlace, {.takesFields = true}},
    {30, 3, 0, MapChroma, {.twoPlanes = 0b11}},
    {31, 3, 4, MixWithPrevious},
    {32, 3, 4, MixWithPrevious},
    {33, 4, 28, MergeArtefactMaps},
    {34, 2, 8, MapMosquitoNoise},
    {35, 2, 8, MapMosquitoNoise},
    {36, 2, 16, Adjust},
    {37, 2, 16, Adjust, {.twoPlanes = 0b11}},
    {38, 2, 16, Adjust},
    {39, 2, 72, ConvertToRgb, {.twoPlanes = 0b10, .matrix = Callers}},
    {40, 3, 80, ScaleWithGivenWeights, {.twoPlanes = 0b10, .matrix = OnlyCallers}},
    {41, 3, 44, ScaleWithGivenWeights},
    {42, 2, 0, ConvertWhole, {.twoPlanes = 0b10, .samplesPoints = true}},
    {43, 2, 0, ConvertWhole, {.threePlanes = 0b10, .samplesPoints = true}},
    {44, 3, 0, WeaveFields, {.twoPlanes = 0b111}},
    {45, 1, 4, Fill},
    {46, 3, 48, BlendAndConvert, {.twoPlanes = 0b10, .matrix = FromBt601, .samplesPoints = true}},
    {47, 3, 0, ScaleWithWeights},
    {48, 3, 4, MixWithHistory},
    {49, 3, 0, ScaleWithWeights, {.twoPlanes = 0b10, .samplesPoints = true}},
    {50, 2, 0, SplitChroma, {.twoPlanes = 0b10, .threePlanes = 0b01}},
    {51, 2, 0, ConvertWhole, {.twoPlanes = 0b10, .samplesPoints = true}},
    {52, 2, 4, Sharpen},
    {53, 3, 0, MapChroma, {.twoPlanes = 0b11}},
    {54, 3, 0, MapChroma, {.twoPlanes = 0b11}},
    {61, 2, 48, ConvertWhole, {.threePlanes = 0b10, .matrix = FromBt601, .samplesPoints = true}},
    {62, 3, 0, Reduce},
    {63, 2, 8, ReduceLast},
    {64, 2, 8, ReduceLast, {.twoPlanes = 0b10}},
    {65, 3, 0, Reduce, {.twoPlanes = 0b11}},
    {66, 2, 0, MapBlocks},
    {67, 2, 0, MapBlocks},
    {68, 3, 4, ComposeViews},
    {69, 3, 0, MakeAnaglyph},
    {70, 5, 2, Deinterlace, {.takesFields = true}},
    {74, 3, 8, SearchMotion},
    {75, 2, 0, ShowBlocks},
    {76, 2, 0, Warp},
    {77, 2, 0, Warp, {.twoPlanes = 0b11}},
    {78, 3, 0, Fuse, {.mostSurfaces = 9}},
    {79, 3, 0, Warp, {.twoPlanes = 0b11, .mostSurfaces = 9}},
    {80, 3, 0, Fuse, {.mostSurfaces = 9}},
    {81, 3, 0, Fuse, {.twoPlanes = 0x1FF, .mostSurfaces = 9}},
    {85, 3, 8, SearchMotion},
    {194, 3, 0, Fuse, {.mostSurfaces = 9}},
    {195, 3, 0, Fuse, {.twoPlanes = 0x1FF, .mostSurfaces = 9}},
    {202, 0, kStateBytes, ListPrograms}};

}  // namespace

std::span<const PipelineRow> GetPipelineDraws() { return kRows; }

}  // namespace roz
