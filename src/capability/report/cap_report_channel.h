#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "capability/report/state_record.h"
#include "core/root_object.h"
#include "diagnostics/debug_monitor_connection.h"

namespace roz {

// The way from a capability core to a monitor program on this or another machine. Sends a state
// only when it differs from the last one.
class CapReportChannel : public RootObject {
 public:
  explicit CapReportChannel(std::unique_ptr<DebugMonitorConnection> connectionOrNull);

  // The reason is null or carries the marker of names, ROZ_TWEAK. An unchanged state is a success.
  Result SendStateRecord(const StateRecord& record, const char* reason);

 private:
  std::mutex mutex_;
  std::unique_ptr<DebugMonitorConnection> connection_;
  StateRecord lastRecord_;
  bool hasSent_ = false;
};

// The address as settings store it: its first octet in the lowest byte. Without a connection the
// channel exists all the same, and its reports fail.
std::unique_ptr<CapReportChannel> CreateCapReportChannel(u32 address);

// The whole report, on one line.
std::string CapStateReport(const StateRecord& record, const char* reason);

const char* GetCodecName(u32 code);

}  // namespace roz
