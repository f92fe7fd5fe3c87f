#include "vp/passes/warp_fuse_pass.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "compute/program.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "standin/draw_scene.h"
#include "tests/compute/compute_device.h"

namespace roz {
namespace {

using Row = std::vector<f32>;

struct WarpFuse : testing::Test {
  WarpFuse() {
    for (u32 i = 0; i < 7; ++i) {
      transforms[i].rows[0][0] = f32(i + 1);
      frames[i] = &scene.luma;
      chromaFrames[i] = &scene.chroma;
    }
  }

  WarpFusion MakeFusion(u32 operation, bool isChroma = false) {
    return {.operation = operation,
            .to = isChroma ? &scene.u : &scene.packed,
            .frames = isChroma ? chromaFrames : frames,
            .transforms = transforms,
            .order = order,
            .rect = isChroma ? FloatRect{0, 0, 960, 536} : FloatRect{0, 0, 1920, 1072},
            .overlay = &scene.first,
            .offset = {4, 2}};
  }

  // A register of the pixel program in the last draw.
  Row Get(u32 index, u32 count = 4) {
    const std::vector<f32> all = scene.GetPixelConstants(4 * index + count);
    return {all.end() - count, all.end()};
  }

  DrawScene scene{GpuVariant::k130c};
  SurfaceBase *frames[7], *chromaFrames[7];
  WarpTransform transforms[7];
  const u32 order[7] = {3, 0, 1, 2, 4, 5, 6};
};

TEST_F(WarpFuse, ReadsSevenFramesOrOne) {
  WarpFusePass seven(WarpFuseKind::SevenFrames), one(WarpFuseKind::OneFrame);
  frames[3] = &scene.v;
  WarpFusion fusion = MakeFusion(78);
  fusion.borderMode = 4;
  EXPECT_EQ(seven.Fuse(&scene.device, fusion), kResultOk);
  EXPECT_EQ(scene.log,
            "0V.1/a6/1920x1072 1Y.1/a6/1920x1072 2Y.1/a6/1920x1072 3Y.1/a6/1920x1072 "
            "4Y.1/a6/1920x1072 5Y.1/a6/1920x1072 6Y.1/a6/1920x1072 7A.35/signed >0P.1.0 ~P")
      << "rows that fill up the last blocks don't count";
  EXPECT_EQ(Get(0, 1), Row{4});
  EXPECT_EQ(Get(2, 1), Row{1});
  scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
  EXPECT_EQ(scene.device.jobTags, std::vector<u32>{31});

  scene.log.clear();
  fusion.borderMode = 3;
  EXPECT_EQ(one.Fuse(&scene.device, fusion), kResultOk);
  EXPECT_EQ(scene.log, "0V.1/a1/1920x1072 1A.35/signed >0P.1.0 ~P");
  EXPECT_EQ(one.Fuse(&scene.device, MakeFusion(80)), kResultFailed);
}

TEST_F(WarpFuse, TellsTheProgramWhereToLook) {
  const struct {
    const char* name;
    bool isChroma, isCropped, staysLeft;
    f32 bottom;
    Row black, place, inner;  // registers 16, 18 and 19
  } kCases[] = {
      {"luma", false, false, false, 1080, {16 / 255.0f}, {4, 2, 4, 2}, {0, 0, 1920, 1072}},
      {"low", false, false, false, 80, {16 / 255.0f}, {4, 2, 4, 1002}, {0, 0, 1920, 82}},
      {"cropped", false, true, false, 1080, {16 / 255.0f}, {4, 2, 4, 2}, {8, 6, 1912, 1066}},
      {"at the left", false, true, true, 1080, {16 / 255.0f}, {-4, 2, 4, 2}, {0, 6, 1912, 1066}},
      {"chroma", true, true, false, 540, {128 / 255.0f}, {2, 1, 2, 1}, {4, 3, 956, 533}}};
  WarpFusePass pass(WarpFuseKind::SevenFrames);
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    WarpFusion fusion = MakeFusion(test.isChroma ? 79 : 78, test.isChroma);
    fusion.rect.bottom = test.bottom;
    fusion.isCropped = test.isCropped;
    fusion.crop = {8, 6};
    fusion.staysLeft = test.staysLeft;
    scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
    EXPECT_EQ(pass.Fuse(&scene.device, fusion), kResultOk);
    EXPECT_EQ(Get(16, 1), test.black);
    EXPECT_EQ(Get(18), test.place);
    EXPECT_EQ(Get(19), test.inner);
  }

  WarpFusion weighted = MakeFusion(80);
  weighted.rect.bottom = 80;
  weighted.isCropped = true;
  weighted.weight = 3;
  weighted.weightFactor = 2;
  scene.device.GetWriter(kEngineMain)->FinishFrame(&scene.device);
  EXPECT_EQ(pass.FuseWeighted(&scene.device, weighted), kResultOk);
  EXPECT_FLOAT_EQ(Get(0, 1)[0], 3.6f);
  EXPECT_EQ(Get(19, 4)[3], 72);
  EXPECT_EQ(Get(20, 2), (Row{0, 3}));
  EXPECT_FLOAT_EQ(Get(21, 1)[0], 1.8f);
}

TEST_F(WarpFuse, WarpsASinglePicture) {
  WarpFusePass pass(WarpFuseKind::Kernels);
  WarpDraw draw = {.operation = 76,
                   .to = &scene.packed,
                   .from = &scene.luma,
                   .transform = transforms,
                   .rect = {10, 20, 1900, 1060},
                   .offset = {1, 2},
                   .borderColor = {0.25f, 0.5f, 0.5f, 0.5f},
                   .parameters = {7, 8}};
  EXPECT_EQ(pass.WarpQuad(&scene.device, draw), kResultOk);
  EXPECT_EQ(scene.log, "0Y.1/a6/1920x1080 >0P.7.0 ~P");
  EXPECT_EQ(Get(4), (Row{11, 22, 21, 22}));
  EXPECT_EQ(Get(5), (Row{0.25f, 0.5f, 0.5f, 0.5f}));
  EXPECT_EQ(Get(6, 2), (Row{7, 8}));
  draw.from = nullptr;
  EXPECT_EQ(pass.WarpQuad(&scene.device, draw), kResultFailed);
}

TEST_F(WarpFuse, RefusesFewerThanSevenFrames) {
  WarpFusePass pass(WarpFuseKind::SevenFrames);
  WarpFusion fusion = MakeFusion(78);
  fusion.frames = fusion.frames.first(6);
  EXPECT_EQ(pass.Fuse(&scene.device, fusion), kResultFailed);
  fusion = MakeFusion(78);
  fusion.order = fusion.order.first(6);
  EXPECT_EQ(pass.FuseWeighted(&scene.device, fusion), kResultFailed);
  const u32 wrongOrder[7] = {0, 1, 2, 3, 4, 5, 7};
  fusion.order = wrongOrder;
  EXPECT_EQ(pass.Fuse(&scene.device, fusion), kResultFailed);
  EXPECT_EQ(scene.log, "");
}

TEST(WarpFuseKernels, TakeTheFirstFrame) {
  ComputeDevice device(GpuVariant::k130c);
  VideoResource *from = nullptr, *to = nullptr, *overlay = nullptr;
  device.CreateDefaultResource(&from, 64, 48, ResourceFormat::NV12);
  device.CreateDefaultResource(&to, 64, 48, ResourceFormat::NV12);
  device.CreateDefaultResource(&overlay, 8, 8, ResourceFormat::X32B32G32R32F);
  WarpTransform transform = {.rows = {{1, 2, 3, 4}, {5, 6, 7, 8}}};
  const std::unique_ptr<WarpFusePass> pass = CreateWarpFusePass(*device.shell->gpu);
  for (const u32 plane : {0, 1}) {
    SCOPED_TRACE(plane);
    SurfaceBase* const frame = GetFramePlane(from, plane);
    const WarpFusion fusion = {.operation = plane == 0 ? 194u : 195u,
                               .to = GetFramePlane(to, plane),
                               .frames = {&frame, 1},
                               .transforms = {&transform, 1},
                               .rect = FloatRect::FromSize(64 >> plane, 44 >> plane),
                               .overlay = GetFramePlane(overlay, 0),
                               .offset = {8, 4},
                               .usesKernel = true};
    EXPECT_EQ(pass->Fuse(&device, fusion), kResultOk);
    const KnvKernel& kernel = *device.kernelLibrary->GetKernel(&device, 140 + plane);
    const auto get = [&](u32 index) {
      std::array<f32, 4> values;
      std::memcpy(values.data(), kernel.constants + kernel.desc.args[index].constantOffset,
                  sizeof(values));
      return values;
    };
    EXPECT_EQ(get(2), (std::array<f32, 4>{1, 2, 5, 6}));
    EXPECT_EQ(get(3)[1], 8);
    EXPECT_EQ(get(7),
              plane == 0 ? (std::array<f32, 4>{8, 4, 56, 40}) : (std::array<f32, 4>{4, 2, 28, 20}));
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    EXPECT_EQ(FindDispatch(device.submissions.back()),
              plane == 0 ? (std::vector<u32>{8, 6, 1}) : (std::vector<u32>{4, 3, 1}));
  }
  for (VideoResource* resource : {from, to, overlay}) device.DestroyResource(resource);
}

}  // namespace
}  // namespace roz
