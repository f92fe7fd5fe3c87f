/*
 * Runs compute dispatches from their table rows and checks which surfaces reach which slots, along
 * with the group counts, thread counts and job tags. One parameterized suite covers the video
 * programs twice, in detail on the default scene and then for presence on several GPU variants.
 * Separate tests cover the picture filters, refused surface lists and the size of local memory.
 * Surfaces are written as letters, which GetSurfaces turns into pointers, while NameBuffers
 * rewrites the logged buffer slots so that they can be compared with the table.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/operations/shader_draw.h"
#include "standin/draw_scene.h"

namespace roz {
namespace {

// `pictures` are the letters of the surfaces, in order. Slots are those of family 120's programs.
struct Expectation {
  const char* name;
  // A reference, so the row has to outlive the test parameters; the ones used here are named
  // constants.
  const ShaderDispatchRow& row;
  // The order of the letters is the order in which the dispatch receives the surfaces. The last
  // two, W and T, end up as constant buffers 0 and 1 and are logged first. In a buffer entry the
  // numbers are element size and count: b0R.4x921600 covers 1280 * 720 pixels of 4 bytes.
  std::string surfaces, bindings;
  // Groups can differ from the 5 and 6 that the test passes, since some rows set their own:
  // DrawBlocks expects 60 and 33, and SearchSmallBlocks keeps the 5 but has 1 in place of the 6.
  std::vector<u32> groups, threads, tags;
};

// A and B: 480 x 270 of 16 bytes; C: 960 x 540 of 2; P: 1920 x 1080 of 2; R: 1280 x 720 of 4;
// T: 256 of 4; U, V: 960 x 540 of 1; W: 128 x 2 of 16; Y: 1920 x 1080 of 1. Caller's groups: 5, 6.
const Expectation kDispatches[] = {
    {"SearchBlocks",
     kSearchBlocks,
     "AYCRWT",
     "c0W.2048 c1T.1024 0Y.34/int 1C.13/int b0R.4x921600 b1A.16x129600 b2A.16x129600 ~A",
     {5, 6},
     {8, 32},
     {30}},
    {"DrawBlocks",
     kDrawBlocks,
     "AYCWT",
     "c0W.2048 c1T.1024 0Y.26/int b0C.16x64800 b1C.16x64800 b2A.16x518400 ~A",
     {60, 33},
     {8, 32},
     {30}},
    {"SumRows",
     kSumRows,
     "AYWT",
     "c0W.2048 c1T.1024 0Y.34/int b0A.16x129600 ~A",
     {5, 6},
     {8, 8},
     {}},
    {"SumColumns",
     kSumColumns,
     "AYWT",
     "c0W.2048 c1T.1024 0Y.34/int b0A.16x129600 ~A",
     {5, 6},
     {32, 1},
     {}},
    {"FindFrameEdges",
     kFindFrameEdges,
     "AYWT",
     "c0W.2048 c1T.1024 b1Y.4x518400 b0A.16x129600 ~A",
     {5, 6},
     {64, 1},
     {}},
    {"SearchSmallBlocks",
     kSearchSmallBlocks,
     "AYCRWT",
     "c0W.2048 c1T.1024 0Y.13/int 1C.13/int b0R.4x921600 b1A.16x129600 b2A.16x129600 ~A",
     {5, 1},
     {4, 16},
     {22}},
    {"FindFieldGradients",
     kFindFieldGradients,
     "YRAWT",
     "c0W.2048 c1T.1024 0Y.13/int/a6 b0R.4x921600 b1A.4x518400 ~R ~A",
     {5, 6},
     {8, 8},
     {41}},
    {"InterpolateFieldLuma",
     kInterpolateFieldLuma,
     "YUVYUARYCPTWT",
     "c0W.2048 c1T.1024 0Y.13/int/a6 1U.13/int/a6 2V.13/int/a6 3Y.13/int/a6 4U.13/int/a6 "
     "b1A.4x518400 b3C.4x259200 b0Y.4x518400 b2R.16x921600 b4P.4x1036800 b5T.4x256 ~Y ~R ~P ~T",
     {5, 6},
     {8, 8},
     {41}},
    {"InterpolateFieldChroma",
     kInterpolateFieldChroma,
     "YUVCRWT",
     "c0W.2048 c1T.1024 0Y.13/int 1U.13/int 2V.13/int b1C.1x1036800 b0R.4x921600 ~R",
     {5, 6},
     {8, 8},
     {41}},
    {"CompareFields",
     kCompareFields,
     "YURWT",
     "c0W.2048 c1T.1024 0Y.13/int 1U.13/int b0R.4x921600 ~R",
     {5, 6},
     {16, 16},
     {41}},
    {"ConvertPackedToNv12",
     kConvertPackedToNv12,
     "YPWT",
     "c0W.2048 c1T.1024 b0P.16x259200 b1Y.4x777600 ~Y",
     {5, 6},
     {4, 16},
     {}},
    {"ScaleChroma",
     kScaleChroma,
     "CRAWT",
     "c0W.2048 c1T.1024 0C.26/int b1A.4x518400 b0R.4x921600 ~R",
     {5, 6},
     {32, 8},
     {40}},
    {"MakeContrastCurve",
     kMakeContrastCurve,
     "YRACWT",
     "c0W.2048 c1T.1024 b0Y.4x2073600 b1R.4x921600 b2A.4x518400 b3C.4x1036800 ~R ~A ~C",
     {1, 1},
     {256, 1},
     {40}},
    {"FindDetails",
     kFindDetails,
     "YCWT",
     "c0W.2048 c1T.1024 b1C.1x1036800 b0Y.1x2073600 ~Y",
     {5, 6},
     {16, 4},
     {30}},
    {"SmoothDetails",
     kSmoothDetails,
     "UYWT",
     "c0W.2048 c1T.1024 b1Y.1x518400 b0U.1x518400 ~U",
     {5, 6},
     {16, 4},
     {30}},
    {"RefineVectors",
     kRefineVectors,
     "AYUVYWT",
     "c0W.2048 c1T.1024 0Y.13/int 1U.13/int 2V.13/int 3Y.13/int b0A.16x129600 ~A",
     {5, 6},
     {4, 16},
     {30}},
    {"DenoiseAlongMotion",
     kDenoiseAlongMotion,
     "YUVARCPBWT",
     "c0W.2048 c1T.1024 0Y.26/int 1U.13/int 2V.13/int b0A.16x129600 b1R.1x3686400 b2C.4x259200 "
     "b3P.4x1036800 b4B.4x518400 ~R ~C ~B",
     {5, 6},
     {8, 8},
     {34}},
    {"ReduceNoiseGroups",
     kReduceNoiseGroups,
     "YARCWT",
     "c0W.2048 c1T.1024 b0Y.4x518400 b1A.16x129600 b2R.4x921600 b3C.4x259200 ~R",
     {5, 1},
     {64, 1},
     {34}},
    {"StartPrediction",
     kStartPrediction,
     "RYWT",
     "c0W.2048 c1T.1024 b1Y.68x1 b0R.4x921600 ~R",
     {5, 6},
     {16, 4},
     {30}},
    {"PredictVectors",
     kPredictVectors,
     "AYUVWT",
     "c0W.2048 c1T.1024 b1Y.1x2073600 b2U.1x518400 b3V.1x518400 b0A.16x129600 ~A",
     {5, 6},
     {16, 4},
     {30}},
    {"ScaleChromaByLuma",
     kScaleChromaByLuma,
     "YCRAWT",
     "c0W.2048 c1T.1024 0Y.26/int 1C.26/int b1A.4x518400 b0R.4x921600 ~R",
     {5, 6},
     {32, 8},
     {40}},
};

void PrintTo(const Expectation& expected, std::ostream* out) { *out << expected.name; }

std::vector<SurfaceBase*> GetSurfaces(DrawScene& s, const std::string& letters) {
  std::vector<SurfaceBase*> surfaces;
  for (const char letter : letters) {
    // The position of a letter here is the index into the array below, so both must change
    // together. A letter that is not listed has no valid index. W, for example, is at position 8
    // and selects the weights.
    constexpr char kLetters[] = "ABCPRTUVWY";
    SurfaceBase* const all[] = {&s.first, &s.second, &s.chroma, &s.packed,  &s.rgb,
                                &s.table, &s.u,      &s.v,      &s.weights, &s.luma};
    surfaces.push_back(all[std::string(kLetters).find(letter)]);
  }
  return surfaces;
}

// Slots differ between families; the number of the buffer says more.
std::string NameBuffers(const ShaderEngine& engine, u32 operation, const std::string& log) {
  // Copies the log and replaces the slot after each lowercase b by the index at which the
  // program's record holds that slot. If the record had 9 at index 0, b9Y would become b0Y. An
  // uppercase B is a surface and stays as it is.
  std::string text;
  for (size_t i = 0; i < log.size(); ++i) {
    text += log[i];
    if (log[i] != 'b') continue;
    const u32 slot = u32(std::stoul(log.substr(i + 1)));
    // Ends at 16 when none of the record's values match, so an unknown slot appears as b16 and
    // fails the comparison.
    u32 index = 0;
    while (index < 16 && engine.GetRecordValue(operation, index) != slot) ++index;
    // The digits of the old slot are skipped next, or they would follow the new index in the text.
    text += std::to_string(index);
    while (std::isdigit(log[i + 1])) ++i;
  }
  return text;
}

class EveryDispatch : public testing::TestWithParam<Expectation> {};
// Test names are built from the row names, which therefore must be unique.
INSTANTIATE_TEST_SUITE_P(ShaderDispatches, EveryDispatch, testing::ValuesIn(kDispatches),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(EveryDispatch, BindsWhatItsProgramExpects) {
  const Expectation& expected = GetParam();
  DrawScene scene;
  const std::vector<SurfaceBase*> surfaces = GetSurfaces(scene, expected.surfaces);
  // Stops the test on failure, because the checks below read the newest submission. The two
  // different group counts, 5 and 6, reveal a swap of width and height.
  ASSERT_EQ(RunShaderDispatch(&scene.device, expected.row, surfaces, 5, 6), kResultOk);
  EXPECT_EQ(NameBuffers(*scene.device.shaderEngine, expected.row.operation, scene.log),
            expected.bindings);

  // The dispatch must be the last command written, so its words are compared from the end, before
  // the frame is finished.
  const std::vector<u32>& words = scene.device.submissions.back().words;
  EXPECT_EQ(std::vector<u32>(words.end() - 5, words.end()),
            (std::vector<u32>{0xC0031502, expected.groups[0], expected.groups[1], 1, 1}));
  constexpr u32 kSetRegister = 0xC0017602;
  // The search needs these five words in one unbroken run: the thread count across, then directly
  // after it the register write with the count down.
  const u32 threads[] = {0x207, expected.threads[0], kSetRegister, 0x208, expected.threads[1]};
  EXPECT_FALSE(std::ranges::search(words, threads).empty());
  // The tags are compared after the frame is finished, and an empty list means that there must be
  // none.
  scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
  EXPECT_EQ(scene.device.jobTags, expected.tags);
}

// Where a family has the program, it has all its buffers too.
TEST_P(EveryDispatch, RunsOnEveryFamilyThatHasIt) {
  using enum GpuVariant;
  const ShaderDispatchRow& row = GetParam().row;
  for (const GpuVariant variant : {k110a, k125a, k130a, k130c, k141a, k143a, k146}) {
    // Each variant gets its own scene, as its programs come from another shader table.
    DrawScene scene(variant);
    const std::vector<SurfaceBase*> surfaces = GetSurfaces(scene, GetParam().surfaces);
    for (const u32 operation : {row.operation, row.alternative}) {
      // An alternative of 0 means that the row has just one program.
      if (operation == 0) continue;
      // The shader table itself decides what to expect, so a program added to a family is tested
      // without a change here.
      const bool isThere =
          GetShaderTable(GetGpu(variant).shaders->table).records[operation].compute != nullptr;
      const bool isAlternative = operation == row.alternative;
      EXPECT_EQ(RunShaderDispatch(&scene.device, row, surfaces, 1, 1, isAlternative),
                Result(isThere ? kResultOk : kResultFailed))
          << u32(variant) << ' ' << operation;
      // A program that is missing must be refused before the first surface is bound.
      EXPECT_EQ(scene.log.empty(), !isThere);
    }
  }
}

// These bindings are compared with the raw log, without NameBuffers, so the buffer numbers are
// real slots such as b9 and not indices. Rows list the bindings in the order in which they are
// made, which need not be ascending.
TEST(ShaderDispatches, BindTheSurfacesOfPictureFilters) {
  struct Row {
    const ShaderDispatchRow& row;
    // Leaves out the two tables appended below. In these rows each counted surface leads to one
    // binding: kEnhanceColors has 9, one of them the constant buffer c2.
    u32 surfaceCount;
    std::string bindings;
  } const rows[] = {
      {kGatherColors, 3, "c0T.1024 c1T.1024 0Y.13/int 1Y.13/int b9Y.4x518400 ~Y"},
      {kCountColors, 2, "c0T.1024 c1T.1024 b10Y.4x518400 b9Y.4x518400 ~Y"},
      {kModelColors, 7,
       "c0T.1024 c1T.1024 b12Y.2x1036800 b10Y.4x518400 b11Y.4x518400 b16Y.4x518400 b14Y.4x518400 "
       "b13Y.4x518400 b15Y.4x518400 ~Y"},
      {kMakeColorTable, 5,
       "c0T.1024 c1T.1024 b13Y.4x518400 b10Y.4x518400 b12Y.4x518400 b11Y.4x518400 b14Y.4x518400 "
       "~Y"},
      {kEnhanceColors, 9,
       "c0T.1024 c1T.1024 c2Y.1920 0Y.13/int 1Y.13/int b12Y.4x518400 b13Y.4x518400 b11Y.4x518400 "
       "b14Y.4x518400 b10Y.4x518400 b15Y.4x518400 ~Y"},
      {kMakeRegionTables, 3, "c0T.1024 c1T.1024 b12Y.4x518400 b13Y.4x518400 b14Y.4x518400 ~Y"},
      {kCopyPlane, 2, "c0T.1024 c1T.1024 0Y.34/int b0Y.16x129600 ~Y"},
      {kCountPictureLuma, 2, "c0T.1024 c1T.1024 0Y.26/int b9Y.4x518400 ~Y"},
      {kMapAndCountLuma, 4,
       "c0T.1024 c1T.1024 0Y.26/int b12Y.4x518400 b11Y.4x518400 b10Y.4x518400 ~Y"},
      {kApplyDetailLevels, 2, "c0T.1024 c1T.1024 b10Y.1x2073600 b11Y.4x518400 ~Y"},
      {kFindFirstDetailLevel, 5,
       "c0T.1024 c1T.1024 b14Y.4x518400 b11Y.4x518400 b12Y.1x2073600 b13Y.1x2073600 b10Y.1x2073600 "
       "~Y"},
      {kFindNextDetailLevel, 8,
       "c0T.1024 c1T.1024 b17Y.4x518400 b11Y.4x518400 b12Y.1x2073600 b13Y.1x2073600 b10Y.1x2073600 "
       "b14Y.4x518400 b15Y.1x2073600 b16Y.1x2073600 ~Y"},
      {kFindLastDetailLevel, 5,
       "c0T.1024 c1T.1024 b14Y.4x518400 b10Y.1x2073600 b11Y.4x518400 b12Y.1x2073600 b13Y.1x2073600 "
       "~Y"},
      {kCorrectChroma, 3, "c0T.1024 c1T.1024 0Y.26/int 1Y.26/int b10Y.4x518400 ~Y"}};
  for (const Row& row : rows) {
    // Adds the operation to failure messages, since all rows share one test.
    SCOPED_TRACE(row.row.operation);
    DrawScene scene;
    // Every surface is the same luma plane, so this checks slots, element sizes and order but
    // cannot notice two exchanged surfaces. The sizes all describe its 2073600 bytes, for example
    // as 518400 elements of 4 or 129600 of 16.
    std::vector<SurfaceBase*> surfaces(row.surfaceCount, &scene.luma);
    // Stands in the places that W and T have in the other suite, which is why both c0 and c1 are
    // logged as T.
    surfaces.insert(surfaces.end(), 2, &scene.table);
    EXPECT_EQ(RunShaderDispatch(&scene.device, row.row, surfaces, 5, 6), kResultOk);
    EXPECT_EQ(scene.log, row.bindings);
  }
}

// The row takes four surfaces, as in AYWT. Three are too few, and a null fourth is refused as
// well. The log must still be empty after both calls, so nothing may be bound before the whole
// list has been checked.
TEST(RunShaderDispatch, RefusesAShortListOfSurfaces) {
  DrawScene scene;
  std::vector<SurfaceBase*> surfaces = GetSurfaces(scene, "AYW");
  EXPECT_EQ(RunShaderDispatch(&scene.device, kFindFrameEdges, surfaces, 1, 1), kResultFailed);
  surfaces.push_back(nullptr);
  EXPECT_EQ(RunShaderDispatch(&scene.device, kFindFrameEdges, surfaces, 1, 1), kResultFailed);
  EXPECT_EQ(scene.log, "");
}

TEST(RunShaderDispatch, SetsTheLocalMemoryOfTheProgram) {
  DrawScene scene;
  // Looks in the newest submission for the write of register 0x213 and extracts the nine bits from
  // bit 15 up of the value that follows. It has to be called after the dispatch.
  const auto getLocalUnits = [&] {
    const std::vector<u32>& words = scene.device.submissions.back().words;
    const u32 control[] = {0xC0017602, 0x213};
    const auto found = std::ranges::search(words, control);
    // The result for a missing write is larger than nine bits can hold, so it cannot pass for a
    // real size.
    return found.empty() ? 0xFFFFFFFF : found.end()[0] >> 15 & 0x1FF;
  };
  // The row names no surfaces, so an empty list is accepted. The size is one byte over 1024 to
  // show the rounding.
  EXPECT_EQ(RunShaderDispatch(&scene.device, {.operation = 92, .localBytes = 1025}), kResultOk);
  // In units of 512 bytes, 1025 is just over 2 and rounds up to 3.
  EXPECT_EQ(getLocalUnits(), 3u);
}

}  // namespace
}  // namespace roz
