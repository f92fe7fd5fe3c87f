#pragma once

#include "platform/types.h"

namespace roz {

// One bit of a coordinate: x, y, z (the slice), s (the sample) or m (the index of a block).
struct AddrTerm {
  char channel = 'x';
  i8 bit = 0;

  bool operator==(const AddrTerm&) const = default;
  bool operator<(const AddrTerm&) const;  // s first, m last, the others by bit and then by letter
};

// Terms that are XORed, in order and each once
struct AddrTermList {
  static constexpr u32 kMaxTerms = 8;

  u32 count = 0;
  AddrTerm terms[kMaxTerms];

  void Insert(AddrTerm);  // beyond the last place it is ignored
  void Merge(const AddrTermList&);
  bool Remove(AddrTerm);
  bool Equals(const AddrTermList&) const;
};

// An address, each bit of which is the XOR of some coordinate bits. It can be solved for the
// coordinates.
class AddrEquation {
 public:
  static constexpr u32 kMaxBits = 64;
  static constexpr u32 kAllBits = 0xFFFFFFFF;

  u64 Evaluate(u32 x, u32 y, u32 z, u32 s, u32 m) const;

  struct Coordinates {
    u32 x = 0, y = 0, z = 0, s = 0, m = 0;
  };
  // With a divisor, z is the block index divided by it.
  Coordinates Solve(u64 value, u32 zDivisor) const;

  u32 GetNumBits() const { return numBits_; }
  void SetNumBits(u32 count);  // new bits are empty
  AddrTermList& GetBit(u32 index) { return bits_[index]; }
  const AddrTermList& GetBit(u32 index) const { return bits_[index]; }

  void CopyBits(AddrEquation* destination, u32 first, u32 count) const;
  void MergeFrom(const AddrEquation&);

  // Removes terms that are '<', '>' or '=' the reference, of one channel or (0) all of them. Bits
  // that lose their last term drop out. Returns how many bits are left.
  u32 RemoveTerms(char op, AddrTerm reference, char channel);

  // Moves the bits from `first` on up, or down for a negative distance.
  void ShiftBits(i32 distance, u32 first);

  // Adds the terms in turn to the bits from `first` on. Each time a term is used its bit index
  // grows.
  void InterleaveTwo(AddrTerm* a, AddrTerm* b, u32 first, u32 last = 0);  // last 0: to the end
  void InterleaveThree(AddrTerm* a, AddrTerm* b, AddrTerm* c, u32 first);

 private:
  u32 numBits_ = 0;
  AddrTermList bits_[kMaxBits];
};

}  // namespace roz
