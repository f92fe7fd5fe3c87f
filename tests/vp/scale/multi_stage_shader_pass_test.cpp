/*
 * Checks how MultiStageShaderPass shrinks a picture: the parameters for a factor, the filter taps
 * made from them and the draws that use them. The scene names each picture by a letter and logs
 * the draws, so one string shows the whole path from source to target. Pictures and tables are
 * kept between runs as long as they are of use, and so the letters in later strings depend on
 * earlier calls in the same test.
 */
#include "vp/scale/multi_stage_shader_pass.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/vp/pass_scene.h"
#include "vp/scale/scaler_parameter_table.h"

namespace roz {
namespace {

using enum ResourceFormat;

TEST(ScalerParameters, ComeFromTheRowsAround) {
  // A factor below the table gets the values of its first row, and 100 at the end those of the
  // last.
  const ScalerParameters enlarged = GetScalerParameters(0.5f), least = GetScalerParameters(1.006f);
  for (const ScalerParameters& parameters : {enlarged, least}) {
    EXPECT_EQ(parameters.lastMiddle, 1);
    EXPECT_EQ(parameters.sharpening, 0);
  }
  EXPECT_FALSE(GetScalerParameters(3).needsTwoStages);
  EXPECT_FALSE(GetScalerParameters(3.0005f).needsTwoStages);
  // Halfway between two rows the values are averaged, but the number of stages isn't: it switches
  // when the row at 3.001 is reached.
  EXPECT_NEAR(GetScalerParameters(3.0005f).lastMiddle, (0.136094f + 0.945445f) / 2, 0.001f);
  EXPECT_TRUE(GetScalerParameters(3.001f).needsTwoStages);
  EXPECT_EQ(GetScalerParameters(3.001f).firstFactor, 2);
  EXPECT_NEAR(GetScalerParameters(6.5f).lastMiddle, (0.27192f + 0.0807947f) / 2, 1e-6f);
  EXPECT_EQ(GetScalerParameters(100).sharpening, 0.0212934f);
}

// The source is X and x. The pictures and tables that the pass makes are called a, b and so on.
class Downscaling : public testing::Test {
 protected:
  ~Downscaling() override { pass.ReleaseResources(&scene.device); }

  std::string Shrink(ResourceFormat format, u32 width, u32 height, u32 rotation = 0) {
    VideoResource* const to = scene.AddPicture(format, width, height, "YUV");
    scene.log.clear();
    EXPECT_EQ(
        pass.Run(&scene.device, to, from, FloatRect::FromSize(width, height), kWhole, rotation),
        kResultOk);
    return scene.TakeLog();
  }

  // Taps of a phase in the newest table: 0 to 5 across, then 0 to 5 down.
  std::vector<f32> GetTaps(u32 phase) {
    std::vector<f32> taps;
    for (const auto& resource : scene.resources->created) {
      // Tables are known by their format. Each one found replaces the one before, which leaves the
      // newest.
      if (resource->format != X32B32G32R32F) continue;
      const f32* const texels = reinterpret_cast<f32*>(scene.device.GetPixels(resource.get()));
      taps.clear();
      // A direction has six taps in two rows of 64 texels: four in the first, and two in the
      // second, whose other values are left out.
      for (u32 row = 0; row < 4; ++row) {
        const f32* const texel = texels + 4 * (64 * row + phase);
        taps.insert(taps.end(), texel, texel + (row % 2 == 0 ? 4 : 2));
      }
    }
    return taps;
  }

  static constexpr FloatRect kWhole = {0, 0, 1920, 1080};
  PassScene scene;
  VideoResource* from = scene.AddPicture(NV12, 1920, 1080, "Xx");
  MultiStageShaderPass pass;
};

void ExpectTaps(const std::vector<f32>& taps, const std::vector<f64>& expected) {
  ASSERT_EQ(taps.size(), expected.size());
  for (u32 i = 0; i < taps.size(); ++i) EXPECT_NEAR(taps[i], expected[i], 1e-6) << "tap " << i;
}

TEST_F(Downscaling, TakesOneStageUpToAThird) {
  // The brightness goes through a and is then copied to Y. How the colour ends depends on the
  // format: NV12 draws it straight into U, YV12 keeps it in b and splits it into U and V, and YUY2
  // joins a and b in one picture.
  EXPECT_EQ(Shrink(NV12, 640, 360), "0X.1 1c.35 >0a.1.0 ~a 0x.1 1c.35 >0U.7.0 ~U 0a.1 >0Y.1.0 ~Y");
  EXPECT_EQ(Shrink(YV12, 640, 360),
            "0X.1 1c.35 >0a.1.0 ~a 0x.1 1c.35 >0b.7.0 ~b 0a.1 >0Y.1.0 ~Y "
            "0b.7:0144/f1 >0U.26.0 >1V.26.0 ~U ~V");
  EXPECT_EQ(Shrink(YUY2, 640, 360),
            "0X.1 1c.35 >0a.1.0 ~a 0x.1 1c.35 >0b.7.0 ~b 0a.1 1b.7/f1 >0Y.26.0 ~Y");
  EXPECT_EQ(scene.resources->nextName, 'd') << "all is kept";
}

TEST_F(Downscaling, HalvesFirstWhenItHasTo) {
  // Only across, by 4. The table of the first stage leaves the other direction as it is.
  EXPECT_EQ(Shrink(NV12, 480, 540),
            "0X.1 1f.35 >0d.1.0 ~d 0x.1 1f.35 >0e.7.0 ~e "
            "0d.1 1c.35 >0a.1.0 ~a 0e.1 1c.35 >0U.7.0 ~U 0a.1 >0Y.1.0 ~Y");
  const FakeResource& half = *scene.resources->created[4];
  EXPECT_EQ(half.width, 960u);
  EXPECT_EQ(half.height, 1080u);
  // Halving needs five taps at phase 0, and they add up to 1. Downwards a single 1 in the middle
  // passes the rows through unchanged.
  ExpectTaps(GetTaps(0), {1 / 12., 1 / 4., 1 / 3., 1 / 4., 1 / 12., 0, 0, 0, 1, 0, 0, 0});
  const f64 root = std::sqrt(3.);
  const std::vector<f32> middle = GetTaps(32);
  // Phase 32 of 64 lies midway between two pixels, so the taps are the same from both ends.
  ExpectTaps({middle.begin(), middle.begin() + 6},
             {(2 - root) / 12, 1 / 6., (2 + root) / 12, (2 + root) / 12, 1 / 6., (2 - root) / 12});
  const std::vector<f32> second = GetTaps(1), last = GetTaps(63);
  // The filter is symmetric: phase 63 has the taps of phase 1 in reverse.
  EXPECT_EQ(std::vector<f32>(last.begin(), last.begin() + 6),
            std::vector<f32>(second.rend() - 6, second.rend()));

  // By 2 in both directions takes one stage, so the half picture has to go.
  Shrink(NV12, 960, 540);
  for (const auto& resource : scene.resources->created) {
    EXPECT_FALSE(resource->width == 960 && resource->height == 1080) << "no longer of use";
  }
}

TEST_F(Downscaling, FiltersByFactor) {
  // With a quarter turn the target's sides are swapped, yet the factors along the source stay 2
  // and 1.5. The same taps are expected for all four.
  constexpr struct {
    u32 width, height, rotation;
  } kTargets[] = {{960, 720, 0}, {960, 720, 180}, {720, 960, 90}, {720, 960, 270}};
  for (const auto& target : kTargets) {  // by 2 and 1.5
    SCOPED_TRACE(target.rotation);
    Shrink(NV12, target.width, target.height, target.rotation);
    const f64 middle = 0.477281, softMiddle = 0.547067, softHighest = 0.1;
    const std::vector<f32> taps = GetTaps(0);
    // The weights add up to 2 + 2 * 0.477281 = 2.954562, and a sixth of that is 0.492427.
    EXPECT_NEAR(taps[2], (1 + (1 + middle) + middle) / 6, 1e-6);
    EXPECT_NEAR(taps[8], (1 + (1 + softMiddle) + (softMiddle + softHighest) + softHighest) / 6,
                1e-6);
    // Makes the next rotation build its own table, so that GetTaps can't read the one from before.
    pass.ReleaseResources(&scene.device);
  }
}

TEST_F(Downscaling, RefusesWhatItCannotShrink) {
  VideoResource* const rgb = scene.AddPicture(XRGB8888, 640, 360, "R");
  VideoResource* const to = scene.AddPicture(NV12, 640, 360, "YU");
  VideoDevice* const device = &scene.device;
  const FloatRect part = {0, 0, 640, 360};
  // In turn: a target that isn't YUV, a source that isn't, a target area without width and a
  // source area whose right edge is left of its left one.
  EXPECT_EQ(pass.Run(device, rgb, from, part, kWhole, 0), kResultFailed);
  EXPECT_EQ(pass.Run(device, from, rgb, kWhole, part, 0), kResultFailed);
  EXPECT_EQ(pass.Run(device, to, from, {5, 5, 5, 9}, kWhole, 0), kResultFailed);
  EXPECT_EQ(pass.Run(device, to, from, part, {9, 9, 5, 12}, 0), kResultFailed);

  const size_t count = scene.resources->created.size();
  scene.device.failCreation = 2;
  EXPECT_EQ(pass.Run(device, to, from, part, kWhole, 0), kResultOutOfMemory);
  scene.device.failLock = 1;
  EXPECT_NE(pass.Run(device, to, from, part, kWhole, 0), kResultOk);
  // Whatever was made before the failure must be given back, and nothing may be drawn. The run
  // after it succeeds with the same pass.
  EXPECT_EQ(scene.resources->created.size(), count);
  EXPECT_EQ(scene.log, "");
  EXPECT_EQ(pass.Run(device, to, from, part, kWhole, 0), kResultOk);
}

}  // namespace
}  // namespace roz
