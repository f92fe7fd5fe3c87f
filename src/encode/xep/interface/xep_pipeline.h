#pragma once

#include <memory>

#include "encode/engine/completion_worker.h"
#include "encode/engine/encode_command_submitter.h"
#include "encode/xep/interface/property_commands.h"
#include "encode/xep/pipeline/encode_object_array.h"
#include "encode/xep/pipeline/encode_submit_queue.h"
#include "encode/xep/session/rate_parameters.h"
#include "encode/xep/session/xep_generation_factory.h"

namespace roz {

class XepCodecSession;
class XepTableStage;

// An H.264 or HEVC encoder. While it runs there are the buffers that it shares with the firmware
// and the stages through which its requests pass; the codecs add what only they know.
class XepSessionHandle : public PropertySessionHandle {
 public:
  Result Open(VideoDevice* device, u32 instance) override;
  Result Start(VideoDevice* device) override;
  void Stop(VideoDevice* device) override;
  void Close(VideoDevice* device) override;

  XepSession& GetSettings() override;
  EncodeStatus SetPreset(u32 preset) override;
  EncodeStatus SetConfigBlock(u32 kind, const void* data) override;
  Result SubmitPicture(VideoDevice* device, u32* pictureId) override;
  Result QueryOutput(VideoDevice* device, u32 (&words)[kMaxOutputs]) override;

 protected:
  struct Codec {
    XepSessionType type;
    bool XepEncodeOptions::*isAvailable;
    XepPropertyId width, height, frameRateNumerator, frameRateDenominator, controlWord;
    u32 blockSize, blockWeight;  // of the load: pixels, macroblocks
    u32 copyMode;                // in which the second generation needs copies of the pictures
    u32 vuiPartCount;            // that applications can set
  };

  // What a start needs of the codec's parameters.
  struct Stream {
    u32 codedWidth = 0, codedHeight = 0;
    u32 bytesPerSample = 1;
    u32 sliceCount = 1;
    u32 mode = 0;
    TableParams tableParams;
  };

  explicit XepSessionHandle(const Codec& codec) : codec_(codec) {}
  ~XepSessionHandle() override;

  virtual XepCodecSession& GetSession() = 0;
  virtual Result Initialize(const XepEncodeOptions& options) = 0;  // the session

  // Steps of a start. The first takes the parameters for the others.
  virtual Stream TakeParameters() = 0;
  virtual Result SelectTables(VideoDevice* device, XepTableStage& stage) = 0;
  virtual Result MakeStages(VideoDevice* device) = 0;  // the three below

  std::unique_ptr<XepGenerationFactory> generation_;
  std::unique_ptr<EncodeStage> headers_, rateControl_;
  std::unique_ptr<PictureRequestPool> requests_;
  bool isThirdInstance_ = false;

  virtual void DescribeOutput(const XepFeedbackRecord& record, u32* words) const = 0;

 private:
  Result Build(VideoDevice* device);
  Result MakePictureSource(VideoDevice* device, const Stream& stream);
  void Link();
  Result Send(VideoDevice* device, EncodeStage& to, RequestKind kind, u32* id = nullptr);
  void End(VideoDevice* device);
  void SetQueue(std::unique_ptr<EncodeSubmitQueue> queue);
  void Release(VideoDevice* device);
  u32 ComputeLoad();

  const Codec& codec_;
  std::unique_ptr<EncodeCommandSubmitter> submitter_;
  CompletionWorker worker_;                     // for the callback
  std::unique_ptr<EncodeStage> pictureSource_;  // before the headers: copies or tables, or nothing
  std::unique_ptr<EncodeSubmitQueue> queue_;
  OsMutex queueMutex_;  // for the pointer, which the worker needs
};

}  // namespace roz
