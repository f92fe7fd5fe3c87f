#pragma once

#include "encode/interface/encode_interface_factory.h"
#include "encode/kex/interface/kex_command.h"
#include "encode/kex/interface/kex_picture_commands.h"

namespace roz {

// H.264 on the KEX engine: sessions that applications feed, and those that encode the display.
// Both have commands, and a version, of their own.
class KexH264Factory : public EncodeInterfaceFactory {
 public:
  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice* device) override;

 private:
  struct Block;  // the command as it comes

  EncodeStatus Run(VideoDevice* device, Block& block, std::span<VideoResource* const> resources);
  EncodeStatus RunOnSession(u32 command, const KexCommandCall& call);

  EncodeStatus AgreeVersion(InterfaceVersion newest, const KexCommandCall& call);
  EncodeStatus CreateSession(VideoDevice* device, const KexCommandInput& input, u32* handle);
  EncodeStatus CreateDisplaySession(VideoDevice* device, u32 parameters, u32* handle);
  EncodeStatus DestroySession(VideoDevice* device, u32 handle);

  AgreedVersion version_;  // whichever of the two was agreed last
  SessionTable<KexOpenSession> sessions_;
  KexOutputReader outputs_;
};

}  // namespace roz
