#include "d3d9/device/host_boundary.h"

#include <gtest/gtest.h>

#include <cstring>

namespace roz {
namespace {

u32 CreateOne(HostDevice, HostAllocationBlock*) { return 1; }
u32 CreateTwo(HostDevice, HostAllocationBlock*) { return 2; }
u32 FlipSeven(HostDevice, void*) { return 7; }
u32 SignalFence(HostDevice, u32, u32, const u32*) { return 0; }
u32 DestroyContext(HostDevice, u32) { return 0; }
u32 SendEscape(HostDevice, HostEscapeBlock*) { return 0; }

LibraryFunctions9 Exchange(HostCallbacks9& host) {
  LibraryFunctions9 library = {.size = sizeof(library)};
  mmdllInitUMDFuncs(&host, &library);
  return library;
}

TEST(HostBoundary, KeepsWhatALaterCallLeavesOut) {
  HostCallbacks9 host = {};
  host.createResource = CreateOne;
  host.escape = SendEscape;
  Exchange(host);
  HostCallbacks9 second = {};
  Exchange(second);
  EXPECT_EQ(GetHostCallbacks().createResource, CreateOne);
  EXPECT_EQ(GetHostCallbacks().escape, nullptr);  // one of those that are always taken over

  second.createResource = CreateTwo;
  Exchange(second);
  EXPECT_EQ(GetHostCallbacks().createResource, CreateTwo);
}

TEST(HostBoundary, TakesFenceSignalsOnlyWithContexts) {
  HostCallbacks9 host = {};
  host.destroyEngineContext = DestroyContext;
  Exchange(host);
  HostCallbacks9 withoutContexts = {};
  withoutContexts.signalFence = SignalFence;
  Exchange(withoutContexts);
  EXPECT_EQ(GetHostCallbacks().signalFence, nullptr);
}

TEST(HostBoundary, OverlayCallsGoThroughTheLibrary) {
  HostCallbacks9 host = {};
  host.flipOverlay = FlipSeven;
  for (u32 call = 0; call < 2; ++call) {  // the second time the table holds the forwarder
    Exchange(host);
    ASSERT_NE(host.flipOverlay, FlipSeven);
    EXPECT_EQ(host.flipOverlay(0, nullptr), 7u);
  }
  EXPECT_EQ(host.createOverlay, nullptr);
}

TEST(HostBoundary, FillsTheTableAsFarAsThereIsRoom) {
  for (const u32 room : {200u, 112u, 64u, 4u, 3u, 0u}) {
    u32 words[50];
    std::memset(words, 0xCC, sizeof(words));
    words[0] = room;
    HostCallbacks9 host = {};
    mmdllInitUMDFuncs(&host, reinterpret_cast<LibraryFunctions9*>(words));

    const u32 written = std::min(room, 112u) / 4;
    EXPECT_EQ(words[0], room >= 4 ? 112u : words[0] & 0xFF) << room;
    for (u32 i = 1; i < std::size(words); ++i) {
      EXPECT_EQ(words[i] != 0xCCCCCCCC, i < written) << room << " word " << i;
    }
  }
}

TEST(HostBoundary, IgnoresMissingTables) {
  HostCallbacks9 host = {};
  mmdllInitUMDFuncs(&host, nullptr);
  LibraryFunctions9 library = {.size = sizeof(library)};
  mmdllInitUMDFuncs(nullptr, &library);
  EXPECT_EQ(library.createDeviceShell, nullptr);
}

}  // namespace
}  // namespace roz
