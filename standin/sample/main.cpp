// A host that loads the library and drives it through its exported functions, one road after the
// other. Prints what the stand-ins saw, then "ROAD: ok" or "ROAD: FAILED" for each. A number behind
// the library's path moves the stack by so many bytes.

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "standin/complaints.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

struct Road {
  const char* name;
  bool (*run)(void* library);
};

constexpr Road kRoads[] = {
    {"attach", RunAttachRoad},       {"dispatcher", RunDispatcherRoad},
    {"d3d9 device", RunDeviceRoad},  {"overlay", RunOverlayRoad},
    {"d3d9 blt", RunBlt9Road},       {"d3d11 blt", RunBlt11Road},
    {"d3d9 decode", RunDecode9Road}, {"d3d11 decode", RunDecode11Road},
    {"encode", RunEncodeRoad},       {"exit", RunExitRoad},
};

bool RunRoad(const Road& road, const char* path) {
  void* const library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  if (library == nullptr) {
    std::fprintf(stderr, "%s\n", dlerror());
    return false;
  }
  const bool isOk = road.run(library);
  dlclose(library);
  void* const stillThere = dlopen(path, RTLD_NOW | RTLD_NOLOAD);
  const std::vector<std::string> complaints = TakeComplaints();
  for (const std::string& complaint : complaints) std::printf("  %s\n", complaint.c_str());
  return isOk && stillThere == nullptr && complaints.empty();
}

[[gnu::regparm(1)]] int RunRoads(const char* path) {
  bool isOk = true;
  for (const Road& road : kRoads) {
    const bool ran = RunRoad(road, path);
    std::printf("%s: %s\n", road.name, ran ? "ok" : "FAILED");
    isOk = isOk && ran;
  }
  return isOk ? 0 : 1;
}

// Compilers of today keep the stack aligned to 16 bytes, those of many programs to 4.
int RunRoadsOffBy(u32 bytes, const char* path) {
  int result;
  asm volatile(
      "movl %%esp, %%ebx\n\t"
      "andl $-16, %%esp\n\t"
      "subl %[bytes], %%esp\n\t"
      "call *%[function]\n\t"
      "movl %%ebx, %%esp"
      : "=a"(result)
      : "a"(path), [bytes] "S"(bytes), [function] "D"(&RunRoads)
      : "ebx", "ecx", "edx", "cc", "memory");
  return result;
}

}  // namespace
}  // namespace roz

int main(int argc, char** argv) {
  if (argc != 2 && argc != 3) {
    std::fprintf(stderr, "usage: %s LIBRARY [BYTES]\n", argv[0]);
    return 2;
  }
  const int result = roz::RunRoadsOffBy(argc == 3 ? std::atoi(argv[2]) : 0, argv[1]);
  roz::RemoveSettings();
  return result;
}
