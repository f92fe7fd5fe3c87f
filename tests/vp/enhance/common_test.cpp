#include <gtest/gtest.h>

#include <set>

#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/resource/work_surface.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/draw_scene.h"
#include "tests/compute/compute_device.h"
#include "vp/enhance/common/frame_history.h"
#include "vp/enhance/common/noise_table.h"
#include "vp/enhance/common/plane_region.h"
#include "vp/enhance/common/surface_copy.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {
namespace {

struct Pictures {
  explicit Pictures(GpuVariant variant = GpuVariant::k130c) : device(variant) {}
  ~Pictures() {
    for (VideoResource* resource : resources) device.DestroyResource(resource);
  }
  VideoResource* Make(u32 width = 64, u32 height = 64,
                      ResourceFormat format = ResourceFormat::NV12) {
    VideoResource* resource = nullptr;
    device.CreateResource(&resource, width, height, format, {.heapType = kHeapPreferLocal});
    resources.push_back(resource);
    return resource;
  }
  ComputeDevice device;
  std::vector<VideoResource*> resources;
};

// --- Surfaces for pictures

TEST(WorkSurfaces, AreMadeAnewForAnotherKindOfPicture) {
  Pictures pictures;
  WorkSurface surface;
  const auto ensure = [&](u32 width, ResourceFormat format, bool isProtected) {
    VideoResource& picture = *pictures.Make(width, 64, format);
    picture.protectedContent = isProtected;
    constexpr u32 kHeld = 7;
    if (surface.Get() != nullptr) surface.Get()->chromaSiting = kHeld;
    EXPECT_EQ(surface.EnsureFor(&pictures.device, picture, {.heapType = kHeapPreferLocal}),
              kResultOk);
    const VideoResource& made = *surface.Get();
    EXPECT_EQ(made.width, width);
    EXPECT_EQ(made.format, format);
    EXPECT_EQ(made.protectedContent, isProtected);
    return made.chromaSiting != kHeld;
  };
  EXPECT_TRUE(ensure(64, ResourceFormat::NV12, false));
  EXPECT_FALSE(ensure(64, ResourceFormat::NV12, false));
  EXPECT_TRUE(ensure(64, ResourceFormat::NV12, true)) << "a clear beginning";
  EXPECT_FALSE(ensure(64, ResourceFormat::NV12, true));
  EXPECT_TRUE(ensure(32, ResourceFormat::NV12, true));
  EXPECT_TRUE(ensure(32, ResourceFormat::P010, true));
  EXPECT_TRUE(ensure(32, ResourceFormat::P010, false));
}

// --- Histories

TEST(FrameHistories, KnowWhatEachFrameShowed) {
  Pictures pictures;
  VideoResource* const like = pictures.Make();
  FrameHistory history;
  EXPECT_EQ(history.GetFrameSurface(0), nullptr);
  const auto push = [&](bool store) { return history.Push(&pictures.device, *like, store); };
  ASSERT_EQ(push(true), kResultOk);
  VideoResource* const first = history.GetSurface(0);
  ASSERT_EQ(push(false), kResultOk);
  ASSERT_EQ(push(true), kResultOk);
  VideoResource* const second = history.GetSurface(0);
  EXPECT_NE(first, second);
  EXPECT_EQ(history.GetFrameSurface(0), second);
  EXPECT_EQ(history.GetFrameSurface(-1), first);
  EXPECT_EQ(history.GetFrameSurface(-2), first);
  EXPECT_EQ(history.GetFrameSurface(-200), first);
  EXPECT_EQ(history.GetSurface(-2), nullptr);

  for (u32 i = 0; i < 300; ++i) ASSERT_EQ(push(i % 2 == 0), kResultOk);
  EXPECT_EQ(history.GetCount(), 6u);
  EXPECT_EQ(history.GetFrameSurface(-3), history.GetSurface(-1));
  EXPECT_EQ(history.GetFrameSurface(-255), history.GetSurface(-5));
  EXPECT_EQ(pictures.device.liveResources, 7u) << "surfaces are used in turn";

  VideoResource* const smaller = pictures.Make(32, 32);
  pictures.device.failCreation = 1;
  EXPECT_EQ(history.Push(&pictures.device, *smaller, true), kResultFailed);
  history.ReleaseSurfaces();
  EXPECT_EQ(history.GetCount(), 0u);
}

// --- Copies

TEST(SurfaceCopies, TakeTheKernelForEqualPictures) {
  struct Row {
    GpuVariant variant;
    u32 width;
    bool usesKernel;
  } const rows[] = {{GpuVariant::k130c, 64, true},
                    {GpuVariant::k130c, 62, false},  // no whole words
                    {GpuVariant::k143b, 64, false}};
  for (const Row& row : rows) {
    Pictures pictures(row.variant);
    VideoResource *const from = pictures.Make(row.width), *const to = pictures.Make(row.width);
    pictures.device.GetPixels(from)[5] = 77;
    EXPECT_EQ(CopySurface(&pictures.device, from, to), kResultOk);
    // The stand-in's blitter copies; its GPU runs no kernels.
    EXPECT_EQ(pictures.device.GetPixels(to)[5], row.usesKernel ? 0 : 77);
  }
}

TEST(SurfaceCopies, KeepTheSizeInALargerPicture) {
  Pictures pictures;
  VideoResource *const from = pictures.Make(64, 64), *const to = pictures.Make(128, 128);
  pictures.device.GetPixels(from)[5] = 77;
  EXPECT_EQ(CopySurfaceRegion(&pictures.device, from, to, {0, 0, 64, 64}, {}), kResultOk);
  EXPECT_EQ(pictures.device.GetPixels(to)[5], 77);
  EXPECT_EQ(pictures.device.GetPixels(to)[10], 0);
}

// --- Regions

TEST(PlaneRegions, LeaveStripsAroundWholeBlocks) {
  struct Row {
    FloatRect rect, inner;
    u32 strips;
  } const rows[] = {{{0, 0, 64, 32}, {0, 0, 64, 32}, 0},
                    {{3, 0, 62, 30}, {4, 0, 60, 28}, 3},
                    {{5, 5, 7, 7}, {8, 8, 8, 8}, 1},
                    {{-9, 0, 99, 32}, {0, 0, 64, 32}, 0}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.rect.left);
    DrawScene scene;
    scene.device.blitsOnCpu = false;
    scene.device.surfaceBlitter->CreateOperationTable(&scene.device);
    RecordingSurface from(scene.log, 'F', 64, 32, SurfaceFormat::R8);
    RecordingSurface to(scene.log, 'T', 128, 64, SurfaceFormat::R8);
    const PlaneRegion region(to, from, row.rect, {8, 4});
    EXPECT_EQ(region.inner.left, row.inner.left);
    EXPECT_EQ(region.inner.right, row.inner.right);
    EXPECT_EQ(region.inner.bottom, row.inner.bottom);
    EXPECT_EQ(CopyBorderStrips(&scene.device, &to, &from, region), kResultOk);
    EXPECT_EQ(std::ranges::count(scene.log, '~'), row.strips) << scene.log;
    scene.device.surfaceBlitter->ReleaseResources(&scene.device);
  }
}

TEST(NoiseTable, IsEvenlySpread) {
  EXPECT_EQ(kNoiseTable[0], -0.499f);
  EXPECT_EQ(kNoiseTable[255], 0.191f);
  EXPECT_GT(std::set(kNoiseTable.begin(), kNoiseTable.end()).size(), 230u);
  f32 sum = 0;
  for (const f32 value : kNoiseTable) sum += value;
  EXPECT_NEAR(sum / 256, 0, 0.01f);
}

// --- Passes

TEST(PictureKernels, GetAsManyArgumentsAsTheyHave) {
  struct Row {
    PictureKernel kernel;
    u32 surfaces, values, groups[2];
  } const rows[] = {{kFillBufferUint, 2, 0, {16, 1}},
                    {kPyramidScale, 2, 0, {1, 4}},
                    {kFullSearch16x16, 4, 0, {16, 64}},
                    {kFullSearch16x16AdvWithHistory, 9, 1, {16, 64}},
                    {kMedianFilter3x3, 4, 0, {1, 16}},
                    {kVectorsScale16to8, 6, 0, {2, 8}},
                    {kVectorsScale16to8Adv, 6, 0, {2, 8}},
                    {kFullSearch16x16AdvWithHistoryVer2, 7, 3, {16, 64}},
                    {kMedianFilter3x3Ver2, 4, 0, {1, 16}},
                    {kVectorsScale16to8AdvVer2, 6, 1, {2, 8}},
                    {kSearchGlobalMotionModelSimple, 5, 3, {1, 1}},
                    {kGlobalModelCoeffsLastLevel, 2, 1, {1, 1}},
                    {kBuild2DHistogram, 3, 3, {1, 8}},
                    {kFRCZW_ShiftVectors, 4, 2, {1, 16}},
                    {kFRCZW_MCInterpolateLinear, 9, 6, {2, 8}},
                    {kFRCZW_CalcStaticMask, 4, 0, {2, 8}},
                    {kFRCZW_MergeOcclusionMasks, 7, 3, {1, 16}},
                    {kFRCZW_BlurSeparate, 2, 0, {1, 16}},
                    {kFRCZW_Fallback, 12, 7, {1, 4}},
                    {kFRCVer2_BlurSeparate, 2, 0, {1, 16}},
                    {kFRCVer2_CalculateStaticGain, 6, 2, {2, 8}},
                    {kFRCVer2_Fallback, 14, 6, {1, 4}},
                    {kFRCVer2_ShiftVectrs, 7, 2, {1, 4}},
                    {kFRCVer2_Blend, 3, 1, {1, 32}},
                    {kFRCVer2_MCInterpolate, 10, 6, {2, 8}},
                    {kSCDDivergence, 5, 3, {256 * 256, 256}},
                    {kSCDHistogram, 2, 1, {1, 16}},
                    {kDE_CalculateLoGandRange, 4, 0, {2, 8}},
                    {kDE_CalculateLoGandRange11x11, 5, 0, {1, 4}},
                    {kDE_Enhancement, 5, 4, {2, 8}},
                    {kDE_CalculateLoGandRange11x11SD, 5, 0, {1, 4}},
                    {kCalcDiffAndWave, 4, 1, {1, 2}},
                    {kDetect, 4, 2, {2, 2}},
                    {kMapBlur, 6, 4, {1, 1}},
                    {kBLPF, 3, 3, {1, 1}},
                    {kUpscaleAndMNR, 7, 2, {2, 8}}};
  for (const Row& row : rows) {
    SCOPED_TRACE(u32(row.kernel));
    Pictures pictures;
    std::vector<VideoResource*> surfaces(row.surfaces, pictures.Make());
    // The histograms have so many bins; all else may be 1.
    const u32 value = row.kernel == kSCDDivergence ? 256 : 1;
    const std::vector<KernelValue> values(row.values, KernelValue(value));
    EXPECT_EQ(RunPictureKernel(&pictures.device, row.kernel, surfaces, values), kResultOk);
    pictures.device.GetWriter(kEngineMain)->FinishFrame(&pictures.device);
    std::vector<u32> groups(3);
    for (const Submission& submission : pictures.device.submissions) {
      if (FindDispatch(submission)[0] != 0) groups = FindDispatch(submission);
    }
    EXPECT_EQ(groups[0], row.groups[0]);
    EXPECT_EQ(groups[1], row.groups[1]);

    if (!values.empty()) {
      EXPECT_EQ(RunPictureKernel(&pictures.device, row.kernel, surfaces, {}), kResultFailed);
    }
    surfaces.back() = nullptr;
    EXPECT_EQ(RunPictureKernel(&pictures.device, row.kernel, surfaces, values), kResultFailed);
  }
}

TEST(PictureKernels, WorkOnTheRegionAlone) {
  struct Row {
    PictureKernel kernel;
    FloatRect region;
    std::vector<u32> groups;  // none: nothing to do
  } const rows[] = {{kFRCZW_MCInterpolateLinear, {5.7f, 3.2f, 1000.4f, 541}, {32, 68, 1}},
                    {kFRCZW_MCInterpolateLinear, {0, 0, 1e10f, 1e10f}, {60, 135, 1}},
                    {kFRCZW_MCInterpolateLinear, {2000, 0, 2100, 64}, {}},
                    {kFRCZW_MergeOcclusionMasks, {5.7f, 3.2f, 1000.4f, 541}, {8, 68, 1}},
                    {kFullSearch16x16, {40, 0, 1e10f, 32}, {479, 2, 1}},
                    {kFullSearch16x16, {40, 64, 20, 32}, {}}};
  for (const Row& row : rows) {
    SCOPED_TRACE(testing::Message() << u32(row.kernel) << " to " << row.region.right);
    Pictures pictures;
    const std::vector<VideoResource*> surfaces(9, pictures.Make(1920, 1080));
    const std::vector<KernelValue> values(6, 1u);
    pictures.device.submissions.clear();
    EXPECT_EQ(RunPictureKernel(&pictures.device, row.kernel, surfaces, values, &row.region),
              kResultOk);
    pictures.device.GetWriter(kEngineMain)->FinishFrame(&pictures.device);
    std::vector<u32> groups;
    for (const Submission& submission : pictures.device.submissions) {
      if (FindDispatch(submission)[0] != 0) groups = FindDispatch(submission);
    }
    EXPECT_EQ(groups, row.groups);
  }
}

}  // namespace
}  // namespace roz
