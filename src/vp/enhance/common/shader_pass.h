#pragma once

#include <bit>
#include <initializer_list>
#include <span>
#include <vector>

#include "shader/operations/shader_dispatch.h"
#include "vp/enhance/common/work_surface.h"

namespace roz {

// A word of a constant block and where it stands.
struct ConstantWord {
  constexpr ConstantWord() = default;
  constexpr ConstantWord(u32 byteOffset, u32 value) : offset(byteOffset), bits(value) {}
  constexpr ConstantWord(u32 byteOffset, i32 value) : offset(byteOffset), bits(u32(value)) {}
  constexpr ConstantWord(u32 byteOffset, f32 value)
      : offset(byteOffset), bits(std::bit_cast<u32>(value)) {}

  bool operator==(const ConstantWord&) const = default;

  u32 offset = 0, bits = 0;
};

// 4,096 bytes of constants. They are written only when they differ from what reached the GPU last.
class ConstantBlock {
 public:
  Result Write(VideoDevice*, std::span<const ConstantWord>);  // zeros elsewhere
  void Release();

  SurfaceBase* GetPlane() const { return surface_.GetPlane(); }

 private:
  WorkSurface surface_;
  std::vector<ConstantWord> words_;
  bool isWritten_ = false;
};

// One dispatch of a filter with its two blocks of constants. The first one, which describes the
// threads, is the pass's own business.
//
//   pass_.SetThreads(device, width, height);
//   pass_.SetConstants(device, {{0, width}, {16, strength}});
//   pass_.Run(device, {to, from});
class ShaderPass {
 public:
  explicit ShaderPass(const ShaderDispatchRow& row, bool hasFractions = false)
      : row_(row), hasFractions_(hasFractions) {}

  // Across and down; whole groups are made of them. `dimensions` is for the program.
  Result SetThreads(VideoDevice*, u32 width, u32 height, u32 dimensions = 2);
  // The same for programs whose constants count other threads than those that run.
  Result SetGroups(VideoDevice*, u32 across, u32 down, u32 groupWidth, u32 groupHeight,
                   u32 dimensions = 2);
  Result SetConstants(VideoDevice* device, std::span<const ConstantWord> words) {
    return constants_.Write(device, words);
  }
  Result SetConstants(VideoDevice* device, std::initializer_list<ConstantWord> words) {
    return constants_.Write(device, {words.begin(), words.size()});
  }
  // The surfaces of the row, without the constants
  Result Run(VideoDevice*, std::initializer_list<SurfaceBase*>, bool alternative = false);
  void Release();

 private:
  const ShaderDispatchRow& row_;
  const bool hasFractions_;
  u32 groupsX_ = 0, groupsY_ = 0;
  ConstantBlock threads_, constants_;
};

}  // namespace roz
