#include "decode/messages/decode_feedback.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "gpu/family/gpu_decoder.h"

namespace roz {
namespace {

constexpr u32 kSmallBytes = 2048, kLargeBytes = 131072;
constexpr u32 kFlatLogMode = 184;
constexpr u32 kFirstRecord = 28, kHeaderBytes = 44;  // of the sectioned form
constexpr u32 kTimeSection = 1, kLogSection = 7;
constexpr u32 kMostLogModes = 4;

struct FeedbackSection {
  u32 type = 0, offset = 0, bytes = 0, zero = 0;
};

// In the order in which they stand in the buffer.
constexpr FeedbackSection kSections[] = {
    {.type = 1, .bytes = 140},   {.type = 9, .bytes = 12},   {.type = 2, .bytes = 8800},
    {.type = 3, .bytes = 65536}, {.type = 4, .bytes = 1024}, {.type = 5, .bytes = 4192},
    {.type = 6, .bytes = 36},    {.type = 7, .bytes = 512},  {.type = 8, .bytes = 1072},
};

u32 ReadWord(std::span<const u8> buffer, u32 offset) {
  u32 word = 0;
  std::memcpy(&word, &buffer[offset], sizeof(word));
  return word;
}

void WriteWord(u8* buffer, u32 offset, u32 word) {
  std::memcpy(buffer + offset, &word, sizeof(word));
}

// Where the forms keep what they all have.
struct FeedbackOffsets {
  u32 number, status, affectedBlocks;
};
constexpr FeedbackOffsets kFlatOffsets = {4, 8, 12}, kSectionedOffsets = {12, 16, 20};

}  // namespace

FeedbackForm GetFeedbackForm(const DecodeFamilyTraits& traits) {
  if (traits.usesLargeFeedback) return FeedbackForm::Large;
  return traits.usesSectionedFeedback ? FeedbackForm::Sectioned : FeedbackForm::Small;
}

std::span<const u8> FindFeedbackSection(std::span<const u8> buffer, u32 type) {
  if (buffer.size() < kHeaderBytes) return {};
  const u64 room = (buffer.size() - kFirstRecord) / sizeof(FeedbackSection);
  for (u32 i = u32(std::min<u64>(ReadWord(buffer, 8), room)); i > 0; --i) {
    FeedbackSection section;
    std::memcpy(&section, &buffer[kFirstRecord + (i - 1) * sizeof(section)], sizeof(section));
    if (section.type != type) continue;
    if (section.offset > buffer.size() || section.bytes > buffer.size() - section.offset) return {};
    return buffer.subspan(section.offset, section.bytes);
  }
  return {};
}

Result ReadFeedback(FeedbackForm form, std::span<const u8> buffer, DecodeFeedback* out) {
  *out = {};
  if (buffer.size() < kHeaderBytes) return kResultFailed;
  const FeedbackOffsets& offsets =
      form == FeedbackForm::Sectioned ? kSectionedOffsets : kFlatOffsets;
  out->number = ReadWord(buffer, offsets.number);
  out->status = buffer[offsets.status];
  out->affectedBlocks = u16(ReadWord(buffer, offsets.affectedBlocks));

  // The small form has no times.
  if (form == FeedbackForm::Large) {
    out->hasTimes = true;
    out->time = ReadWord(buffer, 20);
    out->timePlusOverhead = ReadWord(buffer, 24);
  } else if (form == FeedbackForm::Sectioned) {
    const std::span<const u8> times = FindFeedbackSection(buffer, kTimeSection);
    out->hasTimes = times.size() >= 12;
    if (out->hasTimes) {
      out->time = ReadWord(times, 4);
      out->timePlusOverhead = ReadWord(times, 8);
    }
  }
  return kResultOk;
}

Result FeedbackTemplate::Create(const DecodeFamilyTraits& traits) {
  form_ = GetFeedbackForm(traits);
  u32 count = 0;
  if (form_ == FeedbackForm::Sectioned) {
    byteCount_ = kHeaderBytes;
    for (const FeedbackSection& section : kSections) {
      if (!traits.hasFeedbackSection[section.type]) continue;
      byteCount_ += u32(sizeof(section)) + section.bytes;
      ++count;
    }
  } else {
    byteCount_ = form_ == FeedbackForm::Large ? kLargeBytes : kSmallBytes;
  }
  bytes_.reset(new (std::nothrow) u8[byteCount_]());
  if (bytes_ == nullptr) return kResultOutOfMemory;

  if (form_ != FeedbackForm::Sectioned) {
    WriteWord(bytes_.get(), 0, byteCount_);
  } else {
    const u32 header[] = {kHeaderBytes, byteCount_, count};
    std::memcpy(bytes_.get(), header, sizeof(header));
    u32 record = kFirstRecord, offset = kHeaderBytes + count * u32(sizeof(FeedbackSection));
    for (FeedbackSection section : kSections) {
      if (!traits.hasFeedbackSection[section.type]) continue;
      section.offset = offset;
      std::memcpy(&bytes_[record], &section, sizeof(section));
      record += u32(sizeof(section));
      offset += section.bytes;
    }
  }
  return kResultOk;
}

std::span<const u8> FeedbackTemplate::GetStart() const {
  const std::span<const u8> whole = Get();
  const bool isLogging = form_ == FeedbackForm::Large && ReadWord(whole, kFlatLogMode) != 0;
  return form_ == FeedbackForm::Large && !isLogging ? whole.first(kSmallBytes) : whole;
}

void FeedbackTemplate::SetLogMode(u32 mode) {
  mode = std::min(mode, kMostLogModes);
  if (form_ != FeedbackForm::Sectioned) {
    WriteWord(bytes_.get(), kFlatLogMode, mode);
    return;
  }
  const std::span<const u8> section = FindFeedbackSection(Get(), kLogSection);
  if (!section.empty()) WriteWord(bytes_.get(), u32(section.data() - bytes_.get()), mode);
}

}  // namespace roz
