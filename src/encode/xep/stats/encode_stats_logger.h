#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/xep/pipeline/picture_request.h"

namespace roz {

// Whose answers a logger reads. It decides about the form of the records and about the log.
enum class StatsKind : u32 { H264Qmc3, H264, Hevc, HevcGeneration0, HevcQmc3, LegacyHevc };

// What the firmware writes into while a session runs.
struct FeedbackRings {
  u8* feedback = nullptr;  // index of the next record to read, of the next to write, the records
  u32 recordSize = 0, recordCount = 0;
  u8* output = nullptr;
  u32 outputSize = 0;  // bytes
};

// Collects what the firmware answers to one request, and hands it out piece by piece. It also knows
// how much room in the two rings the request takes until then.
class EncodeStatsLogger : public RootObject {
 public:
  // Null: out of memory.
  static std::unique_ptr<EncodeStatsLogger> Create(StatsKind kind, const FeedbackRings& rings,
                                                   u32 recordsPerPicture, u32 bytesPerPicture);

  u32 taskId = 0;  // of the request, which its records carry
  void Reset();    // for the next request

  u32 GetRecordsPerPicture() const { return recordsPerPicture_; }
  u32 GetBytesPerPicture() const { return bytesPerPicture_; }

  // Whether the rings have room for this request beside others that claim so much.
  bool CanAccept(u64 claimedRecords, u64 claimedBytes) const;
  u32 GetClaimedRecords() const { return claimedRecords_; }
  u64 GetClaimedBytes() const { return claimedBytes_; }

  bool HasOutput();
  bool IsFinished();  // all of it is there
  // A piece's bytes stay until the next piece is asked for.
  PictureRequest::Output GetNextOutput(VideoDevice* device, XepFeedbackRecord& piece);

  // A word of the record behind the piece that came last.
  u32 GetWord(u32 offset) const;

 private:
  struct Variant;
  static const Variant kVariants[];

  EncodeStatsLogger(StatsKind kind, const FeedbackRings& rings, u32 recordsPerPicture,
                    u32 bytesPerPicture);

  void CollectFeedback();
  void Gather(const u8* record);
  bool IsComplete() const;
  bool IsInRing(u32 offset, u32 size) const;
  u8* GetBytes(u32 offset, u32 size);
  u8* GetRecord(u32 index) const;
  void WriteLogLine(VideoDevice* device, const u8* record, u32 size) const;

  const Variant& variant_;
  const FeedbackRings rings_;
  const u32 recordsPerPicture_, bytesPerPicture_;

  std::unique_ptr<u8[]> records_;
  u32 gatheredCount_ = 0, deliveredCount_ = 0;
  u32 claimedRecords_ = 0;
  u64 claimedBytes_ = 0;

  std::unique_ptr<u8[]> linear_;  // a piece that goes on at the ring's start
  u32 linearSize_ = 0;
};

}  // namespace roz
