#include "core/resource/resource_create_desc.h"
#include "vp/test_channel/operation_handler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "core/device/device_shell.h"
#include "core/video/color_conversion.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/engine/shader_records.h"
#include "standin/complaints.h"
#include "standin/draw_scene.h"
#include "tests/vp/observed_device.h"
#include "tests/vp/steps/pictures.h"
#include "tests/vp/test_channel/written_blocks.h"
#include "vp/compose/protocol.h"

namespace roz {
namespace {

using Format = ResourceFormat;
using Words = std::vector<u32>;

constexpr u32 Float(f32 value) { return std::bit_cast<u32>(value); }

class Operations : public Pictures {
 public:
  // The setting comes before the table, so that whatever the table's creation reads of it is
  // already the value asked for.
  explicit Operations(GpuVariant variant, u32 usesKernels = 1) : Pictures(variant) {
    device.SetSetting(kSetting_EnableOCLShaders, usesKernels);
    device.surfaceBlitter->CreateOperationTable(&device);
  }
  // The body of this destructor runs before that of the base, so the blitter lets go of its
  // resources while the device still exists.
  ~Operations() { device.surfaceBlitter->ReleaseResources(&device); }

  // Takes the words by value and keeps the copy in last after the call, because some operations
  // write results into their parameters, even when they fail. Without words the handler gets a
  // null pointer and a size of 0; otherwise the size is in bytes, so 12 words are passed as 48.
  Result Perform(u32 id, const std::vector<VideoResource*>& surfaces, Words words = {}) {
    const Result result =
        handler.PerformOperation(&device, id, u32(surfaces.size()), surfaces.data(),
                                 words.empty() ? nullptr : words.data(), u32(4 * words.size()));
    last = words;
    return result;
  }

  VpOperationHandler handler;
  Words last;  // what the parameters are now
};

// --- Every row

Words MakeParameters(const OperationRow& row) {
  // Static, because the words returned below carry its address and are used after this function
  // has ended.
  static const u32 kColorSpace[] = {1, 3, 1, 1};
  const u32 id = row.id;
  if (id >= 351 && id <= 354) {
    // The first word holds the size of the whole block in bytes: 38 words of 4 bytes are 152.
    // Words 36 and 37 are addresses, so the filler value must not stay in them.
    Words hdr(38, Float(100));
    hdr[0] = 152;
    hdr[28] = hdr[29] = hdr[32] = hdr[33] = 0;
    hdr[36] = hdr[37] = u32(reinterpret_cast<uintptr_t>(kColorSpace));
    return hdr;
  }
  if (id == 355) return {0, 64, 0, 64, 0, 128, 0, 128, 88};
  if ((id >= 168 && id <= 177) || id == 348 || id == 356) {
    return {0, 64, 0, 64, 0, 128, 0, 128, 44, 0, 0, 1};
  }
  if (id == 340) return {256, 3, 3};
  if (id == 84) return {4, 1, 2, 3, 4};
  // Operations 21 and 41 take 11 words, 39 and 40 take 20. The choice of weights is a float at
  // word 10 for operation 41 and at word 19 for operation 40, as the test of weights below shows;
  // a change of layout must be made in both places.
  if (id == 21 || (id >= 39 && id <= 41)) {
    Words scaling = {0, Float(64), 0, Float(64), 0, 0, Float(128), 0, Float(128), 0, 0};
    if (id == 41) scaling[10] = Float(1);
    if (id == 41 || id == 21) return scaling;
    scaling.resize(20);
    scaling[16] = scaling[19] = Float(1);
    return scaling;
  }
  const bool isKernel = id >= 152, isNoise = id >= 87 && id <= 97;
  // Rounds the row's size up to whole words, so 30 bytes give 8 words. A row without parameters
  // gives an empty list, which Perform turns into a null pointer.
  return Words((row.parameterBytes + 3) / 4, isKernel || isNoise ? 1u : 0u);
}

// Gives the format for one place in a row's list. The special rows come first and win over the
// row's own options; there only place 0, the target, differs from the rest.
Format ChooseFormat(const OperationRow& row, u32 surface) {
  struct Special {
    u32 id;
    Format target, source;
  };
  using enum ResourceFormat;
  constexpr Special kSpecial[] = {
      {26, NV12, AYUV8888},     {27, NV12, AYUV8888},     {38, YUY2, YUY2},
      {39, XRGB8888, NV12},     {46, XRGB8888, NV12},     {51, YUY2, NV12},
      {68, XRGB8888, XRGB8888}, {69, XRGB8888, XRGB8888}, {104, NV12, YUY2},
      {190, XRGB8888, NV12},    {191, XRGB8888, NV12}};
  const Special* const special = std::ranges::find(kSpecial, row.id, &Special::id);
  if (special != std::end(kSpecial)) return surface == 0 ? special->target : special->source;
  // The options are masks with a bit for each place: a threePlanes of 6 would ask for YV12 at
  // places 1 and 2 and leave place 0 to the line below.
  if ((row.options.threePlanes >> surface & 1) != 0) return YV12;
  return row.id == 201 || (row.id >= 348 && row.id <= 354) ? P010 : NV12;
}

TEST(Operations, RunWithWhatTheirRowsAskFor) {
  for (const auto rows : {GetColorOperations(), GetNoiseOperations(), GetFieldOperations(),
                          GetMotionOperations(), GetScalingOperations(), GetConversionOperations(),
                          GetCompositionOperations(), GetHdrOperations(), GetKernelOperations()}) {
    for (const OperationRow& row : rows) {
      // These two need more than a row can tell, namely a table of states and a list of layers,
      // and have tests of their own below.
      if (row.id == 202 || row.id == 204) continue;
      using enum OperationCondition;
      const OperationRow::Options& options = row.options;
      SCOPED_TRACE(testing::Message() << row.id << ' ' << u32(options.condition));
      // Unconditional rows that k110a has as shaders run there. Rows that prefer kernels from 143
      // on get k143b, and the others get k130c.
      const bool isOld =
          options.condition == Always && HasShaderOperation(GetGpu(GpuVariant::k110a), row.id);
      Operations scene(options.condition == PrefersKernelsFrom143 ? GpuVariant::k143b
                       : isOld                                    ? GpuVariant::k110a
                                                                  : GpuVariant::k130c,
                       options.condition != Always || row.id >= 152);
      std::vector<VideoResource*> surfaces;
      for (u32 i = 0; i < row.surfaceCount; ++i) {
        surfaces.push_back(scene.Make(ChooseFormat(row, i), 256, 256));
      }
      Words words = MakeParameters(row);
      EXPECT_EQ(scene.Perform(row.id, surfaces, words), kResultOk);
      EXPECT_FALSE(scene.device.submissions.empty());
      // Counted after the first run, so that what an operation makes once and keeps is allowed; a
      // second run must not add to it.
      const u32 live = scene.device.liveResources;
      EXPECT_EQ(scene.Perform(row.id, surfaces, words), kResultOk);
      EXPECT_EQ(scene.device.liveResources, live) << "nothing is left behind";

      VideoResource* const packed = scene.Make(Format::XRGB8888, 256, 256);
      VideoResource* const frameless = scene.Make(Format::NV12Stacked);
      // Emptied after the last call that may succeed, so that the check further down shows that
      // none of the refused calls submitted work.
      scene.device.submissions.clear();
      // One picture too few needs a row with at least one surface. The longer list is filled up to
      // 17 with the first picture, so its entries are valid and only their number can be wrong;
      // rows that take any number skip it.
      std::vector<VideoResource*> fewer(surfaces.begin(), surfaces.end() - 1), more = surfaces;
      more.resize(17, surfaces[0]);
      EXPECT_EQ(scene.Perform(row.id, fewer, words), kResultFailed);
      if (options.mostSurfaces != OperationRow::kAnyNumber) {
        EXPECT_EQ(scene.Perform(row.id, more, words), kResultFailed);
      }
      // Spoils one place at a time while the others stay right, so a row that checks only its
      // first surfaces is found out.
      for (u32 i = 0; i < surfaces.size(); ++i) {
        std::vector<VideoResource*> others = surfaces;
        others[i] = nullptr;
        EXPECT_EQ(scene.Perform(row.id, others, words), kResultFailed);
        others[i] = frameless;
        if (!options.takesFields) {
          EXPECT_EQ(scene.Perform(row.id, others, words), kResultFailed) << "no frame";
        }
        others[i] = packed;
        // The packed picture has to be refused only at places whose bit is set in one of the two
        // masks; elsewhere it may be welcome.
        if (((options.twoPlanes | options.threePlanes) >> i & 1) != 0) {
          EXPECT_EQ(scene.Perform(row.id, others, words), kResultFailed) << "no chroma";
        }
      }
      if (row.parameterBytes != 0) {
        EXPECT_EQ(scene.Perform(row.id, surfaces), kResultFailed);
        // The largest number of whole words that is still too small: 48 bytes give 47 / 4 = 11
        // words, which is 44 bytes. For up to 4 bytes nothing is left, and the call is the same as
        // the one before.
        words.resize((row.parameterBytes - 1) / 4);
        EXPECT_EQ(scene.Perform(row.id, surfaces, words), kResultFailed);
      }
      EXPECT_TRUE(scene.device.submissions.empty());

      // Whatever else a row takes or refuses, it must know which planes there are, and start no
      // more work than they have elements.
      words = MakeParameters(row);
      for (VideoResource* const other :
           {packed, scene.Make(Format::NV12, 64, 32), scene.Make(Format::XRGB8888, 2048, 4096)}) {
        for (VideoResource*& surface : surfaces) {
          VideoResource* const before = std::exchange(surface, other);
          scene.Perform(row.id, surfaces, words);
          surface = before;
        }
      }
      for (const std::string& complaint : TakeComplaints()) ADD_FAILURE() << complaint;
    }
  }
}

TEST(Operations, FallThroughToWhatTheFamilyHas) {
  // The same operation is asked of different variants and settings. Operation 189, for instance,
  // fails on k125a but works on k130a, and 51 works on k143b only while the setting is 1. Number
  // 400 must be refused like the others, not looked up beyond the tables.
  const struct {
    GpuVariant variant;
    u32 id;
    Format to, from;
    u32 kernels;  // the setting
    Result result;
  } rows[] = {{GpuVariant::k125a, 189, Format::NV12, Format::NV12, 1, kResultFailed},
              {GpuVariant::k130a, 189, Format::NV12, Format::NV12, 1, kResultOk},
              {GpuVariant::k130a, 201, Format::XRGB8888, Format::P010, 1, kResultFailed},
              {GpuVariant::k130c, 117, Format::NV12, Format::NV12, 1, kResultFailed},
              {GpuVariant::k142a, 51, Format::YUY2, Format::NV12, 1, kResultOk},
              {GpuVariant::k143b, 51, Format::YUY2, Format::NV12, 1, kResultOk},
              {GpuVariant::k143b, 51, Format::YUY2, Format::NV12, 0, kResultFailed},
              {GpuVariant::k130c, 400, Format::NV12, Format::NV12, 1, kResultFailed}};
  for (const auto& row : rows) {
    SCOPED_TRACE(testing::Message() << u32(row.variant) << ' ' << row.id);
    Operations operations(row.variant);
    // The fixture has already made its table with the setting at 1. The row's value arrives only
    // now, so the refusal of operation 51 with 0 shows that the setting still counts after the
    // table exists.
    operations.device.SetSetting(kSetting_EnableOCLShaders, row.kernels);
    EXPECT_EQ(
        operations.Perform(row.id, {operations.Make(row.to), operations.Make(row.from)}, Words(25)),
        row.result);
  }
}

TEST(Operations, HandOnTheirWordsInTheOrderOfTheKernel) {
  Operations operations(GpuVariant::k130c);
  std::vector<VideoResource*> surfaces;
  // Each picture has its own width, from 64 to 288, so that no two of them look alike to an
  // operation.
  for (u32 i = 0; i < 15; ++i) surfaces.push_back(operations.Make(Format::NV12, 64 + 16 * i, 64));
  const auto perform = [&](u32 id, u32 count, Words words) {
    EXPECT_EQ(operations.Perform(id, {surfaces.begin(), surfaces.begin() + count}, words),
              kResultOk);
  };
  // The words don't keep their order on the way: the second, 25, ends at word 17, behind the
  // fourth, 40, at word 15. The values differ from each other so that a swap shows.
  perform(338, 15, {6, 25, 30, 40, 50, 7});
  EXPECT_EQ(operations.Get<u32>(43, 4), 6u);
  // None of the six words is 1, so this can only come from turning a nonzero word into a flag.
  EXPECT_EQ(operations.Get<u32>(43, 12), 1u) << "yes or no";
  EXPECT_EQ(operations.Get<u32>(43, 15), 40u);
  EXPECT_EQ(operations.Get<u32>(43, 17), 25u);
  perform(166, 10, {9, 0, 3, 0, 8, Float(0.5f)});
  EXPECT_EQ(operations.Get<f32>(18, 19), 0.5f);
  perform(186, 7, {12, 3});
  EXPECT_EQ(operations.Get<u32>(32, 7), 12u);
  // The 3 goes in as an integer and comes out as the float 3, so it is converted by value. The 0.5
  // of operation 166 above is already a float and must keep its bits.
  EXPECT_EQ(operations.Get<f32>(32, 8), 3);
}

TEST(Operations, TakeUnknownTransferCurvesForPq) {
  Operations operations(GpuVariant::k130c);
  VideoResource* const from = operations.Make(Format::P010);
  VideoResource* const to = operations.Make(Format::P010);
  // Codes 0 and 3 pass through unchanged, while 4 and the largest possible code both become 1.
  for (const auto& [code, transfer] : {std::pair{0u, 0u}, {3u, 3u}, {4u, 1u}, {~0u, 1u}}) {
    // Lives until the end of the loop's body, which is long enough for the call that reads it
    // through word 37.
    const u32 target[] = {0, 3, 1, code};
    // A row with nothing but a number is enough, because the branch for 351 to 354 returns before
    // the row's other members are read.
    Words words = MakeParameters({.id = 353});
    words[37] = u32(reinterpret_cast<uintptr_t>(target));
    EXPECT_EQ(operations.Perform(353, {from, to}, words), kResultOk);
    EXPECT_EQ(operations.Get<u32>(149, 29), transfer) << code;
  }
}

// --- Constants

TEST(Operations, DescribeTheirSurfacesInConstants) {
  // Operation 55 shows the pattern: from 720x480 it derives 180 and 240 for words 4 and 5, a
  // quarter of the width and half of the height, and their last positions, 179 and 239, for words
  // 24 and 32. Its 192x240 threads in groups of 32x8 make 6x30 groups. Where the threads don't
  // divide evenly the count is rounded down, as with 200 threads in groups of 32, which make 6.
  const struct {
    u32 id, surfaceCount, width, height;
    Words grid;  // threads, then groups and how many there are
    std::vector<std::pair<u32, u32>> constants;
    // The default is eight words of 7, so a 7 among the expected constants, such as word 24 of
    // operation 87, is a parameter that was handed on.
    Words parameters = Words(8, 7);
  } rows[] = {
      {55, 2, 720, 480, {192, 240, 32, 8, 6, 30}, {{4, 180}, {5, 240}, {24, 179}, {32, 239}}},
      {83, 2, 100, 50, {200, 1, 32, 1, 6, 1}, {{4, 100}, {5, 50}, {12, 50}}},
      {87, 3, 1920, 1080, {144, 320, 16, 16, 9, 20}, {{8, 1920}, {12, 1080}, {20, 2048}, {24, 7}}},
      {88, 5, 1920, 1080, {480, 272, 16, 4, 30, 68}, {{12, 28}, {20, 1920}, {28, 7}, {44, 480}}},
      {96, 4, 1920, 1080, {240, 136, 8, 8, 30, 17}, {{16, 1920}, {20, 1080}}},
      {103, 3, 2880, 480, {720, 240, 16, 16, 45, 15}, {{4, 720}, {5, 480}, {20, 7}}},
      {106, 2, 1920, 1080, {480, 128, 32, 8, 15, 16}, {{4, 480}, {5, 1080}, {8, Float(1 / 480.f)}}},
      {108, 2, 1920, 1080, {480, 544, 32, 8, 15, 68}, {{0, 480}, {1, 540}, {16, 7}}},
      {115, 3, 1918, 1080, {512, 1080, 64, 4, 8, 270}, {{28, 480}, {32, 2}, {36, 1080}, {44, 480}}},
      {120, 2, 1920, 1080, {1920, 1080, 16, 4, 120, 270}, {{8, 1920}, {12, 1080}}},
      {127, 3, 1920, 1080, {2048, 135, 256, 1, 8, 135}, {{0, 1920}, {9, 1080}}},
      {130, 2, 4, 512, {1, 512, 1, 256, 1, 2}, {{0, 1}, {1, 512}}},
      {133, 1, 64, 64, {128, 68, 16, 4, 8, 17}, {{0, 0}}, {1920, 1080}},
      {158, 2, 1920, 1080, {160, 128, 32, 8, 5, 16}, {{4, 480}, {12, 160}, {16, 360}, {20, 3}}}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.id);
    Operations operations(GpuVariant::k130c);
    std::vector<VideoResource*> surfaces;
    for (u32 i = 0; i < row.surfaceCount; ++i) {
      surfaces.push_back(operations.Make(Format::NV12, row.width, row.height));
    }
    // Blocks go with the operation, so they are read when they do.
    WrittenBlocks& blocks = WrittenBlocks::Watch(operations.device);
    EXPECT_EQ(operations.Perform(row.id, surfaces, row.parameters), kResultOk);
    // Stops the test if a block is missing, since the lines below index both. Blocks are listed in
    // the order in which they were destroyed.
    ASSERT_EQ(blocks.all.size(), 2u) << "constants, then threads";
    const Words& grid = blocks.all[1];
    // Threads, group size and number of groups each start at a multiple of four words; the words
    // between the pairs are not compared.
    EXPECT_EQ((Words{grid[0], grid[1], grid[4], grid[5], grid[8], grid[9]}), row.grid);
    for (const auto& [word, value] : row.constants) EXPECT_EQ(blocks.all[0][word], value) << word;
  }
}

// --- Others

TEST(Operations, ComposeLayers) {
  Operations operations(GpuVariant::k130c);
  VideoResource* const to = operations.Make(Format::XRGB8888);
  VideoResource* const video = operations.Make(Format::NV12);
  // Two words of head, the second being the number of entries, and then room for exactly one
  // entry.
  Words words(2 + sizeof(PcomStreamEntry) / 4);
  PcomStreamEntry entry;
  entry.source = entry.destination = {0, 0, 64, 32};
  std::memcpy(&words[2], &entry, sizeof(entry));
  words[1] = 1;
  EXPECT_EQ(operations.Perform(204, {to, video}, words), kResultOk);
  EXPECT_FALSE(operations.device.submissions.empty());
  // With room for one entry, a count of 2 is already too many. The last count would overflow 32
  // bits when multiplied by the size of an entry, and must be refused all the same.
  for (const u32 count : {2u, 17u, 0xFFFFFFFFu}) {
    words[1] = count;
    EXPECT_EQ(operations.Perform(204, {to, video}, words), kResultFailed) << count;
  }
  words[1] = 1;
  // One word less than the single entry needs, while the count still says 1.
  words.pop_back();
  EXPECT_EQ(operations.Perform(204, {to, video}, words), kResultFailed) << "half an entry";
}

TEST(Operations, RefusePicturesWithoutThePlanesOfTheOutput) {
  Operations scene(GpuVariant::k110a, 0);
  VideoResource *const video = scene.Make(Format::NV12), *const packed =
                                                             scene.Make(Format::XRGB8888);
  // The packed picture stands once in each of the two source places, so both must be compared with
  // the planes of the NV12 output.
  for (const u32 mix : {31u, 32u}) {
    EXPECT_EQ(scene.Perform(mix, {video, packed, video}, {Float(0.5f)}), kResultFailed) << mix;
    EXPECT_EQ(scene.Perform(mix, {video, video, packed}, {Float(0.5f)}), kResultFailed) << mix;
  }
}

TEST(Operations, CopyAsMuchAsTheOutputTakes) {
  Operations scene(GpuVariant::k110a, 0);
  VideoResource *const to = scene.Make(Format::NV12, 128, 32), *const from = scene.Make(
                                                                   Format::NV12, 256, 64);
  EXPECT_EQ(scene.Perform(72, {to, from}), kResultOk);
  // The size comes from the smaller output: 128 / 16 = 8 groups by 32. The source's 256x64 would
  // have given 16 by 64.
  EXPECT_EQ(scene.TakeDispatch(), (Words{128 / 16, 32, 1}));
}

// Keeps the constants of a draw; they go with its frame.
struct ConstantsReader : ProgramObserver {
  // Holds a reference, so the scene must outlive the reader. The constants are copied in Finish
  // because they can't be read any more once the operation has returned.
  explicit ConstantsReader(DrawScene& drawScene) : scene(drawScene) {}
  void Finish(SurfaceBase&) override {
    corner = scene.GetVertexConstants(4, 4);  // right, bottom
    pixel = scene.GetPixelConstants(16);
  }

  DrawScene& scene;
  std::vector<f32> corner, pixel;
};

TEST(Operations, StretchTheSubstreamOverTheVideo) {
  constexpr f32 kExponent = 0.5f;
  DrawScene scene;
  ConstantsReader constants(scene);
  ObservedDevice observed(scene.device, constants);
  VideoResource* surfaces[3] = {};
  const struct {
    u32 width, height;
    Format format;
  } pictures[] = {{64, 32, Format::XRGB8888}, {64, 32, Format::NV12}, {16, 8, Format::XRGB8888}};
  // The third picture is only 16x8, a quarter of the output's width and height, so filling the
  // output with it takes stretching.
  for (u32 i = 0; i < 3; ++i) {
    const auto& [width, height, format] = pictures[i];
    scene.device.CreateResource(&surfaces[i], width, height, format,
                                {.heapType = kHeapPreferLocal});
  }
  // All twelve words, 48 bytes, hold the same value, so the pixel constant below shows that a
  // parameter arrived, but not which one.
  Words words(12, Float(kExponent));
  VpOperationHandler handler;
  EXPECT_EQ(handler.PerformOperation(&scene.device, 46, 3, surfaces, words.data(), 48), kResultOk);

  // Without a finished draw both vectors would stay empty, and the lines below would read past
  // their ends.
  ASSERT_FALSE(constants.corner.empty());
  EXPECT_EQ(constants.corner[2], 1);
  EXPECT_EQ(constants.corner[3], 1);
  EXPECT_EQ(constants.pixel[12], kExponent);
  for (VideoResource* surface : surfaces) scene.device.DestroyResource(surface);
}

// Chroma that notes whether the device lets samplers filter it.
struct FilteredPlane : RecordingSurface {
  using RecordingSurface::RecordingSurface;
  // Notes the state at the moment of binding, because the device's options are back at 0 when the
  // operation returns. If the plane is bound more than once, the last time counts.
  Result BindTexture(VideoDevice* device, u32 slot, const TextureView& view) override {
    constexpr u32 kNoFilter = 2;
    isFiltered = (device->bltProfilingOptions.profiling & kNoFilter) == 0;
    return RecordingSurface::BindTexture(device, slot, view);
  }

  bool isFiltered = true;
};

TEST(Operations, LeaveTheFilterToTheWeights) {
  Operations operations(GpuVariant::k110a, 0);
  std::string log;
  auto plane = std::make_unique<FilteredPlane>(log, 'C', 32, 16, SurfaceFormat::RG8);
  // Taken before the pointer is moved into the picture. The move changes the owner but not the
  // object's place, so the reference stays valid while the picture keeps the plane.
  const FilteredPlane& chroma = *plane;
  VideoResource* const video = operations.Make(Format::NV12);
  video->GetPlaneSet(kFrame)->planes[1] = std::move(plane);
  Words words = {0, Float(32), 0, Float(64), 0, 0, Float(32), 0, Float(64)};
  words.resize(20);
  words[19] = Float(1);
  EXPECT_EQ(operations.Perform(40, {operations.Make(Format::XRGB8888), video, video}, words),
            kResultOk);
  // Both halves matter: filtering is off while the chroma is bound, and the option is restored
  // afterwards, so that later work on the same device is not affected.
  EXPECT_FALSE(chroma.isFiltered);
  EXPECT_EQ(operations.device.bltProfilingOptions.profiling, 0u);
}

TEST(Operations, ScaleWithWeightsOutOfATexture) {
  Operations operations(GpuVariant::k110a, 0);
  const std::vector<VideoResource*> surfaces = {operations.Make(Format::XRGB8888, 128, 64),
                                                operations.Make(Format::NV12),
                                                operations.Make(Format::X8)};
  Words words = {0, Float(32), 0, Float(64), 0, 0, Float(64), 0, Float(128)};
  words.resize(20);
  // The two operations treat fractions differently: 2.9 is taken by operation 41 but refused by
  // 40. From 3 on both refuse, and so they do for NaN, which a plain check for "too large" would
  // let through.
  const struct {
    f32 weights;
    Result plane, picture;
  } rows[] = {{1, kResultOk, kResultOk},
              {2, kResultOk, kResultOk},
              {2.9f, kResultOk, kResultFailed},
              {3, kResultFailed, kResultFailed},
              {NAN, kResultFailed, kResultFailed}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.weights);
    words[10] = Float(row.weights);
    EXPECT_EQ(operations.Perform(41, surfaces, words), row.plane);
    // Cleared so that operation 40, which reads its choice at word 19, sees nothing of the value
    // meant for 41.
    words[10] = 0;
    words[19] = Float(row.weights);
    EXPECT_EQ(operations.Perform(40, surfaces, words), row.picture);
  }
}

TEST(Operations, ReturnTheirMatrix) {
  Operations scene(GpuVariant::k110a, 0);
  VideoResource* const picture = scene.Make(Format::NV12);
  // The expected matrix is built independently of the handler, and then compared bit by bit with
  // the words that the call left.
  f32 rows[12];
  ColorConversionMatrix(&scene.device, kMatrixFromBt709ToStudio, nullptr, true, false)
      .GetWithScaledOffsets(rows);
  // The call fails for want of a picture, yet must already have written its matrix into the words.
  // Operation 39 below behaves the same, whereas the unknown 400 must leave its words at 0.
  EXPECT_EQ(scene.Perform(19, {picture, picture}, Words(12)), kResultFailed) << "one is missing";
  for (u32 i = 0; i < 12; ++i) EXPECT_EQ(scene.last[i], Float(rows[i])) << i;
  EXPECT_EQ(scene.Perform(39, {picture}, Words(18)), kResultFailed);
  EXPECT_NE(scene.last[0], 0u);
  EXPECT_EQ(scene.Perform(400, {picture}, Words(18)), kResultFailed);
  EXPECT_EQ(scene.last, Words(18));
}

TEST(Operations, SayWhatThereIs) {
  constexpr u32 kWords = 3, kIsAvailable = 0xFF, kIsKernel = 0xFF000000;
  Operations scene(GpuVariant::k130c, 0);
  Words states(kWords * kShaderOperationCount);
  // Each operation has three words in the table, so the state of operation 10 begins at word 30,
  // and this is word 32.
  states[kWords * 10 + 2] = 16;      // a kernel
  states[kWords * 34 + 2] = 0xFFFF;  // none
  EXPECT_EQ(scene.Perform(45, {scene.Make(Format::XRGB8888)}, {0}), kResultOk);
  // The 300 pointers are all null; the call can only succeed if it looks at none of them.
  EXPECT_EQ(scene.Perform(202, std::vector<VideoResource*>(300), states), kResultOk)
      << "reads none";
  const auto get = [&](u32 id) { return scene.last[kWords * id]; };
  EXPECT_NE(get(45) & kIsAvailable, 0u);
  EXPECT_EQ(get(45) & kIsKernel, 0u);
  EXPECT_EQ(get(33) & kIsAvailable, 0u);
  EXPECT_EQ(scene.last[kWords * 45 + 1], 45u);
  // The shift binds tighter than the masks, so this asks for a bit that is set in both the lowest
  // and the highest byte: available, and as a kernel.
  EXPECT_NE(get(10) & kIsAvailable & get(10) >> 24, 0u);
  EXPECT_EQ(get(34) & (kIsAvailable | kIsKernel), 0u);
}

}  // namespace
}  // namespace roz
