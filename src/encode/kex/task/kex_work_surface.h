#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/kex/task/kex_packages.h"
#include "platform/rounding.h"

namespace roz {

// What a session keeps in its work surface, from the front: data of colocated macroblocks,
// reconstructed pictures, areas of the firmware, and a black picture if it wants one. The reference
// list decides where in the first two parts each picture lies.
struct KexWorkSurfaceParams {
  u32 width = 0, height = 0;
  bool fieldMode = false;
  u32 referenceCount = 0;
  u32 qualityMode = 0;  // of layered sessions
  bool compact = false;
  bool blackPicture = false;
};

struct KexWorkSurface {
  VideoResource* resource = nullptr;
  u32 lumaPitch = 0, chromaPitch = 0;
  u32 blackPicture[3] = {};  // size of the encoder's part, offsets of luma and chroma
  KexWorkAreas areas;
};

Result CreateKexWorkSurface(VideoDevice* device, const KexWorkSurfaceParams& params,
                            bool protectedContent, KexWorkSurface* out);

// Sizes by the rows of macroblocks, of one field where pictures are fields.
constexpr u32 GetKexColocatedBytes(u32 width, u32 macroblockRows) {
  const u32 columns = RoundUp(DivideUp(width, 32), 8);
  return (macroblockRows * columns + 255) & ~255u;
}

constexpr u32 GetKexPictureBytes(u32 lumaPitch, u32 macroblockRows) {
  return (macroblockRows * lumaPitch * 24 + 255) & ~255u;
}

// What a layered session's quality mode means for its reference list.
enum KexLayerMode : u32 { kKexPlainLayers = 0, kKexTwoPictures = 1, kKexKeyPictures = 2 };
constexpr KexLayerMode GetKexLayerMode(u32 qualityMode) {
  return qualityMode == 0 ? kKexPlainLayers : qualityMode == 3 ? kKexKeyPictures : kKexTwoPictures;
}

}  // namespace roz
