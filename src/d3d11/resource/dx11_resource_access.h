#pragma once

#include "core/device/resource_access.h"

namespace roz {

// Tells the host before and after the library's work which of its resources that uses.
class Dx11ResourceAccess : public ResourceAccess {
 public:
  Result BeginAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                     u32 count) override;
  Result EndAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                   u32 count) override;
};

}  // namespace roz
