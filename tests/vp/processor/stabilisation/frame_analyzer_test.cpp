/*
 * Checks how the analyzers find black bars and cuts, with figures that a test writes where the GPU
 * would put its own. SetSize makes a picture, and Find runs one analysis and then overwrites the
 * outputs with chosen edges and brightness. The next Analyze reads them, so the results belong to
 * the call after Find. FrameAnalyzerBase answers from the latest figures, while FrameAnalyzer
 * needs many like pictures before it changes its mind.
 */
#include "vp/processor/stabilisation/frame_analyzer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/rounding.h"
#include "shader/engine/shader_engine.h"
#include "standin/draw_scene.h"
#include "tests/vp/created_resources.h"

namespace roz {
namespace {

// The GPU's findings are written by hand.
struct FrameAnalysis : testing::Test {
  FrameAnalysis() { scene.device.surfaceBlitter->CreateOperationTable(&scene.device); }
  ~FrameAnalysis() override {
    analyzer.ReleaseResources(&scene.device);
    tracker.ReleaseResources(&scene.device);
    scene.device.DestroyResource(picture);
  }

  void SetSize(u32 width, u32 height) {
    if (picture != nullptr) scene.device.DestroyResource(picture);
    scene.device.CreateDefaultResource(&picture, width, height, ResourceFormat::NV12);
  }

  // Into both outputs. An edge stands in the row or column before the picture begins.
  void Find(FrameAnalyzerBase& by, u32 left, u32 right, u32 top, u32 bottom, u32 mean,
            u32 deviation) {
    // This has to come first: the outputs are looked up among the buffers created so far, and a
    // loop over none of them would write nothing.
    ASSERT_EQ(by.Analyze(&scene.device, picture), kResultOk);
    const u32 width = picture->width, height = picture->height;
    const auto mark = [&](VideoResource* map, u32 first, u32 last, u32 length) {
      u8* const flags = scene.device.GetPixels(map);
      std::fill_n(flags, length, u8(0));
      // Content from row 16 on puts a 2 in row 15. Content that starts at 0 has no row before it,
      // so row 0 itself gets a 1.
      flags[first == 0 ? 0 : first - 1] = first == 0 ? 1 : 2;
      flags[last == length - 1 ? last : last + 1] = last == length - 1 ? 1 : 2;
    };
    for (VideoResource* const map : created.GetBuffers(height / 4)) mark(map, top, bottom, height);
    // For 256 by 128 the three sizes are 32, 64 and 512, so a look-up by size can't mix up the
    // outputs.
    for (VideoResource* const map : created.GetBuffers(DivideUp(width, 16) * 4)) {
      mark(map, left, right, width);
    }
    for (VideoResource* const statistics : created.GetBuffers(height * 4)) {
      auto* const words = reinterpret_cast<u32*>(scene.device.GetPixels(statistics));
      // Sums over a row: a mean of 100 and a deviation of 10 across 256 pixels give 10100 * 256
      // for the squares and 100 * 256 for the values. The mean square less the squared mean is
      // then 100, the deviation squared.
      std::fill_n(words + 2 * height, height, (mean * mean + deviation * deviation) * width);
      std::fill_n(words + 3 * height, height, mean * width);
    }
  }

  // Declared before all that uses its device, so it is destroyed after them.
  DrawScene scene;
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoResource* picture = nullptr;
  FrameAnalyzerBase analyzer;
  FrameAnalyzer tracker;
};

TEST_F(FrameAnalysis, FindsBars) {
  SetSize(256, 128);
  EXPECT_EQ(analyzer.GetSceneValue(), FrameAnalyzerBase::kNewScene);
  EXPECT_EQ(analyzer.Analyze(&scene.device, picture), kResultOk);
  EXPECT_EQ(analyzer.GetContentRect(), analyzer.GetFrameRect()) << "nothing is known yet";
  EXPECT_FALSE(analyzer.HasClearEdges());

  // Bars count as a pair even if they differ by a column, as 30 on the left and 29 on the right
  // do. A bar on one side alone moves the content's edge but makes no letterbox.
  const struct {
    const char* name;
    u32 left, right, top, bottom;
    bool isLetterboxed;
  } kCases[] = {{"none", 0, 255, 0, 127, false},
                {"above and below", 0, 255, 16, 111, true},
                {"only above", 0, 255, 16, 127, false},
                {"left and right", 30, 226, 0, 127, true},
                {"padded columns", 0, 253, 0, 127, false}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    Find(analyzer, test.left, test.right, test.top, test.bottom, 100, 10);
    EXPECT_EQ(analyzer.Analyze(&scene.device, picture), kResultOk);
    const FloatRect rect = {f32(test.left), f32(test.top), f32(test.right), f32(test.bottom)};
    EXPECT_EQ(analyzer.GetContentRect(), rect);
    EXPECT_EQ(analyzer.IsLetterboxed(), test.isLetterboxed);
    EXPECT_TRUE(analyzer.HasClearEdges());
  }

  // A busy lock is no error: the call succeeds and keeps the rectangle of the last case, whose
  // right edge is 253.
  scene.device.locksAreBusy = true;
  EXPECT_EQ(analyzer.Analyze(&scene.device, picture), kResultOk) << "the GPU is still busy";
  EXPECT_EQ(analyzer.GetContentRect().right, 253);
  SetSize(200, 112);
  scene.device.locksAreBusy = false;
  EXPECT_EQ(analyzer.Analyze(&scene.device, picture), kResultOk);
  EXPECT_EQ(analyzer.GetFrameRect(), (FloatRect{0, 0, 199, 111}));
  // Set before SetSize, which creates a picture itself; the failure shows in the analysis after
  // it. The second call succeeds, so a failed creation must not block later attempts.
  scene.device.failCreation = 3;
  SetSize(256, 128);
  EXPECT_NE(analyzer.Analyze(&scene.device, picture), kResultOk);
  EXPECT_EQ(analyzer.Analyze(&scene.device, picture), kResultOk);
}

TEST_F(FrameAnalysis, NoticesCuts) {
  SetSize(256, 128);
  const auto look = [&](u32 mean, u32 deviation) {
    Find(analyzer, 0, 255, 0, 127, mean, deviation);
    EXPECT_EQ(analyzer.Analyze(&scene.device, picture), kResultOk);
    return analyzer.GetSceneValue();
  };
  // Two looks are four analyses, which give the analyzer like pictures to compare before a value
  // is checked.
  look(100, 20);
  look(100, 20);
  EXPECT_EQ(look(100, 20), 0u);
  // The first of the two analyses in Find still sees the last picture.
  EXPECT_EQ(look(104, 20), 21u);
  EXPECT_EQ(look(204, 20), 99u * 7);
  EXPECT_EQ(look(20, 4), FrameAnalyzerBase::kNewScene) << "too dark to tell";
}

TEST_F(FrameAnalysis, TrustsBarsThatStay) {
  SetSize(256, 128);
  // 4:3 between bars that differ a little
  Find(tracker, 44, 213, 0, 127, 100, 10);
  u32 count = 0;
  while (!tracker.IsLetterboxed() && count < 200) {
    ++count;
    EXPECT_EQ(tracker.GetContentRect(), tracker.GetFrameRect());
    ASSERT_EQ(tracker.Analyze(&scene.device, picture), kResultOk);
  }
  // Columns 44 to 213 are 170 of 256, about 66 percent, so the loop runs to its limit and the
  // whole frame stays in use.
  EXPECT_EQ(count, 200u) << "less than 70 percent of the width";

  tracker.ReleaseResources(&scene.device);
  Find(tracker, 0, 255, 10, 115, 100, 10);
  count = 0;
  while (!tracker.IsLetterboxed() && count < 200) {
    ++count;
    ASSERT_EQ(tracker.Analyze(&scene.device, picture), kResultOk);
  }
  // The analysis inside Find isn't counted, as it ran before the figures were written.
  EXPECT_EQ(count, 80u);
  // There are 10 dark rows above and 127 - 115 = 12 below. Taking 12 for both moves the top edge
  // from 10 to 12.
  EXPECT_EQ(tracker.GetContentRect(), (FloatRect{0, 12, 255, 115}))
      << "the wider one on both sides";

  Find(tracker, 0, 255, 0, 127, 30, 10);
  for (u32 i = 0; i < 100; ++i) ASSERT_EQ(tracker.Analyze(&scene.device, picture), kResultOk);
  EXPECT_TRUE(tracker.IsLetterboxed()) << "dark pictures say nothing";
  Find(tracker, 0, 255, 0, 127, 100, 10);
  count = 0;
  while (tracker.IsLetterboxed() && count < 200) {
    ++count;
    ASSERT_EQ(tracker.Analyze(&scene.device, picture), kResultOk);
  }
  // Letting go of the bars takes fewer pictures than the 80 that it took to accept them.
  EXPECT_GE(count, 20u);
  EXPECT_LE(count, 35u);
  EXPECT_EQ(tracker.GetContentRect(), tracker.GetFrameRect());
}

}  // namespace
}  // namespace roz
