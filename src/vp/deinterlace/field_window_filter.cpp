/*
 * Builds a frame from a field and up to two neighbours on either side, using compute shaders. For
 * luma, one pass fills gradients_, and a second interpolates with these, the fields and a history
 * kept for each parity; chroma then reuses the vectors_ of the luma step. After some start-up
 * runs, a further pass compares fields into statistics_ ahead of the others. Execute drives all
 * this and counts successful runs; the count decides when start-up ends and which history surface
 * takes which role.
 */
#include "vp/deinterlace/field_window_filter.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/deinterlace/motion_map_deinterlacer.h"
#include "vp/picture_size.h"

namespace roz {
namespace {

constexpr u32 kFilter = 9;       // for traces
constexpr u32 kStartUpRuns = 5;  // until there is enough to compare with
// Added to the parity, which is 0 or 1, so the shader gets 8 or 9 during start-up and 0 or 1
// later.
constexpr u32 kStartUpFlag = 8;

}  // namespace

FieldWindowFilter::Passes::Passes()
    : gradients(kFindFieldGradients, true),
      vectors(kInterpolateFieldLuma, true),
      chroma(kInterpolateFieldChroma, true),
      statistics(kCompareFields, true) {}

FieldWindowFilter::FieldWindowFilter() = default;

// Zeroing the sizes makes the next CreateResources build everything anew, and zeroing the run
// count starts the start-up phase again, as fits a history that is gone.
void FieldWindowFilter::ReleaseResources(VideoDevice*) {
  for (Passes& passes : passes_) {
    for (ShaderPass* const pass :
         {&passes.gradients, &passes.vectors, &passes.chroma, &passes.statistics}) {
      pass->Release();
    }
    for (WorkSurface& history : passes.history) history.Release();
  }
  gradients_.Release();
  vectors_.Release();
  statistics_.Release();
  width_ = height_ = pitch_ = runCount_ = 0;
}

// It always writes the output as a frame.
bool FieldWindowFilter::CheckLayoutFlags(VideoDevice* device) { return UsesTiledNv12(*device); }

void FieldWindowFilter::GatherViews(PassFieldTable* out, VideoResource* output,
                                    const StreamDesc& streams) {
  // Asks for two fields each way, though Execute insists only on the nearest one on each side.
  GatherFieldViews(out, output, streams, {2, 2}, singleSurface);
}

// Keeps the surfaces while field size, pitch and content protection stay the same; any change
// drops them all, and with them the history and the run count. `pitch` is the output's, in 32-bit
// elements.
Result FieldWindowFilter::CreateResources(VideoDevice* device, const SurfacePlanes& field,
                                          u32 pitch) {
  const SurfaceBase& luma = *field.GetPlane(0);
  const VideoResource &picture = *field.owner, *const last = gradients_.Get();
  // The sizes are compared first because they are nonzero only once all surfaces exist, so `last`
  // is not touched before gradients_ has been made.
  if (luma.width == width_ && luma.height == height_ && pitch == pitch_ &&
      last->protectedContent == picture.protectedContent) {
    return kResultOk;
  }
  ReleaseResources(device);

  Result result = kResultOk;
  // Does nothing after a first failure, so the calls below need only one check at the end.
  const auto make = [&](WorkSurface& surface, u32 width, u32 height, bool isCleared) {
    if (result != kResultOk) return;
    result = surface.EnsureFor(device, picture, width, height, ResourceFormat::XRGB8888,
                               {.heapType = kHeapPreferInvisible});
    if (result == kResultOk && isCleared) {
      result = device->surfaceBlitter->ColorFill(device, surface.Get(), 0);
    }
  };
  // Laid out as one long row. With a pitch of 480 and a field height of 540, gradients_ is 518400
  // wide and vectors_ 64800.
  make(gradients_, 2 * pitch * luma.height, 1, false);
  make(vectors_, pitch / 4 * luma.height, 1, false);
  for (Passes& passes : passes_) {
    // Cleared because the first runs bind the history before any run has filled it.
    for (WorkSurface& history : passes.history) make(history, pitch, luma.height, true);
  }
  make(statistics_, 32, 1, false);
  if (result != kResultOk) {
    ReleaseResources(device);
    return result;
  }
  // Set last, so that a failed attempt is never taken for a finished one.
  width_ = luma.width;
  height_ = luma.height;
  pitch_ = pitch;
  return kResultOk;
}

Result FieldWindowFilter::Execute(VideoDevice* device, const PassFieldTable& fields,
                                  const FloatRect&, const FloatPoint*, bool secondField) {
  const FilterProfileScope scope(device, kFilter);
  // The output needs at least as many planes as the field, since the chroma loop fetches an output
  // plane for each one.
  if (fields.current == nullptr || fields.previous == nullptr || fields.next == nullptr ||
      fields.outputFrame == nullptr || fields.outputFrame->Count() < fields.current->Count()) {
    return kResultFailed;
  }
  SurfaceBase* const output = fields.outputFrame->GetPlane(0);
  Result result =
      CreateResources(device, *fields.current, output->GetPitchInFormat(SurfaceFormat::R32I));
  // Luma must come first: it binds the vectors_ that chroma takes as input, and these are not
  // cleared when made.
  if (result == kResultOk) result = RenderLuma(device, fields, output, secondField);
  for (u32 plane = 1; plane < fields.current->Count() && result == kResultOk; ++plane) {
    result = RenderChroma(device, fields, plane, secondField);
  }
  // A failed run is not counted, so the next one uses the same history roles and start-up state.
  if (result == kResultOk) ++runCount_;
  return result;
}

Result FieldWindowFilter::RenderLuma(VideoDevice* device, const PassFieldTable& fields,
                                     SurfaceBase* output, u32 parity) {
  // Falls back to the nearer field on the same side when the farther one is missing, as at the
  // start or end of a stream.
  const auto getLuma = [](const SurfacePlanes* field, const SurfacePlanes* instead) {
    return (field != nullptr ? field : instead)->GetPlane(0);
  };
  SurfaceBase* const current = fields.current->GetPlane(0);
  SurfaceBase* const previous = fields.previous->GetPlane(0);
  SurfaceBase* const next = fields.next->GetPlane(0);
  SurfaceBase* const beforePrevious = getLuma(fields.beforePrevious, fields.previous);
  SurfaceBase* const afterNext = getLuma(fields.afterNext, fields.next);
  // Four luma samples to a 32-bit element, rounded up: a width of 1920 gives 480, 1922 gives 481.
  const u32 elements = DivideUp(width_, 4);
  // height_ is that of a field, hence the doubling.
  const bool isMidSized = IsMidSizedPicture(width_, 2 * height_);  // has programs of its own
  const bool isStartUp = runCount_ < kStartUpRuns;
  Passes& passes = passes_[parity];

  Result result = kResultOk;
  // True for the sixth run, once five have succeeded. The surface is not cleared again here until
  // the count restarts.
  if (runCount_ == kStartUpRuns) {  // those before used them otherwise
    result = device->surfaceBlitter->ColorFill(device, statistics_.Get(), 0);
  }
  if (!isStartUp && result == kResultOk) {
    constexpr u32 kGroup = 16, kAcross = 64, kDown = 32;  // threads; samples of a group
    // A 1920 by 540 field takes 30 by 17 groups, the last row of them only partly covered.
    result = passes.statistics.SetGroups(device, DivideUp(width_, kAcross),
                                         DivideUp(height_, kDown), kGroup, kGroup);
    if (result == kResultOk) {
      result = passes.statistics.SetConstants(device, ConstantWords()
                                                          .AddSize(16, elements, height_)
                                                          .AddSize(48, elements, height_)
                                                          .Add(80, parity));
    }
    if (result == kResultOk) {
      result = passes.statistics.Run(device, {current, afterNext, statistics_.GetPlane()});
    }
  }

  if (result == kResultOk) result = passes.gradients.SetThreads(device, elements, height_);
  if (result == kResultOk) {
    result = passes.gradients.SetConstants(
        device, ConstantWords().AddSize(32, elements, height_).Add(64, pitch_).Add(80, parity));
  }
  if (result == kResultOk) {
    result = passes.gradients.Run(device, {current, output, gradients_.GetPlane()}, isMidSized);
  }

  ConstantWords constants;
  for (u32 offset = 96; offset <= 224; offset += 32) constants.AddSize(offset, elements, height_);
  constants.Add(256, pitch_).Add(272, parity + (isStartUp ? kStartUpFlag : 0));
  if (result == kResultOk) result = passes.vectors.SetThreads(device, elements, height_);
  if (result == kResultOk) result = passes.vectors.SetConstants(device, constants);
  if (result != kResultOk) return result;
  // The two surfaces swap roles every second run: runs 0 and 1 have index 0, runs 2 and 3 index 1.
  // Each parity has its own pair, so this relies on both parities running once in every two runs.
  const u32 read = runCount_ / 2 % 2;
  return passes.vectors.Run(
      device,
      {current, previous, beforePrevious, next, afterNext, gradients_.GetPlane(),
       vectors_.GetPlane(), output, passes.history[read].GetPlane(),
       passes.history[1 - read].GetPlane(), statistics_.GetPlane()},
      isMidSized);
}

Result FieldWindowFilter::RenderChroma(VideoDevice* device, const PassFieldTable& fields, u32 plane,
                                       u32 parity) {
  SurfaceBase* const output = fields.outputFrame->GetPlane(plane);
  const u32 elements = DivideUp(width_, 4);
  ShaderPass& pass = passes_[parity].chroma;
  Result result = pass.SetThreads(device, width_, DivideUp(height_, 2));
  if (result == kResultOk) {
    ConstantWords constants;
    for (u32 offset = 32; offset <= 96; offset += 32)
      constants.AddSize(offset, elements, height_ / 2);
    constants.Add(128, output->GetPitchInFormat(SurfaceFormat::R32I))
        .Add(144, pitch_)
        .Add(160, parity);
    result = pass.SetConstants(device, constants);
  }
  if (result != kResultOk) return result;
  return pass.Run(device, {fields.current->GetPlane(plane), fields.previous->GetPlane(plane),
                           fields.next->GetPlane(plane), vectors_.GetPlane(), output});
}

}  // namespace roz
