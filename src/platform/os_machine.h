#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/os.h"

namespace roz {

// The machine that platform/os tells of; tests set it, the sample program too.
struct Machine {
  std::map<std::string, std::vector<os::RegistryValue>> registry = {};  // by path
  std::vector<os::Display> displays = {};
  std::map<std::string, std::map<std::string, void*>> libraries = {};  // functions by name
  std::string imagePath = "C:\\host.exe", packageName = {}, parentExecutable = {},
              temporaryFolder = "/tmp/";
  u32 versionMajor = 10, versionMinor = 0;
  bool isWow64 = false, isCompositionEnabled = true;
  os::PowerStatus power = {};
  u64 addedMs = 0;  // to the clock
  struct Event {
    u32 type, category, eventId;
    std::string text;
  };
  std::vector<Event> events = {};  // of the event log
};

Machine& GetMachine();

}  // namespace roz
