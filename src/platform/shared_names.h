#pragma once

#include <mutex>
#include <string>

#include "platform/types.h"

// Memory and mutexes that programs of one user share by name. They are files of a guarded folder,
// whose locks the system takes from programs that end, however they end. No descriptor stays open:
// programs may close all that they find, and use the numbers for files of their own.
namespace roz::os {

// Filled with zeros when nobody else has it. Null when it is smaller, or can't be had.
void* MapNamedMemory(const std::string& folder, const char* name, u32 bytes, bool* existed);
void UnmapNamedMemory(void* memory, u32 bytes);

class NamedMutex {
 public:
  NamedMutex(const std::string& folder, const char* name) : folder_(folder), name_(name) {}
  NamedMutex(const NamedMutex&) = delete;

  void Lock();
  void Unlock();

 private:
  const std::string folder_, name_;
  std::mutex threads_;  // of this program
  i32 file_ = -1;       // while it is locked
};

NamedMutex* OpenMutexFile(const std::string& folder, const char* name);  // or null

}  // namespace roz::os
