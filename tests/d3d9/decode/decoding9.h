#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "d3d9/device/host_boundary.h"
#include "standin/dx9_player.h"
#include "standin/machine.h"

namespace roz {

// A host with its application. In the end nothing of the decoder's may be left, and the decoder
// block must have had no complaint.
struct Decoding9 {
  explicit Decoding9(GpuVariant variant = GpuVariant::k130c) : host(MakeHost(), variant) {
    EXPECT_TRUE(host.CreateDevice());
    player = std::make_unique<Dx9Player>(host);
  }
  ~Decoding9() {
    player->Close();
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
    EXPECT_TRUE(player->block.sessions.empty());
    EXPECT_EQ(player->block.mistakes, std::vector<std::string>());
  }

  void Set(SettingId id, u32 value) { host.shell->settings->values[id] = value; }

  Dx9Host host;
  std::unique_ptr<Dx9Player> player;

 private:
  static Dx9Host::InitFunctions MakeHost() {
    GetMachine().registry[kAdapterRegistryPath] = {};
    return mmdllInitUMDFuncs;
  }
};

}  // namespace roz
