#pragma once

#include <vector>

#include "core/float_rect.h"
#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct RegionLayer {
  u32 layer = 0;     // in the list of requests
  FloatRect source;  // what of it is seen here
};

// A rectangle of the picture in which the same layers are visible, the bottom one first.
struct PcomRegion {
  FloatRect rect;
  std::vector<RegionLayer> layers;
};

// Cuts the picture along the edges of all layers and leaves out what is hidden. False: there would
// be too many pieces.
bool BuildRegions(const PcomBltRequestList&, std::vector<PcomRegion>* regions);

// One region for each layer, as if the others were not there.
void BuildLayerRegions(const PcomBltRequestList&, std::vector<PcomRegion>* regions);

}  // namespace roz
