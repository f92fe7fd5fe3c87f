#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "compute/program.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "tests/compute/compute_device.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/deinterlace/deinterlace_pass.h"
#include "vp/enhance/denoise_estimator_holder.h"
#include "vp/enhance/denoise_strength_estimator.h"
#include "vp/enhance/shader_denoise_filter.h"

namespace roz {
namespace {

// --- Filter

struct KernelDenoise : testing::Test {
  KernelDenoise() {
    granted.Grant(FeatureId::Denoise, 1);
    device.surfaceBlitter->CreateOperationTable(&device);
  }
  ~KernelDenoise() override {
    filter->ReleaseResources(&device);
    for (VideoResource* picture : pictures) device.DestroyResource(picture);
  }

  VideoResource* Make(u32 width, u32 height) {
    VideoResource* picture = nullptr;
    device.CreateDefaultResource(&picture, width, height, ResourceFormat::NV12);
    pictures.push_back(picture);
    return picture;
  }

  // Groups of each launch since the last time.
  std::vector<std::vector<u32>> TakeLaunches() {
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    std::vector<std::vector<u32>> launches;
    for (const Submission& submission : device.submissions) {
      if (FindDispatch(submission)[0] != 0) launches.push_back(FindDispatch(submission));
    }
    device.submissions.clear();
    return launches;
  }
  template <typename T>
  T Get(u32 kernelId, u32 index) {
    const KnvKernel& kernel = *device.kernelLibrary->GetKernel(&device, kernelId);
    T value;
    std::memcpy(&value, kernel.constants + kernel.desc.args[index].constantOffset, sizeof(T));
    return value;
  }

  ComputeDevice device{GpuVariant::k143b};
  GrantedFeatures granted{*device.shell};
  DenoiseEstimatorHolder estimators;  // the family has none
  std::vector<VideoResource*> pictures;
  std::unique_ptr<ShaderDenoiseFilter> filter = CreateShaderDenoiseFilter(device);
};

TEST_F(KernelDenoise, MixesFramesByTheirDifference) {
  VideoResource *const from = Make(720, 480), *output = nullptr;
  const FloatRect rect = {0, 0, 720, 480};
  const auto run = [&](bool toOutput) {
    return filter->DenoiseFrame(&device, estimators, &output, from, rect, rect, toOutput);
  };
  EXPECT_EQ(run(false), kResultFailed);
  EXPECT_EQ(TakeLaunches().size(), 0u);
  EXPECT_EQ(run(false), kResultOk);
  EXPECT_EQ(TakeLaunches(), (std::vector<std::vector<u32>>{{23, 60, 1}, {23, 30, 1}}));
  EXPECT_FLOAT_EQ(Get<f32>(152, 4), 459);
  EXPECT_FLOAT_EQ(Get<f32>(152, 5), -2.6f);
  EXPECT_FLOAT_EQ(Get<f32>(152, 6), 0.1f);
  EXPECT_EQ(Get<u32>(152, 8), 1u);

  output = Make(720, 480);
  EXPECT_EQ(run(true), kResultOk);
  EXPECT_EQ(TakeLaunches().size(), 2u);
  EXPECT_FLOAT_EQ(Get<f32>(153, 5), 459);
}

TEST_F(KernelDenoise, ReadsTheLinesOfAField) {
  VideoResource* const picture = Make(1922, 1080);  // its last columns fill no whole item
  SurfacePlanes* const fields[] = {picture->GetPlaneSet(kTopField),
                                   picture->GetPlaneSet(kBottomField)};
  for (u32 i = 0; i < 4; ++i) {
    TakeLaunches();
    PassFieldTable table = {
        .previous = fields[i % 2], .current = fields[(i + 1) % 2], .next = fields[i % 2]};
    EXPECT_EQ(filter->DenoiseFields(&device, estimators, &table), kResultOk);
  }
  EXPECT_EQ(TakeLaunches(), (std::vector<std::vector<u32>>{{61, 68, 1}, {61, 34, 1}}));
  EXPECT_EQ(Get<u32>(152, 7), 1u);
  EXPECT_EQ(Get<u32>(152, 8), 2u);
}

// --- How much noise there is

struct NoiseEstimates : testing::Test {
  NoiseEstimates() { granted.Grant(FeatureId::HolisticAdaptivity, 1); }
  ~NoiseEstimates() override { estimator.ReleaseResources(device); }

  void AddPicture(u32 width = 251, u32 height = 90) {
    VideoResource* const picture = scene.AddPicture(ResourceFormat::NV12, width, height, "Yy");
    EXPECT_EQ(estimator.Process(device, GetFramePlane(picture, 0)), kResultOk);
  }
  void SetResult(u32 index, f32 value) {
    std::memcpy(scene.device.GetPixels(created.GetBuffers(2)[index]), &value, sizeof(value));
  }
  f32 GetResult() {
    u32 bits = 0;
    EXPECT_EQ(estimator.GetResult(device, &bits), kResultOk);
    return std::bit_cast<f32>(bits);
  }

  PassScene scene{GpuVariant::k130c};
  GrantedFeatures granted{*scene.device.shell};
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoDevice* const device = &scene.device;
  DenoiseStrengthEstimator estimator;
};

TEST_F(NoiseEstimates, AreReadOnePictureLate) {
  u32 bits = 0;
  SurfaceBase* surface = nullptr;
  EXPECT_EQ(estimator.GetResult(device, &bits), kResultIncomplete);
  AddPicture();
  SetResult(0, 1);
  SetResult(1, 2);
  EXPECT_EQ(GetResult(), 1) << "the GPU is at work on the other one";
  SetResult(0, 3);
  EXPECT_EQ(GetResult(), 1) << "once for each picture";
  EXPECT_EQ(estimator.GetResultSurface(device, &surface), kResultOk);
  EXPECT_EQ(surface, created.GetBuffers(2)[1]->GetPlaneSet(kFrame)->GetPlane(0));
  AddPicture();
  EXPECT_EQ(GetResult(), 2);

  const std::vector<VideoResource*> blocks = created.GetBuffers(1024);
  ASSERT_EQ(blocks.size(), 6u);
  EXPECT_EQ(created.Read<u32>(blocks[0], 0, 12),
            (std::vector<u32>{512, 12, 1, 2, 256, 1, 1, 0, 2, 12, 1, 0}));
  EXPECT_EQ(created.Read<u32>(blocks[4], 0, 12),
            (std::vector<u32>{256, 1, 1, 1, 256, 1, 1, 0, 1, 1, 1, 0}));
  AddPicture(128, 90);
  EXPECT_EQ(GetResult(), 0) << "all begins anew";
}

TEST_F(NoiseEstimates, BecomeAStrength) {
  granted.SetHolisticOptions(2);
  f32 strength = 0.9f;
  EXPECT_EQ(estimator.GetDenoiseStrength(device, strength), kResultOk);
  EXPECT_EQ(strength, 0.9f) << "before the first picture";

  const struct {
    f32 result, strength;
  } kCases[] = {{0, 0.32f}, {1.372f, 0.32f}, {1.75f, 0.5f}, {2.8f, 1}, {90, 1}, {NAN, 0.32f}};
  f32 level = 0;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.result);
    AddPicture();
    SetResult(0, test.result);
    SetResult(1, test.result);
    EXPECT_EQ(estimator.GetDenoiseStrength(device, strength), kResultOk);
    level = level * 9 / 11 + test.strength * 2 / 11;
    EXPECT_NEAR(strength, level, 1e-5f);
    EXPECT_EQ(estimator.GetLevel(), strength);
  }
  granted.SetHolisticOptions(0);
  strength = 0.9f;
  EXPECT_EQ(estimator.GetDenoiseStrength(device, strength), kResultOk);
  EXPECT_EQ(strength, 0.9f) << "nobody wants it";
}

TEST_F(NoiseEstimates, StartAgainAfterAFailure) {
  VideoResource* const picture = scene.AddPicture(ResourceFormat::NV12, 251, 90, "Yy");
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  scene.device.failCreation = 5;
  EXPECT_EQ(estimator.Process(device, luma), kResultFailed);
  EXPECT_TRUE(created.GetBuffers(2).empty());
  AddPicture();
  GetResult();
  scene.device.failBlit = 1;
  EXPECT_EQ(estimator.Process(device, luma), kResultFailed);
  u32 bits = 0;
  EXPECT_EQ(estimator.GetResult(device, &bits), kResultIncomplete);
}

}  // namespace
}  // namespace roz
