#include "standin/changed_calls.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace roz {

void ChangedCalls::Start(u32 seed, u32 count) {
  random_.seed(seed);
  chosen_.clear();
  const u32 changeCount = seed != 0 ? 1 + Below(4) : 0;
  for (u32 i = 0; i < changeCount; ++i) chosen_.push_back(Below(count));
  changes.clear();
  count_ = 0;
  isOn_ = true;
}

u32 ChangedCalls::Stop() {
  isOn_ = false;
  return count_;
}

bool ChangedCalls::IsChosen(const char* name) {
  if (!isOn_ || std::ranges::find(chosen_, count_++) == chosen_.end()) return false;
  changes += std::string(changes.empty() ? "" : ", ") + name;
  return true;
}

HResult ChangedCalls::Run(u32 entry, std::span<void* const> arguments,
                          const std::function<HResult()>& call) {
  const auto isOfEntry = [entry](const ApplicationValue& value) { return value.entry == entry; };
  if (!isOn_ || std::ranges::none_of(values_, isOfEntry)) return call();

  callCount_ = 1;
  for (const ApplicationValue& value : values_) {
    if (!isOfEntry(value)) continue;
    if (value.list == nullptr) {
      Visit(value, static_cast<u8*>(arguments[value.argument]));
      continue;
    }
    const ValueList& list = *value.list;
    u8* first = static_cast<u8*>(arguments[list.argument]);
    if (first != nullptr && list.pointer >= 0)
      std::memcpy(&first, first + list.pointer, sizeof(first));
    u32 count = 1;
    if (list.countArgument >= 0) {
      std::memcpy(&count, static_cast<u8*>(arguments[list.countArgument]) + list.count,
                  sizeof(count));
    }
    for (u32 i = 0; first != nullptr && i < count; ++i) Visit(value, first + i * list.stride);
  }

  HResult result = 0;
  for (u32 times = callCount_; times > 0; --times) result = call();
  while (!kept_.empty()) {
    std::ranges::copy(kept_.back().second, kept_.back().first);
    kept_.pop_back();
  }
  MayReplace();
  return result;
}

void ChangedCalls::Visit(const ApplicationValue& value, u8* structure) {
  if (value.kind == ValueKind::Call) {
    if (IsChosen(value.name)) callCount_ = 2 * Below(2);
    return;
  }
  if (structure == nullptr) return;
  u8* const place = structure + value.offset;
  if (value.kind == ValueKind::Profile) {
    if (IsChosen(value.name)) Store(place, &guids[Below(u32(guids.size()))], sizeof(Guid));
    return;
  }
  for (u32 byte = 0; byte < value.bytes; byte += sizeof(u32)) {
    if (!IsChosen(value.name)) continue;
    u32 word;
    std::memcpy(&word, place + byte, sizeof(word));
    if (value.kind == ValueKind::Number) {
      word = MakeNumber(word);
    } else if (value.kind == ValueKind::Count) {
      word = Below(word);
    } else if (value.kind == ValueKind::ProfilePointer) {
      word = reinterpret_cast<u32>(&guids[Below(u32(guids.size()))]);
    } else {
      const u32 which = Below(u32(resources.size()) + 1);
      word = which < resources.size() ? resources[which] : 0;
    }
    Store(place + byte, &word, sizeof(word));
  }
}

void ChangedCalls::Store(u8* place, const void* value, u32 bytes) {
  kept_.emplace_back(place, std::vector<u8>(place, place + bytes));
  std::memcpy(place, value, bytes);
}

u32 ChangedCalls::MakeNumber(u32 old) {
  constexpr u32 kExtremes[] = {0, 1, 2, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x10000, 0x7F800000};
  switch (Below(6)) {
    case 0:
      return kExtremes[Below(u32(std::size(kExtremes)))];
    case 1:
      return old + 1;
    case 2:
      return old - 1;
    case 3:
      return old * 2;
    case 4:
      return old ^ 1u << Below(32);
    default:
      return Below(256);
  }
}

void ChangedCalls::MayReplace() {
  if (replace != nullptr && IsChosen("life of a surface")) replace(Below(1u << 16));
}

u32 ChangedCalls::Change(const char* name, u32 number) {
  return IsChosen(name) ? MakeNumber(number) : number;
}

// Headers stand in front.
void ChangedCalls::ChangeContent(std::span<u8> bytes) {
  constexpr u32 kChances = 8, kHead = 64;
  for (u32 i = 0; i < kChances; ++i) {
    if (!IsChosen("content") || bytes.empty()) continue;
    const u32 size = u32(bytes.size());
    const u32 place = Below(Below(2) == 0 ? std::min(size, kHead) : size);
    bytes[place] = u8(MakeNumber(bytes[place]));
  }
}

}  // namespace roz
