#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Border colours in GPU memory, to which samplers refer by index. One per device.
class SamplerColorTable : public RootObject {
 public:
  explicit SamplerColorTable(const Gpu&);
  ~SamplerColorTable() override;

  Result Create(VideoDevice* device);  // otherwise the first use does
  void Release(VideoDevice* device);

  void WriteAddress(VideoDevice* device);                             // in every frame's preamble
  void SetColor(VideoDevice* device, u32 index, const u32 color[4]);  // by the GPU, in its turn

 private:
  const bool hasHighRegister_;
  VideoResource* resource_ = nullptr;
};

}  // namespace roz
