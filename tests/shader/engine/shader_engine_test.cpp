/*
 * Runs the shader engine of each GPU family on a fake device and checks the commands it sends and
 * the memory they lead to. Engine ties the two together: Run begins an operation and draws within
 * one lock, ReadPackets splits the resulting submission, and ReadRegisters replays its register
 * writes. GetCode follows a program's address from there into the fake memory, where tests compare
 * it with the family's shader table. The remaining tests cover failures, compute programs of the
 * caller's, the lock and the corners of a quad.
 */
#include "shader/engine/shader_engine.h"
#include "gpu/family/gpu.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <map>
#include <vector>

#include "core/float_rect.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/engine/device_lock.h"
#include "shader/engine/runtime_program.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/engine/shader_registers.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;

constexpr u32 kConditionalExecute = 0x22;

// The words include the header, so start plus their number is where the next packet begins.
struct Packet {
  u32 opcode = 0, start = 0;  // word in the submission
  std::vector<u32> words;
};

// A header has its type in the top two bits, the number of following words less one from bit 16,
// and the opcode from bit 8. 0xC0012D00 is thus type 3, opcode 0x2D and three words long.
std::vector<Packet> ReadPackets(const std::vector<u32>& words) {
  std::vector<Packet> packets;
  for (u32 next = 0; next < words.size();) {
    const u32 size = (words[next] >> 16 & 0x3FFF) + 2;
    if (words[next] >> 30 != 3 || next + size > words.size()) {
      ADD_FAILURE() << "no packet at word " << next;
      // Without a valid header there is no telling where the next packet starts.
      break;
    }
    packets.push_back(
        {words[next] >> 8 & 0xFF, next, {words.begin() + next, words.begin() + next + size}});
    next += size;
  }
  return packets;
}

// What the registers hold in the end.
std::map<u32, u32> ReadRegisters(const std::vector<Packet>& packets) {
  // The first register of the range that an opcode writes to. Packets with other opcodes set no
  // registers here.
  const std::map<u32, u32> bases = {
      {0x68, 0x2000}, {0x69, 0xA000}, {0x76, 0x2C00}, {0x79, 0xC000}, {0x9B, 0x2C00}};
  std::map<u32, u32> registers;
  for (const Packet& packet : packets) {
    const auto base = bases.find(packet.opcode);
    if (base == bases.end()) continue;
    for (u32 i = 2; i < packet.words.size(); ++i) {
      // Word 1 gives the offset in its low 16 bits, and the values from word 2 on go to successive
      // registers. With opcode 0x76, offset 8 and two values, these are 0x2C08 and 0x2C09. Later
      // writes replace earlier ones, as on the GPU.
      registers[base->second + (packet.words[1] & 0xFFFF) + i - 2] = packet.words[i];
    }
  }
  return registers;
}

class Engine {
 public:
  explicit Engine(GpuVariant variant) : device(variant) {
    device.shaderEngine = CreateShaderEngine(GetGpu(variant));
  }
  // The engine must give its resources back while the device still lives. Members are destroyed
  // after this body, so the order here is right only as long as the release comes first.
  ~Engine() {
    device.shaderEngine->ReleaseResources(&device);
    device.shaderEngine.reset();
  }

  ShaderEngine* operator->() { return device.shaderEngine.get(); }

  // One operation in a lock of its own. Nothing is drawn when it can't begin.
  Result Run(u32 operation, const std::function<void()>& draw) {
    // Beginning and drawing share one lock, so their commands arrive in a single submission, which
    // GetPackets then finds as the last.
    const DeviceLock lock(&device);
    const Result result = device.shaderEngine->BeginOperation(&device, operation);
    if (result == kResultOk) draw();
    return result;
  }
  // Constant i takes the format of colour target i, and the engine picks the export code by it.
  // Formats for targets that the program lacks do no harm, as most tests pass three regardless.
  Result Draw(u32 operation, std::vector<u32> formats = {4, 4, 4}) {
    return Run(operation, [&] {
      for (u32 i = 0; i < formats.size(); ++i) {
        device.shaderEngine->registers->SetConstant(formats[i], i);
      }
      device.shaderEngine->DrawQuad(&device);
    });
  }

  std::vector<Packet> GetPackets() { return ReadPackets(device.submissions.back().words); }
  // The address is kept in units of 256 bytes over two registers. Only the last submission is
  // read, so the program must have been set in that one; a register not set there reads as 0.
  u8* GetCode(u32 reg, u32 bytes) {
    std::map<u32, u32> registers = ReadRegisters(GetPackets());
    return device.memory.At((u64(registers[reg + 1]) << 32 | registers[reg]) * 256, bytes);
  }

  FakeVideoDevice device;
};

// There is no range check: the operation must be below the size of the table, even if its record
// is empty.
const ShaderRecord& GetRecord(GpuVariant variant, u32 operation) {
  return GetShaderTable(GetGpu(variant).shaders->table).records[operation];
}

// Takes null as an answer from the fake memory, for an address where nothing lies. The memory must
// be good for the full size of the code.
bool HasCode(const u8* memory, std::span<const u8> code) {
  return memory != nullptr && std::memcmp(memory, code.data(), code.size()) == 0;
}

// One variant of each kind of engine, and an operation that all of them have with as many colour
// targets as there are.
struct FamilyCase {
  GpuVariant variant;
  u32 operation;
};
constexpr FamilyCase kFamilies[] = {{k110a, 1}, {k120a, 1}, {k125a, 1}, {k130a, 1},
                                    {k130c, 1}, {k135c, 1}, {k141a, 1}, {k143a, 45}};

class EveryFamily : public testing::TestWithParam<FamilyCase> {
 protected:
  const GpuVariant variant = GetParam().variant;
  const u32 operation = GetParam().operation;
};
INSTANTIATE_TEST_SUITE_P(ShaderEngine, EveryFamily, testing::ValuesIn(kFamilies),
                         [](const auto& info) { return std::to_string(info.index); });

TEST_P(EveryFamily, ProgramsAreInMemoryBeforeTheDraw) {
  Engine engine(variant);
  const ShaderRecord& record = GetRecord(variant, operation);
  ASSERT_EQ(engine.Draw(operation), kResultOk);
  const std::vector<Packet> packets = engine.GetPackets();
  // The draw comes last, so the programs and registers it needs are all set before it in the same
  // submission.
  EXPECT_EQ(packets.back().words, (std::vector<u32>{0xC0012D00, 4, 2}));
  EXPECT_TRUE(HasCode(engine.GetCode(kRegVertexProgram, 256), record.vertex->code));

  // Up to the first word that depends on a format.
  const u32 exports = *std::ranges::min_element(record.pixel->patchOffsets) * sizeof(u32);
  // Words from the first patch offset on depend on the formats of the targets, so only the part
  // before it equals the table.
  EXPECT_TRUE(
      HasCode(engine.GetCode(kRegPixelProgram, exports), record.pixel->code.first(exports)));
  EXPECT_EQ(engine.device.gpu.badAddressCount, 0u);

  const u32 resources = engine.device.liveResources;
  ASSERT_EQ(engine.Draw(operation), kResultOk);
  // The second draw must find the programs loaded and create nothing.
  EXPECT_EQ(engine.device.liveResources, resources);
  const u32 copies = GetGpu(variant).shaders->copiesCode ? 1 : 0;
  // Where code is copied by the GPU, the first submission has one packet more for that copy, and
  // it must not come again.
  EXPECT_EQ(engine.GetPackets().size(), packets.size() - copies);
  EXPECT_EQ(engine.device.submissions.size(), 2u);
}

TEST_P(EveryFamily, ExportsFollowTheFormatsOfTheTargets) {
  Engine engine(variant);
  const PixelStage& stage = *GetRecord(variant, operation).pixel;
  // Reads the words that the GPU would run for a target. Patch offsets count words, hence the
  // factor 4.
  const auto getExport = [&](u32 target) {
    std::vector<u32> words(stage.wordsPerVariant);
    const u8* const code = engine.GetCode(kRegPixelProgram, u32(stage.code.size()));
    std::memcpy(words.data(), code + stage.patchOffsets[target] * 4, words.size() * 4);
    return words;
  };
  // The variants are stored target by target, ten formats each. Target 1 with format 2 is entry
  // 12, at word 12 * wordsPerVariant.
  const auto getVariant = [&](u32 target, u32 format) {
    const auto first = stage.variants.begin() + (10 * target + format) * stage.wordsPerVariant;
    return std::vector<u32>(first, first + stage.wordsPerVariant);
  };

  ASSERT_EQ(engine.Draw(operation, {9, 2, 5}), kResultOk);
  for (u32 i = 0; i < stage.patchOffsets.size(); ++i) {
    EXPECT_EQ(getExport(i), getVariant(i, std::array{9, 2, 5}[i])) << i;
  }

  // Only other formats make the GPU write again.
  const std::vector<u32> mark(stage.wordsPerVariant, 0x12345678);
  // Puts words into GPU memory that no variant has. They survive the next draw only if the same
  // formats cause no new write.
  std::memcpy(engine.GetCode(kRegPixelProgram, 4) + stage.patchOffsets[0] * 4, mark.data(),
              mark.size() * 4);
  ASSERT_EQ(engine.Draw(operation, {9, 2, 5}), kResultOk);
  EXPECT_EQ(getExport(0), mark);
  // Only the first target's format differs now, and its export must be written over the mark.
  ASSERT_EQ(engine.Draw(operation, {3, 2, 5}), kResultOk);
  EXPECT_EQ(getExport(0), getVariant(0, 3));
  // Four bits per target, the first one lowest: formats 3, 2, 5 give 0x523. With fewer targets the
  // mask keeps as many digits: 0x3 for one, 0x23 for two.
  EXPECT_EQ(ReadRegisters(engine.GetPackets())[kRegExportFormats],
            0x523u & (0xFFFu >> (12 - 4 * stage.patchOffsets.size())));
}

TEST_P(EveryFamily, TheSkippedWordsEndWithTheProgramsAddress) {
  Engine engine(variant);
  ASSERT_EQ(engine.Draw(operation), kResultOk);
  const std::vector<Packet> packets = engine.GetPackets();
  const auto condition = std::ranges::find(packets, kConditionalExecute, &Packet::opcode);
  ASSERT_NE(condition, packets.end());
  // The packet's last word says how many words after it may be skipped, so this is the first word
  // that is carried out either way.
  const u32 end = condition->start + u32(condition->words.size()) + condition->words.back();
  // The end must be the start of a packet. Anywhere else, the GPU would go on in the middle of
  // one.
  const auto next = std::ranges::find(packets, end, &Packet::start);
  ASSERT_NE(next, packets.end());

  const u32 high = GetGpu(variant).shaders->patchedProgramHigh;
  // The packet before the end still belongs to the skipped part and writes the patched program's
  // address, in families with a register for its high part that one. There is such a packet, since
  // the condition itself stands before the end.
  EXPECT_EQ((next - 1)->words[1] + 0xA000, high != 0 ? high : u32(kRegPatchedProgram));
  // Setting the pixel program lies outside the skipped part, so it happens in each draw.
  EXPECT_EQ(next->words[1] + 0x2C00, u32(kRegPixelProgram));
}

TEST_P(EveryFamily, RunsAllOperationsOfItsTable) {
  Engine engine(variant);
  const u32 firstVertices[] = {0, 3};
  VideoResource* vertices = nullptr;
  ASSERT_EQ(engine.device.CreateDefaultResource(&vertices, 64, 1, ResourceFormat::X8), kResultOk);
  // One engine runs them all in turn, so what an operation leaves behind must not disturb the
  // next.
  for (u32 i = 0; i < kShaderOperationCount; ++i) {
    const ShaderRecord& record = GetRecord(variant, i);
    // A record with neither stage is a gap in the family's table, and beginning it has to fail.
    const bool isThere = record.compute != nullptr || record.pixel != nullptr;
    const Result result = engine.Run(i, [&] {
      if (record.compute != nullptr) {
        engine->Dispatch(&engine.device, 1, 1, 1, 8, 8);
      } else {
        engine->DrawRectList(&engine.device, {vertices, 6, 2}, firstVertices);
      }
    });
    ASSERT_EQ(result, isThere ? kResultOk : kResultFailed) << i;
    if (!isThere) continue;
    EXPECT_EQ(engine->currentOperation, i);
    // The headers of a dispatch and of an indexed draw, opcodes 0x15 and 0x27.
    EXPECT_EQ(engine.GetPackets().back().words[0], record.compute ? 0xC0031502 : 0xC0042700) << i;
    if (record.compute != nullptr) {
      const std::span<const u8> code = record.compute->code;
      EXPECT_TRUE(HasCode(engine.GetCode(kRegComputeProgram, u32(code.size())), code)) << i;
    } else {
      const std::span<const u8> code = record.vertex->code;
      EXPECT_TRUE(HasCode(engine.GetCode(kRegVertexProgram, u32(code.size())), code)) << i;
    }
  }
  EXPECT_EQ(engine.device.gpu.badAddressCount, 0u);
  // The engine's destructor knows nothing of this buffer, so it has to go while the device is
  // still there.
  engine.device.DestroyResource(vertices);
}

TEST(ShaderEngine, AnOperationThatTheFamilyLacksChangesNothing) {
  Engine engine(k146);
  // Three ways to be missing: a gap in this family's table, the number that stands for no
  // operation, and one far beyond the table.
  EXPECT_EQ(engine.Draw(45), kResultFailed);
  EXPECT_EQ(engine.Draw(kNoShaderOperation), kResultFailed);
  EXPECT_EQ(engine.Draw(0xFFFFFFFF), kResultFailed);
  EXPECT_EQ(engine->currentOperation, kNoShaderOperation);
  // After the refusals the same engine must still run an operation that it has.
  EXPECT_EQ(engine.Run(171, [&] { engine->Dispatch(&engine.device, 2, 3, 1, 8, 8); }), kResultOk);
  EXPECT_EQ(engine.GetPackets().back().words, (std::vector<u32>{0xC0031502, 2, 3, 1, 1}));
  // Asking about a missing operation is allowed and answers with all bits set.
  EXPECT_EQ(engine->GetRecordValue(45, 0), 0xFFFFFFFF);
  EXPECT_FALSE(engine->GetOperationSlot(45).isAvailable);
  EXPECT_TRUE(engine->GetOperationSlot(171).isCompute);
}

// Whatever fails on the first use, the next one starts afresh.
TEST(ShaderEngine, AFailureOnFirstUseIsNoLastingOne) {
  // One variant that copies its code by the GPU and one that writes it directly, since their first
  // use takes different steps.
  for (const GpuVariant variant : {k125a, k141a}) {
    for (u32 FakeVideoDevice::*failure :
         {&FakeVideoDevice::failCreation, &FakeVideoDevice::failLock}) {
      u32 failures = 0;
      // Lets the first, then the second, then the third creation or lock fail, with a new engine
      // for each. Once the number is beyond what a first use needs, the draw succeeds and the loop
      // ends.
      for (u32 call = 1; call < 20; ++call) {
        Engine engine(variant);
        engine.device.*failure = call;
        if (engine.Draw(1) == kResultOk) break;
        ++failures;
        // Zero turns the failure off. The second draw then has to repeat whatever the first left
        // undone.
        engine.device.*failure = 0;
        ASSERT_EQ(engine.Draw(1), kResultOk) << call;
        const ShaderRecord& record = GetRecord(variant, 1);
        EXPECT_TRUE(HasCode(engine.GetCode(kRegVertexProgram, 256), record.vertex->code)) << call;
      }
      // At least three steps must have failed, or little was tested. 19 would mean that the loop
      // ran out before a draw succeeded.
      EXPECT_GE(failures, 3u);
      EXPECT_LT(failures, 19u);
    }
  }
}

TEST(ShaderEngine, CodeIsCopiedAgainWhenTheCopyHadNoRoom) {
  Engine engine(k125a);
  engine.device.commandSpaceIsFull = true;
  // The copy can't be recorded. If the engine still took the code for loaded, the next draw would
  // run a program that never arrived.
  EXPECT_EQ(engine.Draw(45), kResultFailed);
  engine.device.commandSpaceIsFull = false;
  ASSERT_EQ(engine.Draw(45), kResultOk);
  EXPECT_TRUE(HasCode(engine.GetCode(kRegVertexProgram, 256), GetRecord(k125a, 45).vertex->code));
}

TEST(ShaderEngine, ReleaseForgetsEverything) {
  FakeVideoDevice device(k130a);
  device.shaderEngine = CreateShaderEngine(GetGpu(k130a));
  // Counted after the engine is made, so only what Initialize takes has to be given back.
  const u32 before = device.liveResources;
  ASSERT_EQ(device.shaderEngine->Initialize(&device), kResultOk);
  EXPECT_GT(device.liveResources, before);
  device.shaderEngine->ReleaseResources(&device);
  EXPECT_FALSE(device.shaderEngine->IsInitialized());
  EXPECT_EQ(device.liveResources, before);
}

// The size is rounded up to the family's unit. 257 bytes are two units of 256 for k110a but one of
// 512 for k125a, and 513 are two for k130a.
TEST(ShaderEngine, ComputeOperationsGetTheirMemory) {
  struct {
    GpuVariant variant;
    u32 localBytes, localUnits;
  } const cases[] = {
      {k110a, 256, 1}, {k110a, 257, 2}, {k125a, 257, 1}, {k130a, 513, 2}, {k141a, 1, 1}};
  for (const auto& test : cases) {
    Engine engine(test.variant);
    const auto dispatch = [&] {
      // Has to come between beginning the operation and dispatching, as the dispatch turns the
      // size into register bits.
      EXPECT_EQ(engine->SetRecordParameter(92, test.localBytes), kResultOk);
      engine->Dispatch(&engine.device, 1, 1, 1, 64, 1);
    };
    ASSERT_EQ(engine.Run(92, dispatch), kResultOk);
    std::map<u32, u32> registers = ReadRegisters(engine.GetPackets());
    // The number of units takes nine bits from bit 15.
    EXPECT_EQ(registers[kRegComputeControl] >> 15 & 0x1FF, test.localUnits);

    const ComputeStage& stage = *GetRecord(test.variant, 92).compute;
    // The low 12 bits count the waves; the rest is the size of one wave in units of 256 words,
    // hence the shift back by 8.
    const u32 waves = registers[0x2E18] & 0xFFF, waveWords = registers[0x2E18] >> 12 << 8;
    const bool hasScratch = test.variant >= k130a;
    EXPECT_EQ(waves, hasScratch ? 512u : 0);  // 16 for each of 32 units
    // A wave runs 64 threads, each with scratch words of its own.
    EXPECT_EQ(waveWords, 64 * stage.scratchWords);
    EXPECT_TRUE(HasCode(engine.GetCode(kRegComputeProgram, u32(stage.code.size())), stage.code));
    EXPECT_EQ(engine->SetRecordParameter(45, 1), kResultFailed);
  }
}

// Runs a compute program that comes from the caller and not from a table. The first dispatch makes
// it and stores it in the member program, later ones find it there, and freeing it is up to the
// caller.
class CallersProgram : public testing::Test {
 protected:
  Result Dispatch(const KernelDescription& kernel) {
    const u32 groups[] = {4, 5, 6}, threads[] = {8, 4, 2};
    const DeviceLock lock(&engine.device);
    // 600 bytes of local memory are two units of 512 here, which a test finds again as 2 << 15 in
    // the control register.
    return engine->DispatchProgram(&engine.device, kernel, 600, &program, groups, threads);
  }

  Engine engine{k130c};
  const u8 code[300] = {1, 2, 3};
  // An element is kind, slot, first register and number of registers. The second is at the limit:
  // slot 31 is the highest, and 8 + 8 just fills 16 registers.
  const UserElement elements[2] = {{kUserTextureTable, 0, 2, 2}, {kUserConstants, 31, 8, 8}};
  const KernelDescription kernel = {
      .registers = {10, 11, 12, 13, 14}, .userElements = elements, .code = code};
  ShaderProgram* program = nullptr;
};

TEST_F(CallersProgram, IsMadeOnceAndRunsOften) {
  ASSERT_EQ(Dispatch(kernel), kResultOk);
  const u32 resources = engine.device.liveResources;
  ASSERT_EQ(Dispatch(kernel), kResultOk);
  // The same count as after the first dispatch: the stored program was used again.
  EXPECT_EQ(engine.device.liveResources, resources);

  std::map<u32, u32> registers = ReadRegisters(engine.GetPackets());
  EXPECT_EQ(registers[kRegComputeResources], 10u);
  // The caller's own value 11 must survive; the local memory is only added to it.
  EXPECT_EQ(registers[kRegComputeControl], 11u | 2 << 15);
  EXPECT_EQ(registers[kRegThreadsZ], 2u);
  EXPECT_TRUE(HasCode(engine.GetCode(kRegComputeProgram, sizeof(code)), code));
  EXPECT_EQ(engine.GetPackets().back().words, (std::vector<u32>{0xC0031502, 4, 5, 6, 1}));
  engine->FreeProgram(&engine.device, program);
  // The program has exactly one resource, and freeing it leaves those of the engine alone.
  EXPECT_EQ(engine.device.liveResources, resources - 1);
}

TEST_F(CallersProgram, IsRefusedWhenItReachesTooFar) {
  // In turn: a slot beyond 31, registers 9 to 16 where 15 is the last, a start that wraps around
  // to 2 when 4 is added, and a size of 3 that doesn't suit a texture.
  const UserElement bad[] = {{kUserTexture, 32, 0, 8},
                             {kUserTexture, 0, 9, 8},
                             {kUserTexture, 0, 0xFFFFFFFE, 4},
                             {kUserTexture, 0, 0, 3}};
  for (const UserElement& element : bad) {
    KernelDescription changed = kernel;
    changed.userElements = {&element, 1};
    EXPECT_EQ(Dispatch(changed), kResultFailed) << &element - bad;
  }
  // Each of the nine would be accepted alone; it is their number that is too large.
  const std::vector<UserElement> many(9, elements[0]);
  KernelDescription changed = kernel;
  changed.userElements = many;
  EXPECT_EQ(Dispatch(changed), kResultFailed);
  changed = kernel;
  changed.code = {};
  EXPECT_EQ(Dispatch(changed), kResultFailed);
  changed = kernel;
  // 64 * 0x4000001 is 2^32 + 64. Multiplied in 32 bits it would pass as a small size, so the check
  // must come before or use more bits.
  changed.scratchWords = 0x4000001;  // 64 times as much is 64
  EXPECT_EQ(Dispatch(changed), kResultFailed);
  // No refusal may leave a half-made program, as the caller would take it for a finished one.
  EXPECT_EQ(program, nullptr);
}

TEST(DeviceLock, WithoutAWriterDoesNothing) {
  FakeVideoDevice device;
  { const DeviceLock lock(nullptr); }
  // The writer has to return its buffers to the device before it is destroyed.
  device.writers[kEngineMain]->ReleaseBufferList(&device);
  device.writers[kEngineMain].reset();
  { const DeviceLock lock(&device); }
  EXPECT_TRUE(device.submissions.empty());
}

TEST(BuildQuad, TurnsTheTexture) {
  // Positions lose their fractions, so the corners lie at 0, 10 and 20. Texture edges are divided
  // by the size of 8 by 16: 2 / 8 and 4 / 16 are 0.25, 6 / 8 and 12 / 16 are 0.75.
  const FloatRect position = {0.5f, 0.5f, 10.7f, 20.2f}, texture = {2, 4, 6, 12};
  const f32 l = 0.25f, t = 0.25f, r = 0.75f, b = 0.75f;
  // Texels are listed corner by corner, clockwise from the top left. A quarter turn moves them on
  // by one: at 90 the first corner gets the left bottom, which the last one has at 0.
  struct {
    u32 rotation;
    f32 texels[8];
  } const cases[] = {{0, {l, t, r, t, r, b, l, b}},   {90, {l, b, l, t, r, t, r, b}},
                     {180, {r, b, l, b, l, t, r, t}}, {270, {r, t, r, b, l, b, l, t}},
                     {45, {7, 7, 7, 7, 7, 7, 7, 7}},  {360, {7, 7, 7, 7, 7, 7, 7, 7}}};
  const f32 corners[] = {0, 0, 10, 0, 10, 20, 0, 20};
  for (const auto& test : cases) {
    IndexedEntry quad[4];
    // The 7 marks what wasn't written. At 45 and 360, which are no turns that the function knows,
    // it must remain, while index and position are still filled in.
    for (IndexedEntry& entry : quad) entry.f[2] = entry.f[3] = 7;
    BuildQuad(&texture, position, quad, 8, 16, test.rotation);
    for (u32 i = 0; i < 4; ++i) {
      EXPECT_EQ(quad[i].index, i);
      EXPECT_EQ(quad[i].f[0], corners[2 * i]);
      EXPECT_EQ(quad[i].f[1], corners[2 * i + 1]);
      EXPECT_EQ(quad[i].f[2], test.texels[2 * i]) << test.rotation;
      EXPECT_EQ(quad[i].f[3], test.texels[2 * i + 1]) << test.rotation;
    }
  }
}

}  // namespace
}  // namespace roz
