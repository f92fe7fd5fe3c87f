#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"

namespace roz {

struct DecodeCreateRequest {
  u32 width = 0, height = 0;
  ResourceFormat format = {};
  u32 rates[4] = {}, codec = 0, zero[3] = {}, configuration[12] = {};
  u16 tail[2] = {};
};

struct DecodeBufferList {
  u32 count = 0;
  DecodeBufferView* const* buffers = nullptr;
};

}  // namespace roz
