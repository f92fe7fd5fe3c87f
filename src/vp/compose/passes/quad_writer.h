#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct ComposeStep;
class PcomBltRequestList;

// A corner of a rectangle, as the vertex programs of compositions read it. Each texture of a pass
// has its own coordinates.
struct PcomVertex {
  static constexpr u32 kTextures = 7;

  i16 x = 0, y = 0;
  FloatPoint textures[kTextures];
};
static_assert(sizeof(PcomVertex) == 60);

// Clockwise from the top left.
struct PcomQuad {
  PcomVertex corners[4];
};

// Videos have two textures, one after the other, everything else has one.
PcomQuad MakeQuad(const ComposeStep&, const PcomBltRequestList&, const VideoResource& output);

// Fractions of pixels are dropped. An output of several planes has its positions in those of the
// smaller ones.
void WriteQuadPositions(PcomQuad*, const FloatRect&, const VideoResource& output);

// What of a surface is seen, its sampling points moved by `offset` pixels, the picture turned
// clockwise by `rotation` degrees. Textures that no program has are left out.
void WriteTexCoords(PcomQuad*, u32 texture, const FloatRect&, const VideoResource& surface,
                    FloatPoint offset, u32 rotation);

// To the middle of a pixel; for chroma also from the place of its samples in one picture to that in
// the other.
FloatPoint SelectSampleOffsets(const VideoResource& from, const VideoResource& to);

}  // namespace roz
