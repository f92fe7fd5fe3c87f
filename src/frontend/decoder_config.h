#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// Some adapters decode MPEG-2 only in small pictures. Those beyond high definition have a limit of
// their own.
bool IsBeyondMpeg2Limit(const GpuFamilyCaps&, u32 codec, u32 width, u32 height);

// Whether a decoder may be created for pictures of that size.
bool IsDecoderSizeOffered(const GpuFamilyCaps&, u32 codec, u32 width, u32 height);

// The configurations in which applications may open a decoder, as both video interfaces list them.
// Each is a profile of the GPU family; `ids` has a bit for each profile.
Result GetDecoderConfigs(const GpuFamilyCaps&, u32 codec, u32* count, u64* ids);
Result GetDecoderConfig(const GpuFamilyCaps&, u32 profileId, DxvaDecodeConfig* out);

}  // namespace roz
