#pragma once

#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

enum class DescriptorList : u32;
struct BufferDescriptor;

// A surface as the GPUs have it: it describes itself to programs, programs itself as a colour
// target and into the decoder's registers, in the form that its GPU understands.
class FamilySurface : public SurfaceBase {
 public:
  explicit FamilySurface(const Gpu& gpu) : form_(gpu.surfaces) {}

  // The older GPUs have tile modes, the later ones swizzle modes.
  u32 GetTileModeIndex() const override;
  u32 GetSwizzleMode() const override;

  void WriteImageDescriptor(VideoDevice* device, u32 slot, SurfaceFormat viewFormat,
                            u32 numberFormat, const u8 channels[4], u32 access, u32 viewWidth,
                            u32 viewHeight) override;
  void BindTypedBuffer(VideoDevice* device, u32 slot, u32 elementBytes, u32 count, u32 byteOffset,
                       bool nullBase) override;
  void BindRawBuffer(VideoDevice* device, u32 bytes, u32 byteOffset, u32 slot) override;
  void BindVertexConstants(VideoDevice* device, u32 bytes, u32 byteOffset) override;
  void BindStructuredBuffer(VideoDevice* device, u32 count, u32 dwords) override;
  void BindSwizzledBuffer(VideoDevice* device, u32 bytes, u32 byteOffset, u32 slot) override;
  void SyncSurface(VideoDevice* device) override;

  // In color_target.cpp.
  void BindColorTarget(VideoDevice* device, u32 target, SurfaceFormat viewFormat, u32 numberFormat,
                       u32 swap) override;

  // In decode_binding.cpp.
  void BindEngineBuffer(VideoDevice* device, u32 code, u32 byteOffset) override;
  void BindDecodeBuffer(VideoDevice* device, u32 mode, u32 byteOffset,
                        const DecoderParameters* parameters) override;

 private:
  bool HasSwizzleModes() const { return form_.generation != SurfaceGeneration::k110; }
  void StoreBuffer(VideoDevice* device, DescriptorList list, u32 slot, u32 byteOffset,
                   const BufferForm& form, BufferDescriptor descriptor, u64 bytes) const;

  const SurfaceForm& form_;
};

}  // namespace roz
