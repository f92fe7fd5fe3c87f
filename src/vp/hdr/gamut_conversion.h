#pragma once

#include "core/forward.h"
#include "vp/hdr/matrix_buffer.h"

namespace roz {

enum class GamutTarget : u32 { Bt709, Bt2020 };

// Row by row
struct DisplayGamut {
  f32 xyzToRgb[9];    // of the display
  f32 conversion[9];  // from the display's RGB to the target's
};

// A description without usable primaries counts as BT.709.
DisplayGamut ComputeGamutMatrices(const HdrMetadataRecord& display, GamutTarget);

// The two matrices as kernels read them.
class GamutBuffers {
 public:
  Result Update(VideoDevice*, const HdrMetadataRecord& display, GamutTarget);

  VideoResource* GetXyzToRgb() const { return xyzToRgb_.Get(); }
  VideoResource* GetConversion() const { return conversion_.Get(); }

 private:
  MatrixBuffer xyzToRgb_, conversion_;
};

}  // namespace roz
