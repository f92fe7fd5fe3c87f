#pragma once

#include "core/video/color_space.h"
#include "core/video/hdr_metadata.h"
#include "vp/hdr/gamut_conversion.h"
#include "vp/hdr/hdr_kernels.h"
#include "vp/hdr/transfer_tables.h"
#include "vp/scale/scaler_request.h"

namespace roz {

// A picture and how it is to be shown.
struct HdrPicture {
  VideoResource *to = nullptr, *from = nullptr;
  FloatRect toRect, fromRect;
  u32 sourceTransfer = 0;  // 0: none that is HDR
  f32 outputScale = 1;
  bool mapsTones = false, mapsGamut = false;
  HdrMetadataRecord stream, display;
  ColorSpace source, target;
  const f32* procAmpOrNull = nullptr;
};

// Scales and converts an HDR picture for a display in a single launch. Tables and matrices for the
// kernels stay until something that they depend on changes.
class HdrScaler {
 public:
  // P010 to RGB
  Result RunCombined(VideoDevice*, const HdrPicture&, const ColorConversionMatrix&);
  // P010 and RGB with ten bits or half floats to NV12 and P010
  Result RunToYuv(VideoDevice*, const HdrPicture&);

 private:
  enum class Road : u32 { None, FromP010, FromRgb };

  Result ReduceFirst(VideoDevice*, const HdrPicture&, const ColorConversionMatrix&);
  Result ReduceToYuv(VideoDevice*, const HdrPicture&);
  Result Prepare(VideoDevice*, Road, const HdrPicture&, const ColorConversionMatrix&, GamutTarget);
  Result CreateTables(VideoDevice*);
  Result UpdateToneCurve(VideoDevice*, Road, const HdrPicture&);
  Result WriteTargetMatrix(VideoDevice*, const ColorSpace&);
  HdrKernelInputs GetInputs(const HdrPicture&) const;

  Road road_ = Road::None;
  ScalerRequest request_;
  HdrThreads threads_;
  bool isReady_ = false;  // the coefficients and the matrix to RGB are those of the request

  WorkSurface reduced_;
  WorkSurface coefficients_, chromaWeights_, tables_[7];
  bool hasTables_ = false;
  ToneRange toneRange_;
  bool hasToneCurve_ = false;

  MatrixBuffer toRgb_, toYuv_, targetToYuv_, displayGamut_;
  GamutBuffers gamut_;
};

}  // namespace roz
