/*
 * Turns a resource type, swizzle mode and element size into an equation that names, for each
 * offset bit of a block, the coordinate bit that supplies it and up to two more to XOR in.
 * BuildEquation checks the combination and hands it to one of three builders: for 256-byte blocks,
 * layered pictures or volume blocks. They start a TermSequence with a set pattern of low bits. The
 * latter two extend it by letting the channels take turns, and draw the XOR terms of pipes and
 * banks from its upper part.
 */
#include <algorithm>
#include <string_view>

#include "addressing/bit_math.h"
#include "addressing/swizzling/engine13b_addressing.h"

namespace roz {
namespace {

// Orders of the first bits by the logarithm of the element's bytes. X0 is the first bit above the
// bytes of an element.
constexpr std::string_view kVolumeOrder[] = {"X0X1X2X3Y0Y1Y2Y3", "X0X1X2Y0Y1Y2X3", "X0X1Y0Y1Y2X2",
                                             "X0Y0Y1X1X2", "Y0Y1X0X1"};
// A string has one pair fewer for each doubling of the element, so that byte bits and pairs
// together make 8 bits: 4-byte elements have 2 byte bits and 6 pairs.
constexpr std::string_view kPlanarOrder[] = {"X0X1X2Y1Y0Y2X3Y3", "X0X1X2Y0Y1Y2X3", "X0X1Y0X2Y1Y2",
                                             "X0Y0X1X2Y1", "X0Y0X1Y1"};
constexpr std::string_view kMultisampleOrder[] = {"Y0Y1Y2X1X0X2X3Y3", "Y0Y1Y2X0X1X2X3",
                                                  "Y0Y1X0Y2X1X2", "Y0X0Y1X1X2", ""};
// The thick orders fill 10 bits in the same way: 10 pairs for 1-byte elements, 6 for those of 16
// bytes.
constexpr std::string_view kThickDepthOrder[] = {"X0Y0X1Y1Z0Z1X2Z2Y2X3", "X0Y0X1Y1Z0Z1Z2Y2X2",
                                                 "X0Y0X1Z0Y1Z1Y2X2", "X0Y0Z0X1Z1Y1X2",
                                                 "X0Y0Z0Z1Y1X1"};
constexpr std::string_view kThickVolumeOrder[] = {"X0X1X2X3Y0Y1Z0Z1Z2Y2", "X0X1X2Y0Y1Z0Z1Z2Y2",
                                                  "X0X1Y0Y1Z0Z1Y2X2", "X0Y0Y1Z0Z1X1X2",
                                                  "Y0Y1Z0Z1X0X1"};

// The terms of all offset bits in order, and of some bits above the block that only feed XOR terms
struct TermSequence {
  static constexpr u32 kMaxTerms = 64;

  // The lowest terms select a byte within the element, so the X channel of an equation counts
  // bytes: with 4-byte elements, X0 of an order becomes bit 2.
  explicit TermSequence(u32 elementLog2) : elementLog2(elementLog2) {
    for (u32 i = 0; i < elementLog2; ++i) terms[count++] = {1, EquationTerm::kX, u8(i)};
  }

  void Add(EquationTerm::Channel channel) {
    const u32 bit = next[channel]++ + (channel == EquationTerm::kX ? elementLog2 : 0);
    terms[count++] = {1, u8(channel), u8(bit)};
  }
  // Orders may name bits out of sequence, such as Y1 before Y0, so next is raised past the highest
  // one seen. After "X0X1Y0Y1Y2X2" with 4-byte elements, next is 3 for X, and Add(kX) goes on with
  // bit 3 + 2 = 5.
  void Add(std::string_view order) {
    for (u32 i = 0; i + 1 < order.size(); i += 2) {
      const u32 channel = u32(order[i] - 'X'), bit = u32(order[i + 1] - '0');
      terms[count++] = {1, u8(channel), u8(channel == EquationTerm::kX ? bit + elementLog2 : bit)};
      next[channel] = std::max(next[channel], bit + 1);
    }
  }

  u32 elementLog2, count = 0;
  // Counted in elements for X too; elementLog2 is added only when a term is written.
  u32 next[3] = {};  // bit of each channel
  EquationTerm terms[kMaxTerms];
};

}  // namespace

// Also guards the order tables, which are indexed by elementBytesLog2 without a further check.
bool Engine13AddressingB::IsEquationSupported(u32 resourceType, u32 swizzleMode,
                                              u32 elementBytesLog2) const {
  if (elementBytesLog2 >= kElementSizes || HasMode(swizzleMode, ModeLinear)) return false;
  if (resourceType == kResource2d) {
    return elementBytesLog2 < 4 || !HasMode(swizzleMode, ModeKindDepth | ModeKindMultisample);
  }
  return resourceType == kResource3d && !HasMode(swizzleMode, ModeKindMultisample | ModeBlock256B);
}

// The 256-byte case comes first because its order already covers the whole block and leaves
// nothing to extend or fold. A mode that no branch takes keeps the initial error and yields false,
// with the equation cleared.
bool Engine13AddressingB::BuildEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                                        SwizzleEquation* out) const {
  *out = {};
  if (!IsEquationSupported(resourceType, swizzleMode, elementBytesLog2)) return false;
  u32 result = SurfAddrInvalidParams;
  if (resourceType == kResource2d && HasMode(swizzleMode, ModeBlock256B)) {
    result = ComputeBlock256Equation(resourceType, swizzleMode, elementBytesLog2, out);
  } else if (IsLayered(resourceType, swizzleMode)) {
    result = ComputeThinEquation(resourceType, swizzleMode, elementBytesLog2, out);
  } else if (IsVolumeBlocked(resourceType, swizzleMode)) {
    result = ComputeThickEquation(resourceType, swizzleMode, elementBytesLog2, out);
  }
  return result == SurfAddrOk;
}

std::string_view Engine13AddressingB::GetPictureOrder(u32 resourceType, u32 swizzleMode,
                                                      u32 elementBytesLog2) const {
  if (UsesVolumePattern(resourceType, swizzleMode)) return kVolumeOrder[elementBytesLog2];
  if (UsesPlanarPattern(resourceType, swizzleMode)) return kPlanarOrder[elementBytesLog2];
  return HasMode(swizzleMode, ModeKindMultisample) ? kMultisampleOrder[elementBytesLog2] : "";
}

std::string_view Engine13AddressingB::GetVolumeOrder(u32 resourceType, u32 swizzleMode,
                                                     u32 elementBytesLog2) const {
  if (HasMode(swizzleMode, ModeKindDepth)) return kThickDepthOrder[elementBytesLog2];
  return UsesVolumePattern(resourceType, swizzleMode) ? kThickVolumeOrder[elementBytesLog2] : "";
}

u32 Engine13AddressingB::ComputeBlock256Equation(u32 resourceType, u32 swizzleMode,
                                                 u32 elementBytesLog2, SwizzleEquation* out) const {
  const std::string_view order = GetPictureOrder(resourceType, swizzleMode, elementBytesLog2);
  if (order.empty()) return SurfAddrInvalidParams;
  TermSequence sequence(elementBytesLog2);
  sequence.Add(order);
  out->numBits = sequence.count;
  std::copy_n(sequence.terms, sequence.count, out->addr);
  return SurfAddrOk;
}

u32 Engine13AddressingB::ComputeThinEquation(u32 resourceType, u32 swizzleMode,
                                             u32 elementBytesLog2, SwizzleEquation* out) const {
  const u32 blockLog2 = SwizzleModeBlockLog2(swizzleMode), first = pipeInterleaveLog2_;
  const auto [pipes, banks] = GetXorFields(swizzleMode);
  // The folds below read terms up to twice the pipe or bank bits from the start of each field,
  // which may lie above the block. With first 8, 4 pipe bits, 4 bank bits and a 64 KiB block, that
  // makes max(20, 16, 16) = 20 terms.
  const u32 length = HasSurfaceXor(swizzleMode)
                         ? std::max({first + pipes + 2 * banks, first + 2 * pipes, blockLog2})
                         : blockLog2;
  TermSequence sequence(elementBytesLog2);
  if (HasMode(swizzleMode, ModeKindDepth)) {
    if (elementBytesLog2 > 3) return SurfAddrInvalidParams;
    // Depth interleaves X and Y from the first bit above the element's bytes until 64 bytes are
    // covered: 4-byte elements get X2 Y0 X3 Y1 on top of their 2 byte bits.
    for (u32 i = 0; sequence.count < 6; ++i) {
      sequence.Add(i % 2 == 0 ? EquationTerm::kX : EquationTerm::kY);
    }
  } else {
    const std::string_view order = GetPictureOrder(resourceType, swizzleMode, elementBytesLog2);
    if (order.empty()) return SurfAddrInvalidParams;
    sequence.Add(order);
  }
  // The turn depends on the position, not on the last term: even positions take Y and odd ones X,
  // whatever pattern came before.
  while (sequence.count < length) {
    sequence.Add(sequence.count % 2 != 0 ? EquationTerm::kX : EquationTerm::kY);
  }
  out->numBits = blockLog2;
  std::copy_n(sequence.terms, blockLog2, out->addr);
  if (!HasMode(swizzleMode, ModePipeXor)) return SurfAddrOk;

  const auto getTerm = [&](u32 i) { return i < length ? sequence.terms[i] : EquationTerm{}; };
  const u32 bankFirst = first + pipes;
  // Mirrors the terms above the field onto it: with first 8 and 4 pipe bits, bit 8 takes term 15
  // and bit 11 takes term 12. The two positions always add up to an odd number, so where the turns
  // rule, X is paired with Y. Terms past the length stay empty.
  for (u32 i = 0; i < pipes; ++i) out->xor1[first + i] = getTerm(first + 2 * pipes - 1 - i);
  for (u32 i = 0; i < banks; ++i) out->xor1[bankFirst + i] = getTerm(bankFirst + 2 * banks - 1 - i);
  if (!HasSurfaceXor(swizzleMode)) return SurfAddrOk;
  const auto getSlice = [](u32 bit) { return EquationTerm{1, EquationTerm::kZ, u8(bit)}; };
  // Slice bits enter in reverse, pipes before banks: with 4 pipe bits, Z0 lands on the highest of
  // them, so neighbouring slices differ there.
  for (u32 i = 0; i < pipes; ++i) out->xor2[first + i] = getSlice(pipes - 1 - i);
  for (u32 i = 0; i < banks; ++i) out->xor2[bankFirst + i] = getSlice(pipes + banks - 1 - i);
  return SurfAddrOk;
}

u32 Engine13AddressingB::ComputeThickEquation(u32 resourceType, u32 swizzleMode,
                                              u32 elementBytesLog2, SwizzleEquation* out) const {
  const u32 blockLog2 = SwizzleModeBlockLog2(swizzleMode), first = pipeInterleaveLog2_;
  const auto [pipes, banks] = GetXorFields(swizzleMode);
  // Three times the field rather than twice, as each bit of a volume block folds in two further
  // terms.
  const u32 length = HasSurfaceXor(swizzleMode)
                         ? std::max({first + pipes + 3 * banks, first + 3 * pipes, blockLog2})
                         : blockLog2;
  TermSequence sequence(elementBytesLog2);
  const std::string_view order = GetVolumeOrder(resourceType, swizzleMode, elementBytesLog2);
  if (order.empty()) return SurfAddrInvalidParams;
  sequence.Add(order);
  while (sequence.count < length) {
    constexpr EquationTerm::Channel kTurns[] = {EquationTerm::kX, EquationTerm::kZ,
                                                EquationTerm::kY};
    sequence.Add(kTurns[sequence.count % 3]);
  }
  out->numBits = blockLog2;
  std::copy_n(sequence.terms, blockLog2, out->addr);
  if (!HasMode(swizzleMode, ModePipeXor)) return SurfAddrOk;

  // Spreads the 2 * count terms right above the field over it, highest first: at position 8 with
  // count 4, bit 8 takes terms 19 and 18, and bit 11 takes 13 and 12. A bit and its two terms
  // stand at positions that differ modulo 3, so where the turns rule, X, Y and Z all meet in it.
  const auto fold = [&](u32 position, u32 count) {
    const auto getTerm = [&](u32 i) { return i < length ? sequence.terms[i] : EquationTerm{}; };
    for (u32 i = 0; i < count; ++i) {
      out->xor1[position + i] = getTerm(position + 3 * count - 1 - 2 * i);
      out->xor2[position + i] = getTerm(position + 3 * count - 2 - 2 * i);
    }
  };
  fold(first, pipes);
  fold(first + pipes, banks);
  return SurfAddrOk;
}

}  // namespace roz
