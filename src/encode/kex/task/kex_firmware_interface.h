#pragma once

#include <memory>

#include "encode/kex/task/kex_firmware_base.h"
#include "encode/kex/task/kex_package_set.h"

namespace roz {

// What comes out in an output mode.
struct KexOutputMode {
  bool hasVideo = false, hasAudio = false;
  bool isWrapped = false;                  // into one transport stream, else each by itself
  u32 primaryType = 0, secondaryType = 0;  // of the outputs; 0: no such stream
};
inline constexpr KexOutputMode kKexOutputModes[] = {{},
                                                    {true, true, true, 1, 0},
                                                    {true, true, false, 4, 5},
                                                    {true, false, true, 2, 0},
                                                    {true, false, false, 4, 0},
                                                    {false, true, true, 3, 0},
                                                    {false, true, false, 0, 5}};

// What the Display session wants of its firmware interface.
struct KexDisplayOutput {
  u32 width = 0, height = 0;
  u32 mode = 0;               // in kKexOutputModes, from 1 on
  bool usesFirstPid = false;  // 0x1011 for the video, else 0x1021
  u32 feedbackCount = 0;      // where no setting says it; 0: the engine's
  bool localMode = false;     // the engine works in memory of its own
};

// Tasks and output of a Display session, whose firmware encodes what the display shows from its
// start on: tasks only control it, and outputs come in their own time.
class KexFirmwareInterface : public KexFirmwareBase {
 public:
  KexFirmwareInterface(KexPackageWriter* writer, const KexDisplayOutput& output)
      : writer_(writer), output_(output) {}
  ~KexFirmwareInterface() override;

  Result Initialize(VideoDevice* device, const KexNotification& notification) override;
  Result Release(VideoDevice* device) override;

  Result AcquireTask(VideoDevice* device, KexPackageSet** task) override;
  u32 GetFreeTaskCount() const override { return feedbackCount_; }
  Result Submit(VideoDevice* device) override;

  Result QueryOutputs(VideoDevice* device, u32* count, KexOutputDescriptor* outputs,
                      bool wait) override;
  Result ReleaseOutputs(VideoDevice* device, u32 number) override;

 private:
  // One of the two streams of output.
  struct Ring {
    u32 type = 0;  // of its outputs; 0: there is none
    u32 bytes = 0, stagingBytes = 0;
    VideoResource* buffer = nullptr;
    u8* cpu = nullptr;
    std::unique_ptr<u8[]> staging;  // for an output that goes on at the ring's start
  };
  struct StuffedOutput {
    std::unique_ptr<u8[]> data;
    u32 number = 0;  // 0: free
  };

  Result CreateBuffers(VideoDevice* device);
  Result CreateRing(VideoDevice* device, Ring& ring);
  Result CreateLocalBuffer(VideoDevice* device);
  Result CreatePictureSurface(VideoDevice* device);
  Result CreateLocalPictures(VideoDevice* device);
  Result MapFeedback(VideoDevice* device);
  void GiveBack(VideoDevice* device, VideoResource*& resource);
  void DrainFirmware();

  KexFeedbackRecord ReadRecord(u32 index) const;
  u8* GetRecord(u32 index) const;
  u32 GetWriteIndex() const;  // the read index when the firmware's makes no sense
  u32 GetNext(u32 index) const { return (index + 1) % feedbackCount_; }
  void CompleteOne(u32 index, bool hasOutput);

  void FillPrimary(const KexFeedbackRecord& record, KexOutputDescriptor* out);
  void FillSecondary(const KexFeedbackRecord& record, KexOutputDescriptor* out);
  void FillCommon(u32 index, const Ring& ring, KexOutputDescriptor* out) const;
  static u8* Locate(const Ring& ring, u32 start, u32 bytes);
  void AddStuffing(u32 bytes, KexOutputDescriptor* out);

  KexPackageWriter* const writer_;
  const KexDisplayOutput output_;
  bool isOpen_ = false;

  Ring primary_, secondary_;
  VideoResource* feedbackBuffer_ = nullptr;
  u32 feedbackCount_ = 0, recordBytes_ = 0;
  u8* feedback_ = nullptr;              // two indices, then the records
  volatile u32* readIndex_ = nullptr;   // ours: the next record to consume
  volatile u32* writeIndex_ = nullptr;  // the firmware's: behind the last finished one

  std::unique_ptr<std::unique_ptr<KexPackageSet>[]> tasks_;
  u32 taskCount_ = 0, currentTask_ = 0;
  u32 nextNumber_ = 1;  // of the oldest output that was not released
  StuffedOutput stuffed_[16];

  VideoResource* localBuffer_ = nullptr;
  bool isLocalRegistered_ = false;
};

}  // namespace roz
