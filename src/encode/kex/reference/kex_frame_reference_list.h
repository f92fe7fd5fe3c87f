#pragma once

#include <algorithm>
#include <optional>

#include "encode/kex/reference/kex_reference_list.h"

namespace roz {

// The list of sessions without layers, for frames or for pairs of fields. It holds B pictures back
// until the picture that they also refer to is encoded, starts IDR and I pictures in their periods,
// and counts how many pictures of each kind the rate control has to expect.
class KexFrameReferenceList : public KexReferenceList {
 public:
  static constexpr u32 kMaxQueued = 64;

  struct Options {
    bool fieldMode = false;
    bool intraSecondField = false;  // of an IDR frame; else it refers to the first
    bool allowsBPictures = false;
    u32 maxQueued = kMaxQueued;  // pictures that may wait, also when the application asks for more
  };

  KexFrameReferenceList(const KexReferenceListParams& params, const Options& options);

  bool Accepts(const KexReferenceConfig& config) const override;
  bool Configure(const KexReferenceConfig& config) override;
  bool EncodePicture(const KexPictureDescriptor& picture) override;
  bool Flush(bool endOfSequence, bool endOfStream) override;
  bool StartAnew() override;
  u32 GetQueuedCount() const override { return queuedCount_; }
  bool IsWithinFrame() const override { return IsSecondField(); }

  u32 GetBPictureCount() const override { return bPictureCount_; }
  u32 GetPocLsbBitsMinus4(u32 bPictureCount) const override;

 private:
  struct Queued {
    KexPictureDescriptor picture;
    u32 displayNumber = 0;
  };

  // What the next picture depends on. A picture that is refused leaves it as it was. Without any of
  // it the stream begins, with an IDR picture and headers.
  struct Progress {
    u32 pictureNumber = 0;  // of all that were accepted
    u32 displayNumber = 0;  // since the last IDR picture
    std::optional<bool> nextIsBottom;
    KexPictureType deferredType = kKexPictureAuto;         // asked for with a second field
    bool defersHeaders = false, defersHeadersAlt = false;  // that came with it
    u32 refreshPictures = 0;  // P pictures in place of an IDR or I picture
    u32 refreshSteps = 0;     // of a sweep over the picture
    bool isEnding = false;    // with pictures that no other refers to
  };

  // Entries by parity: what the next pictures refer to, and what takes its place after the B
  // pictures between them.
  struct Lists {
    u32 list0[2] = {kKexNone, kKexNone}, pendingList1[2] = {kKexNone, kKexNone};
    u32 parity = 0;
    u32 newestShortTerm = kKexNone;
    u32 referenceNumber = 0;  // references since the last IDR picture
  };

  bool GetReferences(References* out) override;
  void AfterPicture(u32 entry) override;

  bool EncodeAtOnce(const KexPictureDescriptor& given);
  KexPictureType TakeRequest(KexPictureDescriptor* picture);
  bool Decide(KexPictureDescriptor* picture, KexPictureType* type);
  bool StartsAnew(KexPictureType type) const;
  bool EncodeAs(const KexPictureDescriptor& picture, KexPictureType type);
  bool EncodeAnchor(KexPictureDescriptor picture, KexPictureType type);
  bool PlanBudgets(const KexPictureDescriptor& picture, KexPictureType type);
  KexPhase GetPhase() const;

  bool EncodeQueue(bool endOfSequence, bool endOfStream);  // as B pictures
  bool EndWithinFrame(bool endOfSequence, bool endOfStream);
  bool EncodeQueued(u32 index, KexPictureType type, bool endOfSequence, bool endOfStream);

  // The last step for every picture.
  bool SetupPicture(const KexPictureDescriptor& picture, u32 displayNumber, KexPictureType type);
  void SetRefreshWindow();
  void CountDown(KexPictureType type);
  void PromotePending(References* out);

  void Accept();

  // While intra refresh runs, all pictures are P pictures.
  KexPictureType GetCodedType(KexPictureType decided) const {
    return progress_.refreshPictures != 0 ? kKexPictureP : decided;
  }
  bool IsDue(u32 period) const { return period != 0 && progress_.pictureNumber % period == 0; }
  bool IsSecondField() const { return options_.fieldMode && progress_.displayNumber % 2 != 0; }
  u32 GetMostQueued() const { return std::min(options_.maxQueued, kMaxQueued); }
  u32 GetPicturesPerFrame() const { return options_.fieldMode ? 2 : 1; }

  const Options options_;
  u32 colocatedOffsets_[2] = {};  // the second for bottom fields

  // As configured, in pictures.
  u32 bPictureCount_ = 0;
  bool bPicturesUnreferenced_ = false;
  u32 idrPeriod_ = 0, intraPeriod_ = 0, headerPeriod_ = 0, planningPeriod_ = 1024;
  u32 refreshStepCount_ = 0, refreshColumns_ = 0;
  bool countsFrames_ = false;  // for the order count, in place of the order of display
  bool loopFilterOn_ = false;

  Progress progress_;
  Lists lists_;
  Queued queue_[kMaxQueued];
  u32 queuedCount_ = 0;
};

}  // namespace roz
