#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Split screen; the request of one Blt is a StreamDesc.
class DemoModeRenderer : public RootObject {
 public:
  explicit DemoModeRenderer(VideoDevice*);
  u32 side = 1;
  VideoResource* labelSurfaces[4] = {};  // side: which half is processed
  bool IsActive(const K100VideoProcess&, const StreamDesc&) const;
  void SplitRect(const FloatRect& target, FloatRect* kept) const;
  void ClipRects(const FloatRect& from, const FloatRect& to, const FloatRect& kept,
                 FloatRect* clippedFrom, FloatRect* clippedTo) const;
  Result ProcessSplitScreen(K100VideoProcess* main, K100VideoProcess* comparison, StreamDesc&);
  Result DrawDivider(VideoResource* to, const FloatRect& target);
};

}  // namespace roz
