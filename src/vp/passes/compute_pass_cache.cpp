/*
 * Converts planes between 8-bit and 16-bit layouts and keeps up to 16 converted pictures for the
 * streams of a request. SubstituteStreams points streams at their copies and remembers the
 * original surfaces in replaced_; RestoreStreams puts those back and has to follow before the next
 * substitution. A copy is used again if surface, start time, format and size still agree,
 * otherwise ConvertPicture fills one anew. The conversions share one dispatch header in threads_,
 * which is made on first use.
 */
#include "vp/passes/compute_pass_cache.h"

#include <algorithm>

#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/stream_desc.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/passes/pass_tuning.h"
#include "shader/pipeline/pass_constants.h"
#include "vp/passes/plane_shaders.h"

namespace roz {
namespace {

// Values of the StreamConversion setting. ConvertPicture treats a number that isn't listed like
// Planes.
enum class PictureConversion : i32 { Planes = 1, Blit = 2, HalfHeight = 3 };

bool IsOneOf(SurfaceFormat format, std::initializer_list<SurfaceFormat> formats) {
  return std::ranges::find(formats, format) != formats.end();
}

// A stream without a picture never gets a copy, so the code that follows may use its surface
// without a test. The setting can override the default, which is to copy tiled pictures and to
// copy whenever the wanted format isn't NV12.
bool NeedsCopy(const VideoDevice& device, const SampleDesc* stream, ResourceFormat format) {
  if (stream == nullptr || stream->surface == nullptr) return false;
  const bool isTiled = stream->surface->format == ResourceFormat::NV12Tiled;
  return Tune(device, ROZ_TWEAK("ConvertStream"), isTiled || format != ResourceFormat::NV12);
}

}  // namespace

void ComputePassCache::ReleaseResources(VideoDevice*) {
  threads_.Release();
  for (Copy& copy : copies_) {
    copy.picture.Release();
    // Time 0 marks the copy as showing nothing known. The old source pointer may stay, since IsOf
    // doesn't get as far as reading it.
    copy.time = 0;
  }
}

// --- Streams

bool ComputePassCache::Copy::IsOf(const SampleDesc& stream, ResourceFormat format) const {
  // The order of the tests matters. The copy only borrows source, so it is read only after it
  // proved equal to the surface the stream holds now. A start time of 0 never matches, and such a
  // picture is converted each time.
  const VideoResource* const copy = picture.Get();
  return copy != nullptr && copy->format == format && time != 0 && time == stream.start &&
         source == stream.surface && copy->width == source->width && copy->height == source->height;
}

Result ComputePassCache::SubstituteStreams(VideoDevice* device, const StreamDesc& streams,
                                           ResourceFormat format) {
  // Originals that an earlier call put aside are forgotten here. Without RestoreStreams in
  // between, those streams would keep showing copies.
  std::ranges::fill(replaced_, nullptr);
  for (Copy& copy : copies_) copy.isTaken = false;

  // Streams past the sixteenth keep their own pictures.
  const u32 count = std::min(streams.streamCount, kCopies);
  const bool hasReferences = streams.effectiveMode != 0;
  bool needsCopy[kCopies] = {};
  Copy* chosen[kCopies] = {};

  // Copies that are there already come first, so that no other stream overwrites them.
  for (u32 i = 0; i < count; ++i) {
    const SampleDesc* const stream = streams.GetStream(i);
    needsCopy[i] = (hasReferences || i == streams.mainIndex) && NeedsCopy(*device, stream, format);
    if (!needsCopy[i]) continue;
    // A copy serves one stream at a time: if two streams show the same picture, the second doesn't
    // find the taken copy and gets one of its own.
    const auto found = std::ranges::find_if(
        copies_, [&](const Copy& copy) { return !copy.isTaken && copy.IsOf(*stream, format); });
    if (found == std::end(copies_)) continue;
    chosen[i] = found;
    found->isTaken = true;
  }
  for (u32 i = 0; i < count; ++i) {
    if (!needsCopy[i]) continue;
    SampleDesc& stream = *streams.GetStream(i);
    if (chosen[i] == nullptr) {
      chosen[i] = FindFreeCopy(*stream.surface, format);
      const Result result = MakeCopy(device, chosen[i], stream, format);
      // Streams handled before this one already show copies, so the caller needs RestoreStreams
      // after a failure as well.
      if (result != kResultOk) return result;
    }
    // The original is put aside first, because the next line overwrites the only other pointer to
    // it here.
    replaced_[i] = stream.surface;
    stream.surface = chosen[i]->picture.Get();
  }
  return kResultOk;
}

void ComputePassCache::RestoreStreams(const StreamDesc& streams) {
  // Entries are cleared on the way, so a second call changes nothing. The streams must be in the
  // same order as in SubstituteStreams, as originals are kept by index.
  for (u32 i = 0; i < std::min(streams.streamCount, kCopies); ++i) {
    if (replaced_[i] != nullptr) streams.GetStream(i)->surface = replaced_[i];
    replaced_[i] = nullptr;
  }
}

// Best one that has the right size; there are as many as there can be streams.
ComputePassCache::Copy* ComputePassCache::FindFreeCopy(const VideoResource& like,
                                                       ResourceFormat format) {
  // A free copy of the right size and format wins at once, since its surface can be kept;
  // otherwise the first free one is taken. The result isn't null, because at most 16 streams take
  // one copy each out of 16.
  Copy* found = nullptr;
  for (Copy& copy : copies_) {
    if (copy.isTaken) continue;
    const VideoResource* const picture = copy.picture.Get();
    if (picture != nullptr && picture->width == like.width && picture->height == like.height &&
        picture->format == format) {
      return &copy;
    }
    if (found == nullptr) found = &copy;
  }
  return found;
}

Result ComputePassCache::MakeCopy(VideoDevice* device, Copy* copy, const SampleDesc& stream,
                                  ResourceFormat format) {
  const VideoResource& source = *stream.surface;
  copy->isTaken = true;
  // Cleared before the picture is touched and set again only after success. If the conversion
  // fails halfway, the copy can't be mistaken for a finished one.
  copy->time = 0;
  // The copy of a protected picture is created protected too.
  const u32 flags = source.protectedContent ? kCreateProtected : kCreateHeapGiven;
  Result result =
      copy->picture.Ensure(device, source.width, source.height, format, {.flags = flags});
  if (result == kResultOk) result = ConvertPicture(device, copy->picture.Get(), stream.surface);
  if (result != kResultOk) return result;
  copy->time = stream.start;
  copy->source = &source;
  return kResultOk;
}

// --- Pictures and planes

Result ComputePassCache::ConvertPicture(VideoDevice* device, VideoResource* to,
                                        VideoResource* from) {
  const auto conversion = PictureConversion(
      Tune(*device, ROZ_TWEAK("StreamConversion"), i32(PictureConversion::Planes)));
  if (conversion == PictureConversion::Blit) {
    return device->surfaceBlitter->BltWithFormats(device, to, from);
  }
  if (conversion != PictureConversion::HalfHeight) return ConvertPlanes(device, to, from);
  // Luma goes through the half-height shader, chroma through the usual plane conversion.
  const Result result =
      RunHalfHeightPlaneShader(device, KnvFindSurfacePlane(to, 0), KnvFindSurfacePlane(from, 0));
  return result == kResultOk
             ? ConvertPlane(device, KnvFindSurfacePlane(to, 1), KnvFindSurfacePlane(from, 1))
             : result;
}

Result ComputePassCache::ConvertPlanes(VideoDevice* device, VideoResource* to,
                                       VideoResource* from) {
  const Result result =
      ConvertPlane(device, KnvFindSurfacePlane(to, 0), KnvFindSurfacePlane(from, 0));
  return result == kResultOk
             ? ConvertPlane(device, KnvFindSurfacePlane(to, 1), KnvFindSurfacePlane(from, 1))
             : result;
}

Result ComputePassCache::ConvertPlane(VideoDevice* device, SurfaceBase* to, SurfaceBase* from) {
  using enum SurfaceFormat;
  constexpr u32 kOneComponent = 190, kTwoComponents = 191;
  if (to == nullptr || from == nullptr || !IsOneOf(to->format, {R8, RG8, R16, RG16}) ||
      !IsOneOf(from->format, {R8, RG8, R16, RG16})) {
    return kResultFailed;
  }
  const Result result = EnsureThreads(device, from->width, from->height);
  if (result != kResultOk) return result;
  // The source picks the program, by one or two components. The target is written as pixels of
  // four components: an R8 row of 1920 samples is 480 RGBA8 pixels, and an RG8 pixel pair fills
  // one.
  return RunPlaneShader(device, IsOneOf(from->format, {RG8, RG16}) ? kTwoComponents : kOneComponent,
                        to, IsOneOf(to->format, {R8, RG8}) ? RGBA8 : RGBA16, from, from->format,
                        threads_.GetPlane());
}

Result ComputePassCache::EnsureThreads(VideoDevice* device, u32 width, u32 height) {
  if (threads_.Get() != nullptr) return kResultOk;
  Result result =
      threads_.Ensure(device, kConstantBlockWords, 1, ResourceFormat::XRGB8888, {.heapType = 5});
  if (result == kResultOk) result = WriteDispatchHeader(device, threads_.Get(), width, height);
  // The mere existence of threads_ counts as ready above, so a surface whose header wasn't written
  // must not stay.
  if (result != kResultOk) threads_.Release();
  return result;
}

}  // namespace roz
