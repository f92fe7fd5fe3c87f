#pragma once

#include <mutex>
#include <string>

#include "platform/types.h"

// Memory and mutexes that programs of one user share by name. They are files of a guarded folder,
// whose locks the system takes from programs that end, however they end.
namespace roz::os {

// Filled with zeros when nobody else has it. Null when it is smaller, or can't be had.
void* MapNamedMemory(const std::string& folder, const char* name, u32 bytes, bool* existed);
void UnmapNamedMemory(void* memory, u32 bytes);

class NamedMutex {
 public:
  explicit NamedMutex(i32 file) : file_(file) {}
  ~NamedMutex();
  NamedMutex(const NamedMutex&) = delete;

  void Lock();
  void Unlock();

 private:
  std::mutex threads_;  // of this program; they share the file's lock
  const i32 file_;
};

NamedMutex* OpenMutexFile(const std::string& folder, const char* name);  // or null

}  // namespace roz::os
