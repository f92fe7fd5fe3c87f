#pragma once

#include <vector>

#include "encode/interface/encode_interface_factory.h"
#include "encode/interface/external_encoder_bridge.h"

namespace roz {

EncodeStatus ExternalStatusToResult(Result result);

// The interface of the separately loaded encoder library: it finds the engines here, and opens a
// bridge to one of them for each of its sessions.
class ExternalEncoderFactory : public EncodeInterfaceFactory {
 public:
  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice* device) override;

 private:
  EncodeStatus CreateSession(VideoDevice* device,
                             const ExternalEncoderBridge::Parameters& parameters, u32* handle);

  SessionTable<ExternalEncoderBridge> sessions_;
  std::vector<void*> libraries_;  // that the application has loaded here
};

}  // namespace roz
