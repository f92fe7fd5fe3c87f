#pragma once

#include <array>

#include "core/float_rect.h"
#include "core/forward.h"

namespace roz {

// What part of a picture is seen, where and how turned. Whatever crops, clips or turns a layer asks
// this, so that every road shows the same pixels at the same place.
struct PicturePlace {
  FloatRect from;    // in pixels of the picture
  FloatRect to;      // in pixels of what it is drawn on
  u32 rotation = 0;  // 0, 90, 180 or 270 degrees, clockwise

  FloatPoint GetScaledSize() const;  // of the picture before it is turned

  // What of the picture is seen in a part of the destination.
  FloatRect GetSource(const FloatRect& part) const;

  // The same place on a plane of each picture, with all samples of the second one that it touches.
  PicturePlace OnPlanes(const SurfaceBase& fromPlane, const SurfaceBase& toPlane) const;

  // Leaves what lies within the window. False: nothing does, and all stays as it was.
  bool ClipTo(const FloatRect& window);
  // Leaves what both pictures have: applications may name more than that, and no GPU stops there.
  bool ClipToPictures(const FloatRect& fromPicture, const FloatRect& toPicture);
};

// What lies around a part of a rectangle: above and below, then at the left and at the right. Some
// may be empty.
std::array<FloatRect, 4> GetBands(const FloatRect& whole, const FloatRect& part);

// A part of a picture with what later steps mix into its edges, as far as the picture has it:
// scalers reach 4 samples of chroma, filters before them a few more. Whole blocks of compressed
// pictures stay whole.
FloatRect AddNeighbours(const FloatRect& part, const FloatRect& whole);

// The part that two rectangles share; empty, perhaps less than that, when they share none.
FloatRect Intersect(const FloatRect&, const FloatRect&);

}  // namespace roz
