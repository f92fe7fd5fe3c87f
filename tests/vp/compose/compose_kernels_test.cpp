#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "core/video/gamut_matrix.h"
#include "tests/vp/compose/compose_scene.h"
#include "vp/compose/kernels/kernel_step_renderer.h"
#include "vp/compose/kernels/layer_geometry.h"

namespace roz {
namespace {

using Format = ResourceFormat;

constexpr Format kNv12 = Format::NV12, kP010 = Format::P010, kYuy2 = Format::YUY2,
                 kArgb = Format::ARGB8888, kHalf = Format::R16G16B16A16F;

// One step on a device with all kernels.
struct KernelScene : ComposeScene {
  explicit KernelScene(Format outputFormat, GpuVariant variant = GpuVariant::k130c)
      : ComposeScene(variant) {
    frame = {.output = Make(outputFormat, 64, 32),
             .format = *FindOutputFormat(outputFormat, ComposeVariant::Kernels),
             .gamma = {0.5f, 7},
             .toYuv = &toYuv};
    step.to = {0, 0, 64, 32};
  }

  void AddInput(Format format) {
    const u32 i = step.inputCount++;
    const bool isVideo = format == kNv12 || format == kP010 || format == kYuy2;
    step.inputs[i] = {.layer = i, .source = {0, 0, 64, 32}};
    content.inputs[i] = {.surface = Make(format, 64, 32),
                         .alpha = 51 * (i + 1),
                         .conversion = isVideo ? &toRgb : &rgb,
                         .gamut = &gamut};
  }

  Result Draw(u32 passId) {
    step.passId = passId;
    KernelStepRenderer renderer;
    EXPECT_TRUE(renderer.CanDraw(passId));
    renderer.Prepare(&device, {&step, 1}, layers, {});
    return renderer.Draw(&device, 0, content, frame);
  }

  // A value argument of the kernel's last launch.
  template <typename T>
  T Get(u32 kernelId, u32 index) {
    const KnvKernel* const kernel = device.kernelLibrary->GetKernel(&device, kernelId);
    T value = {};
    std::memcpy(&value, kernel->constants + kernel->desc.args[index].constantOffset, sizeof(T));
    return value;
  }

  ColorConversionMatrix toRgb{&device, kMatrixFromBt709, nullptr, false, false};
  ColorConversionMatrix rgb{&device, kMatrixFromBt709, nullptr, false, false};
  ColorConversionMatrix toYuv{&device, kMatrixToBt709, nullptr, false, false};
  GamutMatrix gamut{.m = {1, 2, 3, 4, 5, 6, 7, 8, 9}};
  ComposeStep step;
  StepContent content;
  ComposeFrameValues frame;
};

// A launch counts the arguments and checks the size of each one.
TEST(CompositionKernels, GetAllTheirArguments) {
  struct Row {
    u32 passId;
    std::vector<Format> inputs;
  } const rows[] = {{204, {kNv12}},
                    {204, {kYuy2}},
                    {205, {kNv12, kArgb}},
                    {205, {kYuy2, kArgb}},
                    {206, {kNv12, kArgb, kArgb}},
                    {206, {kYuy2, kArgb, kArgb}},
                    {208, {kNv12, kNv12}},
                    {208, {kNv12, kYuy2}},
                    {208, {kYuy2, kNv12}},
                    {208, {kYuy2, kYuy2}},
                    {209, {kNv12, kNv12, kArgb}},
                    {209, {kNv12, kYuy2, kArgb}},
                    {209, {kYuy2, kNv12, kArgb}},
                    {209, {kYuy2, kYuy2, kArgb}},
                    {212, {kArgb, kNv12}},
                    {212, {kArgb, kYuy2}},
                    {216, {kNv12}},
                    {216, {kYuy2}},
                    {217, {kNv12, kArgb}},
                    {217, {kYuy2, kArgb}},
                    {220, {}},
                    {221, {kArgb}},
                    {222, {kArgb, kArgb}},
                    {224, {kArgb}},
                    {225, {kArgb, kArgb}}};
  for (const Row& row : rows) {
    for (const Format output : {Format::XRGB8888, Format::ABGR8888, Format::RGB2101010, kHalf}) {
      for (const f32 gamma : {0.5f, 1.0f}) {
        SCOPED_TRACE(testing::Message() << row.passId << " to " << u32(output) << ", " << gamma);
        KernelScene scene(output);
        for (const Format input : row.inputs) scene.AddInput(input);
        scene.frame.gamma.inverseGamma = gamma;
        EXPECT_EQ(scene.Draw(row.passId), kResultOk);
      }
    }
  }
}

TEST(CompositionKernels, WriteYuv) {
  struct Row {
    u32 passId;
    std::vector<Format> inputs;
    u32 matrixId;
  } const rows[] = {{255, {kNv12}, kMatrixFromBt709},
                    {255, {kNv12}, kMatrixFromBt601},
                    {255, {kP010}, kMatrixFromBt709},
                    {255, {kP010}, kMatrixFromBt601},
                    {255, {kYuy2}, kMatrixFromBt709},
                    {260, {}, 0},
                    {262, {kArgb}, 0}};
  for (const Row& row : rows) {
    for (const Format output : {kNv12, kP010}) {
      SCOPED_TRACE(testing::Message()
                   << row.passId << ' ' << row.matrixId << " to " << u32(output));
      KernelScene scene(output);
      scene.toRgb = {&scene.device, row.matrixId, nullptr, false, false};
      for (const Format input : row.inputs) scene.AddInput(input);
      EXPECT_EQ(scene.Draw(row.passId), kResultOk);
    }
  }

  KernelScene scene(kNv12);
  scene.content.fillColor = 0xFFFF0000;
  EXPECT_EQ(scene.Draw(260), kResultOk);
  const auto chroma = scene.Get<std::array<f32, 4>>(70, 1);
  EXPECT_NEAR(chroma[0], 0.399f, 1e-5f) << "of red";
  EXPECT_NEAR(chroma[1], 0.939f, 1e-5f);
}

TEST(CompositionKernels, ScaleHalfFloats) {
  constexpr f32 kScale = 125;
  struct Row {
    const char* name;
    u32 passId;
    std::vector<Format> inputs;
    Format output;
    u32 transferType;
    Result result;
    u32 kernelId = 0, firstFactor = 0;  // argument
    std::vector<f32> factors = {};
  } const rows[] = {
      {"layer to bytes", 225, {kHalf, kArgb}, kArgb, 0, kResultOk, 113, 26, {kScale, 1, 1}},
      {"layer to half floats", 225, {kHalf, kArgb}, kHalf, 0, kResultOk, 113, 26, {1, 1, 1}},
      {"linear video to half floats", 204, {kP010}, kHalf, 1, kResultOk, 110, 22, {kScale}},
      {"linear video to bytes", 204, {kP010}, kArgb, 1, kResultOk, 110, 22, {1}},
      {"linear video to ten bits", 204, {kP010}, Format::RGB2101010, 1, kResultNotHandled},
      {"video to ten bits", 204, {kP010}, Format::RGB2101010, 0, kResultOk, 110, 22, {1}},
      {"only the P010 video", 208, {kNv12, kP010}, kHalf, 1, kResultOk, 126, 39, {1, kScale}},
      {"layer of ten bits", 225, {Format::RGB2101010, kHalf}, kArgb, 0, kResultNotHandled},
      {"half floats to ten bits", 224, {kHalf}, Format::RGB2101010, 0, kResultNotHandled}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    KernelScene scene(row.output);
    scene.toRgb.transferType = row.transferType;
    for (const Format input : row.inputs) scene.AddInput(input);
    EXPECT_EQ(scene.Draw(row.passId), row.result);
    for (u32 i = 0; i < row.factors.size(); ++i) {
      EXPECT_EQ(scene.Get<f32>(row.kernelId, row.firstFactor + i), row.factors[i]) << i;
    }
  }
}

TEST(CompositionKernels, TakeMatricesForBlueFirst) {
  using Row = std::array<f32, 4>;
  constexpr u32 kHdrVideo = 110, kConversion = 6, kGamut = 17;
  for (const Format format : {Format::ABGR8888, Format::XRGB8888}) {
    KernelScene scene(format);
    scene.AddInput(kP010);
    ASSERT_EQ(scene.Draw(204), kResultOk);
    EXPECT_EQ(scene.Get<Row>(kHdrVideo, kGamut), (Row{7, 8, 9, 0}));
    EXPECT_EQ(scene.Get<Row>(kHdrVideo, kConversion + 1)[3], 0) << "no offsets";
  }
  KernelScene scene(Format::XRGB8888);
  scene.AddInput(kNv12);
  ASSERT_EQ(scene.Draw(204), kResultOk);
  EXPECT_NEAR(scene.Get<Row>(74, kConversion)[2], 1.793f, 1e-5f);
}

TEST(CompositionKernels, RefuseWhatTheyCannotRead) {
  KernelScene scene(Format::XRGB8888);
  scene.AddInput(Format::UYVY);
  EXPECT_EQ(scene.Draw(204), kResultFailed);
  scene.content.inputs[0].surface = scene.Make(Format::NV12Stacked, 64, 32);
  for (const PlaneSetKind view : {kTopField, kFrame}) {
    scene.content.inputs[0].view = view;
    EXPECT_EQ(scene.Draw(204), kResultFailed);
  }
  scene.content.inputs[0].surface = scene.Make(kNv12, 64, 32);
  EXPECT_EQ(scene.Draw(204), kResultOk);
  scene.step.to = {8, 8, 8, 16};
  EXPECT_EQ(scene.Draw(204), kResultFailed);
}

TEST(CompositionKernels, SampleTurnedPictures) {
  struct Row {
    u32 rotation, width, height;
    f32 x, y;  // of the first sample, in pixels
  } const rows[] = {{0, 1920, 1080, 0.5f, 0.5f},
                    {90, 1080, 1920, 0.5f, 1079.5f},
                    {180, 1920, 1080, 1919.5f, 1079.5f},
                    {270, 1080, 1920, 1919.5f, 0.5f}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.rotation);
    const TruncatedSize size(FloatRect::FromSize(row.width, row.height));
    const LayerGeometry layer({0, 0, 1920, 1080}, size, 1920, 1080, row.rotation);
    EXPECT_NEAR(layer.offset.x * 1920, row.x, 0.01f);
    EXPECT_NEAR(layer.offset.y * 1080, row.y, 0.01f);
    EXPECT_FLOAT_EQ(layer.x.step, 1.0f / 1920);
    EXPECT_FLOAT_EQ(layer.y.step, 1.0f / 1080);

    // The last pixel of the output shows the opposite corner.
    const f32 right = f32(row.width - 1), down = f32(row.height - 1);
    const f32 lastX = layer.offset.x +
                      layer.x.step * (f32(layer.turn.cosine) * right - f32(layer.turn.sine) * down);
    EXPECT_NEAR(lastX * 1920, 1920 - row.x, 0.01f);
  }
}

}  // namespace
}  // namespace roz
