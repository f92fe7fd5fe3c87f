#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/resource/video_resource.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

struct TextureView {
  SurfaceFormat format = SurfaceFormat::None /*its own*/;
  u8 channels[4] = {0, 1, 2, 3};  // 4 zero, 5 one
  u32 addressMode = 2 /*6 border*/, filter = 0 /*1 linear*/,
      numericClass = 0 /*1 integer, 2 scaled*/, sign = 0, border = 0, width = 0, height = 0;
};

// One plane or buffer; `slot` is the program's.
class SurfaceBase : public RootObject {
 public:
  u32 width = 0, height = 0, allocatedHeight = 0, bytesPerElement = 0, pitch = 0;  // elements
  u32 swizzleValue = 0, tileModeIndex = 18, swizzleMode = 32, tileModeWord = 0, swizzleModeWord = 0;
  u32 tilingConfigWord = 0, tileIndex = 0;
  SurfaceFormat format = SurfaceFormat::None;
  const AllocationHandles* allocation = nullptr;
  u64 baseAddress = 0, offset = 0;
  u8* cpuAddress = nullptr;
  SurfacePlanes* ownerView = nullptr;
  PlaneSetKind fieldKind = kFrame;
  VideoResource* GetResource() const;  // or null
  u32 GetWidthInFormat(SurfaceFormat) const;
  u32 GetPitchInFormat(SurfaceFormat) const;
  u32 GetSize() const;
  u32 GetAllocationSize() const;
  u64 GetGpuAddress() const;
  u32 GetTileModeIndex() const;
  u32 GetSwizzleMode() const;
  FloatRect ScaleRectToSurface(const FloatRect&) const;
  FloatPoint ScaleSizeToSurface(FloatPoint) const;
  bool IsRectAlignedForFormat(const FloatRect&) const;
  FloatRect ScaleRectToPlane(const FloatRect&, SurfaceFormat,
                             SurfaceFormat second = SurfaceFormat::None) const;
  virtual Result BindTexture(VideoDevice*, u32 slot, const TextureView& = {});
  virtual void WriteImageDescriptor(VideoDevice*, u32 slot, SurfaceFormat, u32 numberFormat,
                                    const u8 channels[4], u32 stage /*1 read, 2 write*/, u32 width,
                                    u32 height);
  virtual void BindColorTarget(VideoDevice*, u32 target, SurfaceFormat, u32 numberFormat, u32 swap);
  virtual void BindTypedBuffer(VideoDevice*, u32 slot, u32 elementBytes, u32 count, u32 offset = 0,
                               bool nullBase = false);

  virtual void BindRawBuffer(VideoDevice*, u32 bytes, u32 offset, u32 slot);
  virtual void BindVertexConstants(VideoDevice*, u32 bytes, u32 offset);
  virtual void BindStructuredBuffer(VideoDevice*, u32 count, u32 dwords);
  virtual void BindSwizzledBuffer(VideoDevice*, u32 bytes, u32 offset, u32 slot);  // scratch ring
  virtual void BindEngineBuffer(VideoDevice*, u32 code, u32 offset);
  virtual void BindDecodeBuffer(VideoDevice*, u32 mode, u32 offset, const DecoderParameters*);
  virtual void SyncSurface(VideoDevice*);  // after writes
  void WritePatchMarker(VideoDevice*, u32 value, u32 type, u32 extra);
};

}  // namespace roz
