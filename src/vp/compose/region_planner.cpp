#include "vp/compose/region_planner.h"

#include <algorithm>

#include "vp/compose/blt_request.h"
#include "vp/compose/compose_rects.h"

namespace roz {
namespace {

// Of layers in all regions. Real pictures have a few dozen.
constexpr u32 kMaxPieces = 4096;

void SortEdges(std::vector<i32>* edges) {
  std::ranges::sort(*edges);
  const auto repeated = std::ranges::unique(*edges);
  edges->erase(repeated.begin(), repeated.end());
}

// Empty: nothing of the layer is seen.
PcomRect GetVisiblePart(const PcomBltRequest& request, const LayerFrame& frame) {
  const PcomRect &place = request.entry.destination, &window = frame.rect;
  return {std::max(place.left, window.left), std::max(place.top, window.top),
          std::min(place.right, window.right), std::min(place.bottom, window.bottom)};
}

bool Covers(const PcomRect& rect, const PcomRect& part) {
  return rect.left <= part.left && rect.top <= part.top && rect.right >= part.right &&
         rect.bottom >= part.bottom;
}

// The visible layers of a part, from the top layer down to the first that hides the rest.
std::vector<RegionLayer> FindLayers(const PcomBltRequestList& layers, const LayerFrame& frame,
                                    const PcomRect& part) {
  std::vector<RegionLayer> found;
  for (u32 i = layers.GetCount(); i-- > 0;) {
    const PcomBltRequest& request = *layers.GetRequest(i);
    if (request.entry.destination.IsEmpty() || !Covers(request.entry.destination, part)) continue;
    found.push_back({i, request.GetPlace(frame.rotation).GetSource(ToFloatRect(part))});
    if (request.HidesLayersBelow()) break;
  }
  std::ranges::reverse(found);
  return found;
}

}  // namespace

bool BuildRegions(const PcomBltRequestList& layers, const LayerFrame& frame,
                  std::vector<PcomRegion>* regions) {
  regions->clear();
  std::vector<PcomRect> places;
  std::vector<i32> rows, columns;
  for (u32 i = 0; i < layers.GetCount(); ++i) {
    const PcomRect place = GetVisiblePart(*layers.GetRequest(i), frame);
    if (place.IsEmpty()) continue;
    places.push_back(place);
    rows.insert(rows.end(), {place.top, place.bottom});
  }
  SortEdges(&rows);

  u32 pieces = 0;
  for (u32 row = 1; row < rows.size(); ++row) {
    const i32 top = rows[row - 1], bottom = rows[row];
    columns.clear();
    for (const PcomRect& place : places) {
      if (place.top <= top && place.bottom >= bottom) {
        columns.insert(columns.end(), {place.left, place.right});
      }
    }
    SortEdges(&columns);

    for (u32 column = 1; column < columns.size(); ++column) {
      const PcomRect part = {columns[column - 1], top, columns[column], bottom};
      PcomRegion region = {ToFloatRect(part), FindLayers(layers, frame, part)};
      pieces += std::max<u32>(1, u32(region.layers.size()));
      if (pieces > kMaxPieces) return false;
      regions->push_back(std::move(region));
    }
  }
  return true;
}

void BuildLayerRegions(const PcomBltRequestList& layers, const LayerFrame& frame,
                       std::vector<PcomRegion>* regions) {
  regions->clear();
  for (u32 i = 0; i < layers.GetCount(); ++i) {
    const PcomBltRequest& request = *layers.GetRequest(i);
    const PcomRect part = GetVisiblePart(request, frame);
    if (part.IsEmpty()) continue;
    const FloatRect rect = ToFloatRect(part);
    regions->push_back({rect, {{i, request.GetPlace(frame.rotation).GetSource(rect)}}});
  }
}

}  // namespace roz
