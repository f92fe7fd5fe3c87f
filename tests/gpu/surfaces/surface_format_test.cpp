#include "gpu/surfaces/surface_format.h"

#include <gtest/gtest.h>

#include <string>

namespace roz {
namespace {

TEST(SurfaceFormat, ConvertsElementCountsRoundingUp) {
  EXPECT_EQ(ConvertElementCount(1920, SurfaceFormat::RGBA8, SurfaceFormat::R8), 7680u);
  EXPECT_EQ(ConvertElementCount(1920, SurfaceFormat::RGBA8, SurfaceFormat::RG8), 3840u);
  EXPECT_EQ(ConvertElementCount(7, SurfaceFormat::R8, SurfaceFormat::RGBA8), 2u);
  EXPECT_EQ(ConvertElementCount(0x20000000, SurfaceFormat::RGBA32F, SurfaceFormat::RGBA32I),
            0x20000000u);
  EXPECT_EQ(ConvertElementCount(7, SurfaceFormat::None, SurfaceFormat::R8), 0u);
  EXPECT_EQ(ConvertElementCount(7, SurfaceFormat::R8, SurfaceFormat(2)), 0u);
  EXPECT_EQ(ConvertElementCount(7, SurfaceFormat::R8, SurfaceFormat(99)), 0u);
}

TEST(SurfaceFormat, SelectsTheNumberFormatThatTheFormatAllows) {
  constexpr u32 kNo = kNumberNone;
  struct Case {
    SurfaceFormat format;
    u32 byClassAndSign[3][3];
  };
  const Case cases[] = {
      {SurfaceFormat::RGBA8, {{0, 1, 8}, {4, 5, 9}, {2, 3, 10}}},
      {SurfaceFormat::TiledChroma, {{0, 1, 8}, {4, 5, 9}, {2, 3, 10}}},
      {SurfaceFormat::RGB565, {{0, 1, kNo}, {kNo, kNo, kNo}, {kNo, kNo, kNo}}},
      {SurfaceFormat::R32I, {{kNo, kNo, kNo}, {4, 5, kNo}, {kNo, kNo, kNo}}},
      {SurfaceFormat::RG16F, {{7, 7, 7}, {7, 7, 7}, {7, 7, 7}}},
      {SurfaceFormat(33), {{kNo, kNo, kNo}, {kNo, kNo, kNo}, {kNo, kNo, kNo}}},
  };
  for (const Case& test : cases) {
    for (u32 i = 0; i < 9; ++i) {
      EXPECT_EQ(SelectNumberFormat(test.format, i / 3, i % 3), test.byClassAndSign[i / 3][i % 3])
          << "format " << u32(test.format) << ", class " << i / 3 << ", sign " << i % 3;
    }
    EXPECT_EQ(SelectNumberFormat(test.format, 3, 0), test.format == SurfaceFormat::RG16F ? 7 : kNo);
  }
}

TEST(SurfaceFormat, SelectsTheExportThatTheTargetNeeds) {
  struct Case {
    SurfaceFormat format;
    const char* exports;  // three digits for each number format: by swap
  };
  const Case cases[] = {
      {SurfaceFormat::R8, "144 144 100 100 177 188 444 144"},
      {SurfaceFormat::R16F, "155 166 100 100 177 188 000 144"},
      {SurfaceFormat::RGBA8, "444 444 000 000 777 888 444 444"},
      {SurfaceFormat::TiledLuma, "444 444 000 000 777 888 444 444"},
      {SurfaceFormat::RGB10A2, "444 444 000 000 777 888 000 444"},
      {SurfaceFormat::R32F, "100 100 100 100 199 199 000 199"},
      {SurfaceFormat::RG16, "555 666 000 000 777 888 000 444"},
      {SurfaceFormat::RG32I, "000 000 000 000 999 999 000 999"},
  };
  for (const Case& test : cases) {
    std::string exports;
    for (u32 numberFormat = 0; numberFormat < 8; ++numberFormat) {
      if (numberFormat != 0) exports += ' ';
      for (u32 swap = 0; swap < 3; ++swap) {
        exports += char('0' + SelectExportFormat(test.format, numberFormat, swap));
      }
    }
    EXPECT_EQ(exports, test.exports) << u32(test.format);
  }
}

}  // namespace
}  // namespace roz
