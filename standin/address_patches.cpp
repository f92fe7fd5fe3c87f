#include "standin/address_patches.h"

#include <algorithm>

#include "standin/gpu.h"

namespace roz {
namespace {

// How words hold an address: whole, or in units of 256 bytes. Other fields may stand above it.
struct AddressForm {
  u32 shift, highMask;
};
constexpr AddressForm kForms[] = {{0, 0xFFFF}, {8, 0xFF}};

// False: no such address stands there.
bool MoveAddress(GpuMemory& memory, std::span<const u32> words, const AddressPatch& patch,
                 const AddressForm& form, std::span<u32> out) {
  // Without a pair, hosts know that the high half of a whole address follows.
  const bool hasHigh = patch.isPair || form.shift == 0;
  const u32 low = patch.lowWord, high = patch.isPair ? patch.highWord : low + 1;
  if (low >= words.size() || (hasHigh && high >= words.size())) return false;
  const u32 lowValue = patch.lowValue & ~3u;  // some packets have other fields there
  const u32 highValue = hasHigh ? words[high] & form.highMask : 0;
  if ((words[low] & lowValue) != lowValue) return false;
  if (patch.isPair && (patch.highValue & form.highMask) != highValue) return false;

  const u64 address = (u64(highValue) << 32 | lowValue) << form.shift;
  const u64 moved = memory.Move(patch.allocation, address) >> form.shift;
  if (moved == 0) return false;
  out[low] = words[low] - lowValue + u32(moved);
  if (hasHigh) out[high] = (words[high] & ~form.highMask) | u32(moved >> 32);
  return true;
}

}  // namespace

std::vector<u32> MoveAllocations(GpuMemory& memory, std::span<const u32> words,
                                 std::span<const AddressPatch> patches) {
  std::vector<u32> moved(words.begin(), words.end());
  memory.StartSubmission();
  for (const AddressPatch& patch : patches) {
    if (patch.staysInPlace) {
      memory.Keep(patch.allocation);
      continue;
    }
    if (patch.lowValue == 0 && !patch.isPair) continue;  // a mark
    const bool isMoved = std::ranges::any_of(kForms, [&](const AddressForm& form) {
      return MoveAddress(memory, words, patch, form, moved);
    });
    if (!isMoved) ++FakeGpu::misplacedPatches;
  }
  return moved;
}

}  // namespace roz
