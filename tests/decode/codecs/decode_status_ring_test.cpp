#include "decode/codecs/decode_status_ring.h"

#include <gtest/gtest.h>

#include <vector>

namespace roz {
namespace {

TEST(DecodeStatusRing, KeepsTheNewest) {
  DecodeStatusRing ring;
  ASSERT_EQ(ring.Create(sizeof(u32)), kResultOk);
  for (u32 i = 1; i <= 513; ++i) ring.Add(&i);

  u32 some[2] = {};
  ring.Take(some, 7);  // no room for a second one
  EXPECT_EQ(some[0], 513u);
  EXPECT_EQ(some[1], 0u);

  std::vector<u32> rest(600, 7);
  ring.Take(rest.data(), u32(rest.size() * sizeof(u32)));
  EXPECT_EQ(rest[0], 512u);
  EXPECT_EQ(rest[510], 2u);
  EXPECT_EQ(rest[511], 0u);
  EXPECT_EQ(rest[599], 0u);

  ring.Take(some, sizeof(some));
  EXPECT_EQ(some[0], 0u);
}

}  // namespace
}  // namespace roz
