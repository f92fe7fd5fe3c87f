/*
 * Loads programs of various sizes through the program loader and compares what then lies in the
 * fake GPU's memory, once for the staged and once for the direct way. Load does the work for these
 * tests: it records between Begin and Flush and compares afterwards. One more test checks where a
 * pixel program's table of formats goes.
 */
#include "shader/engine/program_loader.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "gpu/byte_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/gpu_address_heap.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

class Loader : public testing::TestWithParam<GpuVariant> {
 protected:
  void SetUp() override { ASSERT_EQ(loader.Initialize(&device), kResultOk); }
  void TearDown() override { loader.Release(&device); }

  // Programs of these sizes, of which only the last is not deferred.
  void Load(const std::vector<u32>& sizes) {
    std::vector<std::vector<u8>> codes;
    std::vector<ProgramSlot> slots(sizes.size());
    CommandWriter* const writer = device.GetWriter(kEngineMain);
    writer->Begin(500, false);
    for (u32 i = 0; i < sizes.size(); ++i) {
      // Each program is filled with a number of its own, so one that landed on another or at a
      // wrong address is noticed.
      codes.emplace_back(sizes[i], u8(++last_));
      ASSERT_EQ(loader.LoadProgramCode(&device, codes[i], i + 1 < sizes.size(), &slots[i]),
                kResultOk);
    }
    // Staged code reaches its place by recorded commands, so comparing before this would be too
    // early.
    writer->Flush();
    // A loop of its own, after all are loaded: a later program might have overwritten an earlier
    // one.
    for (u32 i = 0; i < sizes.size(); ++i) {
      const u64 address = GetBufferSurface(slots[i].buffer)->GetGpuAddress() + slots[i].offset;
      const u8* const memory = device.memory.At(address, sizes[i]);
      ASSERT_NE(memory, nullptr);
      EXPECT_EQ(std::memcmp(memory, codes[i].data(), sizes[i]), 0) << "program " << i;
    }
  }

  FakeVideoDevice device{GetParam()};
  ProgramLoader loader{GetParam() == GpuVariant::k125a};

 private:
  u32 last_ = 0;
};

// The names follow the order of the values, so the two lists must change together.
INSTANTIATE_TEST_SUITE_P(ProgramLoader, Loader,
                         testing::Values(GpuVariant::k125a, GpuVariant::k141a),
                         [](const auto& info) { return info.index == 0 ? "Staged" : "Direct"; });

TEST_P(Loader, EveryProgramArrivesWhole) {
  Load({256, 512, 1, 300});
  // Uses the same loader again, after a finished submission.
  Load({4});
}

TEST_P(Loader, ProgramsMaySpreadOverBlocks) {
  constexpr u32 kMost = GpuAddressHeap::kBlockBytes;
  // A program of kMost bytes needs a whole block, so its neighbours must go to others.
  Load({1000, kMost, 1000, kMost - 1000, 256});
}

TEST(PixelProgram, KeepsItsFormatsBesideTheFlag) {
  const std::vector<u8> code(0x200);
  const std::vector<u32> variants(80);
  const auto getOffset = [&](u32 codeBytes) {
    return GetPixelTableOffset({.code = {code.data(), codeBytes}, .variants = variants});
  };
  // Code and variants end at 0xB8 + 0x140 = 0x1F8, and the table starts right there. Four bytes
  // more end at 0x1FC, and the table moves on to 0x200. The answer counts words, hence the
  // division.
  EXPECT_EQ(getOffset(0xF8 - 0x40), 0x1F8u / 4);  // the variants are 0x140 bytes long
  EXPECT_EQ(getOffset(0xFC - 0x40), 0x200u / 4);
}

}  // namespace
}  // namespace roz
