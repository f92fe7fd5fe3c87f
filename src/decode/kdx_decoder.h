#pragma once

#include "core/root_object.h"

namespace roz {

class KdxDecoder : public RootObject {
 public:
  u32 GetFrameNumber() const;
};  // not owned by its stream, which does the rest

}  // namespace roz
