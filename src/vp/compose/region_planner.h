#pragma once

#include <vector>

#include "core/float_rect.h"
#include "core/forward.h"
#include "vp/compose/protocol.h"

namespace roz {

class PcomBltRequestList;

struct RegionLayer {
  u32 layer = 0;     // in the list of requests
  FloatRect source;  // what of it is seen here
};

// A rectangle of the picture in which the same layers are visible, the bottom one first.
struct PcomRegion {
  FloatRect rect;
  std::vector<RegionLayer> layers;
};

// What is planned: a part of the picture, which as a whole lies turned in its surface. Layers count
// as if the picture stood upright.
struct LayerFrame {
  PcomRect rect;
  u32 rotation = 0;  // degrees, clockwise

  bool operator==(const LayerFrame&) const = default;
};

// Cuts the picture along the edges of all layers and leaves out what is hidden. False: there would
// be too many pieces.
bool BuildRegions(const PcomBltRequestList&, const LayerFrame&, std::vector<PcomRegion>* regions);

// One region for each layer, as if the others were not there.
void BuildLayerRegions(const PcomBltRequestList&, const LayerFrame&,
                       std::vector<PcomRegion>* regions);

}  // namespace roz
