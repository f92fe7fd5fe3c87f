#pragma once

#include "encode/kex/session/kex_h264_session_root.h"

namespace roz {

// What an application asks of a session without layers.
struct KexFullParams {
  KexStreamParams stream;
  bool usesSecondEngine = false;
  u32 maxReferences = 0;  // 0: as many as it takes
  bool reservesReferences = false;
  u32 reservedReferenceCount = 0;
  bool singleInstance = false;
  bool usesBothPipes = false;  // on one picture, where the engine can

  // For the firmware.
  bool extensionFlags[2] = {};
  u32 extensionMode = 0;  // not 0: with a black picture
  u32 extensionPercentage = 0, extensionValue = 0;

  KexNotification notification;
};

// Encodes one stream of frames or fields, with B pictures where the engine has them.
class KexH264SessionA : public KexH264SessionRoot {
 public:
  explicit KexH264SessionA(const KexFullParams& params);

 protected:
  bool CheckStream(VideoDevice* device) override;
  KexConfigTraits GetTraits(const VideoDevice& device) const override;
  void AdoptStream(const KexReInitParams& params) override;
  KexWorkSurfaceParams GetWorkSurfaceParams() const override;
  std::unique_ptr<KexReferenceList> CreateReferenceList(
      const VideoDevice& device, const KexReferenceListParams& params) const override;
  bool FillStartTask(const VideoDevice& device, KexPackageSet* task) const override;
  bool IsDualPipe() const override { return usesBothPipes_; }
  Result PlaceReferences(VideoDevice* device, const VideoResource& input) override;
  bool AdaptPicture(VideoDevice* device, const KexPictureItems& items, KexPictureBinding* binding,
                    KexPictureDescriptor* picture) override;

 private:
  bool CheckReferences();
  u32 GetMostQueued(const VideoDevice& device) const;

  const KexFullParams params_;  // beside what the root has of them
  bool singleInstance_;
  bool usesBothPipes_ = false;   // on each picture
  bool dropsBPictures_ = false;  // there are too few references for them
};

}  // namespace roz
