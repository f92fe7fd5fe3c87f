#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Each does a whole picture: it scales, maps colours and tones, and converts. Those for strong
// reductions sample instead of filtering.
enum class HdrKernel : u32 {
  P010ToHalfFloat = 66,  // the first of two passes, also to 8 bits
  P010ToHalfFloatWithTones = 104,
  P010ToRgb = 148,
  P010ToYuv = 149,
  HalfFloatToYuv = 150,
  TenBitToYuv = 151,
  P010ToRgbReduced = 166,
  P010ToYuvReduced = 167
};

// Bits of the word that says what a kernel does. Each kernel gets those that it knows.
enum HdrOptions : u32 {
  kHdrToSdr = 1,  // output mode, three bits
  kHdrToHdr = 2,
  kHdrMapsTones = 1 << 3,
  kHdrMapsGamut = 1 << 4,
  kHdrTransferShift = 5,     // of the source, two bits
  kHdrToTenBitRgb = 1 << 7,  // set by the launcher
  kHdrOtherPrimaries = 1 << 8,
  kHdrToEightBitYuv = 1 << 9,  // set by the launcher
  kHdrFromStudioRange = 1 << 10,
  kHdrToStudioRange = 1 << 11
};

// How work items divide a picture.
struct HdrThreads {
  // Items write some rows of one column each.
  HdrThreads() = default;
  HdrThreads(const FloatRect& toRect, const FloatRect& fromRect, u32 groupHeight, u32 rowsPerItem);

  FloatPoint ratios;  // source size by target size
  u32 global[2] = {}, local[2] = {};
  u32 rowsPerItem = 0;
  f32 sourceRows = 0;  // that a group reads
  u32 tileBytes = 0, localBytes = 0;
};

// Whatever these kernels read. Nobody needs all of it.
struct HdrKernelInputs {
  VideoResource *to = nullptr, *from = nullptr;
  FloatRect toRect, fromRect;
  HdrThreads threads;

  VideoResource *coefficients = nullptr, *chromaWeights = nullptr;
  VideoResource* tables[7] = {};  // by TransferCurve; 2: the tone curve
  VideoResource* toneTable = nullptr;
  VideoResource *toRgb = nullptr, *toYuv = nullptr, *targetToYuv = nullptr;
  VideoResource *displayGamut = nullptr, *xyzToRgb = nullptr, *gamut = nullptr;

  u32 options = 0;  // HdrOptions
  u32 sourceTransfer = 0, targetTransfer = 0;
  f32 blackOffset = 0, outputScale = 1, gamma = 1;
  f32 displayMax = 0, displayMin = 0;  // cd/m2
  f32 levels[8] = {};                  // PQ codes of both ranges
};

Result LaunchHdrKernel(VideoDevice*, HdrKernel, const HdrKernelInputs&);

// --- Tone mapping that follows the picture

struct ToneMapping {
  f32 displayMax = 0, displayMin = 0, sourceMax = 0;  // cd/m2
  bool isToSdr = false, isBypassed = false;
};

// Of half floats
Result LaunchHDRToneMappingRGB(VideoDevice*, VideoResource* to, VideoResource* from,
                               const FloatRect& toRect, const FloatRect& fromRect,
                               VideoResource* xyzToRgb, VideoResource* gamut, const ToneMapping&);

// Finds the tones between which all but the darkest and the brightest hundredth of `pixels` lie.
Result LaunchHistogramAnalysis(VideoDevice*, VideoResource* analysis, VideoResource* histograms,
                               VideoResource* previousHistograms, u32 pixels);
// Levels are PQ codes.
Result LaunchGenerateLUT(VideoDevice*, VideoResource* toneTable, VideoResource* analysis, f32 black,
                         f32 knee, f32 peak);

// Drawn into the picture, for developers
Result LaunchSCDHistogramGraph(VideoDevice*, VideoResource* picture, VideoResource* histograms,
                               VideoResource* previousHistograms, i32 lowMark, i32 highMark);
Result LaunchLutGraph(VideoDevice*, VideoResource* picture, VideoResource* toneTable);

}  // namespace roz
