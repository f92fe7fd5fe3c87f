/*
 * Checks how descriptors reach the command stream: RegisterProgrammer stores them in lists and
 * later writes them either straight into registers or as a table inside the command buffer, with
 * patches that tell the host where addresses lie. Submit wraps each check in a batch without
 * preamble and returns the words behind its filler. Allocate has to come before Store or a bind,
 * and Free after the last one. Further tests cover the border colours of samplers and the
 * RegisterJobWriter, which sends a complete job to an engine of its own.
 */
#include "gpu/commands/register_programmer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_job_writer.h"
#include "gpu/commands/sampler_color_table.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;
using Words = std::vector<u32>;

struct Handles : AllocationHandles {
  u32 GetHandleCount() const override { return 1; }
  u32 GetHandle(u32) const override { return 7; }
};
const Handles kHandles;

constexpr u32 kRegister = 0x2E40;
// Store is told neither kind nor length, so the contents alone must distinguish an image from a
// buffer; the patch types in the cases below show whether they did.
const u32 kImage[8] = {0x1000, 1, 2, 0x90000000, 4, 5, 6, 7};
const u32 kBuffer[8] = {0x2000, 1, 2, 3, 0, 0, 0, 0};

// {low type, word, high type, word}
using Patch = std::array<u32, 4>;

class Descriptors : public testing::Test {
 protected:
  // A batch without preamble that begins at word `start` of the command buffer.
  template <typename Write>
  Submission Submit(FakeVideoDevice& device, u32 start, Write write) {
    CommandWriter* const writer = device.GetWriter(kEngineMain);
    writer->Begin(200, false);
    // Zero words that move what follows to a chosen position, which decides how much padding a
    // table needs. They are cut off again before the submission is returned.
    const Words filler(start);
    writer->WriteWords(&device, filler.data(), start);
    write();
    writer->Flush();
    Submission submission = device.submissions.back();
    submission.words.erase(submission.words.begin(), submission.words.begin() + start);
    return submission;
  }

  static std::vector<Patch> GetPatches(const Submission& submission) {
    std::vector<Patch> patches;
    for (const RecordedPatch& patch : submission.patches) {
      patches.push_back({patch.type, patch.word, patch.highType, patch.highWord});
    }
    return patches;
  }
};

TEST_F(Descriptors, TellTheHostWhereTheirAddressesAre) {
  // An inline descriptor follows the header and the register, so its address is at word 2. In a
  // table that starts behind word 64 it is at word 8, after the header and seven words of padding.
  // A zero high type means that only the low word has a patch.
  struct Case {
    GpuVariant variant;
    DescriptorList list;
    const u32* descriptor;
    Patch bound, inTable;
  };
  using enum DescriptorList;
  const Case cases[] = {
      {k130c, Textures, kImage, {5, 2, 0, 0}, {5, 8, 0, 0}},
      {k130c, Textures, kBuffer, {48, 2, 98, 3}, {48, 8, 98, 9}},
      {k130c, Writable, kImage, {1, 2, 0, 0}, {1, 8, 0, 0}},
      {k130c, Writable, kBuffer, {48, 2, 98, 3}, {48, 8, 111, 9}},
      {k130c, VertexConstants, kBuffer, {48, 2, 98, 3}, {48, 8, 98, 9}},
      {k143a, Textures, kImage, {5, 2, 170, 3}, {5, 8, 170, 9}},
      {k146, Writable, kImage, {1, 2, 195, 3}, {1, 8, 195, 9}},
      {k143a, Writable, kBuffer, {48, 2, 98, 3}, {48, 8, 98, 9}},
  };
  for (const Case& test : cases) {
    // The distance from the array's start is the number of the case.
    SCOPED_TRACE(&test - cases);
    FakeVideoDevice device(test.variant);
    RegisterProgrammer registers(GetGpu(test.variant));
    ASSERT_EQ(registers.Allocate(), kResultOk);
    registers.Store(test.list, &kHandles, test.descriptor);

    const u32 count = test.descriptor == kImage ? 8 : 4;
    const Submission bound =
        Submit(device, 0, [&] { registers.BindInline(&device, test.list, kRegister, count, 0); });
    // The count equals the descriptor's length because the register offset adds a word and the
    // field holds one less: 8 words give 0xC0087600.
    Words words = {0xC0007600 | (count << 16), 0x240};
    words.insert(words.end(), test.descriptor, test.descriptor + count);
    EXPECT_EQ(bound.words, words);
    EXPECT_EQ(GetPatches(bound), std::vector<Patch>{test.bound});

    const Submission table =
        Submit(device, 64, [&] { registers.BindTable(&device, test.list, kRegister); });
    EXPECT_EQ(GetPatches(table), std::vector<Patch>{test.inTable});
    registers.Free();
  }
}

TEST_F(Descriptors, TablesAreAlignedInTheCommandBuffer) {
  FakeVideoDevice device;
  RegisterProgrammer registers(GetGpu(device.variant));
  ASSERT_EQ(registers.Allocate(), kResultOk);
  using enum DescriptorList;
  for (u32 i = 0; i < 3; ++i) registers.Store(Constants, &kHandles, kBuffer, i);
  const auto bind = [&] { registers.BindTable(&device, Constants, kRegister); };

  const Words words = Submit(device, 64, bind).words;
  // The header is at word 64, so the table can start at 72, the next multiple of 8, after seven
  // words of padding. Three descriptors of four words and the four-word packet that points at the
  // table follow.
  ASSERT_EQ(words.size(), 1 + 7 + 12 + 4);
  EXPECT_EQ(words[0], 0xC0121000);
  EXPECT_EQ(Words(words.begin() + 1, words.begin() + 9), (Words{0, 0, 0, 0, 0, 0, 0, 0x2000}));
  EXPECT_EQ(Words(words.end() - 4, words.end()), (Words{0xC0027700, 0x240, 0x120, 0}));

  // With the header at word 71 the table starts at 72 without padding. Both tables therefore have
  // the same address, 72 * 4 = 0x120.
  const Words aligned = Submit(device, 71, bind).words;
  EXPECT_EQ(aligned[1], 0x2000);
  EXPECT_EQ(aligned[aligned.size() - 2], 0x120);

  // An empty list still gets a packet of padding and a pointer, so the register never keeps the
  // address of an older table.
  registers.Reset();
  EXPECT_EQ(Submit(device, 64, bind).words,
            (Words{0xC0061000, 0, 0, 0, 0, 0, 0, 0, 0xC0027700, 0x240, 0x120, 0}));
  registers.Free();
}

TEST_F(Descriptors, NumbersBeyondTheListsAreRefused) {
  FakeVideoDevice device;
  RegisterProgrammer registers(GetGpu(device.variant));
  ASSERT_EQ(registers.Allocate(), kResultOk);
  using enum DescriptorList;
  // 32 is one past the last number, and VertexBuffer has a single entry, so 1 is already too high.
  // Refused calls must leave the lists as they were.
  registers.Store(Textures, &kHandles, kImage, 32);
  registers.Store(VertexBuffer, &kHandles, kBuffer, 1);
  registers.SetSampler(&device, 32, 2, 0, 2, nullptr);
  registers.SetConstant(5, 32);
  const Submission submission = Submit(device, 1, [&] {
    registers.BindInline(&device, Textures, kRegister, 8, 32);
    // Nine words are more than a descriptor has, so the length is refused even though entry 0
    // exists.
    registers.BindInline(&device, Textures, kRegister, 9, 0);
    registers.BindInline(&device, VertexBuffer, kRegister, 4, 1);
    registers.BindTable(&device, Textures, kRegister);
  });
  // The header is at word 1, which leaves six words of padding before the table's place at word 8.
  EXPECT_EQ(submission.words.size(), 1 + 6 + 4) << "only the empty table";
  EXPECT_TRUE(submission.patches.empty());
  registers.Free();
}

TEST_F(Descriptors, SamplersReadBorderColoursFromTheTable) {
  struct Case {
    GpuVariant variant;
    u32 borderMode;
    bool hasColor;
    Words sampler;
  };
  const Case cases[] = {
      {k130c, 6, true, {0x1B6, 0, 0x00500000, 0xC000001F}},
      {k130c, 3, true, {0x1B6, 0, 0x00500000, 31}},
      {k130c, 6, false, {0x1B6, 0, 0x00500000, 31}},
      {k143a, 6, true, {0x1B6, 0, 0x20500000, 0xC000001F}},
  };
  const f32 color[4] = {1, 0.5f, 0, 1};
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    FakeVideoDevice device(test.variant);
    // Has to exist before SetSampler, which writes the colour into this table, and is released by
    // hand at the end of the case.
    device.samplerColorTable = std::make_unique<SamplerColorTable>(GetGpu(test.variant));
    RegisterProgrammer registers(GetGpu(test.variant));
    ASSERT_EQ(registers.Allocate(), kResultOk);
    // A colour goes to the table only in mode 6. In mode 3, or without a colour, the sampler's
    // last word is just its number, 31, and no memory is written.
    const bool writes = test.hasColor && test.borderMode == 6;
    const Submission submission = Submit(device, 0, [&] {
      registers.SetSampler(&device, 31, 6, 1, test.borderMode, test.hasColor ? color : nullptr);
      registers.BindInline(&device, DescriptorList::Samplers, kRegister, 4, 31);
    });
    const Words& words = submission.words;
    ASSERT_GE(words.size(), 6);
    EXPECT_EQ(Words(words.end() - 4, words.end()), test.sampler);
    // Six words are the inline bind alone: header, register and four sampler words. Anything more
    // must be the write of a colour.
    ASSERT_EQ(words.size() > 6, writes);
    if (writes) {
      const auto write = std::ranges::find(words, 0xC0063700);  // four words of memory
      ASSERT_NE(write, words.end());
      // Each colour is four floats, 16 bytes, so that of sampler 31 lies 496 bytes into the table.
      // The remainder works because the 512 bytes of 32 colours start at a multiple of 512.
      EXPECT_EQ(write[2] % 512, 31 * 16);
      EXPECT_EQ(write[4], 0x3F800000);
    }
    registers.Free();
    device.samplerColorTable->Release(&device);
  }
}

TEST_F(Descriptors, ThePreambleGetsTheColourTablesAddress) {
  for (const GpuVariant variant : {k110a, k130c}) {
    FakeVideoDevice device(variant);
    SamplerColorTable table(GetGpu(variant));
    const Words words = Submit(device, 0, [&] { table.WriteAddress(&device); }).words;
    // k130c takes one word more for the address than k110a.
    ASSERT_EQ(words.size(), variant == k110a ? 3 : 4);
    EXPECT_EQ(words[1], 0x20);
    EXPECT_NE(words[2], 0);
    table.Release(&device);
    EXPECT_EQ(device.liveResources, 0);

    device.failCreation = 1;
    // The filler word guarantees a new submission. Without it a batch that stays empty might send
    // nothing, and Submit would look at the previous one.
    EXPECT_TRUE(Submit(device, 1, [&] { table.WriteAddress(&device); }).words.empty());
  }
}

// Values that the job gives to registers, in order.
Words GetValues(const Words& words, u32 reg) {
  Words values;
  // The job is a row of pairs, register then value. Only the low 18 bits name the register, so
  // flags above them don't hide a match. Repeated writes are all kept, in order.
  for (u32 i = 0; i + 1 < words.size(); i += 2) {
    if ((words[i] & 0x3FFFF) == reg) values.push_back(words[i + 1]);
  }
  return values;
}

TEST(RegisterJobWriter, ProgramsTheEngineOfTheDecoderBlock) {
  FakeVideoDevice device(k142a);
  CommandWriter* const engine = device.AddWriter(kEngineRegisterJobs);
  std::unique_ptr<RegisterJobWriter> writer;
  ASSERT_EQ(RegisterJobWriter::Create(&device, &writer), kResultOk);

  RegisterJob job = {};
  // Distinct values, so that a word in the wrong register shows.
  for (u32 i = 0; i < std::size(job.words); ++i) job.words[i] = i + 1;
  VideoResource** const slots[] = {&job.startTable, &job.output, &job.input, &job.secondOutput};
  for (VideoResource** slot : slots) {
    ASSERT_EQ(
        device.CreateResource(slot, 64, 64, ResourceFormat::X8, {.heapType = kHeapPreferLocal}),
        kResultOk);
  }
  // EmitJob answers 0 when it refuses a job and must then submit nothing; a job that was sent
  // gives kResultOk.
  EXPECT_EQ(writer->EmitJob(&device, job), 0) << "tables are missing";
  EXPECT_TRUE(device.submissions.empty());

  std::ranges::fill(job.tables, job.startTable);
  // Kept aside while a stacked output is tried, and put back so that the final job uses the first
  // surface again.
  VideoResource* const output = job.output;
  device.CreateResource(&job.output, 64, 32, ResourceFormat::NV12Stacked,
                        {.heapType = kHeapPreferLocal});
  EXPECT_EQ(writer->EmitJob(&device, job), 0) << "two fields have no common address";
  device.DestroyResource(job.output);
  job.output = output;
  device.SetSetting(kSetting_HWKDX_Serialize, 0);
  ASSERT_EQ(writer->EmitJob(&device, job), kResultOk);
  ASSERT_EQ(device.submissions.size(), 1);
  EXPECT_EQ(device.submissions[0].engineKind, kEngineRegisterJobs);
  const Words& words = device.submissions[0].words;
  EXPECT_EQ(GetValues(words, 0x4044), Words{0x10008});
  EXPECT_EQ(GetValues(words, 0x4061), Words{0x20001});
  EXPECT_EQ(GetValues(words, 0x4063), (Words{0, 4, 8, 0x12, 0x16, 0x1A, 0x1E, 1}));
  EXPECT_EQ(GetValues(words, 0x4062), (Words{0x80, 0x80, 0x80, 0x40, 0xC0, 0x40, 0xC0, 0}));
  EXPECT_EQ(GetValues(words, 0x4065), (Words{1, 1, 1, 1, 1, 1, 1, 0xF}));
  EXPECT_EQ(words[words.size() - 2], 0x40004040);
  EXPECT_EQ(device.submissions[0].patches.size(), 11);
  EXPECT_EQ(device.fences.size(), 2) << "the engine's own";
  EXPECT_FALSE(job.output->locked);

  // Close has to give back every use of the engine's context; the counters below would show one
  // that is still held.
  writer->Close();
  EXPECT_EQ(static_cast<FakeDeviceContext&>(*engine->context).openUses, 0);
  EXPECT_EQ(engine->context->nesting, 0);
}

}  // namespace
}  // namespace roz
