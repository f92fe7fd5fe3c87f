#pragma once

#include <array>

#include "encode/kex/reference/kex_encode_task_params.h"
#include "encode/kex/session/kex_session_config.h"

namespace roz {

// How many pictures of each kind; P pictures that refresh the picture with intra macroblocks are
// counted apart.
struct KexPictureCounts {
  u32 i = 0, p = 0, b = 0, refresh = 0;

  u32 GetTotal() const { return i + p + b + refresh; }
  KexPictureCounts operator-(const KexPictureCounts& earlier) const;
  void Add(const KexPictureCounts& more, u32 times);
};

// What the types of a list's next pictures follow from.
using KexPhase = std::array<u32, 6>;

// Counts what a list would encode. Once the list is in a phase in which it has been before, it goes
// on as it did then: whole rounds can be counted without encoding them.
class KexPictureTypeCounter : public KexPictureVisitor {
 public:
  bool VisitPicture(const KexEncodeTaskParams& params) override;

  // After each picture. The pictures of the round that has just ended, 0: none has.
  u32 FindRound(const KexPhase& phase);
  void CountRounds(u32 times);

  KexPictureCounts layers[kKexTemporalLayers];
  KexPictureCounts round[kKexTemporalLayers];

 private:
  // An earlier moment, to compare later ones with.
  struct Mark {
    u32 picture = 0;
    KexPhase phase = {};
    KexPictureCounts layers[kKexTemporalLayers];
  } mark_;
  u32 pictureCount_ = 0;
};

}  // namespace roz
