#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/resource/video_resource.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

// How a program sees a surface that it samples.
struct TextureView {
  SurfaceFormat format = SurfaceFormat::None;  // None: the surface's own
  u8 channels[4] = {0, 1, 2, 3};               // or kChannelZero, kChannelOne
  u32 addressMode = 2;                         // 6: border
  u32 filter = 0;                              // 1: linear
  u32 numericClass = 0;                        // 1 integer, 2 scaled
  u32 sign = 0;
  const f32* border = nullptr;  // a colour's four channels
  u32 width = 0, height = 0;    // in elements of the surface; 0: all of it
};

enum ImageAccess : u32 { kImageRead = 1, kImageWrite = 2 };

// What the registers of the decoder take a buffer for.
enum DecodeBufferMode : u32 {
  kDecodePicture = 1,  // runs the decoder
  kDecodeFence = 2,
  kDecodeBitstream = 3
};

// One plane of a picture, or a buffer, in GPU memory. It knows its sizes, and the classes of the
// GPU families bind it to the next pass and to the video engines. Whoever sets up the resource
// fills the fields.
class SurfaceBase : public RootObject {
 public:
  // Size, in elements and rows.
  u32 width = 0, height = 0, allocatedHeight = 0;
  u32 bytesPerElement = 0, pitch = 0;
  SurfaceFormat format = SurfaceFormat::None;

  // Layout. The words are the hardware's for the tile mode index and the swizzle mode; 18 and 32
  // mean that there is none.
  u32 tileModeIndex = 18, swizzleMode = 32;
  u32 tileModeWord = 0, swizzleModeWord = 0;
  u32 tilingConfigWord = 0, tileIndex = 0;

  // Place. `cpuAddress` holds while the resource is locked.
  const AllocationHandles* allocation = nullptr;
  u64 baseAddress = 0, offset = 0;
  u32 swizzleValue = 0;
  u8* cpuAddress = nullptr;

  // The view of a resource that this is a plane of, if any.
  SurfacePlanes* ownerView = nullptr;
  PlaneSetKind fieldKind = kFrame;
  VideoResource* GetResource() const;  // or null

  u32 GetWidthInFormat(SurfaceFormat) const;
  u32 GetPitchInFormat(SurfaceFormat) const;
  u32 GetSize() const;            // bytes
  u32 GetAllocationSize() const;  // with the rows that no picture uses
  u64 GetRoom() const;            // bytes to the end of the picture's memory
  u64 GetGpuAddress() const;
  virtual u32 GetTileModeIndex() const { return tileModeIndex; }
  virtual u32 GetSwizzleMode() const { return swizzleMode; }

  // From the picture's measures to those of this plane.
  FloatRect ScaleRectToSurface(const FloatRect&) const;
  FloatRect GetTouchedRect(const FloatRect&) const;  // what belongs to it here, in whole samples
  FloatPoint ScaleSizeToSurface(FloatPoint) const;
  // From elements of the second format (None: its own) to those of the first.
  FloatRect ScaleRectToPlane(const FloatRect&, SurfaceFormat,
                             SurfaceFormat second = SurfaceFormat::None) const;
  // Whether whole elements of four bytes cover the rectangle, in memory as on the picture.
  bool IsRectAlignedForFormat(const FloatRect&) const;

  // For the next pass; `slot` is the program's. A surface that has no GPU family can be measured,
  // not bound.
  virtual Result BindTexture(VideoDevice*, u32 slot, const TextureView& = {});
  virtual void WriteImageDescriptor(VideoDevice*, u32 slot, SurfaceFormat, u32 numberFormat,
                                    const u8 channels[4], u32 access, u32 width, u32 height) {}
  virtual void BindColorTarget(VideoDevice*, u32 target, SurfaceFormat, u32 numberFormat,
                               u32 swap) {}
  virtual void BindTypedBuffer(VideoDevice*, u32 slot, u32 elementBytes, u32 count, u32 offset = 0,
                               bool nullBase = false) {}
  virtual void BindRawBuffer(VideoDevice*, u32 bytes, u32 offset, u32 slot) {}
  virtual void BindVertexConstants(VideoDevice*, u32 bytes, u32 offset) {}
  virtual void BindStructuredBuffer(VideoDevice*, u32 count, u32 dwords) {}
  virtual void BindSwizzledBuffer(VideoDevice*, u32 bytes, u32 offset, u32 slot) {}  // scratch ring
  virtual void SyncSurface(VideoDevice*) {}                                          // after writes

  // For the decoder: an address that its firmware reads, or one in its registers.
  virtual void BindEngineBuffer(VideoDevice*, u32 code, u32 offset) {}
  virtual void BindDecodeBuffer(VideoDevice*, u32 mode, u32 offset, const DecoderParameters*) {}

  // Tells the host of this surface at the next place in the command stream.
  void WritePatchMarker(VideoDevice*, u32 value, u32 type, u32 extra);

 protected:
  // Where the descriptors of the next pass are gathered; null when the device has no place.
  static RegisterProgrammer* GetRegisters(VideoDevice*);
};

}  // namespace roz
