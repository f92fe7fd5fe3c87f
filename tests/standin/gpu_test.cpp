#include "standin/gpu.h"

#include <gtest/gtest.h>

#include <cstring>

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

}  // namespace
}  // namespace roz
