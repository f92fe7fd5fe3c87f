#pragma once

namespace roz {

class RbspBitWriter;
struct VuiAspectRatio;
struct VuiChromaLocation;
struct VuiOverscan;
struct VuiVideoSignal;

// What the usability information of H.264 and HEVC begins with: how the picture is to be shown.
void PutVuiDescription(RbspBitWriter& bits, const VuiAspectRatio& aspectRatio,
                       const VuiOverscan& overscan, const VuiVideoSignal& signal,
                       const VuiChromaLocation& chromaLocation);

}  // namespace roz
