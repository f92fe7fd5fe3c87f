#include <cstdio>
#include <functional>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "d3d11/device/device_creation.h"
#include "decode/decode_family_traits.h"
#include "platform/os_machine.h"
#include "standin/decoder_block.h"
#include "standin/dx11_host.h"
#include "standin/dx11_player.h"
#include "standin/sample/roads.h"

namespace roz {

bool RunDecode11Road(void*) {
  constexpr u32 kPictures = 5;
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx11Host host(RozDxxCreateDevice, GpuVariant::k130c);
  DecoderBlock block(host.memory, GpuVariant::k130c);
  if (!host.CreateDevice()) return false;
  const DecodeFamilyTraits traits(*host.device->shell->familyCaps);
  host.gpu.SetHandler(traits.GetDecodeEngine(), std::ref(block));

  Dx11Player player(host);
  bool isOk = player.Open();
  u32 changes = 0;
  u8 last = 0;
  for (u32 i = 0; isOk && i < kPictures; ++i) {
    isOk = player.Play(u8(10 + i));
    const u8 shade = *host.GetPixels(player.target);
    changes += shade != last;
    last = shade;
  }
  player.Close();
  host.DestroyDevice();
  std::printf("  %u pictures decoded, %u shown, %zu mistakes\n", block.pictureCount, changes,
              block.mistakes.size());
  return isOk && block.pictureCount == kPictures && changes == kPictures &&
         block.mistakes.empty() && host.openAccessCount == 0 && host.CountObjects() == 0;
}

}  // namespace roz
