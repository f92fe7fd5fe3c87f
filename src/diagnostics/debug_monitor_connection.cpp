#include "diagnostics/debug_monitor_connection.h"

#include "core/first_form.h"

namespace roz {

std::unique_ptr<DebugMonitorConnection> DebugMonitorConnection::Create(u32 address, u16 port,
                                                                       u32 messageType) {
  ROZ_FIRST_FORM();
  return nullptr;
}

Result DebugMonitorConnection::SendScrambled(const void* data, u32 bytes) {
  ROZ_FIRST_FORM();
  return kResultFailed;
}

}  // namespace roz
