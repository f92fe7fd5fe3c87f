#include "addressing/tiling/pipe_table.h"

#include <span>

namespace roz {
namespace {

struct ConfigRow {
  u8 pipeConfig;
  PipeBits bits;
};

constexpr ConfigRow kConfigs[] = {{1, ParsePattern<4>("X3^Y3")},
                                  {5, ParsePattern<4>("X4^Y3 X3^Y4")},
                                  {6, ParsePattern<4>("X3^X4^Y3 X4^Y4")},
                                  {7, ParsePattern<4>("X3^X4^Y3 X4^Y5")},
                                  {8, ParsePattern<4>("X3^X5^Y3 X5^Y5")},
                                  {9, ParsePattern<4>("X4^X5^Y3 X3^Y5 X4^Y4")},
                                  {10, ParsePattern<4>("X4^X5^Y3 X3^Y4 X4^Y5")},
                                  {11, ParsePattern<4>("X4^X5^Y3 X3^Y4 X5^Y5")},
                                  {12, ParsePattern<4>("X3^X4^Y3 X5^Y4 X4^Y5")},
                                  {13, ParsePattern<4>("X3^X4^Y3 X4^Y4 X5^Y5")},
                                  {14, ParsePattern<4>("X3^X4^Y3 X4^Y6 X5^Y5")},
                                  {15, ParsePattern<4>("X3^X5^Y3 X6^Y5 X5^Y6")},
                                  {17, ParsePattern<4>("X4^Y3 X3^Y4 X5^Y6 X6^Y5")},
                                  {18, ParsePattern<4>("X3^X4^Y3 X4^Y4 X5^Y6 X6^Y5")}};

constexpr ConfigRow kRotatedConfigs[] = {{17, ParsePattern<4>("X3^Y4 X5^Y6 X6^Y5 X4^Y3")},
                                         {18, ParsePattern<4>("X4^Y4 X5^Y6 X6^Y5 X3^X4^Y3")}};

constexpr PipeBits kNoBits = {};

const PipeBits* Find(std::span<const ConfigRow> rows, u32 pipeConfig) {
  for (const ConfigRow& row : rows) {
    if (row.pipeConfig == pipeConfig) return &row.bits;
  }
  return nullptr;
}

}  // namespace

const PipeBits& PipeBitsOfConfig(u32 pipeConfig, bool isRotated) {
  const PipeBits* bits = isRotated ? Find(kRotatedConfigs, pipeConfig) : nullptr;
  if (bits == nullptr) bits = Find(kConfigs, pipeConfig);
  return bits != nullptr ? *bits : kNoBits;
}

}  // namespace roz
