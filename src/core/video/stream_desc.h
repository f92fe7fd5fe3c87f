#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/video/descriptors.h"
#include "core/video/hdr_metadata.h"

namespace roz {

// One request to a processor.
class StreamDesc {
 public:
  ExtendedFormatRecord format;
  FloatRect targetRect;
  i64 targetTime = 0;
  f32 alpha = 0;
  u16 backgroundColor[4] = {};  // alpha, Y, Cr, Cb
  u32 inputCount = 0;
  SampleDesc* inputs[16] = {};
  u16 destFlags = 0, destFlagExtension = 0;
  f32 procAmp[4] = {};  // brightness, contrast, hue, saturation, everywhere
  u32 constrictionWidth = 0, constrictionHeight = 0, requestedMode = 0, effectiveMode = 0;
  u32 streamCount = 0;
  SampleDesc* streams[16] = {};
  u32 mainIndex = 0, cadenceFuture = 0, futureCount = 0, subStreamCount = 0;
  SampleDesc* subStreams[16] = {};
  u8 fieldParity = 0;
  bool repeatMark = false, discontinuityMark = false;
  u32 cadencePhase = 0, cadenceType = 0;
  f32 frcValue = 0;
  bool hasStreamHdr = false, hasDisplayHdr = false;
  HdrMetadataRecord streamHdr = {}, displayHdr = {};
  HdrColorDescription sourceColor, outputColor;
  static StreamDesc CreateFull(const u16 background[4], const FloatRect& target,
                               u32 constrictionWidth, u32 constrictionHeight, u32 mode,
                               std::span<SampleDesc* const>, u32 futureCount, bool secondField,
                               const ExtendedFormatRecord&, const f32 procAmp[4]);
  static StreamDesc CreateBasic(u32 mode, std::span<SampleDesc* const>, bool secondField,
                                const f32 procAmp[4]);
  static StreamDesc CreateMinimal(u32 mode, SampleDesc*);
  void Update();
  SampleDesc* GetStream(u32 index) const;
  SampleDesc* GetSubStream(u32 index) const;  // null out of range
  struct Rects {
    const FloatRect *to, *from, *subTo, *subFrom;
    FloatRect target;
  };  // one per stream
  void SetStreamRects(const DemoModeRenderer&, const Rects&);
  void RestoreStreamRects(const Rects&);
};

}  // namespace roz
