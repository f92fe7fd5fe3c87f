/*
 * Checks how RunFieldPass turns a list of pictures, a choice of first or second field and a choice
 * of field or frame into work. The parameterized test compares a log of bound views, told apart by
 * the letters of their planes, and then repeats the call with lists that must be refused before
 * anything is bound. The kernel test runs on a k143b device instead and reads from the recorded
 * patches which pictures the work refers to, and in what order.
 */
#include "vp/test_channel/field_pass.h"

#include <gtest/gtest.h>

#include "gpu/commands/command_writer.h"
#include "tests/compute/compute_device.h"
#include "tests/vp/pass_scene.h"

namespace roz {
namespace {

struct PassCase {
  u32 operation;
  u32 surfaceCount;
  bool secondField, asFrame;
  std::string bindings;
};

// GoogleTest finds this by argument-dependent lookup, so a failing case is named "5 second as
// frame" instead of by its raw bytes.
void PrintTo(const PassCase& test, std::ostream* out) {
  *out << test.operation << (test.secondField ? " second" : " first")
       << (test.asFrame ? " as frame" : "");
}

// Each picture has a letter for its frame's planes, its top and its bottom field's: the output
// FfTtBb, the previous one PpQqRr, the current one CcDdEe, the next one NnLlMm, the map XxYyZz.
const PassCase kPasses[] = {
    {1, 6, false, false,
     "0Z.26/0x120 1Y.26/0x120 2D.26/0x120 3Q.26/0x120 4L.26/0x120 "
     ">0B.26.0s >1T.26.0s >2Z.26.0s ~B ~T ~Z"},
    {1, 6, true, true, "0X.26/0x240 1E.26/0x120 2R.26/0x120 3M.26/0x120 >0F.26.0 >1X.26.0 ~F ~X"},
    {3, 6, true, false,
     "0y.26:2103/0x60 1z.26:2103/0x60 2e.26:2103/0x60 3r.26:2103/0x60 4m.26:2103/0x60 "
     ">0t.26.0s >1b.26.0s >2y.26.0s ~t ~b ~y"},
    {3, 6, false, true,
     "0x.26:2103/0x120 1d.26:2103/0x60 2q.26:2103/0x60 3l.26:2103/0x60 "
     ">0f.26.0s >1x.26.0s ~f ~x"},
    {5, 2, true, false, "0R.26/0x120 >0T.26.0 >1B.26.0 ~T ~B"},
    {5, 2, true, true, "0R.26/f1/0x120 >0F.26.0 ~F"},
    {22, 6, false, false,
     "0X.26:2103/0x120 1X.26:2103/0x120 2D.26:2103/0x120 3R.26:2103/0x120 4M.26:2103/0x120 "
     ">0B.26.0s >1T.26.0s >2X.26.0s ~B ~T ~X"},
    {22, 6, false, true,
     "0X.26:2103/0x240 1D.26:2103/0x120 2Q.26:2103/0x120 3L.26:2103/0x120 "
     ">0F.26.0s >1X.26.0s ~F ~X"},
    {28, 3, false, false,
     "0R.26/0x120 1D.26/0x120 >0B.26.0 >1T.26.0 ~B ~T "
     "0r.26/0x60 1d.26/0x60 >0b.26.0 >1t.26.0 ~b ~t"},
    {70, 5, false, false, "0Z.26:2103/0x120 1Q.26:2103/0x120 2L.26:2103/0x120 >0Z.26.0s ~Z"},
    {70, 5, true, true, "0X.26:2103/0x240 1R.26:2103/0x120 2M.26:2103/0x120 >0X.26.0s ~X"}};

class FieldPassRunners : public testing::TestWithParam<PassCase> {};

TEST_P(FieldPassRunners, TakeTheViewsOfTheirOperation) {
  const PassCase& test = GetParam();
  PassScene scene;
  std::vector<VideoResource*> surfaces;
  for (const char* const names : {"FfTtBb", "PpQqRr", "CcDdEe", "NnLlMm", "XxYyZz", "WwWwWw"}) {
    surfaces.push_back(scene.AddPicture(ResourceFormat::NV12, 320, 240, names));
  }
  // Takes surfaces by reference, so the picture that is swapped in below reaches the last call,
  // and passes on only the first count of the six.
  const auto run = [&](u32 count) {
    return RunFieldPass(&scene.device, test.operation, {surfaces.data(), count}, test.secondField,
                        test.asFrame);
  };
  EXPECT_EQ(run(test.surfaceCount), kResultOk);
  EXPECT_EQ(scene.TakeLog(), test.bindings);

  EXPECT_EQ(run(test.surfaceCount - 1), kResultFailed);
  // Place 1 lies within even the shortest list, that of operation 5 with two pictures, so each
  // case meets the picture without fields.
  surfaces[1] = scene.AddPicture(ResourceFormat::NV12Tiled, 320, 240, "xx");  // has no fields
  EXPECT_EQ(run(test.surfaceCount), kResultFailed);
  EXPECT_EQ(scene.log, "");
}

INSTANTIATE_TEST_SUITE_P(All, FieldPassRunners, testing::ValuesIn(kPasses));

// The pictures that a kernel gets, by their places in the list, and again those that it writes.
TEST(FieldPasses, GiveKernelsANewMotionMap) {
  // For operation 5, "100" means that the kernel gets picture 1, then picture 0, and that 0 comes
  // once more as written. Operation 28 has its whole sequence twice.
  const struct {
    u32 operation, surfaceCount;
    std::string pictures;
  } kCases[] = {{1, 6, "123445050"},
                {3, 6, "123445050"},
                {5, 2, "100"},
                {22, 6, "123445050"},
                {28, 3, "12001200"}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.operation);
    ComputeDevice device(GpuVariant::k143b);
    VideoResource* surfaces[6];
    for (VideoResource*& surface : surfaces) {
      device.CreateDefaultResource(&surface, 320, 240, ResourceFormat::NV12);
    }
    EXPECT_EQ(RunFieldPass(&device, test.operation, {surfaces, test.surfaceCount}, true, false),
              kResultOk);
    // The patches are read from the device's submissions, so the frame has to be finished first.
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    std::string pictures;
    for (const Submission& submission : device.submissions) {
      for (const RecordedPatch& patch : submission.patches) {
        for (u32 i = 0; i < 6; ++i) {
          // Patches of other allocations match no picture and add no digit.
          if (patch.allocation == static_cast<FakeResource*>(surfaces[i]))
            pictures += char('0' + i);
        }
      }
    }
    EXPECT_EQ(pictures, test.pictures);
    for (VideoResource* const surface : surfaces) device.DestroyResource(surface);
  }
}

TEST(FieldPasses, RefuseOtherOperations) {
  PassScene scene;
  EXPECT_EQ(RunFieldPass(&scene.device, 2, {}, false, false), kResultFailed);
}

}  // namespace
}  // namespace roz
