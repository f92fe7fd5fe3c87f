#include <cstdio>
#include <cstring>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/driver_settings.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {

namespace {

constexpr u32 kBgra8 = 87;
constexpr u32 kWidth = 320, kHeight = 180;

bool CopyPictureThroughProcessor(Dx11Host& host, bool leavesToHost) {
  Dx11Resource* const from = host.CreateResource(kBgra8, kWidth, kHeight);
  Dx11Resource* const to = host.CreateResource(kBgra8, kWidth, kHeight);
  if (from == nullptr || to == nullptr) return false;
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
  const bool isDone = host.CallVideo(15, &content, &enumerator) == 0 &&
                      host.CallVideo(23, &create, &processor, 0u) == 0 &&
                      host.CallVideo(52, &createInput, &input, 0u) == 0 &&
                      host.CallVideo(55, &createOutput, &output, 0u) == 0 &&
                      host.CallVideo(47, &processor, &output, 0u, 1u, &stream) == 0;
  const bool isEqual = std::memcmp(host.GetPixels(from), host.GetPixels(to), kWidth * 4) == 0;
  std::printf("  %zu notices of access, picture %s\n", host.accesses.size(),
              isEqual ? "copied by the host" : "drawn by the library");
  host.CallVideo(53, &input);
  host.CallVideo(56, &output);
  host.CallVideo(24, &processor);
  host.CallVideo(16, &enumerator);
  return isDone && isEqual == leavesToHost && host.openAccessCount == 0;
}

}  // namespace

// With the setting the host copies, without it the library draws.
bool RunBltRoad(void* library) {
  bool isOk = true;
  for (const bool leavesToHost : {true, false}) {
    WriteSettings(GpuVariant::k130c, leavesToHost ? "\"DX11_1_VpBltMode\"=dword:00000002\n" : "");
    Dx11Host host(FindCreateFunction11(library), GpuVariant::k130c);
    if (!host.CreateDevice()) return false;
    const bool isDone = CopyPictureThroughProcessor(host, leavesToHost);
    host.DestroyDevice();
    isOk = isOk && isDone && host.CountObjects() == 0;
  }
  return isOk;
}

}  // namespace roz
