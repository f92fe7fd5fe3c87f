/*
 * Turns half-float pictures into ones that the display can show, and builds tone tables from what
 * a picture holds. Run refreshes the gamut matrices, then hands them to one kernel launch together
 * with the luminance limits. GenerateDynamicLut is a chain in which each step reads what the step
 * before wrote: the detector fills histograms, the analysis condenses them, and the table is
 * generated from the analysis. The first step to fail ends the chain and its result is returned.
 */
#include "vp/hdr/hdr_tone_mapper.h"

#include <algorithm>
#include <cstring>

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/fast_math.h"
#include "core/video/hdr_metadata.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/hdr/hdr_kernels.h"
#include "vp/hdr/transfer_tables.h"

namespace roz {

Result HdrToneMapper::Run(VideoDevice* device, VideoResource* to, VideoResource* from,
                          const FloatRect& toRect, const FloatRect& fromRect, bool isBypassed,
                          const HdrMetadataRecord& stream, const HdrMetadataRecord& display) {
  // A stream maximum below 0.01 counts as not given, so 0 becomes 4000, while 600 stays 600.
  constexpr f32 kLeastKnown = 0.01f, kUsualMax = 4000, kMostBlack = 0.05f, kTolerance = 0.5f;
  if (to == nullptr || from == nullptr) return kResultFailed;
  const Result result = gamut_.Update(device, display, GamutTarget::Bt709);
  if (result != kResultOk) return result;
  ToneMapping mapping = {
      .displayMax = display.maxLuminance,
      .displayMin = std::min(display.minLuminance, kMostBlack),
      .sourceMax = stream.maxLuminance >= kLeastKnown ? stream.maxLuminance : kUsualMax,
      .isToSdr = to->format == ResourceFormat::XRGB8888 || to->format == ResourceFormat::ARGB8888};
  // The tolerance absorbs small differences: a source of 1000 on a display of 1000 is bypassed,
  // one of 1001 is mapped. The kernel is launched in either case, as it also scales and converts
  // the gamut.
  mapping.isBypassed = isBypassed || mapping.sourceMax <= mapping.displayMax + kTolerance;
  return LaunchHDRToneMappingRGB(device, to, from, toRect, fromRect, gamut_.GetXyzToRgb(),
                                 gamut_.GetConversion(), mapping);
}

Result HdrToneMapper::GenerateDynamicLut(VideoDevice* device, VideoResource* picture,
                                         const HdrMetadataRecord& display,
                                         VideoResource** toneTable) {
  constexpr f32 kBlack = 0.01f, kKnee = 0.94f;
  constexpr u32 kShowsGraphs = 88;
  if (picture == nullptr) return kResultFailed;
  Result result = analysis_.Ensure(device, 4, 6, ResourceFormat::ARGB8888);
  if (result == kResultOk) {
    result = toneTable_.Ensure(device, 4, kTransferEntries, ResourceFormat::ARGB8888);
  }
  // Before the detector has made its histograms there is nothing to clear. This has to come before
  // Detect, which counts into them.
  if (result == kResultOk && detector_.GetHistograms() != nullptr) {
    result = device->surfaceBlitter->ColorFill(device, detector_.GetHistograms(), 0);
  }
  if (result == kResultOk) result = detector_.Detect(device, picture, nullptr, true);
  if (result == kResultOk) {
    result = LaunchHistogramAnalysis(device, analysis_.Get(), detector_.GetHistograms(),
                                     detector_.GetPreviousHistograms(),
                                     picture->width * picture->height);
  }
  if (result == kResultOk) {
    // The knee lies at 94 percent of the display's maximum: for 1000 it is 940, encoded as PQ like
    // the two limits.
    result = LaunchGenerateLUT(device, toneTable_.Get(), analysis_.Get(), LinearToPq(kBlack),
                               LinearToPq(kKnee * display.maxLuminance),
                               LinearToPq(display.maxLuminance));
  }
  // The graphs go onto the picture itself, so they are drawn only after its histograms have been
  // taken.
  if (result == kResultOk && device->GetSettingValue(kSetting_EnableVisualizer) == kShowsGraphs) {
    result = DrawGraphs(device, picture);
  }
  // Set on success only; on failure the caller's pointer stays as it was. The surface still
  // belongs to this object.
  if (result == kResultOk) *toneTable = toneTable_.Get();
  return result;
}

Result HdrToneMapper::DrawGraphs(VideoDevice* device, VideoResource* picture) {
  // These marks stand if the analysis can't be locked or has no CPU address, so a failed read
  // doesn't stop the drawing.
  f32 marks[2] = {0, 255};
  if (analysis_.Get()->Lock(device, kLockReadOnly) == kResultOk) {
    const u8* const address = analysis_.GetPlane()->cpuAddress;
    if (address != nullptr) std::memcpy(marks, address, sizeof(marks));
    analysis_.Get()->Unlock(device);
  }
  const Result result = LaunchSCDHistogramGraph(
      device, picture, detector_.GetHistograms(), detector_.GetPreviousHistograms(),
      TruncateTo<i32>(marks[0]), TruncateTo<i32>(marks[1]));
  return result == kResultOk ? LaunchLutGraph(device, picture, toneTable_.Get()) : result;
}

}  // namespace roz
