/*
 * Takes the words of a command stream apart into packages, groups them into tasks, and answers the
 * tasks through rings in GPU memory. An interface package picks the firmware version, whose ids
 * decide what the later packages mean, so it must come before the first task header. The ring
 * packages set addresses and sizes that stay in force for later tasks. Answers go out in the order
 * the tasks came, either at the end of the call that brought them or one by one through
 * `AnswerOldest`.
 */
#include "standin/xep_encoder_block.h"

#include <algorithm>
#include <cstring>

namespace roz {

// Ids and sizes that differ between versions of the firmware.
struct XepEncoderBlock::Version {
  u32 word;
  u32 feedbackRing, statistics, outputRing, encode;
  u32 recordSize, fullRecordSize;
};

// The last row, with word 0, is the one for `isLegacy`. The first match wins, so words must
// differ.
const XepEncoderBlock::Version XepEncoderBlock::kVersions[] = {
    {0x10003, 0x12, 0x14, 0x11, 0x8000003, 40, 376},
    {0x1000C, 0x10, 0x11, 0x0E, 0x1000003, 48, 424},
    {0x1000D, 0x15, 0x16, 0x12, 0x1000003, 48, 424},
    {0x1000E, 0x15, 0x16, 0x12, 0x1000003, 48, 424},
    {0, 0x14, 0, 0x13, 0x8000003, 384, 384}};

namespace {

enum CommonPackage : u32 { kInterfaceInfo = 1, kTaskHeader = 2, kSubmission = 0x30000001 };

}  // namespace

std::vector<u32> XepEncoderBlock::Task::GetIds() const {
  std::vector<u32> ids;
  for (const Package& package : packages) ids.push_back(package.id);
  return ids;
}

const XepEncoderBlock::Package* XepEncoderBlock::Task::Find(u32 packageId) const {
  const auto found = std::ranges::find(packages, packageId, &Package::id);
  return found != packages.end() ? &*found : nullptr;
}

void XepEncoderBlock::operator()(std::span<const u32> words) {
  while (words.size() >= 2) {
    // The first word is the package's size in bytes, with its two header words counted: 16 means
    // an id and two words of payload.
    const u32 count = words[0] / 4;
    if (words[0] % 4 != 0 || count < 2 || count > words.size()) break;
    ReadPackage({words[1], {words.begin() + 2, words.begin() + count}});
    words = words.subspan(count);
  }
  // Words left over mean that the walk stopped at a bad size or at a lone word. The rest of the
  // call is dropped and counts as one mistake.
  if (!words.empty()) ++mistakeCount;
  while (answersAtOnce && answeredCount_ < tasks.size()) AnswerOldest();
}

void XepEncoderBlock::ReadPackage(const Package& package) {
  const std::vector<u32>& payload = package.payload;
  if (package.id == kSubmission) return;
  if (package.id == kInterfaceInfo) {
    const u32 word = isLegacy ? 0 : payload[0] != 0 ? payload[0] : payload[1];
    const auto* const found = std::ranges::find(kVersions, word, &Version::word);
    version_ = found != std::end(kVersions) ? found : nullptr;
    if (version_ == nullptr) ++mistakeCount;
    return;
  }
  if (version_ == nullptr) {
    ++mistakeCount;
    return;
  }
  // Later packages belong to this task until the next header comes.
  if (package.id == kTaskHeader) tasks.push_back({.id = payload[1]});
  if (tasks.empty()) {
    ++mistakeCount;
    return;
  }
  Task& task = tasks.back();
  if (package.id != kTaskHeader) task.packages.push_back(package);
  if (package.id == version_->encode) task.isPicture = true;
  if (package.id == version_->feedbackRing) {
    feedbackRing_ = ReadRing(package, recordCount_);
    // This puts the size back to the short record, so a statistics package has an effect only
    // after the ring package.
    recordSize_ = version_->recordSize;
  }
  if (package.id == version_->statistics) recordSize_ = version_->fullRecordSize;
  if (package.id == version_->outputRing) outputRing_ = ReadRing(package, outputSize_);
}

u64 XepEncoderBlock::ReadRing(const Package& package, u32& size) const {
  const std::vector<u32>& payload = package.payload;
  // The size is a number of records for the feedback ring and of bytes for the output ring. The
  // older layout has the high half of the address first.
  size = payload[isLegacy ? 2 : 3];
  return isLegacy ? u64(payload[0]) << 32 | payload[1] : u64(payload[2]) << 32 | payload[1];
}

void XepEncoderBlock::AnswerOldest() {
  // The count goes up before the answer, so a task that gets no record isn't tried again.
  if (answeredCount_ < tasks.size()) Answer(tasks[answeredCount_++]);
}

void XepEncoderBlock::Answer(const Task& task) {
  if (isLegacy && !task.isPicture) return;
  // The records follow a head of 8 bytes, whose second word is the index of the next record.
  u8* const ring = Find(feedbackRing_, 8 + u64(recordSize_) * recordCount_);
  u8* const output = Find(outputRing_, outputSize_);
  if (ring == nullptr || output == nullptr) {
    ++mistakeCount;
    return;
  }
  const u32 size = task.isPicture ? pictureBytes : 0;
  const u32 record[] = {task.id, 1, 1, 0, task.isPicture, outputPosition_, size};
  // Output wraps byte by byte: at position 6 of 8, four bytes land at 6, 7, 0 and 1.
  for (u32 i = 0; i < size; ++i) output[(outputPosition_ + i) % outputSize_] = u8(task.id);
  outputPosition_ = (outputPosition_ + size) % outputSize_;

  u32& next = reinterpret_cast<u32*>(ring)[1];
  u8* const place = ring + 8 + next * recordSize_;
  std::memset(place, 0, recordSize_);
  // These 28 bytes fit the shortest record, of 40; the rest of it stays zero.
  std::memcpy(place, record, sizeof(record));
  next = (next + 1) % recordCount_;
}

u8* XepEncoderBlock::Find(u64 address, u64 bytes) const {
  return bytes != 0 ? memory_.AtPlace(address, bytes) : nullptr;
}

}  // namespace roz
