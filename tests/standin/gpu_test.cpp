#include "standin/gpu.h"

#include <gtest/gtest.h>

#include <cstring>

#include "standin/complaints.h"

namespace roz {
namespace {

class GpuPackets : public testing::Test {
 protected:
  u32 Low(u32 word) const { return u32(buffer + 4 * word); }
  u32 High() const { return u32(buffer >> 32); }
  u32 Read(u32 word) {
    u32 value;
    std::memcpy(&value, memory.At(buffer + 4 * word, 4), 4);
    return value;
  }
  void Run(std::vector<u32> words) { gpu.Run(kEngineMain, words); }

  GpuMemory memory;
  FakeGpu gpu{memory};
  u64 buffer = memory.Allocate(64);
};

TEST_F(GpuPackets, TimestampsOfBothFormsRise) {
  Run({0xC0044700, 0x528, Low(0), 3u << 29 | High(), 0, 0,  //
       0xC0064900, 0x528, 3u << 29, Low(2), High(), 0, 0, 0});
  EXPECT_EQ(Read(1), High());
  EXPECT_GT(Read(2), Read(0));
  EXPECT_EQ(gpu.badAddressCount, 0u);
}

TEST_F(GpuPackets, ConditionsDecideAboutWhatFollows) {
  const std::vector<u32> writeFlag = {0xC0033700, 0x100, Low(0), High(), 7};
  const std::vector<u32> copyIfFlag = {0xC0032200, Low(0), High(), 0,      6,  // over the transfer
                                       0xC0044100, Low(0), High(), Low(4), High(), 4};
  const std::vector<u32> writeIfSeven = {0xC0074500, 0x113,  Low(0), High(), 7,
                                         0xFF,       Low(5), High(), 99};
  Run(copyIfFlag);
  Run(writeIfSeven);
  EXPECT_EQ(Read(4), 0u);
  EXPECT_EQ(Read(5), 0u);

  Run(writeFlag);
  Run(copyIfFlag);
  Run(writeIfSeven);
  EXPECT_EQ(Read(4), 7u);
  EXPECT_EQ(Read(5), 99u);
}

TEST_F(GpuPackets, WrongAddressesAndCutPacketsTouchNothing) {
  Run({0xC0033700, 0x100, Low(16), High(), 7});  // behind the end
  EXPECT_EQ(gpu.badAddressCount, 1u);
  Run({0xC0053700, 0x100, Low(0), High(), 7});
  EXPECT_EQ(Read(0), 0u);
}

// A word is copied from one allocation to another.
TEST(MovedMemory, IsFoundThroughPatchesOnly) {
  constexpr u32 kFrom = 1, kTo = 2;  // owners
  const AddressPatch from = {kFrom, 2, 0, true, 3}, to = {kTo, 4, 0, true, 5};
  AddressPatch foreign = to;
  foreign.allocation = kFrom;
  const struct {
    const char* name;
    std::vector<AddressPatch> patches;
    u32 mistakes;
  } cases[] = {{"both", {from, to}, 0},
               {"one twice", {from, to, from}, 0},
               {"a missing one", {from}, 1},
               {"of another allocation", {from, foreign}, 2},
               {"kept in place", {{.allocation = kFrom, .staysInPlace = true}, to}, 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    GpuMemory memory;
    FakeGpu gpu(memory);
    const u64 source = memory.Allocate(64, kFrom) + 8, target = memory.Allocate(64, kTo) + 16;
    *memory.At(source) = 7;
    for (u32 run = 0; run < 100; ++run) {
      *memory.At(target) = 0;
      const u32 words[] = {0xC0044000,        0x101,       u32(source),
                           u32(source >> 32), u32(target), u32(target >> 32)};
      std::vector<AddressPatch> patches = test.patches;
      for (AddressPatch& patch : patches) {
        patch.lowValue = words[patch.lowWord];
        patch.highValue = words[patch.highWord];
      }
      gpu.Run(kEngineMain, MoveAllocations(memory, words, patches));
      ASSERT_EQ(*memory.At(target), test.mistakes == 0 ? 7 : 0);
      ASSERT_EQ(TakeComplaints().size(), test.mistakes);
    }
  }
}

}  // namespace
}  // namespace roz
