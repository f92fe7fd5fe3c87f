#include "d3d11/device/versioned_block.h"

#include <gtest/gtest.h>

#include "platform/host/d3d11_ddi.h"

namespace roz {
namespace {

using Block = HostWords<16>;

TEST(VersionedBlock, InputOfAnotherSizeIsReadAsFarAsItGoes) {
  u32 shortBlock[] = {8, 5, 6, 7};
  const VersionedInput<Block> in(reinterpret_cast<const Block*>(shortBlock));
  EXPECT_EQ(in->size, 16u);
  EXPECT_EQ(in->words[0], 5u);
  EXPECT_EQ(in->words[1], 0u);

  const Block current = {.words = {1, 2, 3}};
  const VersionedInput<Block> same(&current);
  EXPECT_EQ(&*same, &current);
}

TEST(VersionedBlock, OutputKeepsTheCallersSize) {
  for (const u32 size : {0u, 4u, 8u, 12u, 16u, 24u}) {
    u32 words[] = {size, 9, 9, 9, 9, 9};
    {
      VersionedOutput<Block> out(reinterpret_cast<Block*>(words));
      *out = {.size = size == 16 ? size : 16, .words = {1, 2, 3}};
    }
    EXPECT_EQ(words[0], size);
    for (u32 i = 1; i < 6; ++i) {
      const bool isWritten = i * 4 < std::min(size, 16u);
      EXPECT_EQ(words[i], isWritten ? i : 9u) << size << " word " << i;
    }
  }
}

}  // namespace
}  // namespace roz
