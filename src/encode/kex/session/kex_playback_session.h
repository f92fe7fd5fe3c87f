#pragma once

#include <memory>

#include "encode/kex/session/kex_full_session.h"
#include "encode/kex/task/kex_playback.h"

namespace roz {

// Plays a recorded session in place of encoding the application's pictures: for diagnosis. Output
// and configuration can be read as always, but what the application configures has no effect.
class KexH264PlaybackSession : public KexH264SessionA {
 public:
  // With the first recorded task played. After a failure there is no session.
  static Result Create(VideoDevice* device, std::unique_ptr<KexH264SessionRoot>* out);

  Result Initialize(VideoDevice* device) override;
  Result SetConfig(VideoDevice*, KexSessionConfig*) override { return kResultOk; }
  Result ReInitialize(VideoDevice*, const KexReInitParams&) override { return kResultFailed; }

  // Plays up to the next task with a picture.
  Result EncodePicture(VideoDevice* device, const KexPictureItems& items, u32* taskId) override;

 private:
  explicit KexH264PlaybackSession(const KexFullParams& params) : KexH264SessionA(params) {}

  Result CreatePlayer(VideoDevice* device);
  Result CreateQueue(VideoDevice* device);
  Result PlayNextTask(VideoDevice* device, u32* taskId);

  // The root's package writer and task queue.
  KexPackagePlayback* player_ = nullptr;
  KexPlaybackTaskQueue* inputs_ = nullptr;
};

}  // namespace roz
