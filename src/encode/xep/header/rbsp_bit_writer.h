#pragma once

#include <span>

#include "core/root_object.h"
#include "platform/rounding.h"

namespace roz {

// Takes the bytes of a header one by one.
class ByteSink {
 public:
  virtual ~ByteSink() = default;
  virtual Result PutByte(u8 byte) = 0;  // kResultInvalid: it is full, the byte is lost
  virtual void Flush() {}               // the next byte begins a new unit of storage
  virtual void Reset() = 0;             // empty again
};

// Into words, the first byte highest, as the encoders' firmware reads headers.
class WordBufferByteSink : public ByteSink {
 public:
  explicit WordBufferByteSink(std::span<u32> words) : words_(words) { Reset(); }
  Result PutByte(u8 byte) override;
  void Flush() override { bytes_ = RoundUp(bytes_, 4); }
  void Reset() override;

 private:
  std::span<u32> words_;
  u32 bytes_ = 0;
};

class ByteBufferByteSink : public ByteSink {
 public:
  explicit ByteBufferByteSink(std::span<u8> bytes) : bytes_(bytes) { Reset(); }
  Result PutByte(u8 byte) override;
  void Reset() override;

 private:
  std::span<u8> bytes_;
  u32 count_ = 0;
};

// Writes the bits of parameter sets and slice headers, highest first.
class RbspBitWriter {
 public:
  explicit RbspBitWriter(ByteSink& sink) : sink_(sink) {}

  // The first byte that the sink refuses ends a call.
  Result PutBits(u32 value, u32 count);  // up to 32, from the low end
  Result PutUe(u32 value);               // an Exp-Golomb code, as the next; 0xFFFFFFFF has none
  Result PutSe(i32 value);
  Result AlignToByte();  // with zeros

  // From now on no three bytes look like a start code. Not for the start code itself.
  void EnableEmulationPrevention();

  // Ends the last byte. Answers how many bits there are, without its padding.
  u32 Flush();

 private:
  Result PutByte(u8 byte, u32 bits);

  ByteSink& sink_;
  bool preventsEmulation_ = false;
  u64 pending_ = 0;  // the low bits
  u32 pendingCount_ = 0, totalBits_ = 0, zeroBytes_ = 0;
};

}  // namespace roz
