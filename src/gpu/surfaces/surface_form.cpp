#include "gpu/surfaces/surface_form.h"

#include <iterator>

namespace roz {

namespace {

constexpr SurfaceForm kForm110 = {.generation = SurfaceGeneration::k110,
                                  .writable = {0x27FAC, 4},
                                  .constants = {0x74FAC, 16},
                                  .vertexConstants = {0x74FAC, 16},
                                  .vertexBuffer = {0xFAC},
                                  .scratch = {0xEA7FAC},
                                  .syncedCaches = 0x06807FC0,
                                  .decodeWindow = DecodeWindow::kNone};

constexpr SurfaceForm Form130(DecodeWindow window) {
  return {.generation = SurfaceGeneration::k110,
          .writable = {0x27FAC},
          .constants = {0x74FAC},
          .vertexConstants = {0x74FAC},
          .vertexBuffer = {0x8FAC},
          .scratch = {0xEA7FAC},
          .syncedCaches = 0x06847FC0,
          .decodeWindow = window};
}

constexpr SurfaceForm Form141(DecodeWindow window) {
  return {.generation = SurfaceGeneration::k141,
          .writable = {0x27FAC},
          .constants = {0x74FAC},
          .vertexConstants = {0x74FAC},
          .vertexBuffer = {0x8FAC},
          .scratch = {0xE27FAC},
          .syncedCaches = 0x7EC4FFF8,
          .decodeWindow = window};
}

constexpr SurfaceForm kForm143 = {.generation = SurfaceGeneration::k143,
                                  .writable = {0x21016FAC, 4},
                                  .constants = {0x2104BFAC, 16},
                                  .vertexConstants = {0x2104BFAC},
                                  .vertexBuffer = {0x1001FAC},
                                  .scratch = {0x21E16FAC},
                                  .syncedCaches = 0x7EC4FFF8,
                                  .decodeWindow = DecodeWindow::k142b};

// By GpuVariant.
constexpr SurfaceForm kForms[] = {
    kForm110,                      // 110a
    kForm110,                      // 110b
    kForm110,                      // 110c
    kForm110,                      // 120a
    kForm110,                      // 120b
    kForm110,                      // 125a
    kForm110,                      // 125b
    Form130(DecodeWindow::k130a),  // 130a
    Form130(DecodeWindow::k130a),  // 130b
    Form130(DecodeWindow::k130c),  // 130c
    Form130(DecodeWindow::k130a),  // 135a
    Form130(DecodeWindow::k130a),  // 135b
    Form130(DecodeWindow::k130a),  // 135c
    Form141(DecodeWindow::k141a),  // 141a
    Form141(DecodeWindow::k141b),  // 141b
    Form141(DecodeWindow::k142a),  // 142a
    Form141(DecodeWindow::k142b),  // 142b
    kForm143,                      // 143a
    kForm143,                      // 143b
    kForm143,                      // 143c
    kForm143,                      // 146
};
static_assert(std::size(kForms) == u32(GpuVariant::k146) + 1);

}  // namespace

const SurfaceForm& GetSurfaceForm(GpuVariant variant) { return kForms[u32(variant)]; }

}  // namespace roz
