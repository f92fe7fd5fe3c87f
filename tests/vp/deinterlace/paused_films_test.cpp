#include <gtest/gtest.h>

#include "core/device/video_device.h"
#include "diagnostics/gpu_profiler.h"
#include "shader/engine/shader_engine.h"
#include "tests/vp/applications.h"

namespace roz {
namespace {

// Which programs run, and on which pictures.
class ProgramLog : public ProgramObserver {
 public:
  void Read(SurfaceBase& surface, const u8*, u32, u32) override { Use(surface, ' '); }
  void BindTarget(SurfaceBase& surface, SurfaceFormat, bool) override { Use(surface, '>'); }
  void Finish(SurfaceBase&) override {
    if (inputs_.empty()) return;
    text += std::to_string(device->gpuProfiler->currentKernelId) + "/" +
            std::to_string(device->shaderEngine->currentOperation) + inputs_ + "\n";
    inputs_.clear();
  }

  VideoDevice* device = nullptr;
  std::string text;

 private:
  void Use(SurfaceBase& surface, char access) {
    if (surface.height == 1) return;
    char name[32];
    std::snprintf(name, sizeof name, "%c%p", access, static_cast<void*>(&surface));
    inputs_ += name;
  }

  std::string inputs_;
};

class PausedFilms : public testing::TestWithParam<u32> {};

// The same field is drawn again with the same pictures, and nothing else is done. Then the film
// goes on as if there had been no pause.
TEST_P(PausedFilms, StayAsTheyAre) {
  constexpr FloatRect kWhole = {0, 0, 320, 240};
  for (const auto make : {MakeApplication11, MakeApplication9}) {
    for (const u32 denoises : {0, 1}) {
      SCOPED_TRACE(testing::Message() << (make == MakeApplication9 ? "Direct3D 9" : "Direct3D 11")
                                      << (denoises ? ", without noise" : ""));
      ProgramLog log;
      const std::unique_ptr<PictureApplication> application = make(GpuVariant(GetParam()), log);
      log.device = &application->GetDevice();
      GrantedFeatures& features = application->GetObserved().features;
      features.Grant(FeatureId::Pulldown, 1);
      features.Grant(FeatureId::Denoise, denoises);
      ASSERT_TRUE(
          application->Prepare({.format = ResourceFormat::XRGB8888,
                                .width = 320,
                                .height = 240,
                                .target = kWhole,
                                .layers = {{ResourceFormat::NV12, 320, 240, kWhole, kWhole}},
                                .isInterlaced = true,
                                .deinterlacing = 4,
                                .pastCount = 2}));
      const auto draw = [&] {
        log.text.clear();
        EXPECT_EQ(application->Draw(), 0);
        return log.text;
      };
      for (u32 i = 0; i < 8; ++i) draw();
      std::string playing[6];  // until all surfaces have had their turn
      for (std::string& field : playing) field = draw();
      application->isPaused = true;
      for (u32 i = 0; i < 4; ++i) {
        const std::string paused = draw();
        EXPECT_TRUE(!paused.empty() && playing[5].ends_with(paused)) << paused;
      }
      application->isPaused = false;
      for (const std::string& field : playing) EXPECT_EQ(draw(), field) << "after the pause";
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Families, PausedFilms, testing::Range(0u, kGpuVariantCount));

}  // namespace
}  // namespace roz
