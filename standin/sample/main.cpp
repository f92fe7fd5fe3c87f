// A host that loads the library and drives it through its exported functions, one road after the
// other. Prints what the stand-ins saw, then "ROAD: ok" or "ROAD: FAILED" for each.

#include <dlfcn.h>

#include <cstdio>
#include <string>

#include "standin/complaints.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

struct Road {
  const char* name;
  bool (*run)(void* library);
  bool unloads = false;  // by itself, while a thread must return through the library: that stays
};

constexpr Road kRoads[] = {
    {"attach", RunAttachRoad},       {"dispatcher", RunDispatcherRoad},
    {"d3d9 device", RunDeviceRoad},  {"overlay", RunOverlayRoad},
    {"d3d9 blt", RunBlt9Road},       {"d3d11 blt", RunBlt11Road},
    {"d3d9 decode", RunDecode9Road}, {"d3d11 decode", RunDecode11Road},
    {"encode", RunEncodeRoad},       {"exit", RunExitRoad},
    {"unload", RunUnloadRoad, true}, {"unload in a call", RunUnloadInCallRoad, true},
};

bool RunRoad(const Road& road, const char* path) {
  void* const library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  if (library == nullptr) {
    std::fprintf(stderr, "%s\n", dlerror());
    return false;
  }
  const bool isOk = road.run(library);
  if (!road.unloads) dlclose(library);
  void* const stillThere = dlopen(path, RTLD_NOW | RTLD_NOLOAD);
  const std::vector<std::string> complaints = TakeComplaints();
  for (const std::string& complaint : complaints) std::printf("  %s\n", complaint.c_str());
  return isOk && (stillThere != nullptr) == road.unloads && complaints.empty();
}

}  // namespace

}  // namespace roz

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s LIBRARY\n", argv[0]);
    return 2;
  }
  bool isOk = true;
  for (const roz::Road& road : roz::kRoads) {
    // What stays must not help the next one.
    const std::string path = road.unloads ? roz::CopyLibrary(argv[1], road.name) : argv[1];
    const bool ran = roz::RunRoad(road, path.c_str());
    std::printf("%s: %s\n", road.name, ran ? "ok" : "FAILED");
    isOk = isOk && ran;
  }
  roz::RemoveSessionFolder();
  return isOk ? 0 : 1;
}
