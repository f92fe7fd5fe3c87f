/*
 * Plays an application that tears everything down from inside a callback. It makes a device and a
 * channel, gets a context and an event through numbered extension calls, and hands over `End` with
 * itself as the argument. `End` gives back the channel before the device that made it, and closes
 * the library last. The road holds if call 0xA0005 returns 0 and neither the device nor a counted
 * object is left by then.
 */
#include <dlfcn.h>

#include <algorithm>
#include <initializer_list>

#include "frontend/video_guids.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

struct Application {
  u32 Call(u32 function, std::initializer_list<u32> arguments) {
    u32 block[16] = {};
    // `block[0]` is kept for the result, so at most 15 arguments fit.
    std::ranges::copy(arguments, block + 1);
    DecoderExtension11 call = {.function = function, .out = block, .outBytes = sizeof(block)};
    return host.CallVideo(10, &channel, &call) == 0 ? block[0] : ~0u;
  }
  [[gnu::stdcall]] static void End(void*, u32, void* self) {
    Application& application = *static_cast<Application*>(self);
    application.host.CallVideo(9, &application.channel);
    application.host.DestroyDevice();
    dlclose(application.library);
  }

  // Stands before `host`, whose initializer reads it: members are initialized in order of
  // declaration.
  void* library;
  Dx11Host host{FindCreateFunction11(library), GpuVariant::k130c};
  HostObject11 channel;
};

}  // namespace

bool RunUnloadInCallRoad(void* library) {
  Application application{library};
  const DecoderCreate11 create = {.description = {kComputeGuid, 0, 0, 0}};
  if (!application.host.CreateDevice() ||
      application.host.CallVideo(8, &create, &application.channel, 0u) != 0) {
    return false;
  }
  constexpr u32 kComplete = 0;
  u32 device = 0;
  application.Call(0x20000, {1, 4, 0, 1, 0, u32(&device), 0});
  const u32 context = application.Call(0x40000, {0, 1, u32(&device), 0, 0, 0});
  const u32 event = application.Call(0xA0002, {context, 0});
  application.Call(0xA0006, {event, kComplete, u32(&Application::End), u32(&application), 0});
  return application.Call(0xA0005, {event, kComplete}) == 0 && application.host.device == nullptr &&
         application.host.CountObjects() == 0;
}

}  // namespace roz
