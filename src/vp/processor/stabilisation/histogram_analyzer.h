#pragma once

#include "vp/processor/stabilisation/camera_motion_analyzer.h"

namespace roz {

// Finds the motions as peaks in a histogram of all vectors, and corrects only what they have in
// common. It also notices when somebody's hand shakes, and says where to look for each block.
class HistogramAnalyzer : public CameraMotionAnalyzer {
 public:
  // --- Places to search in a level (search_grids)

  // Without a level before; `keepsSize`: no further row and column.
  static void BuildBlockGrid(const PyramidLevel&, bool keepsSize, CandidateList*);
  // Out of what was read for the coarser level: its blocks' vectors, its one motion, or what the
  // blocks around say. All but CopyCoarseVectors begin the search where the vectors lead.
  void CopyCoarseVectors(const PyramidLevel&, const PyramidLevel& coarse, CandidateList*) const;
  void PropagateCoarseVectors(const PyramidLevel&, const PyramidLevel& coarse,
                              CandidateList*) const;
  void PredictGridFromModel(const PyramidLevel&, const PyramidLevel& coarse, CandidateList*) const;
  void PredictCandidatesFromVotes(const PyramidLevel&, CandidateList*) const;

 protected:
  ReadOptions GetReadOptions(f32 marginX, f32 marginY) override;
  u32 GetLockFlags(const VideoDevice&) const override;
  void Analyze(VideoDevice*, const Frame&, StabilizationParams*) override;
  u32 GetDelay(const StabilizationParams&) const override;

 private:
  static constexpr u32 kBins = 64;

  MotionEstimate EstimatePeakModels();

  f32 histogram_[kBins][kBins] = {};
};

}  // namespace roz
