#include "diagnostics/demo_mode_renderer.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "core/ptr_list.h"
#include "core/video/surface_blitter.h"
#include "standin/machine.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/processor/video_processor.h"

namespace roz {
namespace {

using enum ResourceFormat;

// Notes where blits and fills go: "blit 0,0,32,32 from 0,0,32,32" and "fill 32,0,34,32".
class NotingBlitter : public SurfaceBlitter {
 public:
  Result BltWithFormats(VideoDevice*, VideoResource*, VideoResource* from, const FloatRect* toRect,
                        const FloatRect* fromRect, const BlitParams&) override {
    log.push_back("blit " + GetText(*toRect) + " from " + GetText(*fromRect));
    lastSource = from;
    return log.size() == failAt ? kResultFailed : kResultOk;
  }
  Result ConvertSurfaceRect(VideoDevice*, SurfaceBase*, SurfaceBase*, const FloatRect*,
                            const FloatRect*, const BlitParams&) override {
    return kResultOk;
  }
  Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                     const FloatRect&, const BlitParams&) override {
    return kResultFailed;
  }
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect& rect) override {
    log.push_back("fill " + GetText(rect));
    return kResultOk;
  }

  std::vector<std::string> log;
  size_t failAt = 0;  // this entry of the log
  VideoResource* lastSource = nullptr;

 private:
  static std::string GetText(const FloatRect& rect) {
    char text[64];
    std::snprintf(text, sizeof text, "%g,%g,%g,%g", rect.left, rect.top, rect.right, rect.bottom);
    return text;
  }
};

class DemoMode : public testing::Test {
 protected:
  DemoMode() {
    std::filesystem::remove_all(kFolder);
    GetMachine().temporaryFolder = kFolder;
    std::filesystem::create_directories(GetMachine().temporaryFolder + "Windows/System32");
    auto noting = std::make_unique<NotingBlitter>();
    blitter = noting.get();
    scene.device.surfaceBlitter = std::move(noting);
    scene.device.processorMarks = std::make_unique<PtrList>();
    for (VideoProcessor* processor : {&main, &comparison}) {
      EXPECT_EQ(processor->Create(&scene.device, {.creationWord = 3}), kResultOk);
    }
  }
  ~DemoMode() override {
    for (VideoResource*& label : renderer.labelSurfaces) {
      if (label != nullptr) scene.device.DestroyResource(std::exchange(label, nullptr));
    }
    for (VideoProcessor* processor : {&main, &comparison}) processor->Release(&scene.device);
    GetMachine().temporaryFolder = "/tmp/";
    std::filesystem::remove_all(kFolder);
  }

  void WriteLabel(const std::vector<u8>& file) {
    const std::string path = os::GetSystemFolder() + "kelvvaml.dat";
    std::FILE* const stream = os::OpenFile(path.c_str(), "wb");
    ASSERT_NE(stream, nullptr);
    std::fwrite(file.data(), 1, file.size(), stream);
    std::fclose(stream);
  }

  static constexpr const char* kFolder = "/tmp/roz_demo_mode_test/";
  PassScene scene;
  GrantedFeatures features{*scene.device.shell};
  NotingBlitter* blitter;
  VideoProcessor main, comparison;
  DemoModeRenderer renderer{&scene.device};
};

// 4 x 2 pixels, the upper left one white; some programs fill the image up with zeros, which then
// come first.
std::vector<u8> MakeLabel(u32 fillBytes) {
  std::vector<u8> file(54 + fillBytes + 24);
  const auto write = [&](u32 offset, u32 value) { std::memcpy(&file[offset], &value, 4); };
  write(2, u32(file.size()));
  write(18, 4);
  write(22, 2);
  write(28, 24);
  write(34, fillBytes + 24);
  std::fill_n(file.end() - 12, 3, u8(255));
  return file;
}

TEST_F(DemoMode, ShowsTwoHalves) {
  features.Grant(FeatureId::DemoMode, 2);
  SampleDesc sample;
  sample.format.sampleFormat = kSampleProgressive;
  sample.surface = scene.AddPicture(NV12, 64, 32, "Ss");
  sample.source = sample.destination = FloatRect::FromSize(64, 32);
  StreamDesc request;
  request.streamCount = 1;
  request.streams[0] = &sample;
  request.targetRect = FloatRect::FromSize(64, 32);
  VideoResource* const target = scene.AddPicture(NV12, 64, 32, "Tt");
  main.SetRenderTarget(target);
  EXPECT_EQ(renderer.ProcessSplitScreen(&main, &comparison, request), 0) << "without a target";
  comparison.SetRenderTarget(target);

  ASSERT_EQ(renderer.ProcessSplitScreen(&main, &comparison, request), kResultOk);
  EXPECT_EQ(blitter->log,
            (std::vector<std::string>{"blit 32,0,64,32 from 32,0,64,32",
                                      "blit 0,0,32,32 from 0,0,32,32", "fill 32,0,34,32"}));
  EXPECT_TRUE(request.discontinuityMark);

  for (const size_t half : {1, 2}) {
    blitter->log.clear();
    blitter->failAt = half;
    EXPECT_NE(renderer.ProcessSplitScreen(&main, &comparison, request), kResultOk) << half;
    EXPECT_EQ(sample.destination.right, 64);
    EXPECT_EQ(request.targetRect.right, 64);
  }
}

TEST_F(DemoMode, LabelsTheUpperRightCorner) {
  WriteLabel(MakeLabel(2));
  VideoResource* const target = scene.AddPicture(ARGB8888, 1280, 64, "T");
  EXPECT_EQ(renderer.DrawDivider(target, FloatRect::FromSize(1280, 64)), kResultOk);
  EXPECT_EQ(blitter->log,
            (std::vector<std::string>{"fill 640,0,642,64", "blit 1276,0,1280,2 from 0,0,4,2"}));
  ASSERT_EQ(blitter->lastSource, renderer.labelSurfaces[0]);
  const u8* const rgb = scene.device.GetPixels(renderer.labelSurfaces[0]);
  const u8* const luma = scene.device.GetPixels(renderer.labelSurfaces[1]);
  EXPECT_EQ(std::vector<u8>(rgb, rgb + 8), (std::vector<u8>{255, 255, 255, 0, 0, 0, 0, 0}));
  EXPECT_EQ(std::vector<u8>(luma, luma + 2), (std::vector<u8>{234, 15}));
}

TEST_F(DemoMode, RefusesDamagedLabels) {
  struct Row {
    const char* what;
    u32 offset;
    u8 value;
  } const rows[] = {{"32 bits", 28, 32},     {"padded rows", 18, 3},
                    {"odd height", 22, 1},   {"no image", 34, 0},
                    {"short image", 34, 23}, {"image behind the end", 34, 60},
                    {"file cut short", 3, 1}};
  VideoResource* const target = scene.AddPicture(NV12, 1280, 64, "Tt");
  for (const Row& row : rows) {
    std::vector<u8> file = MakeLabel(0);
    file[row.offset] = row.value;
    WriteLabel(file);
    DemoModeRenderer fresh(&scene.device);
    EXPECT_EQ(fresh.DrawDivider(target, FloatRect::FromSize(1280, 64)), kResultOk);
    EXPECT_EQ(fresh.labelSurfaces[0], nullptr) << row.what;
  }
}

}  // namespace
}  // namespace roz
