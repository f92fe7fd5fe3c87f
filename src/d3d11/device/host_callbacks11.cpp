#include "d3d11/device/host_callbacks11.h"

#include <cstring>

namespace roz {
namespace {

HostCallbacks11 captured = {};

}  // namespace

const HostCallbacks11& GetHostCallbacks11() { return captured; }

bool HasRequiredCallbacks(const HostCallbacks11& host) {
  const void* entries[20];
  std::memcpy(entries, &host, sizeof(entries));
  for (const void* entry : entries) {
    if (entry == nullptr) return false;
  }
  return true;
}

void CaptureHostCallbacks(const HostCallbacks11& host) {
  HostCallbacks11 merged = host;  // others may be calling through the captured ones
  // These stay when a later host leaves them out.
  const auto keep = [&](auto entry) {
    if (merged.*entry == nullptr) merged.*entry = captured.*entry;
  };
  keep(&HostCallbacks11::querySpace);
  keep(&HostCallbacks11::setContextState);
  keep(&HostCallbacks11::createSync);
  keep(&HostCallbacks11::signalSync);
  keep(&HostCallbacks11::waitSync);
  keep(&HostCallbacks11::destroySync);
  keep(&HostCallbacks11::registerEngineId);
  keep(&HostCallbacks11::releaseEngineId);
  keep(&HostCallbacks11::setPendingEntries);
  captured = merged;
}

}  // namespace roz
