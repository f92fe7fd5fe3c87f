#include "core/log/trace_logger.h"

#include <algorithm>
#include <cstdio>
#include <type_traits>

#include "core/log/log_levels.h"
#include "core/settings/driver_settings.h"
#include "platform/os.h"

namespace roz {
namespace {

constexpr u32 kEntryMarker = 0xDEADBEEF;
constexpr u32 kEntryVersion = 0x02EB0001;

// Never destroyed, so that everything can log for as long as the process lives.
constinit TraceLogger logger;
static_assert(std::is_trivially_destructible_v<TraceLogger>);

}  // namespace

TraceLogger& GetTraceLogger() { return logger; }

void LogEvent(u32 fileId, u32 line, u32 category, u32 levelMask) {
  if (logger.IsEnabled(category, levelMask)) logger.Log(fileId, line);
}

void TraceLogger::Start() {
  char source[32];
  std::snprintf(source, sizeof(source), "ROZ%u", os::GetThreadId());
  const std::lock_guard lock(mutex_);
  eventLog_ = os::OpenEventLog(source);
}

void TraceLogger::Stop() {
  for (std::atomic<u8>& level : levels_) level = 0;
  const std::lock_guard lock(mutex_);
  if (eventLog_ == nullptr) return;
  Report();
  os::CloseEventLog(eventLog_);
  eventLog_ = nullptr;
  reportsWhenFull_ = false;
}

void TraceLogger::ApplySettings(const DriverSettings& settings) {
  {
    const std::lock_guard lock(mutex_);
    reportsWhenFull_ = settings.GetValue(kSetting_EmptyLogQueueOnFull) != 0;
  }
  const char* const text = settings.GetText(kText_DebugLogLevels);
  if (text == nullptr) return;
  LogLevels parsed;
  ParseHexBytes(text, parsed.areas);
  for (u32 category = 0; category < kLogCategoryCount; ++category) {
    levels_[category] = parsed.GetCategoryLevel(category);
  }
}

void TraceLogger::Log(u32 fileId, u32 line) {
  const std::lock_guard lock(mutex_);
  if (eventLog_ == nullptr) return;
  if (count_ == kCapacity) {
    if (reportsWhenFull_) {
      Report();
    } else {
      oldest_ = (oldest_ + 1) % kCapacity;
      --count_;
    }
  }
  entries_[(oldest_ + count_) % kCapacity] = {kEntryMarker, kEntryVersion, fileId, line & 0xFFFF};
  ++count_;
}

void TraceLogger::Report() {
  if (count_ == 0) return;
  constexpr u32 kInformation = 4, kCategory = 1, kEventId = 1440;
  // Only a full ring begins elsewhere than at 0.
  std::rotate(entries_, entries_ + oldest_, entries_ + count_);
  os::ReportEvent(eventLog_, kInformation, kCategory, kEventId, "RozInfo", entries_,
                  count_ * u32(sizeof(Entry)));
  oldest_ = count_ = 0;
}

}  // namespace roz
