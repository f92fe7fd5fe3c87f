/*
 * Builds an output frame from a window of three to five fields, with programs and histories kept
 * apart for each parity. Execute makes the surfaces fit, renders luma, then renders each further
 * plane. Luma runs up to three programs in a row: statistics, gradients and the final one, which
 * gets the results of the other two. The field count ties the calls together, as it decides when
 * statistics begin and which history is read. Fields must therefore come in order, with the
 * parities taking turns.
 */
#include "vp/legacy/enhance/field_window_filter.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/passes/shader_pass_base.h"
#include "vp/enhance/common/constant_registers.h"

namespace roz {
namespace {

constexpr u32 kFilter = 9;       // for traces
// Counts fields of both parities, so fields 0 to 4 go without and field 5 is the first with
// statistics.
constexpr u32 kFirstFields = 5;  // that are not compared with history yet

// For fields of this many pixels there are programs of their own.
bool IsMiddling(u32 width, u32 height) {
  // The product is taken in 64 bits so that it can't overflow. 1920 by 544 is 1,044,480 and just
  // inside; 720 by 288 is 207,360 and outside.
  const u64 area = u64(width) * height;
  return area >= 221'185 && area <= 1'044'480;
}

// A plane's sizes in elements of four samples
u32 GetElements(u32 width) { return (width + 3) / 4; }
u32 GetPitch(const SurfaceBase& plane) { return plane.GetPitchInFormat(SurfaceFormat::R32I); }

}  // namespace

FieldWindowFilter::Parity::Parity()
    : statistics(kShaderOp103, true),
      gradients(kShaderOp98Or99, true),
      luma(kShaderOp100Or101, true),
      chroma(kShaderOp102, true) {}

void FieldWindowFilter::ReleaseResources(VideoDevice*) {
  for (Parity& parity : parities_) {
    for (ShaderPass* const pass :
         {&parity.statistics, &parity.gradients, &parity.luma, &parity.chroma}) {
      pass->Release();
    }
    for (WorkSurface& history : parity.histories) history.Release();
  }
  for (WorkSurface* const surface : {&gradients_, &vectors_, &statistics_}) surface->Release();
  // Sizes of 0 make the next Prepare build everything anew, and a count of 0 makes the first
  // fields run without history again.
  width_ = height_ = pitch_ = 0;
  fieldCount_ = 0;
}

bool FieldWindowFilter::CheckLayoutFlags(VideoDevice* device) { return UsesTiledNv12(*device); }

void FieldWindowFilter::GatherViews(PassFieldTable* out, VideoResource* output,
                                    const StreamDesc& streams) {
  // Of the views in the table, Execute insists on current, previous, next and the output frame.
  // The two outer fields may be absent.
  GatherFieldViews(out, output, streams, {2, 2}, singleSurface);
}

Result FieldWindowFilter::Prepare(VideoDevice* device, const SurfaceBase& field, u32 outputPitch) {
  // The pitch counts as well as the size, because the buffers below are measured by it.
  if (width_ == field.width && height_ == field.height && pitch_ == outputPitch) return kResultOk;
  ReleaseResources(device);
  Result result = kResultOk;
  // Does nothing once a step has failed, so the calls below need no checks of their own and the
  // first error is kept.
  const auto make = [&](WorkSurface* surface, u32 width, u32 height, bool isEmpty) {
    if (result == kResultOk) {
      result = surface->Ensure(device, width, height, ResourceFormat::XRGB8888);
    }
    if (result == kResultOk && isEmpty) {
      result = device->surfaceBlitter->ColorFill(device, surface->Get(), 0);
    }
  };
  // For a pitch of 480 and 540 rows this makes 518,400 elements, and 64,800 for the vectors.
  // Neither is cleared, unlike the surfaces that a program is given before any field has written
  // them.
  make(&gradients_, 2 * outputPitch * field.height, 1, false);
  make(&vectors_, outputPitch / 4 * field.height, 1, false);
  for (Parity& parity : parities_) {
    for (WorkSurface& history : parity.histories) make(&history, outputPitch, field.height, true);
  }
  // Cleared because the luma program is given it from the first field on, while the statistics
  // program starts only later.
  make(&statistics_, 32, 1, true);
  if (result != kResultOk) {
    // Leaves no half-made set behind; the sizes go back to 0, so the next field tries again.
    ReleaseResources(device);
    return result;
  }
  width_ = field.width;
  height_ = field.height;
  pitch_ = outputPitch;
  return kResultOk;
}

Result FieldWindowFilter::Execute(VideoDevice* device, const PassFieldTable& fields,
                                  const FloatRect&, const FloatPoint*, bool secondField) {
  const FilterProfileScope scope(device, kFilter);
  if (fields.current == nullptr || fields.previous == nullptr || fields.next == nullptr ||
      fields.outputFrame == nullptr) {
    return kResultFailed;
  }
  const u32 planeCount = fields.current->Count();
  // Each plane of the current field is rendered into the output plane of the same number, so the
  // output may have more planes but not fewer.
  if (planeCount == 0 || fields.outputFrame->Count() < planeCount) return kResultFailed;

  Result result =
      Prepare(device, *fields.current->GetPlane(0), GetPitch(*fields.outputFrame->GetPlane(0)));
  // Luma has to come first: its program is given vectors_, which the chroma passes then use.
  if (result == kResultOk) result = RenderLuma(device, fields, secondField);
  for (u32 plane = 1; plane < planeCount && result == kResultOk; ++plane) {
    result = RenderChroma(device, fields, plane, secondField);
  }
  if (result == kResultOk) {
    // A failed field isn't counted, so the histories don't change places for it.
    ++fieldCount_;
  } else {
    ROZ_LOG(kLogFieldWindow);
  }
  return result;
}

Result FieldWindowFilter::RenderLuma(VideoDevice* device, const PassFieldTable& fields,
                                     bool secondField) {
  // At the ends of a stream the outer fields may be missing; the nearer neighbour on the same side
  // then stands in.
  const auto getLuma = [](const SurfacePlanes* view, const SurfacePlanes* instead) {
    return (view != nullptr ? view : instead)->GetPlane(0);
  };
  SurfaceBase* const current = fields.current->GetPlane(0);
  SurfaceBase* const previous = fields.previous->GetPlane(0);
  SurfaceBase* const next = fields.next->GetPlane(0);
  SurfaceBase* const beforePrevious = getLuma(fields.beforePrevious, fields.previous);
  SurfaceBase* const afterNext = getLuma(fields.afterNext, fields.next);
  SurfaceBase* const output = fields.outputFrame->GetPlane(0);

  Parity& parity = parities_[secondField];
  const u32 elements = GetElements(width_), field = secondField;
  const bool isFirst = fieldCount_ < kFirstFields, isMiddling = IsMiddling(width_, height_);
  Result result = kResultOk;
  if (!isFirst) {
    result = parity.statistics.SetThreads(device, elements, (height_ + 1) / 2);
    if (result == kResultOk) {
      result = parity.statistics.SetConstants(device, ConstantRegisters()
                                                          .AddSize(1, elements, height_)
                                                          .AddSize(3, elements, height_)
                                                          .Add(5, field)
                                                          .Get());
    }
    if (result == kResultOk) {
      result = parity.statistics.Run(device, {current, afterNext, statistics_.GetPlane()});
    }
  }

  if (result == kResultOk) result = parity.gradients.SetThreads(device, elements, height_);
  if (result == kResultOk) {
    result = parity.gradients.SetConstants(
        device,
        ConstantRegisters().AddSize(2, elements, height_).Add(4, pitch_).Add(5, field).Get());
  }
  if (result == kResultOk) {
    result = parity.gradients.Run(device, {current, output, gradients_.GetPlane()}, isMiddling);
  }

  if (result == kResultOk) result = parity.luma.SetThreads(device, elements, height_);
  if (result == kResultOk) {
    constexpr u32 kWithoutHistory = 8;
    ConstantRegisters constants;
    // Each size takes two registers, so the five of them fill 6 to 15 and the pitch follows at 16.
    for (u32 i = 6; i < 16; i += 2) constants.AddSize(i, elements, height_);
    // Register 17 carries two facts in one number: the second field gives 9 while there is no
    // history to compare with, and 1 afterwards.
    constants.Add(16, pitch_).Add(17, field + (isFirst ? kWithoutHistory : 0));
    result = parity.luma.SetConstants(device, constants.Get());
  }
  if (result != kResultOk) return result;
  // Both parities take their turn before the histories change places.
  const u32 read = fieldCount_ / 2 % 2;
  // Counts 0 and 1 read history 0, counts 2 and 3 read history 1, and 4 and 5 read 0 again. Each
  // parity thus reads at its next turn what it is writing now.
  return parity.luma.Run(device,
                         {current, previous, beforePrevious, next, afterNext, gradients_.GetPlane(),
                          vectors_.GetPlane(), output, parity.histories[read].GetPlane(),
                          parity.histories[1 - read].GetPlane(), statistics_.GetPlane()},
                         isMiddling);
}

Result FieldWindowFilter::RenderChroma(VideoDevice* device, const PassFieldTable& fields, u32 plane,
                                       bool secondField) {
  ShaderPass& pass = parities_[secondField].chroma;
  SurfaceBase* const output = fields.outputFrame->GetPlane(plane);
  const u32 elements = GetElements(width_), rows = height_ / 2;
  Result result = pass.SetThreads(device, width_, (height_ + 1) / 2);
  if (result == kResultOk) {
    // Two pitches are needed: that of this output plane, and that of the luma output, by which
    // vectors_ was laid out.
    result = pass.SetConstants(device, ConstantRegisters()
                                           .AddSize(2, elements, rows)
                                           .AddSize(4, elements, rows)
                                           .AddSize(6, elements, rows)
                                           .Add(8, GetPitch(*output))
                                           .Add(9, pitch_)
                                           .Add(10, u32(secondField))
                                           .Get());
  }
  if (result != kResultOk) return result;
  // Chroma uses only the three inner fields and has no history of its own; what luma found reaches
  // it through vectors_.
  return pass.Run(device, {fields.current->GetPlane(plane), fields.previous->GetPlane(plane),
                           fields.next->GetPlane(plane), vectors_.GetPlane(), output});
}

}  // namespace roz
