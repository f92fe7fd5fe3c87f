/*
 * Checks the camera shake filter mostly by what it draws: which of its seven pictures a frame is
 * made of, when it starts over, and when its logo and status appear. The CameraShake fixture runs
 * the filter in a PassScene, and Run boils the scene's log down to a string of picture names.
 * ShakeLogo adds a temporary folder and a logo file to that. The filter keeps its pictures between
 * runs, so an expected string depends on how many runs came before it. Other tests call the
 * margin, timer and placement code directly, or go through the whole video processor.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "core/ptr_list.h"
#include "core/resource/video_resource.h"
#include "core/video/stream_desc.h"
#include "platform/os.h"
#include "standin/machine.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "tests/vp/processor/stabilisation/published_tweaks.h"
#include "vp/processor/stabilisation/camera_shake_filter.h"
#include "vp/processor/stabilisation/status_overlay.h"
#include "vp/processor/video_processor.h"

namespace roz {
namespace {

// The filter's seven pictures are named a, c, e, ... in luma; the first one goes to c.
struct CameraShake : testing::Test {
  CameraShake() {
    for (auto& transform : params.transforms) {
      transform[0][0] = transform[1][1] = transform[3][3] = 1;
    }
    params.isMeasured = 1;
  }
  // This body runs before the members are destroyed, so the scene's device still exists when the
  // filter gives its pictures back.
  ~CameraShake() override { filter.ReleaseResources(&scene.device); }

  // Luma of the pictures that the next frame is made of, in their order.
  std::string Run() {
    // Drops what was logged earlier, so that only this run is read.
    scene.TakeLog();
    result = filter.Run(&scene.device, to, from, rect, params, request);
    const std::string log = lastLog = scene.TakeLog();
    std::string names;
    const size_t begin = log.find(" 0") == std::string::npos ? 0 : log.find("0");
    // Steps from word to word and stops at the '>' of the first target. A digit and a lower-case
    // letter, as in 0c, name one of the filter's pictures; the scene's own SR and TU are in
    // capitals and are passed over.
    for (size_t i = begin; i + 1 < log.size() && log[i] != '>'; i = log.find(' ', i) + 1) {
      if (std::isdigit(log[i]) != 0 && std::islower(log[i + 1]) != 0) names += log[i + 1];
    }
    return names;
  }

  // The scene has to stay first: the members below are built from it, and it is destroyed after
  // them.
  PassScene scene;
  GrantedFeatures features{*scene.device.shell};
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 640, 480, "TU");
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "SR");
  FloatRect rect = {0, 0, 640, 480};
  StreamDesc request;
  StabilizationParams params;
  CameraShakeFilter filter;
  Result result = kResultFailed;
  std::string lastLog;
};

TEST_F(CameraShake, ShowsThePicturesAroundTheChosenOne) {
  EXPECT_EQ(Run(), "ccccccc");
  EXPECT_EQ(result, kResultOk);
  EXPECT_EQ(Run(), "ecccccc");
  // Runs fill c e g i k m a in turn and then begin again. The eighth goes to c, so from the newest
  // backwards the row is c a m k i g e.
  for (u32 i = 0; i < 5; ++i) Run();
  EXPECT_EQ(Run(), "camkige");
  params.centreIndex = 3;
  // Run nine goes to e, and from the newest the pictures are e c a m k i g. Index 3 is m; then
  // come its neighbours by distance, the newer one first: a k, c i, e g.
  EXPECT_EQ(Run(), "makcieg");
  params.centreIndex = 99;
  // The index is held to the oldest picture, number 6. After run ten that is i, and only newer
  // ones follow it.
  EXPECT_EQ(Run(), "ikmaceg");
  params.centreIndex = 0;

  rect.right -= 0.5f;
  // Half a sample of difference in the rectangle is enough to forget the older pictures. The turn
  // of the slots goes on, so run eleven uses i.
  EXPECT_EQ(Run(), "iiiiiii") << "another place";
  Run();
  params.transforms[1][3][3] = 0;
  EXPECT_EQ(Run(), "mmmmmmm") << "a cut";

  // A single picture
  params.isMeasured = 0;
  params.transforms[1][3][3] = 1;
  Run();
  // The run before this one went to a and this one goes to c, so index 1, the picture before the
  // newest, is a.
  params.centreIndex = 1;
  EXPECT_EQ(Run(), "a");
}

TEST_F(CameraShake, WaitsForLaterPictures) {
  params.delayFrames = 2;
  EXPECT_EQ(Run(), "ccccccc");
  // The newest picture is e by now, but nothing is two frames older yet, so the oldest, c, stands
  // in.
  EXPECT_EQ(Run(), "ccccccc");
  for (u32 i = 0; i < 6; ++i) Run();
  // Run nine goes to e, and two frames before it is a. From there the row goes back over m k i g;
  // the next slot already holds the new e, which also fills the last place.
  EXPECT_EQ(Run(), "amkigee") << "the oldest one gives way to the newest";
  EXPECT_EQ(Run(), "camkigg");
}

TEST_F(CameraShake, StartsAnewWithAnotherSize) {
  for (u32 i = 0; i < 3; ++i) Run();
  VideoResource* const small = scene.AddPicture(ResourceFormat::NV12, 320, 240, "TU");
  EXPECT_EQ(filter.Run(&scene.device, small, from, rect, params, request), kResultOk);
  const size_t pictures = scene.resources->created.size();
  // The return to 640 x 480 needs new pictures, and making them fails. The next run has to recover
  // and end with as many resources as the small size had, so nothing is left over from the failed
  // attempt.
  scene.device.failCreation = 3;
  Run();
  EXPECT_NE(result, kResultOk);
  Run();
  EXPECT_EQ(result, kResultOk);
  EXPECT_EQ(scene.resources->created.size(), pictures);
  filter.ReleaseResources(&scene.device);
  // What remains belongs to the scene: to, from and small.
  EXPECT_EQ(scene.resources->created.size(), 3u);
}

TEST(CameraShakeMargins, FollowTheHeight) {
  // The margin grows in even steps: 240 and 300 both give 8, and from 1080 on it stays at 24. A
  // negative height gives 0. The top of 10 shows that the height counts and not the bottom edge.
  const f32 kCases[][2] = {{-5, 0},   {100, 0},  {200, 6},   {240, 8},   {300, 8},  {480, 12},
                           {576, 14}, {720, 16}, {1000, 22}, {1080, 24}, {2160, 24}};
  for (const auto& [height, margin] : kCases) {
    EXPECT_EQ(ComputeStabilizationMargin({0, 10, 1920, 10 + height}), margin) << height;
  }
}

// From the measured motion to the output, through the whole video processor
TEST(StabilisedVideo, RunsInTheProcessor) {
  PassScene scene;
  GrantedFeatures features(*scene.device.shell);
  scene.device.processorMarks = std::make_unique<PtrList>();
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 640, 480, "TU");
  SampleDesc sample;
  sample.surface = scene.AddPicture(ResourceFormat::NV12, 640, 480, "SR");
  sample.format.sampleFormat = kSampleProgressive;
  sample.source = sample.destination = {0, 0, 640, 480};
  StreamDesc request;
  request.streamCount = 1;
  request.streams[0] = &sample;
  request.targetRect = sample.source;

  for (const u32 modes : {2, 1}) {
    SCOPED_TRACE(modes);
    features.Grant(FeatureId::ImageStabilization, modes);
    VideoProcessor processor;
    ASSERT_EQ(processor.Create(&scene.device, {.creationWord = 3}), kResultOk);
    ASSERT_EQ(processor.SetRenderTarget(to), kResultOk);
    // The log is emptied before each frame, so the check below sees only the fourth one, when
    // earlier pictures exist.
    for (u32 i = 0; i < 4; ++i) {
      scene.TakeLog();
      EXPECT_EQ(processor.Blt(&scene.device, request), kResultOk);
    }
    EXPECT_TRUE(scene.TakeLog().ends_with(".7/a1/320x240 >0U.7.0 ~U")) << "mirrored at its edges";
    processor.Release(&scene.device);
  }
}

// --- The logo

TEST(CameraShakeLogos, ComeForAWhileAndThenRest) {
  // Asked for at 6000, the logo is at 500 / 2000 = 0.25 by 6500. It stays on at 8000 though no
  // longer asked for, fades from 14000 and is gone at 16000, 10000 after its start. The showing
  // that begins at 481001 is half faded in 1000 later. One timer takes all the steps, so their
  // order matters.
  const LogoTimer::Times times = {
      .shown = 10000, .hidden = 180000, .fadeIn = 2000, .fadeOut = 2000};
  const struct {
    u32 time;
    bool isAsked;
    f32 opacity;
  } kSteps[] = {{5000, false, 0},  {6000, true, 0},     {6500, true, 0.25f}, {8000, false, 1},
                {14000, true, 1},  {15000, true, 0.5f}, {16000, true, 0},    {17000, true, 0},
                {190000, true, 0}, {300000, false, 0},  {300001, true, 0},   {481000, false, 0},
                {481001, true, 0}, {482001, true, 0.5f}};
  LogoTimer timer;
  for (const auto& step : kSteps) {
    EXPECT_FLOAT_EQ(timer.Update(step.time, step.isAsked, times), step.opacity) << step.time;
  }
}

TEST(CameraShakeLogos, StandInACorner) {
  // The distance from the edges is 30 for a height of 1080 and scales with it, within 12 and 30. A
  // height of 576 gives 16, so the left edge is 720 - 16 - 100 = 604; 360 would give 10 and is
  // raised to 12; 2160 would give 60 and is cut to 30. Corners count clockwise from the top left.
  const auto place = [](u32 corner, u32 height) {
    return PlaceLogo({corner, 12, 30}, 720, height, 100, 40);
  };
  EXPECT_EQ(place(0, 1080), (FloatRect{30, 30, 130, 70}));
  EXPECT_EQ(place(1, 576), (FloatRect{604, 16, 704, 56}));
  EXPECT_EQ(place(2, 360), (FloatRect{608, 308, 708, 348}));
  EXPECT_EQ(place(3, 2160), (FloatRect{30, 2090, 130, 2130}));
}

struct ShakeLogo : CameraShake {
  ShakeLogo() {
    GetMachine().temporaryFolder += "shake_logo/";
    std::filesystem::create_directories(GetMachine().temporaryFolder + "Windows/System32");
    scene.device.shell->featureState = std::make_unique<Choices>();
    // Without a fade-in the tests needn't wait for the logo to become visible.
    scene.device.SetSetting(kSetting_CameraShakeTimeFadeIn, 0);
    params.logoRequest = 1;
  }
  ~ShakeLogo() override {
    std::filesystem::remove_all(GetMachine().temporaryFolder);
    GetMachine().temporaryFolder = previousFolder;
  }

  struct Choices : FeatureState {
    UserChoices GetChoices() const override { return {.shakeLogo = true}; }
  };

  // Writes black 8 x 8 bitmaps one after another, each of 54 + 256 = 310 bytes. The nine header
  // words start at offset 2, right after the letters BM; the rest stays zero from the resize.
  void WriteFile(u32 images) {
    std::vector<u8> file;
    for (u32 i = 0; i < images; ++i) {
      constexpr u32 kSize = 8, kHeader = 54, kBytes = kHeader + kSize * kSize * 4;
      const u32 header[] = {kBytes,       0, kHeader,          40, kSize, kSize,
                            1 | 32 << 16, 0, kSize * kSize * 4};
      const size_t start = file.size();
      file.resize(start + kBytes);
      file[start] = 'B';
      file[start + 1] = 'M';
      std::memcpy(&file[start + 2], header, sizeof header);
    }
    // Fills up to a multiple of four before scrambling: three images take 930 bytes and become
    // 932, while four take 1240 and stay as they are.
    file.resize((file.size() + 3) / 4 * 4);
    ScrambleLogo(file);
    const std::string path = os::GetSystemFolder() + "kelvvsvl.dat";
    std::FILE* const out = os::OpenFile(path.c_str(), "wb");
    ASSERT_NE(out, nullptr);
    std::fwrite(file.data(), 1, file.size(), out);
    std::fclose(out);
  }
  bool ShowsLogo() {
    Run();
    EXPECT_EQ(result, kResultOk);
    // T is the output's luma. As a target it would follow a '>', so a space before 0T means that
    // it is read, as happens when the logo is blended over it.
    return lastLog.find(" 0T") != std::string::npos;
  }

  // Initialised before the constructor's body changes the folder, so it holds the path that the
  // destructor puts back for other tests.
  const std::string previousFolder = GetMachine().temporaryFolder;
};

TEST_F(ShakeLogo, IsDrawnOverTheOutput) {
  WriteFile(4);
  EXPECT_FALSE(ShowsLogo()) << "its time only begins";
  EXPECT_TRUE(ShowsLogo());
  // The request, the user's choice and the file all stay; the granted mode alone takes the logo
  // away.
  features.Grant(FeatureId::ImageStabilization, 1);
  EXPECT_FALSE(ShowsLogo());
}

TEST_F(ShakeLogo, IsMissingWithoutHarm) {
  for (u32 i = 0; i < 3; ++i) EXPECT_FALSE(ShowsLogo());
  filter.ReleaseResources(&scene.device);
  // Three images aren't enough, where four are drawn in the test above. ShowsLogo also checks that
  // the filter still succeeds.
  WriteFile(3);
  for (u32 i = 0; i < 3; ++i) EXPECT_FALSE(ShowsLogo());
}

// --- The status

TEST_F(CameraShake, PlotsItsStatus) {
  PublishedTweaks tweaks(*scene.device.shell);
  SurfaceBase* const luma = GetFramePlane(to, 0);
  const auto countFills = [&](f32 analysis, f32 state, const FloatRect& place) {
    // Both sets of flags travel as numbers in floats. The largest, 0x10021, is 65569 and far below
    // 2^24, so no bit is lost.
    const f32 transform[4][4] = {{0, 0, analysis}, {0, 0, state}};
    scene.TakeLog();
    DrawStatusOverlay(&scene.device, luma, place, transform);
    return std::ranges::count(scene.TakeLog(), '>');
  };
  EXPECT_EQ(countFills(1, 1, rect), 0);
  tweaks.Publish("ShakeStatus", 1);
  EXPECT_EQ(countFills(0, 0, rect), 6);
  // Each set bit adds a fill: 0x1011 has three of them and 0x10021 has three.
  EXPECT_EQ(countFills(0x1011, 0x10021, rect), 6 + 3 + 3);
  EXPECT_EQ(countFills(0, 0, {0, 0, 640, 79}), 0);

  tweaks.Publish("ShakeStatusLayout", 1);
  EXPECT_EQ(countFills(0, 0, rect), 1 + 2 + 4 + 1);
  // Again one fill for a bit: four in 0x911 and two in 3 make the six on top of the empty layout's
  // eight.
  EXPECT_EQ(countFills(0x911, 3, rect), 8 + 2 + 2 + 2);
  tweaks.Publish("ShakeStatusGroups", 1000);
  // The number of groups is limited, so 1000 gives 31 fills here in place of the 4 above.
  EXPECT_EQ(countFills(0, 0, rect), 1 + 2 + 31 + 1);
}

}  // namespace
}  // namespace roz
