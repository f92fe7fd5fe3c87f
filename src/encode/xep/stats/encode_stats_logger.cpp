#include "encode/xep/stats/encode_stats_logger.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "encode/xep/stats/encode_feedback_record.h"
#include "encode/xep/stats/stats_columns.h"

namespace roz {
namespace {

using Record = EncodeFeedbackRecord;

constexpr u32 kIndexBytes = 8;  // the two indices before the records

u32 ReadWord(const u8* record, u32 offset) {
  u32 word = 0;
  std::memcpy(&word, record + offset, sizeof(word));
  return word;
}

// HEVC: makes the tail of a piece a unit of filler data.
void WriteFiller(u8* tail, u32 size) {
  static constexpr u8 kStart[] = {0, 0, 0, 1, 0x4C, 1};
  std::fill_n(tail, size, 0xFF);
  std::ranges::copy(kStart, tail);
  tail[size - 1] = 0x80;
}

}  // namespace

struct EncodeStatsLogger::Variant {
  const FeedbackForm& form;
  const char* logFile;
  StatsColumns columns;
  bool hasAuxiliary = false, hasFiller = false;
};

// By StatsKind.
const EncodeStatsLogger::Variant EncodeStatsLogger::kVariants[] = {
    {kFeedback424, "xeph264_log.txt", StatsColumns::First, true},
    {kFeedback424, "xeph264_log.txt", StatsColumns::WithQpReset, true},
    {kFeedback424, "xephevc_log.txt", StatsColumns::WithQpReset},
    {kFeedback376, "xephevc_log.txt", StatsColumns::Generation0, false, true},
    {kFeedback424, "xephevc_log.txt", StatsColumns::First, true},
    {kFeedback384, "hevc_enc_log.txt", StatsColumns::Legacy, false, true}};

EncodeStatsLogger::EncodeStatsLogger(StatsKind kind, const FeedbackRings& rings,
                                     u32 recordsPerPicture, u32 bytesPerPicture)
    : variant_(kVariants[u32(kind)]),
      rings_(rings),
      recordsPerPicture_(recordsPerPicture),
      bytesPerPicture_(bytesPerPicture) {
  const u64 size = u64(recordsPerPicture) * variant_.form.GetFullSize();
  if (size <= INT32_MAX) records_.reset(new (std::nothrow) u8[size]());
  Reset();
}

std::unique_ptr<EncodeStatsLogger> EncodeStatsLogger::Create(StatsKind kind,
                                                             const FeedbackRings& rings,
                                                             u32 recordsPerPicture,
                                                             u32 bytesPerPicture) {
  std::unique_ptr<EncodeStatsLogger> logger(
      new (std::nothrow) EncodeStatsLogger(kind, rings, recordsPerPicture, bytesPerPicture));
  return logger != nullptr && logger->records_ != nullptr ? std::move(logger) : nullptr;
}

void EncodeStatsLogger::Reset() {
  taskId = 0;
  gatheredCount_ = deliveredCount_ = 0;
  claimedRecords_ = recordsPerPicture_;
  claimedBytes_ = bytesPerPicture_;
}

// A ring whose every record is written looks like an empty one, so one stays free.
bool EncodeStatsLogger::CanAccept(u64 claimedRecords, u64 claimedBytes) const {
  return recordsPerPicture_ + claimedRecords < rings_.recordCount &&
         bytesPerPicture_ + claimedBytes <= rings_.outputSize;
}

bool EncodeStatsLogger::HasOutput() {
  CollectFeedback();
  return gatheredCount_ > 0;
}

bool EncodeStatsLogger::IsFinished() {
  CollectFeedback();
  return IsComplete();
}

u8* EncodeStatsLogger::GetRecord(u32 index) const {
  return records_.get() + index * variant_.form.GetFullSize();
}

u32 EncodeStatsLogger::GetWord(u32 offset) const {
  const bool isThere = deliveredCount_ > 0 && offset + 4 <= variant_.form.GetFullSize();
  return isThere ? ReadWord(GetRecord(deliveredCount_ - 1), offset) : 0;
}

bool EncodeStatsLogger::IsComplete() const {
  return gatheredCount_ > 0 && ReadWord(GetRecord(gatheredCount_ - 1), Record::kIsLast) == 1;
}

bool EncodeStatsLogger::IsInRing(u32 offset, u32 size) const {
  return offset <= rings_.outputSize && size <= rings_.outputSize;
}

// Takes what has come for this request. Records of others stay for their loggers.
void EncodeStatsLogger::CollectFeedback() {
  if (IsComplete() || rings_.feedback == nullptr) return;

  u32* const indices = reinterpret_cast<u32*>(rings_.feedback);
  const u32 writeIndex = std::atomic_ref(indices[1]).load(std::memory_order_acquire);
  u32 readIndex = indices[0];
  if (writeIndex >= rings_.recordCount || readIndex >= rings_.recordCount) {
    ROZ_LOG(kLogXepEncode);
    return;
  }

  while (readIndex != writeIndex && !IsComplete()) {
    const u8* const record = rings_.feedback + kIndexBytes + readIndex * rings_.recordSize;
    if (ReadWord(record, Record::kTaskId) != taskId) {
      ROZ_LOG(kLogXepEncode);
      break;
    }
    Gather(record);
    readIndex = (readIndex + 1) % rings_.recordCount;
    std::atomic_ref(indices[0]).store(readIndex, std::memory_order_release);
  }

  if (!IsComplete()) return;
  claimedRecords_ = 0;
  claimedBytes_ = 0;
  for (u32 i = 0; i < gatheredCount_; ++i) {
    const u8* const record = GetRecord(i);
    const u32 size = ReadWord(record, Record::kSize);
    const bool isThere = ReadWord(record, Record::kHasBytes) == 1 &&
                         IsInRing(ReadWord(record, Record::kOffset), size);
    if (isThere) claimedBytes_ += size;
  }
}

void EncodeStatsLogger::Gather(const u8* record) {
  if (gatheredCount_ < recordsPerPicture_) {
    const u32 size = std::min(rings_.recordSize, variant_.form.GetFullSize());
    std::memcpy(GetRecord(gatheredCount_++), record, size);
    return;
  }

  // There is no room for more pieces than were announced, but the picture ends all the same.
  ROZ_LOG(kLogXepEncode);
  if (ReadWord(record, Record::kIsLast) == 1 && gatheredCount_ > 0) {
    std::memcpy(GetRecord(gatheredCount_ - 1) + Record::kIsLast, record + Record::kIsLast, 4);
  }
}

// In the ring, or in a copy when the piece goes on at the ring's start. Null: out of memory.
u8* EncodeStatsLogger::GetBytes(u32 offset, u32 size) {
  const u32 atEnd = rings_.outputSize - offset;
  if (size <= atEnd) return rings_.output + offset;

  if (size > linearSize_) {
    linearSize_ = 0;
    const u32 newSize = std::max(size, std::min(bytesPerPicture_, rings_.outputSize));
    linear_.reset(new (std::nothrow) u8[newSize]());
    if (linear_ == nullptr) return nullptr;
    linearSize_ = newSize;
  }
  std::memcpy(linear_.get(), rings_.output + offset, atEnd);
  std::memcpy(linear_.get() + atEnd, rings_.output, size - atEnd);
  return linear_.get();
}

PictureRequest::Output EncodeStatsLogger::GetNextOutput(VideoDevice* device,
                                                        XepFeedbackRecord& piece) {
  if (IsComplete() && deliveredCount_ >= gatheredCount_) return PictureRequest::Output::Done;
  CollectFeedback();
  if (deliveredCount_ >= gatheredCount_) return PictureRequest::Output::NotYet;

  const u8* const record = GetRecord(deliveredCount_);
  const FeedbackForm& form = variant_.form;
  const u32 offset = ReadWord(record, Record::kOffset), fullSize = ReadWord(record, Record::kSize);
  const u32 excluded = ReadWord(record, form.excludedBytes);
  u8* data = nullptr;
  u32 size = 0;
  if (ReadWord(record, Record::kHasBytes) == 1) {
    if (IsInRing(offset, fullSize) && excluded <= fullSize && rings_.output != nullptr) {
      data = GetBytes(offset, fullSize);
      if (data == nullptr) return PictureRequest::Output::NotYet;
      size = fullSize - excluded;
    } else {
      ROZ_LOG(kLogXepEncode);
    }
  }

  piece.taskId = taskId;
  piece.data = data;
  piece.size = size;
  piece.isFirst = ReadWord(record, Record::kIsFirst) == 1;
  piece.isLast = ReadWord(record, Record::kIsLast) == 1;
  piece.segment = XepFeedbackRecord::kData;
  if (variant_.hasAuxiliary && ReadWord(record, form.auxiliary) == 1) {
    piece.hasAuxiliary = true;
    for (u32 i = 0; i < 2; ++i) piece.auxiliary[i] = ReadWord(record, form.auxiliary + 4 + 4 * i);
  }
  WriteLogLine(device, record, size);

  if (variant_.hasFiller && ReadWord(record, form.fillerKind) == 2) {
    const u32 fillerSize = ReadWord(record, form.fillerSize);
    if (fillerSize > 7 && fillerSize <= size) WriteFiller(data + size - fillerSize, fillerSize);
  }
  ++deliveredCount_;
  return PictureRequest::Output::Ready;
}

void EncodeStatsLogger::WriteLogLine(VideoDevice* device, const u8* record, u32 size) const {
  const bool isLegacy = variant_.columns == StatsColumns::Legacy;
  const bool isWanted =
      isLegacy ? device->hevcEncodeOptions->logDump : size > 0 && device->xepEncodeOptions->logDump;
  if (isWanted) WriteStatsLine(variant_.logFile, variant_.columns, record);
}

}  // namespace roz
