#pragma once

#include "encode/kex/reference/kex_reference_list.h"
#include "encode/kex/task/kex_work_surface.h"

namespace roz {

// The list of sessions with layers. Temporal layers follow fixed tables, in groups of pictures that
// begin with one of the lowest layer; with a second quality layer some of these are key pictures,
// which refer only to each other. Every picture is encoded as soon as it comes.
class KexLayeredReferenceList : public KexReferenceList {
 public:
  KexLayeredReferenceList(const KexReferenceListParams& params, KexLayerMode mode);

  bool Accepts(const KexReferenceConfig& config) const override;
  bool Configure(const KexReferenceConfig& config) override;
  bool EncodePicture(const KexPictureDescriptor& picture) override;
  bool Flush(bool endOfSequence, bool endOfStream) override { return true; }
  bool StartAnew() override;

  u32 GetKeyPicturePeriod() const override { return keyPicturePeriod_; }
  u32 GetLayerCount() const override { return layerCount_; }
  u32 GetQualityPosition() const override { return progress_.qualityPosition; }
  bool GetLayerFlag() const override { return layerFlag_; }
  u32 GetPosition() const { return progress_.position; }

 private:
  // Something that comes again after so many units; 0: never.
  struct Cycle {
    u32 period = 0, position = 0;

    void SetPeriod(u32 pictures, u32 unit);
    bool Advance();  // whether it was due
  };

  // What the next picture depends on. A picture that is refused leaves it as it was.
  struct Progress {
    u32 position = 0, qualityPosition = 0;  // in the group, in the quality period
    Cycle idr, intra, header, key;
    bool forcesIdr = true;
    u32 pictureNumber = 0, pictureOrderCount = 0, frameNumber = 0;
  };

  // The entries that the next pictures refer to.
  struct Lists {
    u32 keyEntry = kKexNone;
    u32 layerEntries[kKexTemporalLayers] = {kKexNone, kKexNone, kKexNone, kKexNone};
    u32 keyAreas[2] = {kKexNone, kKexNone};  // for the base layer of key pictures, used in turns
  };

  struct Step;  // of the tables
  const Step& GetStep() const;

  bool GetReferences(References* out) override;
  bool MarkLongTerm(u32 entry) override;
  void AfterPicture(u32 entry) override;

  bool Decide(KexPictureDescriptor* picture, KexPictureType* type, bool* isKey);
  void SkipGroup();
  bool StartGroup(KexPictureDescriptor* picture, KexPictureType* type, bool* isKey);
  bool SettleReferences(KexPictureType type, KexPictureDescriptor* picture) const;
  bool PlanBudgets(KexPictureType type);
  KexPhase GetPhase() const;

  const KexLayerMode mode_;
  u32 chromaDistance_ = 0;

  u32 layerCount_ = 1, groupLength_ = 1, qualityPeriod_ = 1;
  u32 keyPicturePeriod_ = 0;  // in pictures
  bool layerFlag_ = false;
  u32 planningTargets_[kKexTemporalLayers] = {};

  Progress progress_;
  Lists lists_;
};

}  // namespace roz
