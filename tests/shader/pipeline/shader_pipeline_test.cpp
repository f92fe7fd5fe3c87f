/*
 * Runs the rows of the pipeline tables by their number and checks what they accept, submit and
 * write back into their parameters. PipelineScene supplies pictures and passes the parameters on
 * as bytes. The broad test takes every row of both tables through good and bad surfaces, and the
 * others look closely at single rows: grids, constants, copy sizes, matrices and the report of
 * available operations.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "core/video/color_conversion.h"
#include "platform/rounding.h"
#include "shader/engine/shader_records.h"
#include "shader/pipeline/pipeline_rows.h"
#include "standin/draw_scene.h"
#include "tests/vp/kernels/pictures.h"
#include "tests/vp/operations/written_blocks.h"

namespace roz {
namespace {

using Format = ResourceFormat;
using Words = std::vector<u32>;

constexpr u32 Float(f32 value) { return std::bit_cast<u32>(value); }

struct PipelineScene : Pictures {
  explicit PipelineScene(GpuVariant variant) : Pictures(variant) {
    device.surfaceBlitter->CreateOperationTable(&device);
  }
  // Runs before the base class is destroyed, so the device is still there to release what the
  // constructor had the blitter create.
  ~PipelineScene() { device.surfaceBlitter->ReleaseResources(&device); }

  // Takes its own copy of the words, because a pipeline may write into its parameters. The copy is
  // kept in last even when the run fails, which ReturnTheirMatrix depends on. Without words the
  // pointer is null and the size 0.
  Result Run(u32 id, const std::vector<VideoResource*>& surfaces, Words words = {}) {
    const Result result = ShaderPipeline::Run(
        {&device, id, surfaces, words.empty() ? nullptr : words.data(), u32(4 * words.size())});
    last = words;
    return result;
  }
  Words last;  // what the parameters are now
};

TEST(ShaderPipelines, RunWhatTheirRowsAskFor) {
  Words scaling = {0, Float(256), 0, Float(256), 0, 0, Float(128), 0, Float(128), 0, 0};
  Words conversion = scaling;
  conversion.resize(20);
  conversion[19] = Float(1);
  Words weights = scaling;
  weights[10] = Float(1);
  // These rows get parameters of their own. The others run with zeros, their byte count rounded up
  // to whole words.
  const std::map<u32, Words> parameters = {
      {21, scaling}, {39, conversion}, {40, conversion}, {41, weights}, {84, {4, 1, 2, 3, 4}}};

  for (const auto rows : {GetPipelineStages(), GetPipelineDraws()}) {
    for (const PipelineRow& row : rows) {
      SCOPED_TRACE(row.id);
      const bool isNew = row.id == 194 || row.id == 195 || row.id == 342;
      PipelineScene scene(isNew ? GpuVariant::k130c : GpuVariant::k110a);
      std::vector<VideoResource*> surfaces;
      for (u32 i = 0; i < row.surfaceCount; ++i) {
        // Bit i of threePlanes says that surface i has three planes, so it gets YV12 where the
        // others get NV12.
        const bool hasThree = (row.options.threePlanes >> i & 1) != 0;
        surfaces.push_back(scene.Make(hasThree ? Format::YV12 : Format::NV12, 256, 256));
      }
      const auto given = parameters.find(row.id);
      Words words =
          given != parameters.end() ? given->second : Words(DivideUp(row.parameterBytes, 4), 0u);
      scene.device.submissions.clear();
      EXPECT_EQ(scene.Run(row.id, surfaces, words), kResultOk);
      // Counted after the first run, since that one may create resources that are kept. The second
      // run must add none.
      const u32 live = scene.device.liveResources;
      EXPECT_EQ(scene.Run(row.id, surfaces, words), kResultOk);
      EXPECT_EQ(scene.device.liveResources, live) << "nothing is left behind";
      // A row without surfaces ends here, as there would be no last surface to leave out below.
      if (row.surfaceCount == 0) continue;

      EXPECT_FALSE(scene.device.submissions.empty());
      // Clears what the good runs submitted, so the check at the end covers the refused ones
      // alone.
      scene.device.submissions.clear();
      std::vector<VideoResource*> fewer(surfaces.begin(), surfaces.end() - 1), more = surfaces;
      more.resize(17, surfaces[0]);
      EXPECT_EQ(scene.Run(row.id, fewer, words), kResultFailed);
      EXPECT_EQ(scene.Run(row.id, more, words), kResultFailed);
      for (u32 i = 0; i < surfaces.size(); ++i) {
        std::vector<VideoResource*> holes = surfaces, stacked = surfaces;
        holes[i] = nullptr;
        EXPECT_EQ(scene.Run(row.id, holes, words), kResultFailed);
        stacked[i] = scene.Make(Format::NV12Stacked, 64, 64);
        // Rows that take fields may accept a stacked picture, so only the others must refuse it.
        if (!row.options.takesFields) {
          EXPECT_EQ(scene.Run(row.id, stacked, words), kResultFailed) << "no frame";
        }
        if ((row.options.twoPlanes >> i & 1) != 0) {
          stacked[i] = scene.Make(Format::XRGB8888, 64, 64);
          EXPECT_EQ(scene.Run(row.id, stacked, words), kResultFailed) << "no chroma";
        }
      }
      if (row.parameterBytes != 0) {
        EXPECT_EQ(scene.Run(row.id, surfaces), kResultFailed);
        // The largest number of whole words that is still too short: for 48 bytes it is 47 / 4 =
        // 11 words, or 44 bytes.
        words.resize((row.parameterBytes - 1) / 4);
        EXPECT_EQ(scene.Run(row.id, surfaces, words), kResultFailed);
      }
      EXPECT_TRUE(scene.device.submissions.empty());
    }
  }
}

TEST(ShaderPipelines, DescribeTheirSurfaces) {
  const struct {
    u32 id, surfaceCount, width, height;
    // In order: threads across and down, the size of a group, and the number of groups. Row 108
    // rounds half of 1080 rows, 540, up to 544 so that groups of 8 fit, which makes 68. Row 83 has
    // 200 threads in groups of 32 and reports 6, so that count rounds down.
    Words grid;  // threads, then blocks
    std::vector<std::pair<u32, u32>> constants;
    Words parameters = {};
  } rows[] = {
      {106, 2, 1920, 1080, {480, 128, 32, 8, 15, 16}, {{4, 480}, {5, 1080}, {8, Float(1 / 480.f)}}},
      {108, 2, 1920, 1080, {480, 544, 32, 8, 15, 68}, {{0, 480}, {1, 540}, {16, 7}}, {7}},
      {83, 2, 100, 50, {200, 1, 32, 1, 6, 1}, {{4, 100}, {5, 50}, {12, 50}}},
      {103, 3, 2880, 480, {720, 240, 16, 16, 45, 15}, {{4, 720}, {5, 480}, {20, 3}}, {3}},
      {120, 2, 1920, 1080, {1920, 1080, 16, 4, 120, 270}, {{8, 1920}, {12, 1080}}},
      {133, 1, 64, 64, {128, 68, 16, 4, 8, 17}, {{0, 0}}, {1920, 1080}}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.id);
    PipelineScene scene(GpuVariant::k110a);
    std::vector<VideoResource*> surfaces;
    for (u32 i = 0; i < row.surfaceCount; ++i) {
      surfaces.push_back(scene.Make(Format::NV12, row.width, row.height));
    }
    WrittenBlocks& blocks = WrittenBlocks::Watch(scene.device);
    EXPECT_EQ(scene.Run(row.id, surfaces, row.parameters), kResultOk);
    // The run writes two blocks: the grid comes first, then the constants of the row.
    ASSERT_EQ(blocks.all.size(), 2u);
    const Words& grid = blocks.all[0];
    EXPECT_EQ((Words{grid[0], grid[1], grid[4], grid[5], grid[8], grid[9]}), row.grid);
    for (const auto& [word, value] : row.constants) EXPECT_EQ(blocks.all[1][word], value) << word;
  }
}

TEST(ShaderPipelines, RefusePicturesWithoutThePlanesOfTheOutput) {
  PipelineScene scene(GpuVariant::k110a);
  VideoResource *const video = scene.Make(Format::NV12), *const packed =
                                                             scene.Make(Format::XRGB8888);
  // Each of the two inputs is packed in turn while the output stays NV12, so both have to be
  // checked.
  for (const u32 mix : {31u, 32u}) {
    EXPECT_EQ(scene.Run(mix, {video, packed, video}, {Float(0.5f)}), kResultFailed) << mix;
    EXPECT_EQ(scene.Run(mix, {video, video, packed}, {Float(0.5f)}), kResultFailed) << mix;
  }
}

TEST(ShaderPipelines, CopyAsMuchAsTheOutputTakes) {
  PipelineScene scene(GpuVariant::k110a);
  VideoResource *const to = scene.Make(Format::NV12, 128, 32), *const from = scene.Make(
                                                                   Format::NV12, 256, 64);
  EXPECT_EQ(scene.Run(72, {to, from}), kResultOk);
  // The smaller output sets the size: 128 / 16 is 8 groups, where the 256-pixel source would give
  // 16.
  EXPECT_EQ(scene.TakeDispatch(), (Words{128 / 16, 32, 1}));
}

TEST(ShaderPipelines, StretchTheSubstreamOverTheVideo) {
  constexpr f32 kExponent = 0.5f;
  DrawScene scene;
  VideoResource* surfaces[3] = {};
  const struct {
    u32 width, height;
    Format format;
  } pictures[] = {{64, 32, Format::XRGB8888}, {64, 32, Format::NV12}, {16, 8, Format::XRGB8888}};
  for (u32 i = 0; i < 3; ++i) {
    const auto& [width, height, format] = pictures[i];
    scene.device.CreateResource(&surfaces[i], width, height, format,
                                {.heapType = kHeapPreferLocal});
  }
  Words words(12, Float(kExponent));
  const ColorConversionMatrix matrix(&scene.device, kMatrixFromBt601, nullptr, true, false);
  const PipelineRow& row = *std::ranges::find(GetPipelineDraws(), 46, &PipelineRow::id);
  // Calls the row directly with a matrix of the test's own, instead of going through
  // ShaderPipeline::Run. The size 48 is the twelve words in bytes.
  EXPECT_EQ(row.run({{&scene.device, 46, surfaces, words.data(), 48}, &matrix}), kResultOk);

  const std::vector<f32> corner = scene.GetVertexConstants(4, 4);  // right, bottom
  // The right and bottom coordinates are 1, so the whole 16 x 8 substream is spread over the 64 x
  // 32 output.
  EXPECT_EQ(corner[2], 1);
  EXPECT_EQ(corner[3], 1);
  EXPECT_EQ(scene.GetPixelConstants(16)[12], kExponent);
  for (VideoResource* surface : surfaces) scene.device.DestroyResource(surface);
}

TEST(ShaderPipelines, ReturnTheirMatrix) {
  PipelineScene scene(GpuVariant::k110a);
  VideoResource* const picture = scene.Make(Format::NV12);
  f32 rows[12];
  ColorConversionMatrix(&scene.device, kMatrixFromBt709ToStudio, nullptr, true, false)
      .GetWithScaledOffsets(rows);
  // The matrix is written into the parameters before the missing surface is noticed, so the caller
  // gets it even from a failed run.
  EXPECT_EQ(scene.Run(19, {picture, picture}, Words(12)), kResultFailed) << "one is missing";
  for (u32 i = 0; i < 12; ++i) EXPECT_EQ(scene.last[i], Float(rows[i])) << i;
  EXPECT_EQ(scene.Run(39, {picture}, Words(18)), kResultFailed);
  EXPECT_NE(scene.last[0], 0u);
  // A number without a row leaves the parameters alone, so they are still zero.
  EXPECT_EQ(scene.Run(400, {picture}, Words(18)), kResultFailed);
  EXPECT_EQ(scene.last, Words(18));
}

TEST(ShaderPipelines, SayWhatThereIs) {
  constexpr u32 kWords = 3, kIsAvailable = 0xFF, kIsKernel = 0xFF000000;
  PipelineScene scene(GpuVariant::k130c);
  // Three words for each operation. The run fills in the first with the state and the second with
  // the number, and the third is set beforehand to ask for a kernel or for none.
  Words states(kWords * kShaderOperationCount);
  states[kWords * 10 + 2] = 16;      // a kernel
  states[kWords * 34 + 2] = 0xFFFF;  // none
  EXPECT_EQ(scene.Run(45, {scene.Make(Format::XRGB8888)}, {0}), kResultOk);
  // The 300 null surfaces would be refused by a row that uses its surfaces; this one ignores them.
  EXPECT_EQ(scene.Run(202, std::vector<VideoResource*>(300), states), kResultOk) << "reads none";
  const auto get = [&](u32 id) { return scene.last[kWords * id]; };
  EXPECT_NE(get(45) & kIsAvailable, 0u);
  EXPECT_EQ(get(45) & kIsKernel, 0u);
  EXPECT_EQ(get(33) & kIsAvailable, 0u);
  EXPECT_EQ(scene.last[kWords * 45 + 1], 45u);
  // The shift binds tighter than the &, so this asks for a bit set in both the lowest and the
  // highest byte: available, and a kernel.
  EXPECT_NE(get(10) & kIsAvailable & get(10) >> 24, 0u);
  EXPECT_EQ(get(34) & (kIsAvailable | kIsKernel), 0u);
}

}  // namespace
}  // namespace roz
