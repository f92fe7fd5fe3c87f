/*
 * Combines several surfaces into the first one: subtitles over video, a picture with its
 * predecessor, two views of a scene, or a list of layers. The table at the end leads from an
 * operation number to a function, and several numbers have both a kernel and a shader version that
 * take the same surfaces and parameters. Most functions work out rectangles and start one pass.
 * ComposeLayers goes further, as it checks a list of variable length, builds requests from it and
 * runs a composer that must be closed afterwards.
 */
#include <cstring>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "shader/operations/blend_draws.h"
#include "shader/operations/picture_draws.h"
#include "shader/operations/surface_draws.h"
#include "vp/compose/composer.h"
#include "vp/steps/stereo_kernels.h"
#include "vp/steps/substream_blend_shaders.h"
#include "vp/steps/substream_kernels.h"
#include "vp/test_channel/operation_row.h"

// Several pictures in one. The first surface is the output.
namespace roz {
namespace {

// --- A picture over a video

Result BlendSubstreamWithKernel(const OperationCall& c) {
  // There may be no pass for this device; the call then fails without drawing.
  const auto pass = CreateSubstreamBlendPass(*c.device);
  const FloatRect whole = c.GetPicture(1);
  // The rectangle of the overlay serves as source and target, so it is drawn at its own size.
  return pass != nullptr ? pass->Blend(c.device, c.surfaces[0], c.surfaces[1], whole, whole)
                         : kResultFailed;
}

Result BlendSubstream(const OperationCall& c) {
  SurfaceBase* const overlay = c.GetPlane(1);
  const FloatRect rect = c.GetWhole(1);
  // The output of 27 is packed and has one plane, so it must leave before plane 1 of the output is
  // asked for. Operations 25 and 26 go on together, and their number is passed along to tell them
  // apart.
  if (c.operation == 27) return BlendAyuvOverYuy2(c.device, c.GetPlane(0), overlay, rect, rect);
  return BlendAyuvOverNv12(c.device, c.GetPlane(0), c.GetPlane(0, 1), overlay,
                           {c.GetWhole(0), rect, rect}, c.operation);
}

SurfacePlanes* GetFrame(const OperationCall& c, u32 surface) {
  return c.surfaces[surface]->GetPlaneSet(kFrame);
}

Result BlendAndConvertWithKernel(const OperationCall& c) {
  // Video and substream each keep their own size from source to target, while the whole output is
  // given separately.
  const FloatRect video = c.GetWhole(1), substream = c.GetWhole(2);
  return LaunchSubstreamBlendNV12andCSC(c.device, GetFrame(c, 0), GetFrame(c, 1), GetFrame(c, 2),
                                        {c.GetWhole(0), video, video, substream, substream}, 0,
                                        *c.matrix, c.GetFloat(0));
}

// Both pictures as large as the video.
Result BlendAndConvert(const OperationCall& c) {
  const FloatRect video = c.GetWhole(1), substream = c.GetWhole(2);
  return SubstreamBlendCscShaderFilter::Render(
      c.device, GetFrame(c, 0), GetFrame(c, 1), GetFrame(c, 2),
      {video, video, video, substream, video}, 0, *c.matrix, c.GetFloat(0));
}

// --- A picture with one before it

// Chroma, too, where the output has any.
Result MixWithPrevious(const OperationCall& c) {
  // Operation 31 updates and 32 measures; both functions take the same arguments, so one loop
  // serves them.
  const auto mix = c.operation == 31 ? UpdateDifference : MeasureDifference;
  // The output alone decides whether there is a second round.
  const u32 planes = c.GetPlane(0, 1) != nullptr ? 2 : 1;
  Result result = kResultOk;
  for (u32 plane = 0; plane < planes && result == kResultOk; ++plane) {
    SurfaceBase *const current = c.GetPlane(1, plane), *const previous = c.GetPlane(2, plane);
    // An output with chroma needs it in both sources. If it is missing there, the call fails after
    // luma has already been written.
    if (current == nullptr || previous == nullptr) return kResultFailed;
    result = mix(c.device, c.GetPlane(0, plane), current, previous, c.GetFloat(0));
  }
  return result;
}

Result MixByWeight(const OperationCall& c) {
  return MixWithHistory(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetFloat(0));
}

// --- Two views of a scene

constexpr u32 kLayouts = 3;

Result ComposeViewsWithKernel(const OperationCall& c) {
  const u32 layout = c.GetWord(0);
  // Has to come before the shift below, which turns layouts 0, 1 and 2 into the single bits 1, 2
  // and 4.
  if (layout >= kLayouts) return kResultFailed;
  return ComposeViewsOclPass().Compose(c.device, c.surfaces[0], c.surfaces[1], c.surfaces[2],
                                       c.GetWhole(0), {}, {}, 1 << layout);
}

Result ComposeViews(const OperationCall& c) {
  // One row for each layout, picked by the first parameter word; layout 2 gives 1, 1, 1 and 0.3.
  // The check below keeps the index inside the table, and a new layout needs a row here and a
  // higher kLayouts.
  constexpr f32 kWeights[kLayouts][4] = {
      {0.7f, 0.7f, 0.3f, 0.3f}, {1, 1, 0.3f, 1}, {1, 1, 1, 0.3f}};
  const u32 layout = c.GetWord(0);
  if (layout >= kLayouts) return kResultFailed;
  return BlendByWeights(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetWhole(0), {},
                        {}, kWeights[layout]);
}

Result MixViewsWithKernel(const OperationCall& c) {
  // All three surfaces share the rectangle of the output, so the views are expected to be of its
  // size.
  const FloatRect rect = c.GetWhole(0);
  return AnaglyphOclPass().Render(c.device, c.surfaces[0], c.surfaces[1], c.surfaces[2], rect, rect,
                                  rect);
}

Result MixViews(const OperationCall& c) {
  return MakeAnaglyph(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetWhole(0), {}, {});
}

// --- Layers

// Puts the other surfaces onto the first one. The parameters: a reserved word, how many layers
// there are, and an entry for each of them.
Result ComposeLayers(const OperationCall& c) {
  constexpr u32 kHeaderBytes = 8;
  const u32 count = c.GetWord(1);
  // Surface 0 is the output, so three layers need at least four surfaces. The limit on count is
  // tested first, which also keeps the multiplication for the parameter size small. Everything
  // after this relies on these checks when it indexes surfaces and parameters.
  if (count > kMaxPcomStreams || count >= c.surfaces.size() ||
      c.parameterBytes < kHeaderBytes + count * sizeof(PcomStreamEntry)) {
    return kResultFailed;
  }
  VideoResource* const to = c.surfaces[0];
  const bool usesKernels = UsesComputePasses(*c.device->shell, kSetting_EnableOCLShaders);
  PcomComposer composer(usesKernels ? ComposeVariant::Kernels : ComposeVariant::Passes);
  // The list belongs to the composer, so it can be used only while the composer exists.
  PcomBltRequestList& layers = composer.GetRequestList(0);
  u32 result = kPcomOk;
  for (u32 i = 0; i < count && result == kPcomOk; ++i) {
    PcomStreamEntry entry;
    // Parameters are counted in words and the header takes two, so entry i starts i entry sizes
    // after word 2. Copying gives a proper object whatever the alignment of the parameters.
    std::memcpy(static_cast<void*>(&entry), &c.parameters[2 + i * sizeof(entry) / sizeof(u32)],
                sizeof(entry));
    result = layers.CreatePcomBltRequest(c.device, c.surfaces[1 + i], entry);
  }
  // Set before the frame is composed, as it describes the output. With a count of zero the frame
  // is still composed, from an empty list.
  composer.SetOutputFormat(u32(to->format));
  if (result == kPcomOk) result = composer.ComposeFrame(c.device, to, c.GetPicture(0), &layers);
  // Reached also when a request or the frame failed, so the composer is closed on every path that
  // made one.
  composer.Close(c.device);
  return result == kPcomOk ? kResultOk : kResultFailed;
}

constexpr auto kWithKernels = OperationCondition::PrefersKernels;
constexpr auto kBt601 = OperationMatrix::FromBt601;
constexpr u8 kAny = OperationRow::kAnyNumber;

// The kernel row of a number stands before its shader row, which has no condition. Kernel rows
// often accept any number of further surfaces. Operation 204 asks for only the output and the 8
// header bytes, because ComposeLayers checks the rest itself once it knows the count.
constexpr OperationRow kRows[] = {
    {25, 2, 0, BlendSubstream, {.twoPlanes = 0b01}},
    {26, 2, 0, BlendSubstreamWithKernel, {.mostSurfaces = kAny, .condition = kWithKernels}},
    {26, 2, 0, BlendSubstream, {.twoPlanes = 0b01}},
    {27, 2, 0, BlendSubstreamWithKernel, {.mostSurfaces = kAny, .condition = kWithKernels}},
    {27, 2, 0, BlendSubstream},
    {31, 3, 4, MixWithPrevious},
    {32, 3, 4, MixWithPrevious},
    {46,
     3,
     48,
     BlendAndConvertWithKernel,
     {.twoPlanes = 0b10, .mostSurfaces = kAny, .matrix = kBt601, .condition = kWithKernels}},
    {46, 3, 48, BlendAndConvert, {.twoPlanes = 0b10, .samplesPoints = true, .matrix = kBt601}},
    {48, 3, 4, MixByWeight},
    {68, 3, 4, ComposeViewsWithKernel, {.condition = kWithKernels}},
    {68, 3, 4, ComposeViews},
    {69, 3, 0, MixViewsWithKernel, {.condition = kWithKernels}},
    {69, 3, 0, MixViews},
    {204, 1, 8, ComposeLayers, {.mostSurfaces = kAny}}};

}  // namespace

std::span<const OperationRow> GetCompositionOperations() { return kRows; }

}  // namespace roz
