#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "gpu/family/gpu.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/engine/shader_registers.h"
#include "standin/dx9_host.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {

namespace {

constexpr GpuVariant kVariant = GpuVariant::k125a;
constexpr u32 kFillOperation = 45;
constexpr u32 kArgb8 = 21;  // the host's number of the format

// What the last packets that set a pair of registers wrote.
u64 FindAddress(const std::vector<u32>& words, u32 reg) {
  const u32 packet[] = {0xC0027600, reg - 0x2C00};
  const auto found = std::ranges::find_end(words, packet);
  return found.empty() ? 0 : u64(found.end()[1]) << 32 | found.end()[0];
}

bool HasProgram(Dx9Host& host, const std::vector<u32>& words, u32 reg, std::span<const u8> code) {
  const u8* const memory = host.memory.At(FindAddress(words, reg) * 256, u32(code.size()));
  return memory != nullptr && std::memcmp(memory, code.data(), code.size()) == 0;
}

bool Contains(const std::vector<u32>& words, std::initializer_list<u32> packet) {
  return !std::ranges::search(words, packet).empty();
}

// A rectangle of a picture: programs in memory, the picture as the target, one quad.
bool FillRectangle(Dx9Host& host, u32 picture) {
  VideoDevice* const device = host.device;
  VideoResource* const resource = host.GetWrapper(picture);
  constexpr FloatRect kRect = {16, 8, 48, 24};
  if (resource->SetupPlanes(device) != kResultOk) return false;
  host.submissions.clear();
  const Result result =
      device->surfaceBlitter->ColorFillByFormat(device, resource, 0xFF336699, kRect);
  if (result != kResultOk || host.submissions.size() != 1) return false;

  const std::vector<u32>& words = host.submissions[0].words;
  std::printf("  %zu words draw a rectangle of one colour\n", words.size());

  const ShaderRecord& program =
      GetShaderTable(GetGpu(kVariant).shaders->table).records[kFillOperation];
  const u32 target = u32(host.GetPicture(picture).gpuAddress >> 8);
  constexpr u32 kRectangles = 17;
  const u32 exports = program.pixel->patchOffsets[0] * sizeof(u32);  // the GPU changes these
  return HasProgram(host, words, kRegVertexProgram, program.vertex->code) &&
         HasProgram(host, words, kRegPixelProgram, program.pixel->code.first(exports)) &&
         Contains(words, {0xC0016900, 0x318, target}) &&
         Contains(words, {0xC0017900, 0x10000242, kRectangles}) &&
         Contains(words, {0xC0012D00, 4, 2});
}

}  // namespace

bool RunColorFillRoad(void* library) {
  WriteSettings(kVariant);
  Dx9Host host(FindInitFunctions(library), kVariant);
  if (!host.CreateDevice()) return false;
  const u32 picture = host.CreateResource(kArgb8, 64, 32, 0);
  const bool isFilled =
      picture != 0 && FillRectangle(host, picture) && host.gpu.badAddressCount == 0;
  host.DestroyResource(picture);
  host.DestroyDevice();
  return isFilled && host.CountObjects() == 0;
}

}  // namespace roz
