#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class SamplerColorTable : public RootObject {
 public:
  Result Create(VideoDevice*);
  void Release(VideoDevice*);
  void WriteAddress(VideoDevice*);
  void SetColor(VideoDevice*, u32 index, const u32 color[4]);
};  // WriteAddress: in every frame's preamble

}  // namespace roz
