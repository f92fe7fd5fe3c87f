#pragma once

#include <span>

#include "vp/processor/stabilisation/block_match_pass.h"
#include "vp/processor/stabilisation/camera_motion_analyzer.h"
#include "vp/processor/stabilisation/histogram_pass.h"
#include "vp/processor/stabilisation/motion_levels.h"

namespace roz {

// A picture in all its sizes, and what the search for motion needs of each.
class PicturePyramid {
 public:
  // Everything starts anew when the options differ from the last ones.
  bool HasOptions(const LevelOptions& options) const { return options == options_; }
  Result SetUp(VideoDevice*, const LevelOptions&);
  void Release();

  LevelTable& GetTable() { return table_; }
  bool IsSearched(i32 level) const;

  // The next picture. Its smaller sizes are ours, the picture itself is the caller's.
  Result Scale(VideoDevice*, VideoResource* picture);
  VideoResource* GetPicture(u32 level) const;
  // The widest one that fits, of those that are searched, or null.
  VideoResource* FindPicture(u32 mostWidth, u32 mostHeight) const;

  // Where to look for the blocks of a level, one after the other; unless the GPU works that out.
  Result WritePlaces(VideoDevice*, u32 level, std::span<const SearchEntry>);
  VideoResource* GetPlaces(u32 level) const { return places_[level].Get(); }

  // What was found, by level. The largest searched one may have a second buffer, so that the CPU
  // can read the last results while the GPU writes new ones. false: it has none.
  VideoResource* const* GetResults() const { return results_; }
  bool ExchangeResults();

  // A search of all blocks of a level, as it usually is.
  BlockMatchPass::Search DescribeSearch(u32 level) const;
  BlockMatchPass& GetPass(u32 level) { return passes_[level]; }

  // Draws the results over the picture, for tuning.
  Result ShowResults(VideoDevice*);

 private:
  static constexpr u32 kLevels = StabilizationParams::kLevels;

  Result MakeResults(VideoDevice*, const PyramidLevel&, WorkSurface*);

  LevelOptions options_;
  LevelTable table_;
  VideoResource* picture_ = nullptr;
  WorkSurface smaller_[kLevels];  // none for the full one
  WorkSurface resultBuffers_[kLevels], alternative_, places_[kLevels];
  VideoResource* results_[kLevels] = {};
  BlockMatchPass passes_[kLevels];
  HistogramPass overlay_;
};

// For this picture, as far as tuning values say.
LevelOptions GetLevelOptions(const VideoDevice&, const VideoResource& picture);

// Whether a picture has the planes that the search reads.
bool IsSearchable(VideoResource*);

}  // namespace roz
