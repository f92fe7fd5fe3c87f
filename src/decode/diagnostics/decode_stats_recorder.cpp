#include "decode/diagnostics/decode_stats_recorder.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/log/trace_logger.h"
#include "core/os/files.h"
#include "decode/diagnostics/dump_path.h"

namespace roz {
namespace {

struct StatisticsHeader {
  char magic[4] = {'S', 'T', 'A', 'T'};
  u32 version = 8, recordLimit = 0x3FFFFFFF, zero[5] = {};
};
static_assert(sizeof(StatisticsHeader) == 32);

constexpr u32 kRecordWords = sizeof(DecodeStatistics) / sizeof(u32);

// Each word of the records is XORed with a key that grows from word to word through the whole file.
// Applied again, it gives back what was there.
void Scramble(std::span<DecodeStatistics> records, u32 firstRecord) {
  constexpr u32 kFirstKey = 0x6D2B79F5, kKeyStep = 0x9E3779B1;
  u32 key = kFirstKey + firstRecord * kRecordWords * kKeyStep;
  for (DecodeStatistics& record : records) {
    u32 words[kRecordWords];
    std::memcpy(words, &record, sizeof(words));
    for (u32& word : words) {
      word ^= key;
      key += kKeyStep;
    }
    std::memcpy(&record, words, sizeof(words));
  }
}

// As many of the words as the feedback has.
void CopyWords(std::span<const u8> feedback, u32 first, std::span<u32> to) {
  const size_t offset = first * sizeof(u32);
  if (offset >= feedback.size()) return;
  std::memcpy(to.data(), &feedback[offset], std::min(to.size_bytes(), feedback.size() - offset));
}

void ReadStatistics(FeedbackForm form, std::span<const u8> feedback, DecodeStatistics* out) {
  const std::span<u32> words = out->words;
  if (form != FeedbackForm::Sectioned) {
    CopyWords(feedback, 1, {&out->firstWord, 1});
    CopyWords(feedback, 5, words.first(20));
    CopyWords(feedback, 25, words.subspan(22));
    return;
  }
  constexpr u32 kTimeSection = 1, kExtraSection = 9;
  const std::span<const u8> times = FindFeedbackSection(feedback, kTimeSection);
  CopyWords(feedback, 3, {&out->firstWord, 1});
  CopyWords(times, 1, words.first(20));
  CopyWords(times, 21, words.subspan(22, 9));
  CopyWords(feedback, 6, words.last(1));
  CopyWords(FindFeedbackSection(feedback, kExtraSection), 1, out->extraWords);
}

}  // namespace

// --- The file

Result DecodeStatsRecorder::Open(u32 sessionId) {
  sessionId_ = sessionId;
  entries_.reset(new (std::nothrow) Entry[kEntryCount]);
  records_.reset(new (std::nothrow) DecodeStatistics[kRecordCount]);
  if (entries_ == nullptr || records_ == nullptr) return kResultFailed;

  const DumpPath path("/KDXStats.%08X.bin", sessionId);
  file_ = OpenFile(path.Get(), false, kOpenWrite);
  if (file_ == nullptr) return kResultOk;
  std::setvbuf(file_, nullptr, _IONBF, 0);  // a failure must show at once
  const StatisticsHeader header;
  if (std::fwrite(&header, sizeof(header), 1, file_) != 1) ROZ_LOG(kLogDecode);
  return kResultOk;
}

void DecodeStatsRecorder::Close() {
  if (file_ != nullptr) {
    Flush();
    if (pendingCount_ != 0) ROZ_LOG(kLogDecode);
    std::fclose(file_);
  }
  file_ = nullptr;
  entries_.reset();
  records_.reset();
  pendingCount_ = writtenCount_ = 0;
}

void DecodeStatsRecorder::Flush() {
  if (file_ == nullptr || pendingCount_ == 0) return;
  // Also behind half a record that an earlier attempt may have left.
  const long end = long(sizeof(StatisticsHeader) + writtenCount_ * sizeof(DecodeStatistics));
  if (std::fseek(file_, end, SEEK_SET) != 0) return;

  const std::span<DecodeStatistics> pending(records_.get(), pendingCount_);
  Scramble(pending, writtenCount_);
  const u32 count =
      u32(std::fwrite(pending.data(), sizeof(DecodeStatistics), pending.size(), file_));
  writtenCount_ += count;
  pendingCount_ -= count;
  const std::span<DecodeStatistics> rest = pending.subspan(count);
  Scramble(rest, writtenCount_);
  if (count != 0) std::ranges::copy(rest, pending.begin());
}

// --- Pictures in flight

DecodeStatsRecorder::Entry* DecodeStatsRecorder::FindEntry(const VideoResource* target) {
  Entry* const end = entries_.get() + kEntryCount;
  Entry* const found =
      std::find_if(entries_.get(), end, [&](const Entry& entry) { return entry.target == target; });
  return found != end ? found : nullptr;
}

void DecodeStatsRecorder::OpenEntry(VideoResource* target, u32 frameNumber, u32 bitstreamBytes) {
  if (file_ == nullptr) return;
  if (target == nullptr) return ROZ_LOG(kLogDecode);

  // The first entry is for those that find no other. A target that is still in flight gets one
  // more, behind its first: feedback comes in the order of the pictures.
  Entry* const first = entries_.get();
  const Entry* const older = FindEntry(target);
  Entry* entry = first + (older != nullptr ? older - first : 0) + 1;
  while (entry != first + kEntryCount && entry->target != nullptr) ++entry;
  if (entry == first + kEntryCount) {
    *first = {.target = target};
    return;
  }
  *entry = {
      .target = target,
      .statistics = {
          .frameNumber = frameNumber, .bitstreamBytes = bitstreamBytes, .sessionId = sessionId_}};
}

void DecodeStatsRecorder::OnFeedback(VideoResource* target, FeedbackForm form,
                                     std::span<const u8> feedback) {
  if (file_ == nullptr || target == nullptr) return;
  Entry* const entry = FindEntry(target);
  if (entry == nullptr) return;
  ReadStatistics(form, feedback, &entry->statistics);
  CloseEntry(entry);
}

// While the file takes nothing and the room is used up, records are lost.
void DecodeStatsRecorder::CloseEntry(Entry* entry) {
  if (pendingCount_ == kRecordCount) Flush();
  if (pendingCount_ < kRecordCount) records_[pendingCount_++] = entry->statistics;
  *entry = {};
  if (pendingCount_ == kRecordCount) Flush();
}

}  // namespace roz
