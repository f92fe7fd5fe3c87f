#pragma once

#include <array>

#include "shader/operations/shader_pass.h"

namespace roz {

// A range of colours and what happens to them, for GPU programs. Windows are four ascending break
// points: the effect grows between the first two and fades between the last two.
struct ColorRegionRecord {
  bool operator==(const ColorRegionRecord&) const = default;

  f32 luma[4] = {};
  f32 lumaScale = 256;
  f32 hue[4] = {};  // from the centre, in radians
  f32 reserved = 0;
  f32 saturation[4] = {};
  f32 chromaScale = 128;
  f32 centre = 0;  // hue, in radians
  f32 gain = 1;
  f32 one = 1;
  f32 hueShift = 0;
  f32 isRegion = 1;  // 0 for white
  f32 whiteSlope = 0, whiteStart = 0;
  f32 reserved2[2] = {};
};
static_assert(sizeof(ColorRegionRecord) == 96);

// The hues of the circle, from one of about 103 degrees on.
inline constexpr u32 kColorRegions = 6;
using ColorRegions = std::array<ColorRegionRecord, kColorRegions>;

extern const ColorRegions kVibranceRegions, kStretchRegions;  // as they are at first
extern const ColorRegionRecord kWhiteRegion;

// What regions do to each of the 65,536 chroma pairs, worked out on the GPU when they change.
class ColorRegionLut {
 public:
  ColorRegionLut();

  Result Prepare(VideoDevice*);  // the tables are empty at first
  Result Build(VideoDevice*, const ColorRegions&);
  void Release();

  // Two bytes and four bytes for each pair
  SurfaceBase* GetTable16() const { return tables_[0].GetPlane(); }
  SurfaceBase* GetTable32() const { return tables_[1].GetPlane(); }
  SurfaceBase* GetRecords() const { return records_.GetPlane(); }

 private:
  ShaderPass pass_;
  WorkSurface tables_[2], records_;
  ColorRegions built_;
  bool isBuilt_ = false;
};

}  // namespace roz
