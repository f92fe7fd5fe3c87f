#include "encode/kex/reference/kex_picture_type_counter.h"

#include <algorithm>

namespace roz {

KexPictureCounts KexPictureCounts::operator-(const KexPictureCounts& earlier) const {
  return {i - earlier.i, p - earlier.p, b - earlier.b, refresh - earlier.refresh};
}

void KexPictureCounts::Add(const KexPictureCounts& more, u32 times) {
  i += more.i * times;
  p += more.p * times;
  b += more.b * times;
  refresh += more.refresh * times;
}

bool KexPictureTypeCounter::VisitPicture(const KexEncodeTaskParams& params) {
  if (params.pictureType < kKexPictureIdr || params.pictureType > kKexPictureSecondP) return false;
  if (params.temporalLayer >= kKexTemporalLayers) return true;
  KexPictureCounts& counts = layers[params.temporalLayer];
  switch (params.pictureType) {
    case kKexPictureIdr:
    case kKexPictureI:
      ++counts.i;
      break;
    case kKexPictureB:
      ++counts.b;
      break;
    default:
      ++(params.intraRefresh > 0 ? counts.refresh : counts.p);
  }
  return true;
}

u32 KexPictureTypeCounter::FindRound(const KexPhase& phase) {
  ++pictureCount_;
  const bool isRound = mark_.picture != 0 && phase == mark_.phase;
  // A list may need a while to get into its rhythm, so marks that nothing comes back to move on.
  if (!isRound && pictureCount_ < 2 * mark_.picture) return 0;

  const u32 pictures = isRound ? pictureCount_ - mark_.picture : 0;
  for (u32 i = 0; i < kKexTemporalLayers; ++i) round[i] = layers[i] - mark_.layers[i];
  mark_ = {.picture = pictureCount_, .phase = phase};
  std::ranges::copy(layers, mark_.layers);
  return pictures;
}

void KexPictureTypeCounter::CountRounds(u32 times) {
  for (u32 i = 0; i < kKexTemporalLayers; ++i) {
    layers[i].Add(round[i], times);
    mark_.layers[i] = layers[i];
  }
}

}  // namespace roz
