#include <dlfcn.h>

#include <cstdio>

#include "platform/os_machine.h"
#include "standin/dx9_player.h"
#include "standin/sample/roads.h"

namespace roz {
namespace {

bool DecodePictures(Dx9Host::InitFunctions init, GpuVariant variant) {
  constexpr u32 kPictures = 5;
  Dx9Host host(init, variant);
  if (!host.CreateDevice()) return false;
  Dx9Player player(host);
  bool isOk = player.Open();
  u32 changes = 0;
  u8 last = 0;
  for (u32 i = 0; isOk && i < kPictures; ++i) {
    isOk = player.Play(u8(10 + i));
    changes += player.GetShade() != last;
    last = player.GetShade();
  }
  player.Close();
  host.DestroyDevice();
  std::printf("  GPU %u: %u pictures decoded, %u shown, %zu mistakes\n", u32(variant),
              player.block.pictureCount, changes, player.block.mistakes.size());
  return isOk && changes == kPictures && player.block.sessions.empty() &&
         player.block.mistakes.empty() && host.CountObjects() == 0;
}

}  // namespace

bool RunDecode9Road(void* library) {
  const auto loaded = reinterpret_cast<Dx9Host::InitFunctions>(dlsym(library, "mmdllInitUMDFuncs"));
  if (loaded == nullptr) return false;
  bool isOk = true;
  for (const GpuVariant variant : {GpuVariant::k120a, GpuVariant::k130c, GpuVariant::k143b}) {
    isOk = DecodePictures(loaded, variant) && isOk;
  }
  return isOk;
}

}  // namespace roz
