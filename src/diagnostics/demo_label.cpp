#include <algorithm>
#include <cstring>
#include <vector>

#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/os/files.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/demo_mode_renderer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr char kLabelFile[] = "kelvvaml.dat";
constexpr ResourceFormat kLabelFormats[] = {ResourceFormat::XRGB8888, ResourceFormat::NV12,
                                            ResourceFormat::YUY2, ResourceFormat::AYUV8888};

// An uncompressed bitmap of 24 bits, whose rows need no padding. The top one ends the image.
struct Bitmap {
  u32 width = 0, height = 0;  // both even; 0: the file is no such bitmap
  u32 end = 0;                // of the image
  std::vector<u8> file;

  const u8* GetPixel(u32 x, u32 y) const {  // blue, green, red
    return &file[end - 3 * (size_t(y + 1) * width - x)];
  }
};

template <typename T>
T Read(const std::vector<u8>& file, u32 offset) {
  T value;
  std::memcpy(&value, &file[offset], sizeof value);
  return value;
}

Bitmap ReadBitmap(const char* name) {
  constexpr u32 kHeaderBytes = 54, kMaxBytes = 16 << 20, kMaxSide = 4096;
  Bitmap bitmap;
  std::FILE* const file = OpenFile(name, true, kOpenRead);
  if (file == nullptr) return bitmap;
  bitmap.file.resize(kMaxBytes);
  bitmap.file.resize(std::fread(bitmap.file.data(), 1, kMaxBytes, file));
  std::fclose(file);
  if (bitmap.file.size() <= kHeaderBytes || Read<u16>(bitmap.file, 28) != 24) return bitmap;

  const u32 fileBytes = Read<u32>(bitmap.file, 2), imageBytes = Read<u32>(bitmap.file, 34);
  const u32 width = Read<u32>(bitmap.file, 18), height = Read<u32>(bitmap.file, 22);
  const bool isSound = width != 0 && height != 0 && width <= kMaxSide && height <= kMaxSide &&
                       width % 4 == 0 && height % 2 == 0 && imageBytes >= 3 * width * height &&
                       fileBytes <= bitmap.file.size() &&
                       u64(kHeaderBytes) + imageBytes <= fileBytes;
  if (isSound) {
    bitmap.width = width;
    bitmap.height = height;
    bitmap.end = kHeaderBytes + imageBytes;
  }
  return bitmap;
}

struct Yuv {
  u8 y, u, v;
};

Yuv GetYuv(const Bitmap& bitmap, u32 x, u32 y) {
  const u8* const pixel = bitmap.GetPixel(x, y);
  Yuv color;
  ConvertColor8(pixel[2], pixel[1], pixel[0], &color.y, &color.u, &color.v, kMatrixToBt601);
  return color;
}

// Chroma is that of the right one of two pixels.
void WriteRow(const Bitmap& bitmap, u32 y, ResourceFormat format, u8* to, u8* chroma) {
  for (u32 x = 0; x < bitmap.width; ++x) {
    if (format == ResourceFormat::XRGB8888) {
      std::memcpy(to + 4 * x, bitmap.GetPixel(x, y), 3);
      to[4 * x + 3] = 0;
      continue;
    }
    const Yuv color = GetYuv(bitmap, x, y);
    if (format == ResourceFormat::AYUV8888) {
      const u8 sample[] = {color.v, color.u, color.y, 0};
      std::memcpy(to + 4 * x, sample, sizeof sample);
    } else if (format == ResourceFormat::YUY2) {
      to[2 * x] = color.y;
      if (x % 2 == 1) {
        to[2 * x - 1] = color.u;
        to[2 * x + 1] = color.v;
      }
    } else {
      to[x] = color.y;
      if (x % 2 == 1 && y % 2 == 0) {
        chroma[x - 1] = color.u;
        chroma[x] = color.v;
      }
    }
  }
}

// Null on failure.
VideoResource* MakeLabel(VideoDevice* device, const Bitmap& bitmap, ResourceFormat format) {
  VideoResource* label = nullptr;
  if (device->CreateResource(&label, bitmap.width, bitmap.height, format,
                             {.heapType = kHeapPreferLocal, .accessKind = 2}) != kResultOk) {
    return nullptr;
  }
  if (label->Lock(device, 0) != kResultOk) {
    device->DestroyResource(label);
    return nullptr;
  }
  const SurfacePlanes& frame = *label->GetPlaneSet(kFrame);
  const auto getRow = [&](u32 plane, u32 row) {
    const SurfaceBase& surface = *frame.GetPlane(plane);
    return surface.cpuAddress + size_t(row) * surface.pitch * surface.bytesPerElement;
  };
  for (u32 y = 0; y < bitmap.height; ++y) {
    WriteRow(bitmap, y, format, getRow(0, y),
             format == ResourceFormat::NV12 ? getRow(1, y / 2) : nullptr);
  }
  label->Unlock(device);
  return label;
}

}  // namespace

VideoResource* DemoModeRenderer::FindLabel(ResourceFormat format) const {
  if (format == ResourceFormat::ARGB8888) format = ResourceFormat::XRGB8888;
  for (u32 i = 0; i < std::size(kLabelFormats); ++i) {
    if (kLabelFormats[i] == format) return labelSurfaces[i];
  }
  return nullptr;
}

// Once, unless surfaces are short.
void DemoModeRenderer::LoadLabels() {
  const Bitmap bitmap = ReadBitmap(kLabelFile);
  hasLabel_ = bitmap.width != 0;
  for (u32 i = 0; i < std::size(kLabelFormats) && hasLabel_; ++i) {
    if (labelSurfaces[i] != nullptr) continue;
    labelSurfaces[i] = MakeLabel(device_, bitmap, kLabelFormats[i]);
    if (labelSurfaces[i] == nullptr) return;
  }
}

void DemoModeRenderer::DrawLabel(VideoResource* to, const FloatRect& target) {
  constexpr f32 kNarrow = 640;
  const bool isServed = to->format == ResourceFormat::ARGB8888 ||
                        std::ranges::find(kLabelFormats, to->format) != std::end(kLabelFormats);
  if (!isServed) return;
  if (FindLabel(to->format) == nullptr) LoadLabels();
  VideoResource* const label = FindLabel(to->format);
  if (label == nullptr) return;

  FloatRect half;
  SplitRect(target, &half);
  const f32 whole = target.right - target.left;
  const f32 width = whole < kNarrow ? whole / 4 : f32(label->width);
  const f32 height = width / f32(label->width) * f32(label->height);
  const FloatRect toRect = {half.right - width, half.top, half.right, half.top + height};
  const FloatRect fromRect = FloatRect::FromSize(label->width, label->height);
  device_->surfaceBlitter->BltWithFormats(device_, to, label, &toRect, &fromRect);
}

}  // namespace roz
