#include <cstdio>
#include <cstring>

#include "standin/dx11_window.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

// Whether the picture was copied byte by byte, and with how many passes of the GPU.
struct Copy {
  bool isDone = false, isEqual = false;
  u32 passes = 0;
};

Copy CopyPictureThroughProcessor(Dx11Host& host) {
  constexpr u32 kBgra8 = 87;
  Dx11Resource* const from = host.CreateResource(kBgra8, Dx11Window::kWidth, Dx11Window::kHeight);
  if (from == nullptr) return {};
  const u32 bytes = host.GetPicture(from).GetBytes();
  for (u32 i = 0; i < bytes; ++i) host.GetPixels(from)[i] = u8(i * 7);

  Dx11Window window(host, from);
  const u32 passes = CountPasses(host.gpu);
  const bool isDone = window.Open() && window.Draw();
  const bool isEqual =
      isDone && std::memcmp(host.GetPixels(from), host.GetPixels(window.screen), bytes) == 0;
  window.Close();
  host.engines.FinishAll();
  return {isDone && host.openAccessCount == 0, isEqual, CountPasses(host.gpu) - passes};
}

}  // namespace

// The GPU that runs no shaders leaves another picture than a copy of the host's.
bool RunBlt11Road(void* library) {
  u32 copies = 0, passes = 0;
  const bool isOkOnAll = PlayOnEachGpu([&](u32 variant) {
    bool isOk = true;
    for (const bool leavesToHost : {true, false}) {
      SetAdapterSetting("DX11_1_VpBltMode", leavesToHost ? "2" : nullptr);
      Dx11Host host(FindCreateFunction11(library), GpuVariant(variant));
      if (!host.CreateDevice()) return false;
      const Copy copy = CopyPictureThroughProcessor(host);
      host.DestroyDevice();
      copies += copy.isEqual;
      passes += copy.passes;
      const bool obeys = copy.isEqual == leavesToHost && (copy.passes == 0) == leavesToHost;
      if (copy.isDone && obeys && host.CountObjects() == 0) continue;
      std::printf("  GPU %u failed%s\n", variant, leavesToHost ? ", the host should copy" : "");
      isOk = false;
    }
    return isOk;
  });
  std::printf("  %u variants: the host copied %u times as its setting says, else %u passes drew\n",
              kGpuVariantCount, copies, passes);
  return isOkOnAll;
}

}  // namespace roz
