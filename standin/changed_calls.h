#pragma once

#include <cstddef>
#include <functional>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "platform/guid.h"
#include "platform/types.h"

namespace roz {

enum class ValueKind {
  Number,
  Count,     // of a list; may only shrink
  Resource,  // another one of the application's, or none
  Profile,
  ProfilePointer,
  Call  // the call itself, which is left out or comes twice
};

// Structures behind a pointer.
struct ValueList {
  u32 argument;
  i32 pointer;        // its place in the argument; -1: the argument points to the first one itself
  i32 countArgument;  // -1: there is one
  u32 count;          // its place there
  u32 stride;
};

// What an application controls in a call of the host's; all else the host vouches for.
struct ApplicationValue {
  u32 entry;
  const char* name;
  u32 offset = 0, bytes = sizeof(u32);
  ValueKind kind = ValueKind::Number;
  u32 argument = 0;
  const ValueList* list = nullptr;  // the value stands in each of these
};

// Name, place and size of an ApplicationValue.
#define ROZ_FIELD(Type, member) #member, offsetof(Type, member), sizeof(Type::member)

// Stands between an application and its host and changes a few of the application's values, chosen
// by a seed. The caller finds its structures as they were.
class ChangedCalls {
 public:
  explicit ChangedCalls(std::span<const ApplicationValue> values) : values_(values) {}

  // 1 to 4 of the next `count` values will be others. Seed 0 only counts them.
  void Start(u32 seed, u32 count);
  u32 Stop();  // how many came

  // Arguments are the pointers, and pointers to the numbers.
  HResult Run(u32 entry, std::span<void* const> arguments, const std::function<HResult()>& call);
  u32 Change(const char* name, u32 number);
  void ChangeContent(std::span<u8> bytes);  // of a buffer

  // Some applications destroy what they have handed over. This one may do so after each of its
  // calls; it gets a number that tells what goes.
  std::function<void(u32 which)> replace;
  void MayReplace();

  std::vector<u32> resources;  // handles or pointers that the application has
  std::vector<Guid> guids;
  std::string changes;  // since Start, to be read

 private:
  bool IsChosen(const char* name);
  void Visit(const ApplicationValue&, u8* structure);
  void Store(u8* place, const void* value, u32 bytes);
  u32 MakeNumber(u32 old);
  u32 Below(u32 limit) { return limit != 0 ? u32(random_() % limit) : 0; }

  const std::span<const ApplicationValue> values_;
  std::mt19937 random_;
  std::vector<u32> chosen_;
  bool isOn_ = false;
  u32 count_ = 0;
  u32 callCount_ = 1;  // how often the current call is made
  std::vector<std::pair<u8*, std::vector<u8>>> kept_;
};

}  // namespace roz
