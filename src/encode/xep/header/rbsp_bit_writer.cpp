#include "encode/xep/header/rbsp_bit_writer.h"

#include <algorithm>
#include <bit>

namespace roz {

Result WordBufferByteSink::PutByte(u8 byte) {
  if (bytes_ / 4 >= words_.size()) return kResultInvalid;
  words_[bytes_ / 4] |= u32(byte) << (24 - bytes_ % 4 * 8);
  ++bytes_;
  return kResultOk;
}

void WordBufferByteSink::Reset() {
  std::ranges::fill(words_, 0);
  bytes_ = 0;
}

Result ByteBufferByteSink::PutByte(u8 byte) {
  if (count_ >= bytes_.size()) return kResultInvalid;
  bytes_[count_++] = byte;
  return kResultOk;
}

void ByteBufferByteSink::Reset() {
  std::ranges::fill(bytes_, 0);
  count_ = 0;
}

Result RbspBitWriter::PutBits(u32 value, u32 count) {
  if (count == 0) return kResultOk;
  pending_ = pending_ << count | (value & 0xFFFFFFFF >> (32 - count));
  pendingCount_ += count;
  while (pendingCount_ >= 8) {
    pendingCount_ -= 8;
    const Result result = PutByte(u8(pending_ >> pendingCount_), 8);
    if (result == kResultOk) continue;
    pendingCount_ %= 8;  // what has no room is lost
    return result;
  }
  return kResultOk;
}

Result RbspBitWriter::PutByte(u8 byte, u32 bits) {
  if (preventsEmulation_) {
    if (zeroBytes_ >= 2 && byte <= 3) {
      const Result result = sink_.PutByte(3);
      if (result != kResultOk) return result;
      totalBits_ += 8;
      zeroBytes_ = 0;
    }
    zeroBytes_ = byte == 0 ? zeroBytes_ + 1 : 0;
  }
  const Result result = sink_.PutByte(byte);
  if (result == kResultOk) totalBits_ += bits;
  return result;
}

Result RbspBitWriter::PutUe(u32 value) {
  const u32 code = std::min(value, 0xFFFFFFFEu) + 1;
  const u32 length = std::bit_width(code);
  const Result result = PutBits(0, length - 1);
  return result == kResultOk ? PutBits(code, length) : result;
}

Result RbspBitWriter::PutSe(i32 value) {
  return PutUe(value > 0 ? 2 * u32(value) - 1 : 2 * (0 - u32(value)));
}

Result RbspBitWriter::AlignToByte() { return PutBits(0, (8 - pendingCount_ % 8) % 8); }

void RbspBitWriter::EnableEmulationPrevention() {
  if (!preventsEmulation_) zeroBytes_ = 0;
  preventsEmulation_ = true;
}

u32 RbspBitWriter::Flush() {
  if (pendingCount_ != 0) PutByte(u8(pending_ << (8 - pendingCount_)), pendingCount_);
  pendingCount_ = zeroBytes_ = 0;
  sink_.Flush();
  return totalBits_;
}

}  // namespace roz
