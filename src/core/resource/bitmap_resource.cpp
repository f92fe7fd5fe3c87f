#include "core/resource/bitmap_resource.h"

#include <algorithm>
#include <cstring>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr u32 kImageCount = 4;
constexpr u32 kHeaderBytes = 54;

// One image of the data. Its rows stand bottom up, each filled up to four bytes.
struct Bitmap {
  u32 width = 0, height = 0, pixelBytes = 0;
  u32 pitch = 0, bytes = 0;  // of the pixels
  const u8* pixels = nullptr;
};

template <typename T>
T Read(const u8* from) {
  T value;
  std::memcpy(&value, from, sizeof(value));
  return value;
}

// False for anything but a bitmap of 24 or 32 bits that lies whole in the data.
bool ReadBitmap(const u8* data, u32 bytes, Bitmap* out) {
  if (bytes < kHeaderBytes) return false;
  out->width = Read<u32>(data + 18);
  out->height = Read<u32>(data + 22);
  const u32 bitsPerPixel = Read<u16>(data + 28);
  const u32 compression = Read<u32>(data + 30);
  if ((bitsPerPixel != 24 && bitsPerPixel != 32) || compression != 0) return false;

  out->pixelBytes = bitsPerPixel / 8;
  const u64 pitch = (u64(out->width) * out->pixelBytes + 3) & ~u64(3);
  const u32 left = bytes - kHeaderBytes;
  if (pitch == 0 || out->height == 0 || pitch > left || out->height > left / pitch) return false;
  out->pitch = u32(pitch);
  out->bytes = out->pitch * out->height;
  out->pixels = data + kHeaderBytes;
  return true;
}

void CopyPixels(const Bitmap& bitmap, const SurfaceBase& plane) {
  for (u32 y = 0; y < bitmap.height; ++y) {
    const u8* from = bitmap.pixels + (bitmap.height - 1 - y) * bitmap.pitch;
    u8* const to = plane.cpuAddress + y * plane.pitch * plane.bytesPerElement;
    if (bitmap.pixelBytes == 4) {
      std::memcpy(to, from, bitmap.width * 4);
      continue;
    }
    for (u32 x = 0; x < bitmap.width; ++x, from += 3) {
      const u8 pixel[4] = {from[0], from[1], from[2], 0xFF};
      std::memcpy(to + x * 4, pixel, 4);
    }
  }
}

Result CreateImage(VideoDevice* device, const Bitmap& bitmap, VideoResource** out) {
  const Result created =
      device->CreateResource(out, bitmap.width, bitmap.height, ResourceFormat::ARGB8888,
                             {.heapType = kHeapPreferLocal, .flags = kCreateHeapGiven});
  if (created != kResultOk) return created;
  const Result locked = (*out)->Lock(device, 0);
  if (locked != kResultOk) return locked;
  CopyPixels(bitmap, *(*out)->GetPlaneSet(kFrame)->GetPlane(0));
  return (*out)->Unlock(device);
}

}  // namespace

Result CreateResourceFromBitmap(VideoDevice* device, VideoResource* out[4], const u8* data,
                                u32 bytes) {
  std::fill_n(out, kImageCount, nullptr);
  if (data == nullptr) return kResultFailed;

  for (u32 i = 0; i < kImageCount; ++i) {
    Bitmap bitmap;
    if (!ReadBitmap(data, bytes, &bitmap) || CreateImage(device, bitmap, &out[i]) != kResultOk) {
      ROZ_LOG(kLogResource);
      for (u32 made = 0; made <= i; ++made) {
        if (out[made] != nullptr) device->DestroyResource(out[made]);
        out[made] = nullptr;
      }
      return kResultFailed;
    }
    data += kHeaderBytes + bitmap.bytes;
    bytes -= kHeaderBytes + bitmap.bytes;
  }
  return kResultOk;
}

}  // namespace roz
