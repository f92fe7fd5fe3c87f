#pragma once

#include <span>

#include "core/device/resource_access.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// How the host is told of the two halves of a GPU address.
struct EnginePatchTypes {
  u32 low = 174, high = 175;
};

// Whose buffer an engine uses: the encoder's alone, or one that others have to wait for.
enum class BufferUse : u32 { Own, Read, Written };

// A GPU address that a task names.
struct EngineAddress {
  const SurfaceBase* plane = nullptr;
  u32 lowByte = 0, highByte = 0;  // where its two words lie among its words
  VideoResource* resource = nullptr;
  BufferUse use = BufferUse::Own;
};

// Work that is ready to go.
struct EngineTask {
  std::span<const u32> words;
  std::span<const EngineAddress> addresses;
};

// Work for an encoder engine: words as its firmware reads them, the GPU addresses among them and
// the resources that it uses. The one road on which encoders reach the host.
class EngineSubmission {
 public:
  static constexpr u32 kMaxWords = 4096, kMaxAddresses = 64, kMaxResources = 64;

  explicit EngineSubmission(u32 capacity = kMaxWords, EnginePatchTypes types = {})
      : capacity_(capacity), types_(types) {}

  void Clear();

  // Room behind the last words, all zero; null when there is none left.
  u32* Append(u32 count);
  bool Append(std::span<const u32> words);
  u32 GetSize() const { return size_; }  // words
  u32* GetWords() { return words_; }

  // Writes the address of a byte of the plane to two of the words, and remembers it for the host.
  // False: there are too many.
  bool WriteAddress(const SurfaceBase& plane, u32* low, u32* high, u32 offset = 0);

  // The work reads or writes it. False: there are too many.
  bool UseResource(VideoResource* resource, bool read);

  // Hands everything over. The words stay, for whoever looks at them, until Clear.
  Result Submit(VideoDevice* device, CommandWriter& writer);

  // The same for a whole task, in place of what was there before.
  Result SubmitTask(VideoDevice* device, CommandWriter& writer, const EngineTask& task);

 private:
  struct Address {
    const AllocationHandles* allocation;
    u32 lowWord, highWord;  // places
  };

  const u32 capacity_;
  const EnginePatchTypes types_;
  u32 size_ = 0, addressCount_ = 0, resourceCount_ = 0;
  u32 words_[kMaxWords] = {};
  Address addresses_[kMaxAddresses] = {};
  ResourceAccessEntry resources_[kMaxResources] = {};
};

}  // namespace roz
