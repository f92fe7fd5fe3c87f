#pragma once

#include <map>
#include <mutex>
#include <span>
#include <utility>

#include "platform/types.h"
#include "standin/gpu_memory.h"

namespace roz {

// Compares the pictures and buffers that an encoder's firmware is told of with the size of their
// session: the firmware reads and writes whole pictures of that size, whatever it is given.
class EncoderBounds {
 public:
  explicit EncoderBounds(GpuMemory& memory) : memory_(memory) {}

  void Check(u32 engineKind, std::span<const u32> words);

 private:
  struct Size {
    u32 width = 0, height = 0;
  };
  struct Form;
  struct Picture;
  static const Form kForms[];

  static const Form* FindForm(u32 engineKind, std::span<const u32> firstPayload);
  void CheckPicture(const Form&, const Picture&, std::span<const u32> payload, Size);

  GpuMemory& memory_;
  std::mutex mutex_;
  std::map<std::pair<u32, u64>, Size> sessions_;  // by engine and what names them
};

}  // namespace roz
