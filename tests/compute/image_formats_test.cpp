/*
 * Runs a table of image formats through KnvLookupImageFormat and compares the surface format, the
 * number format and the returned result with each row. A row with SurfaceFormat::None stands for a
 * format that has no match. The table needs no flag for this, as the expected return value follows
 * from the surface format.
 */
#include "compute/image_formats.h"

#include <gtest/gtest.h>

namespace roz {
namespace {

TEST(ImageFormats, FindTheFirstSurfaceFormatThatFits) {
  struct Case {
    KnvImageFormat format;
    SurfaceFormat surfaceFormat;
    u32 numberFormat;
  };
  const Case cases[] = {
      {{kKnvOrderR, kKnvUnorm8}, SurfaceFormat::R8, kNumberUnorm},
      {{kKnvOrderR, kKnvUint32}, SurfaceFormat::R32I, kNumberUint},
      {{kKnvOrderR, kKnvHalf}, SurfaceFormat::R16F, kNumberFloat},
      {{kKnvOrderLuminance, kKnvSnorm16}, SurfaceFormat::R16, kNumberSnorm},
      {{kKnvOrderRG, kKnvSint16}, SurfaceFormat::RG16, kNumberSint},
      {{kKnvOrderRG, kKnvFloat}, SurfaceFormat::None, 0},
      {{kKnvOrderRGBA, kKnvUnorm101010}, SurfaceFormat::RGB10A2, kNumberUnorm},
      {{kKnvOrderBGRA, kKnvHalf}, SurfaceFormat::RGBA16F, kNumberFloat},
      {{kKnvOrderRGBA, kKnvFloat}, SurfaceFormat::RGBA32F, kNumberFloat},
      {{kKnvOrderNv12, kKnvUnorm8}, SurfaceFormat::None, 0},
      {{kKnvOrderR, 0xFFFFFFFF}, SurfaceFormat::None, 0},
      {{0, kKnvUnorm8}, SurfaceFormat::None, 0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message()
                 << std::hex << test.format.order << " " << test.format.dataType);
    // Starting from None and 0 makes the rows without a match hold whether the lookup leaves its
    // outputs alone or clears them.
    SurfaceFormat surfaceFormat = SurfaceFormat::None;
    u32 numberFormat = 0;
    EXPECT_EQ(KnvLookupImageFormat(test.format, &surfaceFormat, &numberFormat),
              test.surfaceFormat != SurfaceFormat::None);
    EXPECT_EQ(surfaceFormat, test.surfaceFormat);
    EXPECT_EQ(numberFormat, test.numberFormat);
  }
}

}  // namespace
}  // namespace roz
