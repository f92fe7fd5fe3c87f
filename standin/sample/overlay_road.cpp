#include <algorithm>
#include <cstdio>

#include "standin/dx9_host.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

constexpr u32 kCreate = 85, kUpdate = 86, kFlip = 87, kDestroy = 90;
constexpr u32 kXrgb8888 = 22, kWidth = 320, kHeight = 180;

// Three pictures on the display's overlay plane, the second at another place.
bool ShowPictures(Dx9Host& host) {
  const u32 picture = host.CreateResource(kXrgb8888, kWidth, kHeight, kResourceOverlay);
  if (picture == 0) return false;
  const HostRect source = {0, 0, i32(kWidth), i32(kHeight)};
  D3DDDIARG_CREATEOVERLAY create = {
      .info = {.hostResource = picture, .target = source, .source = source}};
  if (host.Call(kCreate, &create) != 0) return false;

  D3DDDIARG_UPDATEOVERLAY update = {create.overlay, create.info};
  update.info.target = {100, 50, 420, 230};
  const D3DDDIARG_FLIPOVERLAY flip = {create.overlay, picture};
  const D3DDDIARG_DESTROYOVERLAY destroy = {create.overlay};
  const bool isShown = host.Call(kUpdate, &update) == 0 && host.Call(kFlip, &flip) == 0;
  return host.Call(kDestroy, &destroy) == 0 && isShown;
}

}  // namespace

bool RunOverlayRoad(void* library) {
  const std::jthread engines = StartEngines();
  Dx9Host host(FindInitFunctions(library), GpuVariant::k130c);
  if (!host.CreateDevice()) return false;
  const bool isOk = ShowPictures(host);
  host.DestroyDevice();

  using Call = Dx9Host::OverlayCall;
  constexpr Call::Kind kExpected[] = {Call::kCreate, Call::kUpdate, Call::kFlip, Call::kDestroy};
  constexpr const char* kNames[] = {"created", "updated", "flipped", "destroyed"};  // by kind
  std::printf("  the overlay was");
  for (const Call& call : host.overlayCalls) std::printf(" %s", kNames[call.kind]);
  std::printf("\n");
  const bool isInOrder = std::ranges::equal(host.overlayCalls, kExpected, {}, &Call::kind);
  return isOk && isInOrder && host.CountObjects() == 0;
}

}  // namespace roz
