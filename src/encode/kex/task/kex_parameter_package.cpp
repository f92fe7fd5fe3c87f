#include "encode/kex/task/kex_parameter_package.h"

#include <algorithm>
#include <cstring>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "encode/kex/task/transport_stuffing.h"

namespace roz {

namespace {

constexpr u32 kBroken = 2, kH264Stream = 4;

// By the firmware's number.
constexpr u32 kStatuses[] = {1, 4, 6, 5};
constexpr u32 kPictureTypes[] = {3, 4, 2, 1};

u32 GetStatus(u32 status) {
  if (status == kKexUnfinished) return 3;
  return status < std::size(kStatuses) ? kStatuses[status] : kBroken;
}

constexpr u64 kPartUnit = 8;

// Of all parts but the first, which has the rest of the output.
u64 GetLaterPartBytes(const u32 (&partUnits)[4]) {
  u64 bytes = 0;
  for (const u32 units : partUnits) bytes += units * kPartUnit;
  return bytes;
}

// Takes away the zero bytes that the firmware leaves behind each part, and gives what is left.
u32 TrimPadding(u8* data, u32 bytes, const u32 (&partUnits)[4]) {
  const u8* from = data;
  u8* to = data;
  const auto movePart = [&](u32 size) {
    if (to != from) std::memmove(to, from, size);
    from += size;
    while (size != 0 && to[size - 1] == 0) --size;
    to += size;
  };
  movePart(u32(bytes - GetLaterPartBytes(partUnits)));
  for (const u32 units : partUnits) movePart(u32(units * kPartUnit));
  return u32(to - data);
}

}  // namespace

KexParameterPackage::KexParameterPackage(KexTaskKind kind, KexPackageWriter* writer,
                                         const KexOutputMemory* memory, u32 index)
    : KexPackageSet(kind, writer),
      memory_(memory),
      record_(memory->records + index * memory->recordBytes) {}

KexFeedbackRecord KexParameterPackage::ReadRecord() const {
  KexFeedbackRecord record;
  std::memcpy(&record, record_, sizeof(record));
  return record;
}

u32 KexParameterPackage::GetOutputBytes() const {
  const KexFeedbackRecord record = ReadRecord();
  return record.hasOutput != 0 ? std::min(record.bytes, memory_->ringBytes) : 0;
}

u8* KexParameterPackage::Locate(u32 start, u32 bytes) const {
  u8* const ring = memory_->rings + ringIndex * memory_->ringBytes;
  if (start > memory_->ringBytes || bytes > memory_->ringBytes) return nullptr;
  const u32 bytesToEnd = memory_->ringBytes - start;
  if (bytes <= bytesToEnd) return ring + start;

  u8* const staging = memory_->staging[ringIndex];
  if (bytes > memory_->stagingBytes) return nullptr;
  std::memcpy(staging, ring + start, bytesToEnd);
  std::memcpy(staging + bytesToEnd, ring, bytes - bytesToEnd);
  return staging;
}

bool KexParameterPackage::ReadOutput(const KexFeedbackRecord& record, KexOutputDescriptor* out) {
  if (record.ringIndex != ringIndex) ROZ_LOG(kLogKexEncode);
  if (record.excludedBytes > record.bytes) return false;
  u32 bytes = record.bytes - record.excludedBytes;
  u8* const data = Locate(record.start, bytes);
  u8* const region = Locate(record.regionStart, record.regionBytes);
  if (data == nullptr || region == nullptr) return false;

  if (record.hasPadding != 0) {
    if (GetLaterPartBytes(record.partUnits) > bytes) return false;
    const bool isInRing = data != memory_->staging[ringIndex];
    if (!isInRing || trimmedTaskId_ != taskId) {
      trimmedBytes_ = TrimPadding(data, bytes, record.partUnits);
      trimmedTaskId_ = isInRing ? taskId : 0;
    }
    bytes = trimmedBytes_;
  }
  if (record.fillerBytes > kMostUnfilledBytes) {
    if (record.fillerBytes > bytes) return false;
    WriteFillerUnit(data + bytes, record.fillerBytes);
  }
  out->data = data;
  out->size = bytes;
  out->data2 = region;
  out->size2 = record.regionBytes;
  return true;
}

Result KexParameterPackage::GetFeedback(KexOutputDescriptor* out) {
  if (out == nullptr) return kResultFailed;
  const KexFeedbackRecord record = ReadRecord();
  out->number = taskId;
  out->status = GetStatus(record.status);
  out->recordBytes = memory_->recordBytes;
  out->record = record_;
  if (record.status == kKexUnfinished) return kResultOk;
  if (record.hasOutput == 0 || record.pictureType >= std::size(kPictureTypes)) {
    return kResultFailed;
  }

  out->type = kH264Stream;
  if (!ReadOutput(record, out)) {
    ROZ_LOG(kLogKexEncode);
    out->status = kBroken;
    return kResultOk;
  }
  std::ranges::copy(record.extra, out->extra);
  out->pictureType = kPictureTypes[record.pictureType];
  const auto flag = [&](u32 bit) { return u8(record.flags >> bit & 1); };
  for (u32 bit = 0; bit < 3; ++bit) out->flags[bit] = flag(bit);
  out->hasReferenceIndex = flag(4);
  out->hasValue5 = flag(5);
  if (out->hasReferenceIndex != 0) out->referenceIndex = record.referenceIndex;
  if (out->hasValue5 != 0) out->value5 = record.value5;
  return kResultOk;
}

}  // namespace roz
