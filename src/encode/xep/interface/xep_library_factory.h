#pragma once

#include "encode/interface/encode_interface_factory.h"

namespace roz {

// Hands the application the library that speaks to the newer encoders' firmware. The application
// owns what it gets.
class XepLibraryFactory : public EncodeInterfaceFactory {
 public:
  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice*) override {}
};

}  // namespace roz
