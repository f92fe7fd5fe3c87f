#pragma once

#include <bit>
#include <initializer_list>
#include <span>
#include <vector>

#include "core/resource/work_surface.h"
#include "shader/operations/shader_dispatch.h"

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

// What a constant block says: a list of its words, or one that is put together.
class ConstantWords {
 public:
  ConstantWords() = default;
  ConstantWords(std::initializer_list<ConstantWord> words) {
    for (const ConstantWord& word : words) words_[count_++] = word;
  }

  template <typename Value>
  ConstantWords& Add(u32 offset, Value value) {
    words_[count_++] = {offset, value};
    return *this;
  }
  // A register of four words.
  template <typename Value>
  ConstantWords& AddRow(u32 offset, Value x, Value y, Value z, Value w) {
    return Add(offset, x).Add(offset + 4, y).Add(offset + 8, z).Add(offset + 12, w);
  }
  // A register with a size, and one with the way from element to element.
  ConstantWords& AddSize(u32 offset, u32 width, u32 height) {
    Add(offset, width).Add(offset + 4, height).Add(offset + 8, 1u);
    return Add(offset + 16, 1 / f32(width))
        .Add(offset + 20, 1 / f32(height))
        .Add(offset + 24, 1.0f);
  }

  operator std::span<const ConstantWord>() const { return {words_, count_}; }

 private:
  ConstantWord words_[64];
  u32 count_ = 0;
};

// How the threads of a dispatch stand, for its program.
struct ThreadGrid {
  u32 width = 0, height = 0;
  u32 groupWidth = 16, groupHeight = 4;
  u32 depth = 1, dimensions = 2;
  bool hasFractions = false;  // some programs also want 0.5, 1 and 2
};

// 4,096 bytes of constants. They are written only when they differ from what reached the GPU last.
class ConstantBlock {
 public:
  Result Write(VideoDevice*, std::span<const ConstantWord>);  // zeros elsewhere
  Result WriteThreads(VideoDevice*, const ThreadGrid&);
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
  Result SetGroups(VideoDevice*, u32 across, u32 down, ThreadGrid counted);
  Result SetConstants(VideoDevice* device, const ConstantWords& words) {
    return constants_.Write(device, words);
  }
  // The surfaces of the row
  Result Run(VideoDevice*, std::initializer_list<SurfaceBase*>, bool alternative = false);
  void Release();

 private:
  const ShaderDispatchRow& row_;
  const bool hasFractions_;
  u32 groupsX_ = 0, groupsY_ = 0;
  ConstantBlock threads_, constants_;
};

}  // namespace roz
