#pragma once

#include "encode/kex/session/kex_h264_session_root.h"

namespace roz {

// What an application asks of a session with layers.
struct KexSvcParams {
  KexStreamParams stream;
  bool usesSecondEngine = false;
  u32 maxReferences = 0;       // 0: as many as it takes
  u32 temporalLayerCount = 1;  // at most
  u32 qualityMode = 0;         // 1 to 3: with a second quality layer
  u32 streamWords[2] = {};     // for the firmware
  bool reservesReferences = false;
  u32 reservedReferenceCount = 0;
  KexNotification notification;
};

// Encodes one stream whose frames lie in temporal and quality layers.
class KexH264SessionB : public KexH264SessionRoot {
 public:
  explicit KexH264SessionB(const KexSvcParams& params);

 protected:
  bool CheckStream(VideoDevice* device) override;
  KexConfigTraits GetTraits(const VideoDevice& device) const override;
  void AdoptStream(const KexReInitParams& params) override;
  KexWorkSurfaceParams GetWorkSurfaceParams() const override;
  std::unique_ptr<KexReferenceList> CreateReferenceList(
      const VideoDevice& device, const KexReferenceListParams& params) const override;
  bool FillStartTask(const VideoDevice& device, KexPackageSet* task) const override;
  u32 GetReferenceValue() const override { return temporalLayerCount_; }
  bool AdaptPicture(VideoDevice* device, const KexPictureItems& items, KexPictureBinding* binding,
                    KexPictureDescriptor* picture) override;

 private:
  bool HasQualityMode() const;

  u32 temporalLayerCount_, qualityMode_;
  u32 streamWords_[2];
};

}  // namespace roz
