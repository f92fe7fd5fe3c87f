/*
 * Launches compute kernels by table. RunPictureKernel finds the row of a kernel, builds one Launch
 * around the caller's surfaces and values, and lets the row's function add the arguments one by
 * one and then start the kernel with Over. A surface or value that the caller left out is noted on
 * the way, after which Over starts nothing and the result is a failure. So a row's function needs
 * no check for missing input, except where it would divide by a value. A region, when given,
 * narrows the work of those kernels that ask for their blocks or part.
 */
#include "vp/enhance/passes/picture_kernels.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

using enum SurfaceFormat;

using Places = std::initializer_list<u8>;

// One launch: arguments in order, with the surfaces by their place in the caller's list.
class Launch {
 public:
  Launch(VideoDevice* device, u32 kernelId, std::span<VideoResource* const> surfaces,
         std::span<const KernelValue> values, const FloatRect* region)
      : region_(region), launcher_(device, kernelId), surfaces_(surfaces), values_(values) {}

  void Memory(Places places, u32 plane = 0) {
    for (const u8 place : places) launcher_.Buffer(Get(place), plane);
  }
  void Image(KnvImageFormat format, Places places, u32 plane = 0) {
    for (const u8 place : places) launcher_.Image(Get(place), plane, format);
  }
  void Words(Places places, u32 plane = 0) { Image({kKnvOrderR, kKnvUint32}, places, plane); }
  void Bytes(Places places) { Image(kOneChannel, places); }
  void Chroma(Places places) { Image(kTwoChannels, places, 1); }
  void Vectors(Places places) { Image({kKnvOrderRG, kKnvSnorm16}, places); }

  template <typename... Values>
  void Add(const Values&... values) {
    AddValues(launcher_, values...);
  }
  void AddGiven(Places indices) {
    for (const u8 index : indices) Add(Given(index));
  }
  void AddField(u8 place) { Add(Width(place), Height(place), Pitch(place)); }

  // Of the first plane, in words, rows and words.
  u32 Width(u8 place) { return WidthIn(place, R32I); }
  // A missing plane counts as 0 high; a missing surface also stops the launch, through Get.
  u32 Height(u8 place) {
    const SurfaceBase* const plane = GetPlane(place);
    return plane != nullptr ? plane->height : 0;
  }
  u32 Pitch(u8 place, u32 plane = 0) { return PitchIn(place, R32I, plane); }
  u32 WidthIn(u8 place, SurfaceFormat format) {
    const SurfaceBase* const plane = GetPlane(place);
    return plane != nullptr ? plane->GetWidthInFormat(format) : 0;
  }
  u32 PitchIn(u8 place, SurfaceFormat format, u32 index = 0) {
    const SurfaceBase* const plane = GetPlane(place, index);
    return plane != nullptr ? plane->GetPitchInFormat(format) : 0;
  }

  // Values travel as raw bits, so a float passes unchanged. One that is missing reads as 0, which
  // callers must not use as an integer divisor.
  u32 Given(u8 index) {
    if (index < values_.size()) return values_[index].bits;
    isComplete_ = false;
    return 0;
  }

  struct Group {
    u32 x, y, z = 1;
  };
  // A whole number of groups that covers the items.
  void Over(u32 x, u32 y, Group group) { Over(x, y, 1, group); }
  // Sizes are rounded up to whole groups: 90 by 60 items in groups of 16 by 4 become 96 by 60. The
  // offsets take effect with a region alone.
  void Over(u32 x, u32 y, u32 z, Group group, u32 fromX = 0, u32 fromY = 0) {
    const u32 local[] = {group.x, group.y, group.z};
    const u32 global[] = {DivideUp(x, group.x) * group.x, DivideUp(y, group.y) * group.y,
                          DivideUp(z, group.z) * group.z};
    const u32 offset[] = {fromX, fromY, 0};
    // Leaves isDone_ false, so an incomplete launch ends as a failure.
    if (!isComplete_) return;
    // A region that touches nothing is finished without a launch; an empty size without a region
    // still goes to the launcher.
    const bool isEmpty = region_ != nullptr && (x == 0 || y == 0);
    isDone_ = isEmpty || launcher_.RunOver(3, global, local, region_ != nullptr ? offset : nullptr);
  }

  // The blocks of a field that touch the region; a search also looks at those around. The first
  // surface is the picture: it has no more blocks than words, and each field has two at least.
  struct Blocks {
    u32 left = 0, top = 0, width, height;
  };
  // `size` is in pixels. Example: with blocks of 16, a look around and a region from 40 to 100
  // across, (40 - 15) / 16 = 1 is the first block and 100 / 16 rounded up = 7 the end, so there
  // are 6 blocks from 1 on.
  Blocks FindBlocks(u8 field, u32 size, bool looksAround) {
    Blocks blocks = {.width = std::min(Width(field), std::max(Width(0), 2u)),
                     .height = std::min(Height(field), std::max(Height(0), 2u))};
    if (region_ == nullptr) return blocks;
    const u32 margin = looksAround ? size - 1 : 0;
    const auto getFirst = [=](f32 edge) {
      const u32 pixel = TruncateTo<u32>(edge);
      // The comparison keeps the unsigned difference from wrapping near the left or top edge.
      return (pixel > margin ? pixel - margin : 0) / size;
    };
    blocks.left = std::min(getFirst(region_->left), blocks.width);
    blocks.top = std::min(getFirst(region_->top), blocks.height);
    const u32 right = std::min(blocks.width, DivideUp(TruncateTo<u32>(region_->right), size));
    const u32 bottom = std::min(blocks.height, DivideUp(TruncateTo<u32>(region_->bottom), size));
    // A region beyond the field gives 0 blocks, which Over takes as done.
    blocks.width = right > blocks.left ? right - blocks.left : 0;
    blocks.height = bottom > blocks.top ? bottom - blocks.top : 0;
    return blocks;
  }

  // The region of a picture, whose surface has it in another size, widened to what items cover. It
  // is made from the first surface, and no larger.
  struct Part {
    u32 left = 0, top = 0, right, bottom;
  };
  // Example: at scale 0.5 a region from 101 to 201 across becomes 50 to 101, then 48 to 104 in
  // units of 4, unless the surface ends before.
  Part FindPart(u8 picture, f32 scale) {
    Part part = {.right = std::min(WidthIn(picture, R8), WidthIn(0, R8)),
                 .bottom = std::min(Height(picture), Height(0))};
    if (region_ == nullptr) return part;
    const auto roundDown = [scale](f32 edge, u32 unit, u32 limit) {
      return std::min(TruncateTo<u32>(edge * scale), limit) / unit * unit;
    };
    const auto roundUp = [scale](f32 edge, u32 unit, u32 limit) {
      const u32 last = std::min(TruncateTo<u32>(std::ceil(edge * scale)), limit);
      // Rounding up can pass the edge of a surface whose size is no multiple of the unit, hence
      // the second limit.
      return std::min(DivideUp(last, unit) * unit, limit);
    };
    part.right = roundUp(region_->right, 4, part.right);
    part.bottom = roundUp(region_->bottom, 2, part.bottom);
    // After right and bottom, which serve as limits here: left can't pass right, so the
    // differences that callers take don't wrap.
    part.left = roundDown(region_->left, 4, part.right);
    part.top = roundDown(region_->top, 2, part.bottom);
    return part;
  }

  Result GetResult() const { return isDone_ ? kResultOk : kResultFailed; }

 private:
  VideoResource* Get(u8 place) {
    VideoResource* const surface = place < surfaces_.size() ? surfaces_[place] : nullptr;
    isComplete_ = isComplete_ && surface != nullptr;
    return surface;
  }
  const SurfaceBase* GetPlane(u8 place, u32 index = 0) {
    VideoResource* const surface = Get(place);
    SurfacePlanes* const frame = surface != nullptr ? surface->GetPlaneSet(kFrame) : nullptr;
    return frame != nullptr ? frame->GetPlane(index) : nullptr;
  }

  const FloatRect* const region_;
  KernelLauncher launcher_;
  const std::span<VideoResource* const> surfaces_;
  const std::span<const KernelValue> values_;
  bool isComplete_ = true, isDone_ = false;
};

constexpr KnvImageFormat kSignedQuads = {kKnvOrderRGBA, kKnvSnorm8},
                         kFloats = {kKnvOrderR, kKnvFloat};

// --- Motion

void Search(Launch& k) {
  const Launch::Blocks blocks = k.FindBlocks(2, 16, true);
  // One group of 4 by 16 items handles one block, so both the counts and the offsets are
  // multiplied by the group size.
  k.Over(4 * blocks.width, 16 * blocks.height, 1, {4, 16}, 4 * blocks.left, 16 * blocks.top);
}

// The last value, if any, is the gain.
void RefineVectors(Launch& k, u32 groupDepth, bool hasGain) {
  k.Words({0, 1});
  k.Memory({2, 3, 4, 5});
  // The finer field comes before the coarser one, and it also sets the size of the work.
  k.AddField(4);
  k.AddField(2);
  if (hasGain) k.AddGiven({0});
  const Launch::Blocks blocks = k.FindBlocks(4, 8, false);
  // Four layers of items for the blocks of the finer field, as four groups one deep or as one
  // group four deep.
  k.Over(blocks.width, blocks.height, 4, {8, 8, groupDepth}, blocks.left, blocks.top);
}

// `measured` is the place of the field whose size and pitch are passed, the input or the output;
// MotionPictures gives both the same layout.
void FilterVectors(Launch& k, u8 measured) {
  k.Memory({0, 1, 2, 3});
  k.AddField(measured);
  k.Over(k.Width(measured), k.Height(measured), {16, 4});
}

// --- Frames between frames

// A group writes two words fewer than it reads.
void Blur(Launch& k) {
  k.Memory({0, 1});
  k.Add(0, k.Width(0), k.Height(0), k.Pitch(1), k.Pitch(0), 1.0f);
  // Example: 480 words need 8 groups, as 7 * 62 = 434 are too few, and so 512 items.
  k.Over(64 * DivideUp(k.Width(0), 62), k.Height(0), {64, 4});
}

// From pixels of the picture to blocks of the vector field
void AddFieldScale(Launch& k, u8 picture, u8 field, u32 blockSize) {
  // Below 1 where the field was rounded up: 720 pixels over 46 blocks of 16 give 720 / 736 =
  // 0.978.
  k.Add(f32(k.WidthIn(picture, R8)) / f32(k.Width(field) * blockSize),
        f32(k.Height(picture)) / f32(k.Height(field) * blockSize));
}

void InterpolateLinear(Launch& k) {
  const Launch::Part part = k.FindPart(7, 1);
  k.Bytes({1, 0});
  k.Chroma({1, 0});
  k.Vectors({2, 3, 5, 4});
  k.Bytes({6});
  k.Words({1, 0});
  k.Memory({7});
  k.Memory({7}, 1);
  // The edges, not the extent, because with a region the items start at its left and top.
  k.Add(part.right / 4, part.bottom, 0, 0, k.Pitch(7), k.Pitch(7, 1));
  k.AddGiven({4});
  AddFieldScale(k, 0, 2, k.Given(3));
  k.AddGiven({0, 1, 2, 5});
  k.Memory({8});
  // An item covers 4 pixels of a row. Dividing left is exact, as FindPart rounds it down to a
  // multiple of 4.
  k.Over(DivideUp(part.right - part.left, 4), part.bottom - part.top, 1, {8, 8}, part.left / 4,
         part.top);
}

void Interpolate(Launch& k) {
  // Has to agree with the choice in RunPictureKernel: the mask is an argument in the midst of the
  // others, so the wrong kernel would take those after it shifted by one.
  const bool hasMask = k.Given(3) != 0;
  k.Bytes({1, 0});
  k.Chroma({1, 0});
  k.Words({5, 6, 4, 7});
  k.Bytes({3});
  if (hasMask) k.Image(kOneInteger, {9});
  k.Words({1, 0, 2});
  k.Words({2}, 1);
  k.Add(k.Width(2), k.Height(2), 0, 0);
  k.AddGiven({4});
  AddFieldScale(k, 2, 5, k.Given(0));
  k.AddGiven({1, 2, 5});
  k.Memory({8});
  k.Over(k.Width(2), k.Height(2), {8, 8});
}

// --- Detail

void MeasureDetail(Launch& k) {
  k.Image(kFourIntegers, {0});
  k.Image(kSignedQuads, {2});
  k.Image(kFourChannels, {3, 4});
  k.Memory({1});
  k.Add(k.Width(0), k.Height(0));
  k.Over(k.Width(0), k.Height(0), {16, 16});
}

struct Row {
  PictureKernel kernel;
  void (*launch)(Launch&);
};

// The order of the calls in a function is the order of the kernel's arguments, so moving one
// shifts the others.
constexpr Row kRows[] = {
    {kFillBufferUint,
     [](Launch& k) {
       const u32 words = k.Width(0) * k.Height(0);
       k.Memory({0, 1});
       // The count goes along because the items are rounded up past the end: 66049 words run as
       // 66112 items.
       k.Add(0, 1, words);
       k.Over(words, 1, {64, 1});
     }},
    {kPyramidScale,
     [](Launch& k) {
       k.Words({0});
       k.Memory({1});
       k.Add(k.Pitch(1));
       k.Over(std::min(k.Width(0), k.Width(1)), std::min(k.Height(0), k.Height(1)), {16, 16});
     }},
    {kFullSearch16x16,
     [](Launch& k) {
       k.Words({0, 1});
       k.Memory({2, 3});
       k.AddField(2);
       Search(k);
     }},
    {kFullSearch16x16AdvWithHistory,
     [](Launch& k) {
       k.Words({0, 1});
       k.Memory({2, 3, 4, 5, 6, 7});
       k.AddField(4);
       k.AddField(2);
       k.AddGiven({0});
       k.Memory({8});
       Search(k);
     }},
    {kMedianFilter3x3, [](Launch& k) { FilterVectors(k, 0); }},
    {kVectorsScale16to8, [](Launch& k) { RefineVectors(k, 1, false); }},
    {kVectorsScale16to8Adv, [](Launch& k) { RefineVectors(k, 4, false); }},
    {kFullSearch16x16AdvWithHistoryVer2,
     [](Launch& k) {
       k.Words({0, 1});
       k.Memory({2, 3, 4, 5});
       k.AddField(2);
       k.AddGiven({0});
       k.Memory({6});
       // From SearchLevel these are whether the search is full and whether a coarser level came
       // before; the direction went in above.
       k.AddGiven({1, 2});
       Search(k);
     }},
    {kMedianFilter3x3Ver2, [](Launch& k) { FilterVectors(k, 2); }},
    {kVectorsScale16to8AdvVer2, [](Launch& k) { RefineVectors(k, 4, true); }},
    {kSearchGlobalMotionModelSimple,
     [](Launch& k) {
       const u32 width = 2 * k.Given(0) + 1, height = 2 * k.Given(1) + 1;
       k.Memory({0, 4, 3, 2, 1});
       k.Add(width, height);
       k.AddGiven({2, 0, 1});
       // One more item for each full 16: a range of 16 gives a width of 33, which becomes 35 and
       // fills 3 groups.
       k.Over(width + width / 16, height + height / 16, {16, 16});
     }},
    {kGlobalModelCoeffsLastLevel,
     [](Launch& k) {
       k.Memory({0, 1});
       k.AddGiven({0});
       k.Over(1, 1, {1, 1});
     }},
    {kBuild2DHistogram,
     [](Launch& k) {
       k.Memory({0, 1, 2});
       k.AddGiven({0, 1, 2});
       k.AddField(0);
       k.Over(k.Width(0), k.Height(0), {16, 8});
     }},

    {kFRCZW_ShiftVectors,
     [](Launch& k) {
       k.Memory({0, 1, 2, 3});
       k.Add(k.Width(0), k.Height(0), k.Pitch(0), k.Pitch(1), k.Pitch(2), k.Pitch(3));
       k.AddGiven({0, 1});
       k.Over(k.Width(0), k.Height(0), {64, 4});
     }},
    {kFRCZW_MCInterpolateLinear, InterpolateLinear},
    {kFRCZW_CalcStaticMask,
     [](Launch& k) {
       k.Words({1, 0});
       k.Memory({3});
       k.Add(k.PitchIn(3, R8), k.Width(0), k.Height(0));
       k.Memory({2});
       k.Add(k.PitchIn(2, R8));
       k.Over(DivideUp(k.Width(0), 16) * 16, k.Height(0), {8, 8});  // pairs of groups
     }},
    {kFRCZW_MergeOcclusionMasks,
     [](Launch& k) {
       // Surface 4 has half the size of the picture that the region is measured in.
       const Launch::Part part = k.FindPart(4, 0.5f);
       k.Bytes({0, 1});
       k.Vectors({2, 3});
       k.Memory({4, 5});
       // The conversion turns an integer into a float of the same value, while AddGiven would pass
       // its bits.
       k.Add(part.right / 4, part.bottom, k.Pitch(4), k.Pitch(5), f32(k.Given(0)));
       k.AddGiven({1, 2});
       k.Memory({6});
       k.Over(part.right - part.left, part.bottom - part.top, 1, {64, 4}, part.left, part.top);
     }},
    {kFRCZW_BlurSeparate, Blur},
    {kFRCZW_Fallback,
     [](Launch& k) {
       const i32 timeDivisor = i32(k.Given(5));
       // Covers a missing value as well as a 0; without Over the launch counts as failed.
       if (timeDivisor == 0) return;
       k.Memory({0, 1, 2, 3, 4, 5, 6, 7, 8});
       k.Add(k.Width(0), k.Height(0));
       for (u8 place = 0; place < 7; ++place) k.Add(k.Pitch(place));
       k.AddGiven({0, 1, 2, 3, 4});
       k.Add(100 / timeDivisor);
       k.AddGiven({6});
       k.Memory({9, 10, 11});
       k.Over(k.Width(0), k.Height(0), {16, 16});
     }},
    {kFRCVer2_BlurSeparate, Blur},
    {kFRCVer2_CalculateStaticGain,
     [](Launch& k) {
       k.Words({0, 1});
       k.Bytes({0, 1});
       k.Vectors({2, 3});
       k.Memory({4});
       k.Add(k.PitchIn(4, R8), k.WidthIn(4, R8), k.Height(4));
       k.Memory({5});
       k.Add(k.PitchIn(5, R8));
       k.AddGiven({1, 0});
       k.Over(k.Width(0), k.Height(0), {8, 8});
     }},
    {kFRCVer2_Fallback,
     [](Launch& k) {
       k.Words({0, 1, 4, 5});
       k.AddGiven({0});
       k.Add(1);
       k.Words({6, 7, 8, 2, 3, 13});
       k.AddGiven({5});
       k.Add(k.Width(6), k.Height(6));
       k.AddGiven({3, 4, 1, 2});
       k.Memory({9, 10, 11, 12});
       k.Over(k.Width(6), k.Height(6), {16, 16});
     }},
    {kFRCVer2_ShiftVectrs,
     [](Launch& k) {
       k.Words({0, 1, 2, 3});
       k.AddGiven({0});
       k.Words({6});
       k.AddGiven({1});
       k.Add(k.Width(2), k.Height(2));
       k.Memory({4, 5});
       k.Over(k.Width(2), k.Height(2), {16, 16});
     }},
    {kFRCVer2_Blend,
     [](Launch& k) {
       k.Words({1, 0});
       k.Words({1, 0}, 1);
       k.Image(kFourChannels, {2});
       k.Image(kFourChannels, {2}, 1);
       k.Add(k.Width(2), k.Height(2));
       k.AddGiven({0});
       // Rows of items go by pairs of rows: 1080 make 540, and an odd last one still gets its own.
       k.Over(k.Width(2), DivideUp(k.Height(2), 2), {256, 1});
     }},
    {kFRCVer2_MCInterpolate, Interpolate},
    {kSCDDivergence,
     [](Launch& k) {
       const u32 bins = k.Given(0), side = k.Given(2);
       // The group is this wide, and Over divides by it.
       if (bins == 0) return;
       k.Memory({1, 0, 2, 3, 4});
       // One group for each of side * side cells in a row of work: 64 bins and a side of 2 give
       // 256 items, 4 groups across.
       k.Over(bins * side * side, k.Given(1), {bins, 1});
     }},
    {kSCDHistogram,
     [](Launch& k) {
       const u32 side = k.Given(0);
       // Checked before the divisions below; the launch then ends as failed.
       if (side == 0) return;
       // In texels of 4 bytes: 320 bytes with a side of 4 make cells 20 wide.
       const u32 width = k.WidthIn(0, R8) / 4 / side;
       k.Memory({1});
       k.Image(kFourIntegers, {0});
       k.Add(width, k.Height(0) / side, side);
       // Each cell is a layer of its own, so a side of 4 makes 16 layers.
       k.Over(width, 128, side * side, {32, 8});
     }},

    {kDE_CalculateLoGandRange,
     [](Launch& k) {
       k.Image(kFourChannels, {0});
       k.Image(kSignedQuads, {1});
       k.Image(kFourChannels, {2, 3});
       k.Add(k.Width(0), k.Height(0));
       k.Over(k.Width(0), k.Height(0), {8, 8});
     }},
    {kDE_CalculateLoGandRange11x11, MeasureDetail},
    {kDE_Enhancement,
     [](Launch& k) {
       // Passed as one argument of 16 bytes, not as four.
       struct {
         u32 values[4];
       } const settings = {{k.Given(0), k.Given(1), k.Given(2), k.Given(3)}};
       k.Image(kFourChannels, {0});
       k.Image(kSignedQuads, {1});
       k.Image(kFourChannels, {2, 3, 4});
       k.Add(settings, k.Width(0), k.Height(0));
       k.Over(k.Width(0), k.Height(0), {8, 8});
     }},
    {kDE_CalculateLoGandRange11x11SD, MeasureDetail},
    {kCalcDiffAndWave,
     [](Launch& k) {
       k.Words({0, 1, 2});
       k.Add(4 * k.Width(0), k.Height(0) / 2);
       k.AddGiven({0});
       k.Memory({3});
       k.Over(k.Width(0), k.Height(0) / 2, {16, 16});
     }},
    {kDetect,
     [](Launch& k) {
       k.Image(kFourIntegers, {0});
       k.Memory({1, 2, 3});
       k.AddGiven({0});
       k.Add(k.PitchIn(3, RG8));
       k.AddGiven({1});
       k.Over(k.Width(0), DivideUp(k.Height(0), 4), {8, 8});
     }},
    {kMapBlur,
     [](Launch& k) {
       k.Memory({0, 1, 2, 3, 4, 5});
       k.AddGiven({0, 1, 2, 3});
       // The size of the work comes from the caller's first two values, not from a surface.
       k.Over(k.Given(0), k.Given(1), {16, 16});
     }},
    {kBLPF,
     [](Launch& k) {
       k.Memory({0, 1, 2});
       k.AddGiven({0, 1});
       k.Add(k.Pitch(1));
       k.AddGiven({2});
       k.Add(k.PitchIn(0, RG8));
       k.Over(k.Given(0), k.Given(1), {16, 8});
     }},
    {kUpscaleAndMNR, [](Launch& k) {
       k.Image(kFourChannels, {0});
       k.Image(kFloats, {1});
       k.Image(kFourChannels, {2});
       k.Memory({3, 4, 5, 6});
       k.AddGiven({0, 1});
       k.Over(k.Width(0), k.Height(0), {8, 8});
     }}};

}  // namespace

Result RunPictureKernel(VideoDevice* device, PictureKernel kernel,
                        std::span<VideoResource* const> surfaces,
                        std::span<const KernelValue> values, const FloatRect* region) {
  const auto* const row = std::ranges::find(kRows, kernel, &Row::kernel);
  // A kernel without a row fails before a launcher is made.
  if (device == nullptr || row == std::end(kRows)) return kResultFailed;
  // The list may be shorter, so its size is checked first; Interpolate then marks the launch as
  // incomplete.
  const bool hasMask = kernel == kFRCVer2_MCInterpolate && values.size() > 3 && values[3].bits != 0;
  // The row was looked up by the plain kernel, as the masked one has none of its own.
  Launch launch(device, hasMask ? kFRCVer2_MCInterpolateMasked : kernel, surfaces, values, region);
  row->launch(launch);
  return launch.GetResult();
}

}  // namespace roz
