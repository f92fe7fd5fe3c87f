#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>

#include "core/device/device_shell.h"
#include "core/video/color_conversion.h"
#include "shader/engine/shader_engine.h"
#include "standin/draw_scene.h"
#include "tests/vp/kernels/pictures.h"
#include "tests/vp/operations/written_blocks.h"
#include "vp/compose/protocol.h"
#include "vp/operations/operation_handler.h"
#include "vp/operations/scaling_operations.h"

namespace roz {
namespace {

using Format = ResourceFormat;
using Words = std::vector<u32>;

constexpr u32 Float(f32 value) { return std::bit_cast<u32>(value); }

std::vector<OperationRow> GetAllRows() {
  std::vector<OperationRow> all;
  for (const auto rows : {GetKernelOperations(), GetPictureOperations(), GetConstantOperations(),
                          GetScalingOperations(), GetPlaneOperations(), GetHdrOperations(),
                          GetCompositionOperations()}) {
    all.insert(all.end(), rows.begin(), rows.end());
  }
  return all;
}

class Operations : public Pictures {
 public:
  explicit Operations(GpuVariant variant) : Pictures(variant) {
    device.SetSetting(kSetting_EnableOCLShaders, 1);
    device.surfaceBlitter->CreateOperationTable(&device);
  }
  ~Operations() { device.surfaceBlitter->ReleaseResources(&device); }

  Result Perform(u32 id, std::vector<VideoResource*> surfaces, Words words = {}) {
    return handler.PerformOperation(&device, id, u32(surfaces.size()), surfaces.data(),
                                    words.data(), u32(4 * words.size()));
  }

  VpOperationHandler handler;
};

TEST(Operations, RunWithWhatTheirRowsAskFor) {
  const u32 description[] = {1, 3, 1, 1};
  const auto address = u32(reinterpret_cast<uintptr_t>(description));
  Words hdr(38, Float(100));
  hdr[0] = 152;
  hdr[28] = hdr[29] = hdr[32] = hdr[33] = 0;
  hdr[36] = hdr[37] = address;
  const Words floats = {0, Float(64), 0, Float(64), 0, 0, Float(128), 0, Float(128), 0, Float(0)};
  Words conversion = floats;
  conversion.resize(18);
  conversion[16] = Float(1);
  const Words integers = {0, 64, 0, 64, 0, 128, 0, 128, 44, 0, 0, 1};
  std::map<u32, Words> parameters = {
      {340, {256, 3, 3}}, {21, floats}, {39, conversion},
      {348, integers},    {351, hdr},   {352, hdr},
      {353, hdr},         {354, hdr},   {355, {0, 64, 0, 64, 0, 128, 0, 128, 88}},
      {356, integers}};
  for (u32 id = 168; id <= 177; ++id) parameters[id] = integers;
  const std::map<u32, Format> targets = {{38, Format::YUY2},      {39, Format::XRGB8888},
                                         {46, Format::XRGB8888},  {51, Format::YUY2},
                                         {68, Format::XRGB8888},  {69, Format::XRGB8888},
                                         {190, Format::XRGB8888}, {191, Format::XRGB8888}};
  const std::map<u32, Format> sources = {{26, Format::AYUV8888}, {27, Format::AYUV8888},
                                         {38, Format::YUY2},     {68, Format::XRGB8888},
                                         {69, Format::XRGB8888}, {104, Format::YUY2}};
  const auto find = [](const auto& values, u32 id, auto otherwise) {
    const auto value = values.find(id);
    return value != values.end() ? value->second : otherwise;
  };

  for (const OperationRow& row : GetAllRows()) {
    if (row.id == 204) continue;
    SCOPED_TRACE(row.id);
    const bool isFrom143 = row.condition == OperationCondition::PrefersKernelsFrom143;
    Operations operations(isFrom143 ? GpuVariant::k143b : GpuVariant::k130c);
    const bool isHdr = row.id == 201 || row.id >= 348;
    std::vector<VideoResource*> surfaces;
    for (u32 i = 0; i < row.surfaceCount; ++i) {
      const Format usual = isHdr && row.id < 355 ? Format::P010 : Format::NV12;
      const Format format = i == 0 ? find(targets, row.id, usual) : find(sources, row.id, usual);
      surfaces.push_back(operations.Make(format, 256, 256));
    }
    Words words = find(parameters, row.id, Words(row.parameterBytes / 4 + 1, 1u));
    EXPECT_EQ(operations.Perform(row.id, surfaces, words), kResultOk);
    EXPECT_FALSE(operations.device.submissions.empty());

    operations.device.submissions.clear();
    std::vector<VideoResource*> fewer(surfaces.begin(), surfaces.end() - 1), holes = surfaces;
    holes.back() = nullptr;
    EXPECT_EQ(operations.Perform(row.id, fewer, words), kResultFailed);
    EXPECT_EQ(operations.Perform(row.id, holes, words), kResultFailed);
    if (row.parameterBytes != 0) {
      EXPECT_EQ(operations.Perform(row.id, surfaces), kResultFailed);
      words.resize((row.parameterBytes - 1) / 4);
      EXPECT_EQ(operations.Perform(row.id, surfaces, words), kResultFailed);
    }
    EXPECT_TRUE(operations.device.submissions.empty());
  }
}

TEST(Operations, FallThroughToWhatTheFamilyHas) {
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
    operations.device.SetSetting(kSetting_EnableOCLShaders, row.kernels);
    EXPECT_EQ(
        operations.Perform(row.id, {operations.Make(row.to), operations.Make(row.from)}, Words(25)),
        row.result);
  }
}

TEST(Operations, HandOnTheirWordsInTheOrderOfTheKernel) {
  Operations operations(GpuVariant::k130c);
  std::vector<VideoResource*> surfaces;
  for (u32 i = 0; i < 15; ++i) surfaces.push_back(operations.Make(Format::NV12, 64 + 16 * i, 64));
  const auto perform = [&](u32 id, u32 count, Words words) {
    EXPECT_EQ(operations.Perform(id, {surfaces.begin(), surfaces.begin() + count}, words),
              kResultOk);
  };
  perform(338, 15, {6, 25, 30, 40, 50, 7});
  EXPECT_EQ(operations.Get<u32>(43, 4), 6u);
  EXPECT_EQ(operations.Get<u32>(43, 12), 1u) << "yes or no";
  EXPECT_EQ(operations.Get<u32>(43, 15), 40u);
  EXPECT_EQ(operations.Get<u32>(43, 17), 25u);
  perform(166, 10, {9, 0, 3, 0, 8, Float(0.5f)});
  EXPECT_EQ(operations.Get<f32>(18, 19), 0.5f);
  perform(186, 7, {12, 3});
  EXPECT_EQ(operations.Get<u32>(32, 7), 12u);
  EXPECT_EQ(operations.Get<f32>(32, 8), 3);
}

// --- Constants

TEST(Operations, DescribeTheirSurfacesInConstants) {
  struct Word {
    u32 offset, value;
  };
  const struct {
    u32 id, surfaceCount, width, height;
    Word threads[2];
    std::vector<Word> constants;
  } rows[] = {
      {55, 2, 720, 480, {{0, 192}, {4, 240}}, {{16, 180}, {20, 240}, {96, 179}, {128, 239}}},
      {87, 3, 1920, 1080, {{32, 9}, {36, 20}}, {{32, 1920}, {48, 1080}, {80, 2048}, {96, 7}}},
      {96, 4, 1920, 1080, {{32, 30}, {36, 17}}, {{64, 1920}, {80, 1080}}},
      {127, 3, 1920, 1080, {{0, 2048}, {4, 135}}, {{0, 1920}, {36, 1080}}},
      {130, 2, 4, 512, {{32, 1}, {36, 2}}, {{0, 1}, {4, 512}}},
      {158, 2, 1920, 1080, {{32, 5}, {40, 9}}, {{16, 480}, {48, 160}, {64, 360}, {80, 3}}}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.id);
    Operations operations(GpuVariant::k130c);
    std::vector<VideoResource*> surfaces;
    for (u32 i = 0; i < row.surfaceCount; ++i) {
      surfaces.push_back(operations.Make(Format::NV12, row.width, row.height));
    }
    // Blocks go with the operation, so they are read when they do.
    WrittenBlocks& blocks = WrittenBlocks::Watch(operations.device);
    EXPECT_EQ(operations.Perform(row.id, surfaces, Words(8, 7)), kResultOk);
    ASSERT_EQ(blocks.all.size(), 2u) << "constants, then threads";
    for (const Word& word : row.constants) {
      EXPECT_EQ(blocks.all[0][word.offset / 4], word.value) << word.offset;
    }
    for (const Word& word : row.threads) {
      EXPECT_EQ(blocks.all[1][word.offset / 4], word.value) << word.offset;
    }
  }
}

// --- Others

TEST(Operations, ComposeLayers) {
  Operations operations(GpuVariant::k130c);
  VideoResource* const to = operations.Make(Format::XRGB8888);
  VideoResource* const video = operations.Make(Format::NV12);
  Words words(2 + sizeof(PcomStreamEntry) / 4);
  PcomStreamEntry entry;
  entry.source = entry.destination = {0, 0, 64, 32};
  std::memcpy(&words[2], &entry, sizeof(entry));
  words[1] = 1;
  EXPECT_EQ(operations.Perform(204, {to, video}, words), kResultOk);
  EXPECT_FALSE(operations.device.submissions.empty());
  for (const u32 count : {2u, 17u, 0xFFFFFFFFu}) {
    words[1] = count;
    EXPECT_EQ(operations.Perform(204, {to, video}, words), kResultFailed) << count;
  }
  words[1] = 1;
  words.pop_back();
  EXPECT_EQ(operations.Perform(204, {to, video}, words), kResultFailed) << "half an entry";
}

// Chroma that notes whether the device lets samplers filter it.
struct FilteredPlane : RecordingSurface {
  using RecordingSurface::RecordingSurface;
  Result BindTexture(VideoDevice* device, u32 slot, const TextureView& view) override {
    constexpr u32 kNoFilter = 2;
    isFiltered = (device->bltProfilingOptions.profiling & kNoFilter) == 0;
    return RecordingSurface::BindTexture(device, slot, view);
  }

  bool isFiltered = true;
};

TEST(Operations, LeaveTheFilterToTheWeights) {
  Operations operations(GpuVariant::k130c);
  VideoDevice* const device = &operations.device;
  std::string log;
  auto plane = std::make_unique<FilteredPlane>(log, 'C', 32, 16, SurfaceFormat::RG8);
  const FilteredPlane& chroma = *plane;
  VideoResource* const video = operations.Make(Format::NV12);
  video->GetPlaneSet(kFrame)->planes[1] = std::move(plane);
  VideoResource* const surfaces[] = {operations.Make(Format::XRGB8888), video, video};
  Words words = {0, Float(32), 0, Float(64), 0, 0, Float(32), 0, Float(64)};
  words.resize(20);
  words[19] = Float(1);
  const ColorConversionMatrix matrix(device, kMatrixFromBt709, nullptr, false, false);
  EXPECT_EQ(BuildPassChainDual({device, 0, surfaces, words.data(), 80}, matrix), kResultOk);
  EXPECT_FALSE(chroma.isFiltered);
  EXPECT_EQ(device->bltProfilingOptions.profiling, 0u);
}

TEST(Operations, ScaleWithWeightsOutOfATexture) {
  Operations operations(GpuVariant::k130c);
  VideoDevice* const device = &operations.device;
  std::vector<VideoResource*> surfaces = {operations.Make(Format::XRGB8888, 128, 64),
                                          operations.Make(Format::NV12),
                                          operations.Make(Format::X8)};
  Words words = {0, Float(32), 0, Float(64), 0, 0, Float(64), 0, Float(128)};
  words.resize(20);
  const ColorConversionMatrix matrix(device, kMatrixFromBt709, nullptr, false, false);
  u32 live = 0;
  const struct {
    f32 weights;
    Result single, dual;
  } rows[] = {{1, kResultOk, kResultOk},
              {2, kResultOk, kResultOk},
              {2.9f, kResultOk, kResultFailed},
              {3, kResultFailed, kResultFailed},
              {NAN, kResultFailed, kResultFailed}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.weights);
    words[10] = words[19] = Float(row.weights);
    const PipelineCall call = {device, 0, surfaces, words.data(), u32(4 * words.size())};
    EXPECT_EQ(BuildPassChainSingle(call), row.single);
    words[10] = 0;
    EXPECT_EQ(BuildPassChainDual(call, matrix), row.dual);
    if (live == 0) live = operations.device.liveResources;  // with what the engine keeps
    EXPECT_EQ(operations.device.liveResources, live);
  }
  const PipelineCall shortCall = {device, 0, surfaces, words.data(), 40};
  EXPECT_EQ(BuildPassChainSingle(shortCall), kResultFailed);
}

}  // namespace
}  // namespace roz
