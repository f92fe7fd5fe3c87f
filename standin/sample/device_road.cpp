#include <cstdio>

#include "d3d9/resource/d3d_format.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

constexpr u32 kFormats[] = {20,
                            21,
                            22,
                            23,
                            24,
                            25,
                            31,
                            32,
                            35,
                            113,
                            115,
                            116,
                            150,
                            151,
                            152,
                            153,
                            154,
                            155,
                            156,
                            MakeFourCc("NV12"),
                            MakeFourCc("P010"),
                            MakeFourCc("YV12"),
                            MakeFourCc("YUY2"),
                            MakeFourCc("UYVY"),
                            MakeFourCc("AYUV")};

bool MakeResource(Dx9Host& host, u32 format) {
  const u32 handle = host.CreateResource(format, 64, 32, 0);
  if (handle == 0) std::printf("  format %u failed\n", format);
  host.DestroyResource(handle);
  return handle != 0;
}

bool UseDevice(void* library, GpuVariant variant) {
  Dx9Host host(FindInitFunctions(library), variant);
  bool isOk = host.CreateDevice();
  if (isOk) {
    const u32 objects = host.CountObjects();
    for (const u32 format : kFormats) isOk = MakeResource(host, format) && isOk;
    isOk = isOk && host.CountObjects() == objects;
    host.DestroyDevice();
  }
  if (host.CountObjects() != 0) std::printf("  %u objects are left\n", host.CountObjects());
  return isOk && host.CountObjects() == 0;
}

}  // namespace

bool RunDeviceRoad(void* library) {
  u32 count = 0;
  const bool isOkOnAll = PlayOnEachGpu([&](u32 variant) {
    const bool isUsed = UseDevice(library, GpuVariant(variant));
    count += isUsed;
    if (!isUsed) std::printf("  variant %u failed\n", variant);
    return isUsed;
  });
  std::printf("  %u variants, %zu formats of resources\n", count, std::size(kFormats));
  return isOkOnAll;
}

}  // namespace roz
