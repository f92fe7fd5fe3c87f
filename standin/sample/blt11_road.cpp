#include <cstdio>
#include <cstring>

#include "platform/host/d3d11_video_ddi.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

constexpr u32 kBgra8 = 87;
constexpr u32 kWidth = 320, kHeight = 180;

// Whether the picture was copied byte by byte, and with how many passes of the GPU.
struct Copy {
  bool isDone = false, isEqual = false;
  u32 passes = 0;
};

Copy CopyPictureThroughProcessor(Dx11Host& host) {
  Dx11Resource* const from = host.CreateResource(kBgra8, kWidth, kHeight);
  Dx11Resource* const to = host.CreateResource(kBgra8, kWidth, kHeight);
  if (from == nullptr || to == nullptr) return {};
  const u32 bytes = host.GetPicture(from).GetBytes();
  for (u32 i = 0; i < bytes; ++i) host.GetPixels(from)[i] = u8(i * 7);

  const ContentDescription11 content = {.inputRate = {60, 1},
                                        .inputWidth = kWidth,
                                        .inputHeight = kHeight,
                                        .outputRate = {60, 1},
                                        .outputWidth = kWidth,
                                        .outputHeight = kHeight};
  HostObject11 enumerator, processor, input, output;
  const ProcessorCreate11 create = {&enumerator, 0};
  const InputViewCreate11 createInput = {.resource = from, .enumerator = &enumerator};
  const OutputViewCreate11 createOutput = {.resource = to, .enumerator = &enumerator};
  const BltStream11 stream = {.isEnabled = 1, .input = &input};
  const u32 passes = CountPasses(host.gpu);
  const bool isDone = host.CallVideo(15, &content, &enumerator) == 0 &&
                      host.CallVideo(23, &create, &processor, 0u) == 0 &&
                      host.CallVideo(52, &createInput, &input, 0u) == 0 &&
                      host.CallVideo(55, &createOutput, &output, 0u) == 0 &&
                      host.CallVideo(47, &processor, &output, 0u, 1u, &stream) == 0;
  const bool isEqual = std::memcmp(host.GetPixels(from), host.GetPixels(to), kWidth * 4) == 0;
  host.CallVideo(53, &input);
  host.CallVideo(56, &output);
  host.CallVideo(24, &processor);
  host.CallVideo(16, &enumerator);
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
