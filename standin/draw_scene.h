#pragma once

#include <string>
#include <vector>

#include "core/float_rect.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {

// A surface that notes what is done with it. Its name is one letter.
//
//   0Y.1:0444/f1   texture 0 is Y in format 1, with these channels and this filter
//   0Y.1/0x240     only 240 rows of it are seen
//   >1C.7.0        target 1 is C in format 7 with number format 0; s: red and blue exchanged
//   c0A.4096       constants 0: so many bytes of A
//   b10Q.4x100     buffer slot 10: 100 elements of 4 bytes
//   ~C             synchronised
class RecordingSurface : public SurfaceBase {
 public:
  RecordingSurface(std::string& log, char name, u32 width, u32 height, SurfaceFormat);

  Result BindTexture(VideoDevice*, u32 slot, const TextureView&) override;
  void BindColorTarget(VideoDevice*, u32 target, SurfaceFormat, u32 numberFormat,
                       u32 swap) override;
  void BindTypedBuffer(VideoDevice*, u32 slot, u32 elementBytes, u32 count, u32 offset,
                       bool nullBase) override;
  void BindRawBuffer(VideoDevice*, u32 bytes, u32 offset, u32 slot) override;
  void SyncSurface(VideoDevice*) override;

 private:
  void Note(const std::string&);

  std::string& log_;
  const char name_;
};

// A device with a shader engine, and the pictures of a video.
struct DrawScene {
  explicit DrawScene(GpuVariant = GpuVariant::k120a);
  ~DrawScene();

  struct Device : FakeVideoDevice {
    explicit Device(GpuVariant);
    std::unique_ptr<DeviceContext> CreateContext(EngineKind) override;
    std::vector<u32> jobTags;  // bits of the last frame
  } device;
  std::string log;

  // 1920 x 1080, luma and chroma; the same in one plane, two bytes for each pixel; RGB of 1280 x
  // 720; one value for each four by four pixels.
  RecordingSurface luma{log, 'Y', 1920, 1080, SurfaceFormat::R8};
  RecordingSurface chroma{log, 'C', 960, 540, SurfaceFormat::RG8};
  RecordingSurface u{log, 'U', 960, 540, SurfaceFormat::R8};
  RecordingSurface v{log, 'V', 960, 540, SurfaceFormat::R8};
  RecordingSurface packed{log, 'P', 1920, 1080, SurfaceFormat::RG8};
  RecordingSurface rgb{log, 'R', 1280, 720, SurfaceFormat::RGBA8};
  RecordingSurface weights{log, 'W', 128, 2, SurfaceFormat::RGBA32F};
  RecordingSurface table{log, 'T', 256, 1, SurfaceFormat::R32F};
  RecordingSurface first{log, 'A', 480, 270, SurfaceFormat::RGBA32F};
  RecordingSurface second{log, 'B', 480, 270, SurfaceFormat::RGBA32F};

  // Constants of the last draw: from a register on, `count` floats.
  std::vector<f32> GetPixelConstants(u32 count) { return ReadConstants(0, count); }
  std::vector<f32> GetVertexConstants(u32 index, u32 count);

 private:
  std::vector<f32> ReadConstants(u32 offset, u32 count);
};

}  // namespace roz
