#pragma once

#include <span>

#include "vp/enhance/common/shader_pass.h"

namespace roz {

// Puts a block of constants together by its registers of four words.
class ConstantRegisters {
 public:
  template <typename Value>
  ConstantRegisters& Add(u32 index, Value value) {
    words_[count_++] = {16 * index, value};
    return *this;
  }
  // And, in the next one, the way from element to element
  ConstantRegisters& AddSize(u32 index, u32 width, u32 height) {
    const u32 offset = 16 * index;
    for (const ConstantWord& word :
         {ConstantWord{offset, width}, ConstantWord{offset + 4, height},
          ConstantWord{offset + 8, 1u}, ConstantWord{offset + 16, 1 / f32(width)},
          ConstantWord{offset + 20, 1 / f32(height)}, ConstantWord{offset + 24, 1.0f}}) {
      words_[count_++] = word;
    }
    return *this;
  }
  void AddRow(u32 index, const f32* values) {
    for (u32 i = 0; i < 4; ++i) words_[count_++] = {16 * index + 4 * i, values[i]};
  }
  std::span<const ConstantWord> Get() const { return {words_, count_}; }

 private:
  ConstantWord words_[40];
  u32 count_ = 0;
};

}  // namespace roz
