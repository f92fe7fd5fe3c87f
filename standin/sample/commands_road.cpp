#include <algorithm>
#include <cstdio>
#include <vector>

#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"
#include "standin/dx9_host.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {

namespace {

// True when exactly these words reached the host, behind the preamble.
bool SendCommands(void* library, GpuVariant variant) {
  constexpr u32 kData[] = {0xD0, 0xD1, 0xD2};
  const std::vector<u32> expected = {0xC0021000, 0xD0, 0xD1,       0xD2, 0xC0017600,
                                     0x240,      7,    0xC0012D00, 3,    2};
  WriteSettings(variant);
  Dx9Host host(FindInitFunctions(library), variant);
  if (!host.CreateDevice()) return false;
  host.submissions.clear();

  VideoDevice* const device = host.device;
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  writer->Begin(100, true);
  writer->WriteNopPacket(device, 0, kData, std::size(kData));
  writer->SetShRegister(device, 0x2E40, 7);
  writer->DrawAuto(device, 3);
  writer->Flush();
  writer->FinishFrame(device);

  bool isOk = host.submissions.size() == 1;
  if (isOk) {
    const std::vector<u32>& words = host.submissions[0].words;
    isOk = words.size() >= expected.size() &&
           std::equal(expected.begin(), expected.end(), words.end() - expected.size());
    std::printf("  GPU %u: %zu words\n", u32(variant), words.size());
  }
  host.DestroyDevice();
  return isOk && host.CountObjects() == 0;
}

}  // namespace

bool RunCommandsRoad(void* library) {
  return SendCommands(library, GpuVariant::k110a) && SendCommands(library, GpuVariant::k130c) &&
         SendCommands(library, GpuVariant::k143b);
}

}  // namespace roz
