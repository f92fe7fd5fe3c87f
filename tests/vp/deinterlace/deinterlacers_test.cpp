#include <gtest/gtest.h>

#include <algorithm>

#include "core/video/stream_desc.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_layout.h"
#include "tests/compute/compute_device.h"
#include "tests/vp/pass_scene.h"
#include "vp/deinterlace/field_deinterlacer.h"
#include "vp/deinterlace/motion_adaptive_deinterlacer.h"

namespace roz {
namespace {

using enum ResourceFormat;

// --- Which fields take part

struct WindowCase {
  const char* name;
  bool isBottom;
  u32 previous, current, next;  // sample formats
  std::string views;            // streams and their fields: before previous, previous, current, ...
};

void PrintTo(const WindowCase& test, std::ostream* out) { *out << test.name; }

constexpr u32 kTop = kSampleEvenFirst, kBottom = kSampleOddFirst;
const WindowCase kWindows[] = {
    {"SecondOfTopFirst", true, kTop, kTop, kTop, "0b 1t 1b 2t 2b"},
    {"SecondAmongBottomFirst", true, kBottom, kTop, kBottom, "0t 1t 1b 2b 2t"},
    {"FirstOfBottomFirst", true, kTop, kBottom, kBottom, "0t 0b 1b 1t 2b"},
    {"FirstOfTopFirst", false, kBottom, kTop, kTop, "0b 0t 1t 1b 2t"},
    {"SecondOfBottomFirst", false, kTop, kBottom, kTop, "0b 1b 1t 2t 2b"}};

class FieldWindows : public testing::TestWithParam<WindowCase> {};

TEST_P(FieldWindows, FollowTheOrderOfTime) {
  const WindowCase& test = GetParam();
  PassScene scene;
  VideoResource* pictures[3];
  SampleDesc samples[3];
  StreamDesc streams;
  for (u32 i = 0; i < 3; ++i) {
    samples[i].surface = pictures[i] = scene.AddPicture(NV12, 64, 32, "x");
    samples[i].format.sampleFormat = i == 0 ? test.previous : i == 1 ? test.current : test.next;
    streams.streams[i] = &samples[i];
  }
  streams.streamCount = 3;
  streams.mainIndex = 1;
  streams.fieldParity = test.isBottom;
  VideoResource* const output = scene.AddPicture(NV12, 64, 32, "x");

  MotionAdaptiveDeinterlacer deinterlacer(MotionMethod::Ma2);
  PassFieldTable table;
  deinterlacer.GatherViews(&table, output, streams);
  std::string views;
  for (const SurfacePlanes* const view :
       {table.beforePrevious, table.previous, table.current, table.next, table.afterNext}) {
    ASSERT_NE(view, nullptr);
    if (!views.empty()) views += ' ';
    views += char('0' + (std::ranges::find(pictures, view->owner) - pictures));
    views += view->kind == kTopField ? 't' : 'b';
  }
  EXPECT_EQ(views, test.views);
  const PlaneSetKind same = test.isBottom ? kBottomField : kTopField;
  EXPECT_EQ(table.outputField, output->GetPlaneSet(same));
  EXPECT_EQ(table.otherOutputField, output->GetPlaneSet(test.isBottom ? kTopField : kBottomField));
  EXPECT_EQ(table.outputFrame, output->GetPlaneSet(kFrame));

  // Methods that look at less need no more; a single surface has no fields.
  streams.streamCount = 2;
  PassFieldTable fewer;
  FieldDeinterlacer bob(FieldMethod::Bob, false);
  bob.singleSurface = true;
  bob.GatherViews(&fewer, output, streams);
  EXPECT_EQ(fewer.current, table.current);
  EXPECT_EQ(fewer.previous, nullptr);
  EXPECT_EQ(fewer.outputField, nullptr);
  EXPECT_EQ(fewer.outputFrame, table.outputFrame);
}

INSTANTIATE_TEST_SUITE_P(All, FieldWindows, testing::ValuesIn(kWindows),
                         [](const auto& info) { return std::string(info.param.name); });

// --- Passes

constexpr FloatRect kField = {0, 0, 720, 240};

// The current field is a top one: P, C and N are luma and p, c and n chroma of the three fields;
// T, t and B, b the fields of the output, F and f its frame.
class Deinterlacers : public testing::Test {
 protected:
  PassFieldTable MakeTable(ResourceFormat format, u32 height = 480) {
    const bool isYv12 = format == YV12;
    const auto add = [&](const char* names, const char* planar) {
      return scene.AddPicture(format, 720, height, isYv12 ? planar : names);
    };
    VideoResource* const previous = add("xxxxPp", "xxxxxxPpq");
    VideoResource* const current = add("xxCcNn", "xxxCcdNno");
    VideoResource* const output = add("FfTtBb", "FfgTtuBbv");
    return {.previous = previous->GetPlaneSet(kBottomField),
            .current = current->GetPlaneSet(kTopField),
            .next = current->GetPlaneSet(kBottomField),
            .outputField = output->GetPlaneSet(kTopField),
            .otherOutputField = output->GetPlaneSet(kBottomField),
            .outputFrame = output->GetPlaneSet(kFrame)};
  }

  std::string Execute(Deinterlacer& deinterlacer, const PassFieldTable& table,
                      bool secondField = false) {
    scene.log.clear();
    EXPECT_EQ(deinterlacer.Execute(&scene.device, table, kField, nullptr, secondField), kResultOk);
    return scene.TakeLog();
  }

  std::vector<std::string> GetMaps() const {
    std::vector<std::string> maps;
    for (const auto& resource : scene.resources->created) {
      if (resource->format != XRGB8888) continue;
      maps.push_back(std::to_string(resource->width) + 'x' + std::to_string(resource->height));
    }
    return maps;
  }

  PassScene scene;
};

TEST_F(Deinterlacers, KeepAMapOfMotionForEachParity) {
  MotionAdaptiveDeinterlacer deinterlacer(MotionMethod::Ma2);
  const PassFieldTable table = MakeTable(NV12);
  const std::string first = Execute(deinterlacer, table);
  EXPECT_EQ(GetMaps(), (std::vector<std::string>{"180x240", "180x240", "180x240", "180x120",
                                                 "180x120", "180x120"}));
  EXPECT_TRUE(first.starts_with(">0a.26")) << "new maps are filled";
  // a, b, c: maps of luma; d, e, f: of chroma
  EXPECT_EQ(Execute(deinterlacer, table, true),
            "0b.26/0x240 1a.26/0x240 2C.26/0x240 3P.26/0x240 4N.26/0x240 "
            ">0B.26.0s >1T.26.0s >2b.26.0s ~B ~T ~b "
            "0e.26:2103/0x120 1d.26:2103/0x120 2c.26:2103/0x120 3p.26:2103/0x120 4n.26:2103/0x120 "
            ">0b.26.0s >1t.26.0s >2e.26.0s ~b ~t ~e");

  EXPECT_EQ(deinterlacer.UpdateMotionMaps(&scene.device, table, kField, nullptr, false), kResultOk);
  EXPECT_EQ(scene.TakeLog(),
            "0a.26:2103/0x240 1P.26:2103/0x240 2N.26:2103/0x240 >0a.26.0s ~a "
            "0d.26:2103/0x120 1p.26:2103/0x120 2n.26:2103/0x120 >0d.26.0s ~d");
  deinterlacer.ReleaseResources(&scene.device);
  EXPECT_TRUE(GetMaps().empty());
}

TEST_F(Deinterlacers, RebuildTheMapsForAnotherPicture) {
  MotionAdaptiveDeinterlacer deinterlacer(MotionMethod::Caf7y);
  Execute(deinterlacer, MakeTable(NV12));
  const PassFieldTable planar = MakeTable(YV12, 360);
  Execute(deinterlacer, planar);
  EXPECT_EQ(GetMaps(), (std::vector<std::string>{"180x180", "180x180", "180x180"}));
  const std::string log = Execute(deinterlacer, planar);
  EXPECT_TRUE(
      log.ends_with("0c.26/0x90 >0b.26.0 >1t.26.0 ~b ~t "
                    "0d.26/0x90 >0v.26.0 >1u.26.0 ~v ~u"))
      << log;

  // One surface needs one map, even if its size is the same.
  PassFieldTable frame = planar;
  deinterlacer.singleSurface = true;
  frame.outputFrame = planar.current;
  EXPECT_EQ(deinterlacer.Execute(&scene.device, frame, kField, nullptr, false), kResultFailed)
      << "nothing writes the chroma of YV12 to a frame";
  EXPECT_EQ(GetMaps(), (std::vector<std::string>{"180x180"}));
  deinterlacer.singleSurface = false;
  Execute(deinterlacer, planar);
  EXPECT_EQ(GetMaps().size(), 3u);
  deinterlacer.ReleaseResources(&scene.device);
}

// What moves can be seen there.
TEST_F(Deinterlacers, KeepMapsAsProtectedAsThePictures) {
  MotionAdaptiveDeinterlacer deinterlacer(MotionMethod::Ma2);
  const PassFieldTable table = MakeTable(NV12);
  for (const bool isProtected : {false, true, false}) {
    table.current->owner->protectedContent = isProtected;
    Execute(deinterlacer, table);
    EXPECT_EQ(GetMaps().size(), 6u);
    for (const auto& resource : scene.resources->created) {
      if (resource->format == XRGB8888) {
        EXPECT_EQ(resource->protectedContent, isProtected);
      }
    }
  }
  deinterlacer.ReleaseResources(&scene.device);
}

TEST_F(Deinterlacers, WriteASingleSurface) {
  MotionAdaptiveDeinterlacer adaptive(MotionMethod::Ma2);
  adaptive.singleSurface = true;
  const PassFieldTable table = MakeTable(NV12);
  Execute(adaptive, table);
  EXPECT_EQ(GetMaps(), (std::vector<std::string>{"180x480", "180x240"}));
  EXPECT_EQ(Execute(adaptive, table),
            "0a.26/0x480 1C.26/0x240 2P.26/0x240 3N.26/0x240 >0F.26.0 >1a.26.0 ~F ~a "
            "0b.26:2103/0x240 1c.26:2103/0x120 2p.26:2103/0x120 3n.26:2103/0x120 "
            ">0f.26.0s >1b.26.0s ~f ~b");
  adaptive.ReleaseResources(&scene.device);

  FieldDeinterlacer field(FieldMethod::Ma1, false);
  field.singleSurface = true;
  EXPECT_EQ(Execute(field, table),
            "0P.26/0x240 1C.26/0x240 >0F.26.0 ~F 0c.26/f1/0x120 >0f.26.0 ~f");
  field.ReleaseResources(&scene.device);
}

TEST_F(Deinterlacers, TakeTheirFormatsOnly) {
  const PassFieldTable packed = MakeTable(YUY2), rgb = MakeTable(XRGB8888);
  MotionAdaptiveDeinterlacer adaptive(MotionMethod::Ma2);
  FieldDeinterlacer ma1(FieldMethod::Ma1, false), bob(FieldMethod::Bob, false);
  const size_t resourceCount = scene.resources->created.size();
  EXPECT_EQ(adaptive.Execute(&scene.device, packed, kField, nullptr, false), kResultFailed);
  EXPECT_EQ(adaptive.UpdateMotionMaps(&scene.device, packed, kField, nullptr, false), kResultOk);
  EXPECT_EQ(ma1.Execute(&scene.device, rgb, kField, nullptr, false), kResultFailed);
  EXPECT_EQ(ma1.UpdateMotionMaps(&scene.device, rgb, kField, nullptr, false), kResultOk);
  EXPECT_EQ(scene.log, "");
  EXPECT_EQ(scene.resources->created.size(), resourceCount);

  const auto count = [](const std::string& log, char c) { return std::ranges::count(log, c); };
  EXPECT_EQ(count(Execute(ma1, packed), '~'), 2);
  EXPECT_EQ(count(Execute(bob, rgb), '~'), 2);
  EXPECT_EQ(count(Execute(bob, MakeTable(YV12)), '~'), 6);
  ma1.ReleaseResources(&scene.device);
  bob.ReleaseResources(&scene.device);
}

TEST_F(Deinterlacers, LeaveNothingOfAFailedStart) {
  const PassFieldTable table = MakeTable(NV12);
  MotionAdaptiveDeinterlacer deinterlacer(MotionMethod::Ma2);
  scene.device.failCreation = 5;
  EXPECT_EQ(deinterlacer.Execute(&scene.device, table, kField, nullptr, false), kResultOutOfMemory);
  EXPECT_TRUE(GetMaps().empty());
  Execute(deinterlacer, table);
  deinterlacer.ReleaseResources(&scene.device);
}

TEST_F(Deinterlacers, WriteFramesOnlyInTheLayoutForIt) {
  SurfaceLayout& layout = *scene.device.surfaceLayout;
  MotionAdaptiveDeinterlacer adaptive(MotionMethod::Ma2);
  FieldDeinterlacer shaders(FieldMethod::Bob, false), kernels(FieldMethod::Bob, true);
  layout.tilesNv12 = true;
  layout.tilesSharedNv12 = false;
  EXPECT_FALSE(adaptive.CheckLayoutFlags(&scene.device));
  layout.tilesSharedNv12 = true;
  EXPECT_TRUE(adaptive.CheckLayoutFlags(&scene.device));
  EXPECT_TRUE(shaders.CheckLayoutFlags(&scene.device));
  EXPECT_FALSE(kernels.CheckLayoutFlags(&scene.device)) << "they write fields";
}

TEST(FieldDeinterlacers, RunKernelsOnEveryPlane) {
  ComputeDevice device(GpuVariant::k143b);
  for (const FieldMethod method : {FieldMethod::Ma1, FieldMethod::Bob}) {
    FieldDeinterlacer deinterlacer(method, true);
    VideoResource *picture = nullptr, *output = nullptr;
    device.CreateDefaultResource(&picture, 320, 240, YV12);
    device.CreateDefaultResource(&output, 320, 240, YV12);
    SurfacePlanes *const top = picture->GetPlaneSet(kTopField), *const bottom =
                                                                    picture->GetPlaneSet(
                                                                        kBottomField);
    const PassFieldTable table = {.previous = top,
                                  .current = bottom,
                                  .outputField = output->GetPlaneSet(kBottomField),
                                  .otherOutputField = output->GetPlaneSet(kTopField),
                                  .outputFrame = output->GetPlaneSet(kFrame)};
    device.submissions.clear();
    EXPECT_EQ(deinterlacer.Execute(&device, table, {0, 0, 320, 120}, nullptr, true), kResultOk);
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    EXPECT_EQ(std::ranges::count_if(
                  device.submissions,
                  [](const Submission& submission) { return FindDispatch(submission)[0] != 0; }),
              3);
    deinterlacer.ReleaseResources(&device);
    device.DestroyResource(picture);
    device.DestroyResource(output);
  }
}

}  // namespace
}  // namespace roz
