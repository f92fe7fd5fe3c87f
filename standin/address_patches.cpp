#include "standin/address_patches.h"

#include "standin/complaints.h"

namespace roz {
namespace {

// How words hold an address: whole, or in units of 256 bytes. Other fields may stand above it.
struct AddressForm {
  u32 shift, highMask;
};
constexpr AddressForm kForms[] = {{0, 0xFFFF}, {8, 0xFF}};

// Where no such address stands, nothing changes.
void MoveAddress(GpuMemory& memory, std::span<const u32> words, const AddressPatch& patch,
                 const AddressForm& form, MovedWords* out) {
  // Without a pair, hosts know that the high half of a whole address follows.
  const bool hasHigh = patch.isPair || form.shift == 0;
  const u32 low = patch.lowWord, high = patch.isPair ? patch.highWord : low + 1;
  if (low >= words.size() || (hasHigh && high >= words.size())) return;
  const u32 lowValue = patch.lowValue & ~3u;  // some packets have other fields there
  const u32 highValue = hasHigh ? words[high] & form.highMask : 0;
  if ((words[low] & lowValue) != lowValue) return;
  if (patch.isPair && (patch.highValue & form.highMask) != highValue) return;

  const u64 address = (u64(highValue) << 32 | lowValue) << form.shift;
  const u64 moved = memory.Move(patch.allocation, address, &out->memory) >> form.shift;
  if (moved == 0) return;
  out->words[low] = words[low] - lowValue + u32(moved);
  if (hasHigh) out->words[high] = (words[high] & ~form.highMask) | u32(moved >> 32);
}

}  // namespace

bool IsWritingPatch(u32 type) {
  constexpr u32 kTarget = 1, kTransferTarget = 20, kEndOfPipe = 63, kWriteData = 65, kDecoder = 88;
  return type == kTarget || type == kTransferTarget || type == kEndOfPipe || type == kWriteData ||
         type == kDecoder;
}

MovedWords MoveAllocations(GpuMemory& memory, std::span<const u32> words,
                           std::span<const AddressPatch> patches) {
  MovedWords moved = {.words = {words.begin(), words.end()}};
  const auto isMark = [](const AddressPatch& patch) {
    return patch.staysInPlace || (patch.lowValue == 0 && !patch.isPair);
  };
  for (const AddressPatch& patch : patches) {
    if (patch.staysInPlace) memory.Keep(patch.allocation, &moved.memory);
    if (isMark(patch)) continue;
    for (const AddressForm& form : kForms) MoveAddress(memory, words, patch, form, &moved);
  }
  // Memory that is made of pieces has a patch for each, of which one fits.
  for (const AddressPatch& patch : patches) {
    if (isMark(patch)) continue;
    const u32 word = patch.lowWord;
    if (word >= words.size() || moved.words[word] == words[word]) {
      Complain("a patch entry names a word that holds no address");
    }
  }
  return moved;
}

}  // namespace roz
