#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// The bytes of one buffer that an application handed over for decoding.
struct CompressedBuffer {
  ResourceFormat kind = ResourceFormat::Invalid;
  const u8* data = nullptr;
  u32 size = 0;
};

// Fails when the view is null, has no data or reaches past the end of its resource.
Result ReadCompressedBuffer(const DecodeBufferView* view, CompressedBuffer* out);

}  // namespace roz
