#pragma once

#include <optional>
#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/video/descriptors.h"
#include "core/video/hdr_metadata.h"

namespace roz {

enum SampleFormat : u32 {
  kSampleUnknown = 0,
  kSampleProgressive = 2,
  kSampleEvenFirst = 3,
  kSampleOddFirst = 4,
  kSampleEvenField = 5,
  kSampleOddField = 6,
  kSampleSubStream = 7
};

// A target that is only made when something is drawn. Until then the source stands for it, which
// has the same size and format. A picture without anything to do stays where it is.
class LateTarget {
 public:
  virtual VideoResource* Make() = 0;  // null: there is no memory

 protected:
  ~LateTarget() = default;
};

// One request to a processor. From the times, formats and sizes of its samples it works out which
// one is current, which may serve as references, and so which processing mode is possible.
class StreamDesc {
 public:
  static constexpr u32 kMaxSamples = 16;

  // The samples stay the caller's; more than the lists hold are left out.
  static StreamDesc CreateFull(const u16 background[4], const FloatRect& target,
                               u32 constrictionWidth, u32 constrictionHeight, u32 mode,
                               std::span<SampleDesc* const>, u32 futureCount, bool secondField,
                               const ExtendedFormatRecord&, const f32 procAmp[4]);
  static StreamDesc CreateBasic(u32 mode, std::span<SampleDesc* const>, bool secondField,
                                const f32 procAmp[4]);
  static StreamDesc CreateMinimal(u32 mode, SampleDesc*);

  void Update();  // after the fields down to futureCount are set

  SampleDesc* GetStream(u32 index) const;  // null out of range, like the next
  SampleDesc* GetSubStream(u32 index) const;

  // Rectangles of a whole request, one per stream; the split screen draws only a part of them.
  struct Rects {
    const FloatRect *to, *from, *subTo, *subFrom;
    FloatRect target;
  };
  void SetStreamRects(const DemoModeRenderer&, const Rects&);
  void RestoreStreamRects(const Rects&);

  // --- As asked for

  ExtendedFormatRecord format;  // of the target
  FloatRect targetRect;
  i64 targetTime = 0;
  f32 alpha = 0;
  u16 backgroundColor[4] = {};       // alpha, Y, Cr, Cb
  std::optional<u32> backgroundRgb;  // for RGB targets, where the host has given it so; packed
  f32 procAmp[4] = {};               // brightness, contrast, hue, saturation
  u32 constrictionWidth = 0, constrictionHeight = 0;  // 0: none
  u32 requestedMode = 0;
  u32 inputCount = 0;
  SampleDesc* inputs[kMaxSamples] = {};
  u32 futureCount = 0;  // samples at the end that are only references

  // --- As worked out

  u32 effectiveMode = 0;
  u32 streamCount = 0, subStreamCount = 0;
  u32 missingCount = 0;  // past samples that the player doesn't have
  SampleDesc* streams[kMaxSamples] = {};
  SampleDesc* subStreams[kMaxSamples] = {};
  u32 mainIndex = 0;      // of the current sample
  u32 cadenceFuture = 0;  // 1: the newest sample serves as a reference
  u8 fieldParity = 0;     // of the current sample, at the target time

  // --- Marks and state of the processors

  bool repeatMark = false, discontinuityMark = false;
  LateTarget* lateTarget = nullptr;  // until it is made
  u32 cadencePhase = 0, cadenceType = 0;
  f32 frcValue = 0;
  bool hasStreamHdr = false, hasDisplayHdr = false;
  HdrMetadataRecord streamHdr = {}, displayHdr = {};

 private:
  void TakeSamples(std::span<SampleDesc* const>, bool secondField);
  void SortInputs();
  void SelectReferences();
  void SelectField();
  bool HasSteadyCadence() const;
  bool CanUse(u32 index) const;
  bool CanReference(u32 index, i64 distance, i64 duration) const;
  bool ExceedsConstriction(u32 index) const;
};

}  // namespace roz
