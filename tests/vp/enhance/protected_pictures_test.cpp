#include <gtest/gtest.h>

#include <functional>

#include "core/resource/video_resource.h"
#include "core/video/stream_desc.h"
#include "core/video/surface_blitter.h"
#include "tests/compute/compute_device.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/processor/stabilisation/published_tweaks.h"
#include "vp/enhance/common/frame_history.h"
#include "vp/enhance/denoise_estimator_holder.h"
#include "vp/enhance/denoise_strength_estimator.h"
#include "vp/enhance/detail_enhance_v2.h"
#include "vp/enhance/motion/motion_pictures.h"
#include "vp/enhance/shader_denoise_filter.h"
#include "vp/enhance/two_pass_shader_filter.h"
#include "vp/passes/plane_layout_converter.h"
#include "vp/passes/temporal_mix_pass.h"
#include "vp/processor/stabilisation/camera_shake_filter.h"
#include "vp/processor/stabilisation/motion_statistics_filter.h"
#include "vp/scale/multi_stage_shader_pass.h"

namespace roz {
namespace {

constexpr FloatRect kWhole = {0, 0, 640, 480};

// What a filter keeps of a picture is as well protected as the picture, also when a clear beginning
// came before it.
TEST(ProtectedPictures, LeaveNothingInOpenMemory) {
  ComputeDevice device(GpuVariant::k130c);
  device.surfaceBlitter->CreateOperationTable(&device);
  GrantedFeatures features(*device.shell);
  features.Grant(FeatureId::ImageStabilization, 2);
  features.Grant(FeatureId::Denoise, 1);
  features.Grant(FeatureId::LcdOverdrive, 1);
  PublishedTweaks tweaks(*device.shell);
  tweaks.Publish("MotionShowBlocks", 2);
  CreatedResources& created = CreatedResources::Watch(device);

  MotionPictures motion;
  DetailEnhanceV2 detail;
  CameraShakeFilter shake;
  MotionStatisticsFilter statistics;
  DenoiseStrengthEstimator noise;
  ShaderDenoiseFilter denoise;
  PlaneLayoutConverter copies;
  FrameHistory history;
  TemporalMixPass mix;
  MultiStageShaderPass scaler;
  TwoPassShaderFilter twoPasses;
  DenoiseEstimatorHolder estimators;
  StabilizationParams params;
  const struct {
    const char* name;
    std::function<Result(VideoResource* to, VideoResource* from)> run;
    std::function<void()> release;
  } rows[] = {
      {"motion", [&](auto*, auto* from) { return motion.AddFrame(&device, from, 3); },
       [&] { motion.Release(); }},
      {"detail",
       [&](auto* to, auto* from) { return detail.Process(&device, to, from, kWhole, kWhole); },
       [&] { detail.ReleaseResources(&device); }},
      {"shake",
       [&](auto* to, auto* from) {
         return shake.Run(&device, to, from, kWhole, params, StreamDesc());
       },
       [&] { shake.ReleaseResources(&device); }},
      {"statistics",
       [&](auto*, auto* from) { return statistics.Run(&device, from, params, false); },
       [&] { statistics.ReleaseResources(&device); }},
      {"noise", [&](auto*, auto* from) { return noise.Process(&device, GetFramePlane(from, 0)); },
       [&] { noise.ReleaseResources(&device); }},
      {"denoise",
       [&](auto* to, auto* from) {
         denoise.DenoiseFrame(&device, estimators, &to, from, kWhole, kWhole, true);
         return kResultOk;  // the first picture only fills the history
       },
       [&] { denoise.ReleaseResources(&device); }},
      {"copies",
       [&](auto*, auto* from) {
         SampleDesc sample;
         sample.surface = from;
         const StreamDesc streams = StreamDesc::CreateMinimal(0, &sample);
         const Result result = copies.SubstituteStreams(&device, streams, ResourceFormat::P010);
         copies.RestoreStreams(streams);
         return result;
       },
       [&] { copies.ReleaseResources(&device); }},
      {"history",
       [&](auto*, auto* from) {
         history.Reset();  // the next picture takes the first surface again
         return history.Push(&device, *from, true);
       },
       [&] { history.ReleaseSurfaces(); }},
      {"mix", [&](auto* to, auto*) { return mix.Run(&device, to); },
       [&] { mix.ReleaseResources(&device); }},
      {"scaler",
       [&](auto* to, auto* from) {
         return scaler.Run(&device, to, from, {0, 0, 160, 120}, kWhole, 0);
       },
       [&] { scaler.ReleaseResources(&device); }},
      {"two passes", [&](auto*, auto* from) { return twoPasses.Execute(&device, from, 640, 480); },
       [&] { twoPasses.ReleaseResources(&device); }}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.name);
    VideoResource* pictures[4] = {};
    for (u32 i = 0; i < 4; ++i) {
      device.CreateResource(&pictures[i], 640, 480, ResourceFormat::NV12,
                            {.flags = i < 2 ? kCreateHeapGiven : kCreateProtected});
    }
    const size_t before = created.all.size();
    EXPECT_EQ(row.run(pictures[0], pictures[1]), kResultOk);
    EXPECT_EQ(row.run(pictures[2], pictures[3]), kResultOk);
    u32 kept = 0;
    for (size_t i = before; i < created.all.size(); ++i) {
      const VideoResource& resource = *created.all[i];
      const bool isPicture = resource.width <= 640 && resource.width != 256 && resource.height > 4;
      if (!isPicture || resource.format == ResourceFormat::XRGB8888) continue;
      ++kept;
      EXPECT_TRUE(resource.protectedContent) << resource.width << " x " << resource.height;
    }
    EXPECT_GT(kept, 0u);
    row.release();
    for (VideoResource* const picture : pictures) device.DestroyResource(picture);
  }
  estimators.Release(&device);
  device.surfaceBlitter->ReleaseResources(&device);
}

}  // namespace
}  // namespace roz
