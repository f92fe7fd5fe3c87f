#pragma once

namespace roz {

// The roads of the sample session. Each gets the loaded library and says whether all went as a
// host expects; it prints what the stand-ins saw.

// The library answers its host's first call.
bool RunAttachRoad(void* library);

// The command dispatcher answers levels and clocks for a stream, and refuses wrong calls.
bool RunDispatcherRoad(void* library);

// Every GPU variant gets a Direct3D 9 device with resources of each format, and leaves nothing.
bool RunDeviceRoad(void* library);

// A Direct3D 9 host shows pictures on the display's overlay plane.
bool RunOverlayRoad(void* library);

// A Direct3D 9 application scales a video to the screen, with each processor that a GPU offers.
bool RunBlt9Road(void* library);

// On all GPUs, a Direct3D 11 video processor draws a picture, or leaves the copy to the host where
// a setting says so.
bool RunBlt11Road(void* library);

// A Direct3D 9 application decodes a few pictures with each decoder that a GPU offers, on all GPUs.
bool RunDecode9Road(void* library);

// The same with Direct3D 11.
bool RunDecode11Road(void* library);

// An application encodes a few pictures as H.264, on all GPUs that can.
bool RunEncodeRoad(void* library);

// Programs end well that close their device and decoder only in the destructors of global objects,
// also where they forked in between, and where the system refuses them threads.
bool RunExitRoad(void* library);

// An application closes its encoder in the callback that tells of a picture, and the host unloads
// the library before that returns.
bool RunUnloadRoad(void* library);

// An application destroys its device in the callback of a compute event, inside a call to that
// device, and the host unloads the library before that returns.
bool RunUnloadInCallRoad(void* library);

}  // namespace roz
