/*
 * Builds, edits and inverts addresses whose bits are XORs of coordinate bits. Each address bit
 * owns a sorted list of distinct terms, and the editing methods go through Insert to keep it so or
 * move whole lists. Evaluate turns coordinates into an address, and Solve goes back by repeatedly
 * removing the terms that are already known.
 */
#include "addressing/swizzling/address_bit_equation.h"

#include <algorithm>

namespace roz {
namespace {

// A bit outside 0 to 31 reads as 0, which also keeps the shift within its defined range.
bool IsBit(u32 value, i8 bit) { return bit >= 0 && bit < 32 && (value >> bit & 1) != 0; }

// An unknown operator matches nothing, so RemoveTerms then removes no term.
bool IsMatch(char op, AddrTerm term, AddrTerm reference) {
  return op == '<'   ? term < reference
         : op == '>' ? reference < term
                     : op == '=' && term == reference;
}

}  // namespace

bool AddrTerm::operator<(const AddrTerm& other) const {
  // Must come first: two terms of channel s or m would otherwise each count as less than the
  // other. Across x, y and z the order is x3, y3, x4.
  if (channel == other.channel) return bit < other.bit;
  if (channel == 's' || other.channel == 's') return channel == 's';
  if (channel == 'm' || other.channel == 'm') return other.channel == 'm';
  return bit != other.bit ? bit < other.bit : channel < other.channel;
}

// --- AddrTermList

void AddrTermList::Insert(AddrTerm term) {
  u32 place = 0;
  while (place < count && terms[place] < term) ++place;
  // A term that is already there is ignored rather than cancelled, although XORing it twice would
  // give 0. The check for a full list also keeps the shift below inside the array.
  if ((place < count && terms[place] == term) || count == kMaxTerms) return;
  std::copy_backward(terms + place, terms + count, terms + count + 1);
  terms[place] = term;
  ++count;
}

void AddrTermList::Merge(const AddrTermList& other) {
  for (u32 i = 0; i < other.count; ++i) Insert(other.terms[i]);
}

bool AddrTermList::Remove(AddrTerm term) {
  AddrTerm* const last = std::remove(terms, terms + count, term);
  const bool isFound = last != terms + count;
  count = u32(last - terms);
  return isFound;
}

bool AddrTermList::Equals(const AddrTermList& other) const {
  // Comparing by position is enough, because equal sets of terms are sorted alike.
  return std::equal(terms, terms + count, other.terms, other.terms + other.count);
}

// --- AddrEquation

u64 AddrEquation::Evaluate(u32 x, u32 y, u32 z, u32 s, u32 m) const {
  u64 value = 0;
  for (u32 i = 0; i < numBits_; ++i) {
    bool isSet = false;
    for (u32 j = 0; j < bits_[i].count; ++j) {
      const AddrTerm& term = bits_[i].terms[j];
      const u32 coordinate = term.channel == 'x'   ? x
                             : term.channel == 'y' ? y
                             : term.channel == 'z' ? z
                             : term.channel == 's' ? s
                                                   : m;
      // Toggles once for each set coordinate bit, so an empty list gives 0 and two set bits
      // cancel.
      isSet ^= IsBit(coordinate, term.bit);
    }
    value |= u64(isSet) << i;
  }
  return value;
}

// Bits with a single term give their coordinate bit directly. Known bits are then XORed out of the
// remaining ones until these have a single term too. With bit 0 = x0 and bit 1 = x0 ^ y0, the
// value 3 gives x0 = 1; removing it turns bit 1 into 0, so y0 = 0. Coordinate bits that can't be
// determined stay 0.
AddrEquation::Coordinates AddrEquation::Solve(u64 value, u32 zDivisor) const {
  AddrEquation open = *this;
  Coordinates found, known;  // the latter: masks
  const auto getField = [](Coordinates& all, char channel) -> u32& {
    return channel == 'x'   ? all.x
           : channel == 'y' ? all.y
           : channel == 'z' ? all.z
           : channel == 's' ? all.s
                            : all.m;
  };
  const auto solve = [&](u32 i) {
    const AddrTerm term = open.bits_[i].terms[0];
    // Emptied even if the term's bit is out of range, so that the loop below can't meet it again
    // and run forever.
    open.bits_[i].count = 0;
    if (term.bit < 0 || term.bit >= 32) return;
    getField(known, term.channel) |= 1u << term.bit;
    if ((value >> i & 1) != 0) getField(found, term.channel) |= 1u << term.bit;
  };

  for (u32 i = 0; i < numBits_; ++i) {
    if (open.bits_[i].count == 1) solve(i);
  }
  const bool isSolved = std::none_of(open.bits_, open.bits_ + numBits_,
                                     [](const AddrTermList& list) { return list.count > 1; });
  if (isSolved) return found;
  // Needs the m bits from the first pass. The quotient replaces z entirely, so all its bits count
  // as known.
  if (zDivisor != 0) {
    found.z = found.m / zDivisor;
    known.z = 0xFFFFFFFF;
  }
  // What is known leaves the other lists, until nothing changes any more.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (u32 i = 0; i < numBits_; ++i) {
      AddrTermList& list = open.bits_[i];
      // Runs from the back because Remove moves later terms down. The last term stays for solve().
      for (u32 j = list.count; list.count > 1 && j-- > 0;) {
        const AddrTerm term = list.terms[j];
        const bool isCoordinate = term.channel != 's' && term.channel != 'm';
        if (!isCoordinate || !IsBit(getField(known, term.channel), term.bit)) continue;
        value ^= u64(IsBit(getField(found, term.channel), term.bit)) << i;
        list.Remove(term);
        hasChanged = true;
      }
      if (list.count != 1) continue;
      const char channel = list.terms[0].channel;
      // A lone s or m term is dropped here; these two are solved in the first pass only.
      if (channel == 's' || channel == 'm') {
        list.count = 0;
      } else {
        solve(i);
      }
      hasChanged = true;
    }
  }
  return found;
}

void AddrEquation::SetNumBits(u32 count) {
  count = std::min(count, kMaxBits);
  // Shrinking leaves old terms behind, so bits that come into use again have to be emptied.
  for (u32 i = numBits_; i < count; ++i) bits_[i].count = 0;
  numBits_ = count;
}

void AddrEquation::CopyBits(AddrEquation* destination, u32 first, u32 count) const {
  if (count == kAllBits) count = numBits_;
  // Keeps the source inside the array: from bit 60 at most 4 bits are copied.
  count = std::min(count, kMaxBits - std::min(first, kMaxBits));
  for (u32 i = 0; i < count; ++i) destination->bits_[i] = bits_[first + i];
  destination->numBits_ = count;
}

void AddrEquation::MergeFrom(const AddrEquation& other) {
  for (u32 i = 0; i < std::min(numBits_, other.numBits_); ++i) bits_[i].Merge(other.bits_[i]);
}

u32 AddrEquation::RemoveTerms(char op, AddrTerm reference, char channel) {
  u32 kept = 0;
  for (u32 i = 0; i < numBits_; ++i) {
    AddrTermList left;
    for (u32 j = 0; j < bits_[i].count; ++j) {
      const AddrTerm term = bits_[i].terms[j];
      const bool isCandidate = channel == 0 || term.channel == channel;
      if (!isCandidate || !IsMatch(op, term, reference)) left.Insert(term);
    }
    // `kept` never passes i, so the lists can be compacted in place. Higher bits move down:
    // removing x terms '<' x1 from x0, y0, x1 leaves y0, x1 and returns 2.
    if (left.count != 0) bits_[kept++] = left;
  }
  numBits_ = kept;
  return kept;
}

void AddrEquation::ShiftBits(i32 distance, u32 first) {
  // The bit count stays, so bits pushed past the end are lost and vacated ones become empty.
  // Moving 8 bits by 2 from bit 4 on puts bits 4 and 5 into 6 and 7.
  AddrEquation moved = *this;
  for (u32 i = first; i < numBits_; ++i) {
    const i64 source = i64(i) - distance;
    const bool exists = source >= i64(first) && source < i64(numBits_);
    bits_[i] = exists ? moved.bits_[source] : AddrTermList{};
  }
}

void AddrEquation::InterleaveTwo(AddrTerm* a, AddrTerm* b, u32 first, u32 last) {
  // `last` is inclusive. From 8 to 11, with both terms at bit 4, the bits get x4, y4, x5, y5, and
  // the caller's terms end at bit 6, ready for a further call.
  const u32 end = last != 0 ? std::min(last + 1, kMaxBits) : numBits_;
  for (u32 i = first; i < end; ++i) {
    AddrTerm* const term = (i - first) % 2 == 0 ? a : b;
    bits_[i].Insert(*term);
    ++term->bit;
  }
}

void AddrEquation::InterleaveThree(AddrTerm* a, AddrTerm* b, AddrTerm* c, u32 first) {
  AddrTerm* const terms[] = {a, b, c};
  for (u32 i = first; i < numBits_; ++i) {
    AddrTerm* const term = terms[(i - first) % 3];
    bits_[i].Insert(*term);
    ++term->bit;
  }
}

}  // namespace roz
