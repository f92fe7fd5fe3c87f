#pragma once

#include <vector>

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "vp/compose/protocol.h"
#include "vp/compose/region_planner.h"

namespace roz {

class PcomBltRequestList;

// All of a picture that the planned steps depend on. While it stays the same, so do they.
struct PictureLayout {
  u32 width = 0, height = 0, chromaSiting = 0;
  ResourceFormat format = ResourceFormat::Invalid;

  bool operator==(const PictureLayout&) const = default;
};

struct LayerLayout {
  PcomRect source, destination;
  u32 kind = 0, flags = 0, alpha = 0, fillAlpha = 0, rotation = 0;
  bool isOpaque = false, hasSurface = false;
  PictureLayout surface;

  bool operator==(const LayerLayout&) const = default;
};

struct FrameLayout {
  ResourceFormat outputFormat = ResourceFormat::Invalid;
  PictureLayout output;
  LayerFrame frame;
  bool isByLayer = false;
  std::vector<LayerLayout> layers;

  void SetLayers(const PcomBltRequestList&);  // keeps its memory
  bool operator==(const FrameLayout&) const = default;
};

PictureLayout DescribePicture(const VideoResource&);

}  // namespace roz
