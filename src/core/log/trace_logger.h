#pragma once

#include <atomic>
#include <mutex>

#include "core/forward.h"
#include "core/log/log_categories.h"
#include "platform/types.h"

// Log sites write ROZ_LOG(kLogResource). No text: the entry tells the file and the line.
#define ROZ_LOG(category) ::roz::LogEvent(::roz::HashFileName(__FILE_NAME__), __LINE__, category)

namespace roz {

consteval u32 HashFileName(const char* name) {
  u32 hash = 2166136261u;
  for (; *name != 0; ++name) hash = (hash ^ u8(*name)) * 16777619u;
  return hash;
}

// Makes an entry if the settings let the category through.
void LogEvent(u32 fileId, u32 line, u32 category, u32 levelMask = 1);

// Keeps the newest entries and hands them to the event log of the system as the raw data of one
// event: when it stops, and, if a setting says so, whenever it is full. Silent until the first
// device has applied its settings.
class TraceLogger {
 public:
  void Start();
  void Stop();
  void ApplySettings(const DriverSettings& settings);

  bool IsEnabled(u32 category, u32 levelMask) const {
    return category < kLogCategoryCount && (levels_[category] & levelMask) != 0;
  }
  void Log(u32 fileId, u32 line);

 private:
  struct Entry {
    u32 marker = 0, version = 0;
    u32 fileId = 0;
    u32 line = 0;  // its low 16 bits; the others would count arguments
  };
  static constexpr u32 kCapacity = 2048;

  void Report();

  std::atomic<u8> levels_[kLogCategoryCount] = {};

  std::mutex mutex_;  // for all below
  void* eventLog_ = nullptr;
  bool reportsWhenFull_ = false;
  u32 oldest_ = 0, count_ = 0;
  Entry entries_[kCapacity] = {};
};

TraceLogger& GetTraceLogger();

}  // namespace roz
