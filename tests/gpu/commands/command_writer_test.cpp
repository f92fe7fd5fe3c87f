/*
 * Checks the exact words and patch records that a CommandWriter produces, using a fake device that
 * keeps what Flush submits. kPackets pairs short sequences of writer calls with the expected words
 * for one or more GPU variants, and the Packets tests replay them with ample room, with one word
 * too few and with exactly enough. Road and the compute test look at whole batches with their
 * preamble, while OnTheGpu lets a simulated GPU carry out the packets and then inspects memory.
 * The usual order is Begin, the calls under test, Flush, and only then a look at
 * device.submissions.
 */
#include "gpu/commands/command_writer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "core/adapter/platform_info.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"
#include "tests/gpu/cost_counter.h"

namespace roz {
namespace {

using enum GpuVariant;
using Words = std::vector<u32>;

struct Handles : AllocationHandles {
  u32 GetHandleCount() const override { return 1; }
  u32 GetHandle(u32) const override { return 7; }
};
const Handles kHandles, kOtherHandles;

// Has bits in both halves, so a packet must show 0x34567800 as its low word and 0x12 as its high
// one; swapped or lost halves are noticed.
constexpr u64 kAddress = 0x12'3456'7800;

struct Surface : SurfaceBase {
  Surface() {
    baseAddress = kAddress;
    allocation = &kHandles;
  }
};
const Surface kSurface;

// {value, type, word} of the low word and of the high one, then the extra value.
using Patch = std::array<u32, 7>;

// The five members not named here are zero, and they are compared as well: the mark has value 0,
// word 0 and no high part.
constexpr Patch kSyncMark = {0, 52};

// What one variant must produce. Patches left at their default still count: the test then demands
// that none were recorded.
struct Outcome {
  GpuVariant variant;
  Words words;
  std::vector<Patch> patches = {};
};

// The same calls are replayed for every outcome. As `write` is a plain function pointer, its
// lambdas can't capture anything and get all they need from the writer and the device.
struct PacketCase {
  const char* name;
  void (*write)(CommandWriter&, VideoDevice*);
  std::vector<Outcome> outcomes;
};

// GoogleTest finds this overload by its name and prints the packet's name in failure messages
// instead of the raw bytes of the struct.
void PrintTo(const PacketCase& packet, std::ostream* out) { *out << packet.name; }

const u32 kData[] = {0xD0, 0xD1, 0xD2, 0xD3};

// clang-format off
const PacketCase kPackets[] = {
    // Registers
    {"ContextRegister",
     [](CommandWriter& w, VideoDevice* d) { w.WriteRegister(d, 0xA2F9, 0x2C); },
     {{k110a, {0xC0016900, 0x2F9, 0x2C}}, {k146, {0xC0016900, 0x2F9, 0x2C}}}},
    {"ContextRegistersWithIndex",
     [](CommandWriter& w, VideoDevice* d) {
       // Packets hold register numbers relative to 0xA000, so 0xA2D6 becomes 0x2D6. These three
       // registers also get an index in the top four bits on k120a (2, 1 and 3), but not on k110a.
       w.WriteRegister(d, 0xA2D6, 0);
       w.WriteRegister(d, 0xA2AA, 1);
       w.WriteRegister(d, 0xA0D4, 2);
     },
     {{k110a, {0xC0016900, 0x2D6, 0, 0xC0016900, 0x2AA, 1, 0xC0016900, 0xD4, 2}},
      {k120a, {0xC0016900, 0x200002D6, 0, 0xC0016900, 0x100002AA, 1, 0xC0016900, 0x300000D4, 2}}}},
    {"ConfigRegister",
     [](CommandWriter& w, VideoDevice* d) { w.SetConfigRegister(d, 0x2256, 5); },
     {{k110a, {0xC0016800, 0x256, 5}}}},
    {"ShRegisters",
     [](CommandWriter& w, VideoDevice* d) {
       // Three values plus the offset make four words after the header, whose count field holds
       // one less: 3 in 0xC0037600. The writer reads isCompute at each call, so only the second
       // packet has bit 1 set in its header.
       w.SetShRegisters(d, 0x2E07, kData, 3);
       w.isCompute = true;
       w.SetShRegisters(d, 0x2E07, kData, 3);
     },
     {{k110a, {0xC0037600, 0x207, 0xD0, 0xD1, 0xD2, 0xC0037602, 0x207, 0xD0, 0xD1, 0xD2}}}},
    {"ShRegisterOffset",
     [](CommandWriter& w, VideoDevice* d) {
       // The top bits of the offset are dropped, 0xFFC00120 becoming 0x120. The optional last
       // argument goes to the upper half of the final word: 2 gives 0x20000.
       w.SetShRegisterOffset(d, 0x2C0C, 0xFFC00120);
       w.isCompute = true;
       w.SetShRegisterOffset(d, 0x2E40, 0x120, 2);
     },
     {{k130c, {0xC0027700, 0xC, 0x120, 0, 0xC0027702, 0x240, 0x120, 0x20000}}}},
    {"UconfigRegisters",
     [](CommandWriter& w, VideoDevice* d) {
       // k110a gets no words for these registers. The index in the top bits depends on both
       // register and variant: 0xC242 has 1 in all three other outcomes, while 0xC258 has 4 on
       // k141a and none on k120a and k143b.
       w.SetUconfigRegister(d, 0xC258, 0xD00FF);
       w.SetUconfigRegisters(d, 0xC242, kData, 2);
     },
     {{k110a, {}},
      {k120a, {0xC0017900, 0x258, 0xD00FF, 0xC0027900, 0x10000242, 0xD0, 0xD1}},
      {k141a, {0xC0017900, 0x40000258, 0xD00FF, 0xC0027900, 0x10000242, 0xD0, 0xD1}},
      {k143b, {0xC0017900, 0x258, 0xD00FF, 0xC0027900, 0x10000242, 0xD0, 0xD1}}}},

    // Draws and dispatches
    {"PrimitiveType",
     [](CommandWriter& w, VideoDevice* d) { w.SetPrimitiveType(d, 0x51); },
     {{k110a, {0xC0016800, 0x256, 0x11}},
      {k130a, {0xC0016900, 0x100002AA, 0xFF, 0xC0016900, 0x200002D6, 0,
               0xC0017900, 0x10000242, 0x11}},
      {k142b, {0xC0017900, 0x40000258, 0xD00FF, 0xC0017900, 0x10000242, 0x11}},
      {k143a, {0xC0017900, 0x25B, 0x1FEFF, 0xC0017900, 0x10000242, 0x11}}}},
    {"Draw",
     [](CommandWriter& w, VideoDevice* d) {
       w.WriteIndexType32(d);
       w.SetNumInstances(d, 3);
       w.DrawAuto(d, 4);
     },
     {{k110a, {0xC0002A00, 1, 0xC0002F00, 3, 0xC0012D00, 4, 2}}}},
    {"Dispatch",
     [](CommandWriter& w, VideoDevice* d) {
       w.isCompute = true;
       // Each dimension gets a packet of its own and keeps only its low 16 bits, which is why
       // 0x10004 arrives as 4.
       w.SetComputeThreadGroupSize(d, 8, 0x10004, 1);
       // Both limits share one register word: 0x300 moves up by four bits to 0x3000 and is joined
       // with the 0x20 of the first argument.
       w.SetComputeResourceLimits(d, 0x1020, 0x300);
       w.Dispatch(d, 5, 6, 7);
     },
     {{k130c, {0xC0017602, 0x207, 8, 0xC0017602, 0x208, 4, 0xC0017602, 0x209, 1,
               0xC0017602, 0x218, 0x3020, 0xC0031502, 5, 6, 7, 1}}}},

    // Order and time
    {"SyncSurface",
     [](CommandWriter& w, VideoDevice* d) { w.SyncSurface(d, 0x40, 0x1000, 0x3); },
     {{k110a, {0xC0034300, 0x80000003, 0x40, 0x1000, 10}, {kSyncMark}},
      {k130c, {0xC0034300, 0x80000003, 0x40, 0x1000, 10}, {kSyncMark}},
      {k141b, {0xC0055800, 0x80000003, 0x40, 0, 0x1000, 0, 10}, {kSyncMark}},
      {k143c, {0xC0065800, 0x80000003, 0x40, 0, 0x1000, 0, 10, 0}, {kSyncMark}}}},
    {"FlushCachesOfComputeWork",
     [](CommandWriter& w, VideoDevice* d) {
       // Unlike the register packets above, these headers don't get the compute bit although the
       // flag is set. k120a and k135c send an event packet first, and k141a uses another packet
       // type with more words.
       w.isCompute = true;
       w.FlushCaches(d);
     },
     {{k110a, {0xC0034300, 0xAEE87FC3, 0xFFFFFFFF, 0, 10}, {kSyncMark}},
      {k120a, {0xC0004600, 0x407, 0xC0034300, 0xBEEDFFC3, 0xFFFFFFFF, 0, 10}, {kSyncMark}},
      {k135c, {0xC0004600, 0x407, 0xC0034300, 0xBEECFFC3, 0xFFFFFFFF, 0, 10}, {kSyncMark}},
      {k141a, {0xC0055800, 0xFEC48038, 0xFFFFFFFF, 0, 0, 0, 10}, {kSyncMark}}}},
    {"PreambleState",
     [](CommandWriter& w, VideoDevice* d) { w.WritePreambleState(d); },
     {{k110a, {0xC0016800, 0x10, 0x8000}},
      {k130b, {0xC0004600, 0x407, 0xC0034300, 0xBEECFFC3, 0xFFFFFFFF, 0, 10}, {kSyncMark}}}},
    {"Events",
     [](CommandWriter& w, VideoDevice* d) {
       // The event number keeps its low six bits and an index sits above it from bit 8. Event 4
       // gives 0x504 and 55 gives 0x37 with index 0; event 70 is 0x46, so 6 remains, with index 7:
       // 0x706.
       for (const u32 event : {4, 9, 21, 30, 32, 48, 55, 56, 70}) w.WriteEvent(d, event);
     },
     {{k110a, {0xC0004600, 0x504, 0xC0004600, 0x709, 0xC0004600, 0x115, 0xC0004600, 0x21E,
               0xC0004600, 0x320, 0xC0004600, 0x630, 0xC0004600, 0x37, 0xC0004600, 0x738,
               0xC0004600, 0x706}}}},
    {"EndOfPipe",
     [](CommandWriter& w, VideoDevice* d) {
       // The selectors 3 and 2 are shifted by 29 and 24 bits, which gives 0x62000000. k135a shares
       // that word with the high address 0x12; k141a keeps it apart, so the address and both its
       // patches move one word further.
       w.WriteEndOfPipeEvent(d, 40, 3, 2, 0x500000004, &kHandles, kAddress + 8);
     },
     {{k135a, {0xC0044700, 0x528, 0x34567808, 0x62000012, 4, 5},
       {{0x34567808, 63, 2, 0x12, 103, 3, 0}}},
      {k141a, {0xC0064900, 0x528, 0x62000000, 0x34567808, 0x12, 4, 5, 0},
       {{0x34567808, 63, 3, 0x12, 103, 4, 0}}}}},
    {"WaitForRegister",
     [](CommandWriter& w, VideoDevice* d) {
       // Without a surface the number is a register, written as a byte offset: 0x238D * 4 =
       // 0x8E34. No patch is recorded for it. With a surface, as in the next case, the number is
       // added to the surface's address instead and 0x10 is set in the control word.
       w.WriteWaitMemory(d, nullptr, 0x238D, 3, 0, 0x40000000);
       w.SyncFetcher(d);
     },
     {{k110a, {0xC0053C00, 3, 0x8E34, 0, 0, 0x40000000, 1000, 0xC0004200, 0}}}},
    {"WaitForMemory",
     [](CommandWriter& w, VideoDevice* d) { w.WriteWaitMemory(d, &kSurface, 4, 3, 1, 0xFF); },
     {{k110a, {0xC0053C00, 0x13, 0x34567804, 0x12, 1, 0xFF, 1000},
       {{0x34567804, 66, 2, 0x12, 106, 3, 0}}}}},

    // Memory
    {"CopyData",
     [](CommandWriter& w, VideoDevice* d) {
       // The control word combines the kind of source in its low bits with the kind of target from
       // bit 8: 5 and 4 give 0x405.
       w.CopyData(d, {5, 0xAB}, {4, 0x238C}, false);
       // The offsets are added to the surface's address. Patch words count from the start of their
       // own packet, so they are 2 and 4 although six words come before this packet.
       w.CopyData(d, {1, 0x10, &kSurface}, {1, 0x20, &kSurface}, true, true);
       w.CopyData(d, {1, 0}, {4, 0}, false);  // memory of nobody
     },
     {{k130c, {0xC0044000, 0x405, 0xAB, 0, 0x238C, 0,
               0xC0044000, 0x110101, 0x34567810, 0x12, 0x34567820, 0x12},
       {{0x34567810, 172, 2, 0x12, 173, 3, 0}, {0x34567820, 172, 4, 0x12, 173, 5, 1}}}}},
    {"WriteData",
     [](CommandWriter& w, VideoDevice* d) {
       // The fifth and later arguments build the control word: 1 << 8 with 0x100000 for the final
       // true here, and 5 << 8 with 0x10000 for the first flag and 1 << 30 for the number after it
       // in the second call.
       w.WriteData(d, &kHandles, kAddress, kData, 4, 1, false, 0, true);
       w.WriteData(d, &kHandles, kAddress, kData, 1, 5, true, 1, false);
     },
     {{k110a, {0xC0063700, 0x100100, 0x34567800, 0x12, 0xD0, 0xD1, 0xD2, 0xD3,
               0xC0033700, 0x40010500, 0x34567800, 0x12, 0xD0},
       {{0x34567800, 65, 2, 0x12, 105, 3, 0}, {0x34567800, 65, 2, 0x12, 105, 3, 0}}}}},
    {"Transfer",
     [](CommandWriter& w, VideoDevice* d) {
       // The target comes first among the arguments but the source comes first in the packet.
       // k120a puts its control word ahead of the addresses, so each patch lies one word later
       // than on k110a, where the flags share a word with the high source address.
       w.DmaTransfer(d, &kHandles, kAddress, &kOtherHandles, 0x5'0000'0040, 0x80);
     },
     {{k110a, {0xC0044100, 0x40, 0x80000005, 0x34567800, 0x12, 0x80},
       {{0x40, 19, 1, 5, 110, 2, 0}, {0x34567800, 20, 3, 0x12, 111, 4, 0}}},
      {k120a, {0xC0055000, 0x80000000, 0x40, 5, 0x34567800, 0x12, 0x80},
       {{0x40, 19, 2, 5, 110, 3, 0}, {0x34567800, 20, 4, 0x12, 111, 5, 0}}}}},
    {"TransferOfDataToRegisters",
     [](CommandWriter& w, VideoDevice* d) {
       // Null allocations leave no patches. With sync off, the 0x80000000 of the case above is
       // gone, and the source address field carries the value 0xAB itself.
       w.DmaTransfer(d, nullptr, 0x100, nullptr, 0xAB, 8,
                     {.toSpace = 1, .fromSelect = 2, .engine = 1, .sync = false});
     },
     {{k110a, {0xC0044100, 0xAB, 0x48000000, 0x100, 0, 0x28000008}},
      {k146, {0xC0055000, 0x40000001, 0xAB, 0, 0x100, 0, 0x28000008}}}},
    {"ConditionalWrite",
     [](CommandWriter& w, VideoDevice* d) {
       // The packet holds the second address with its low two bits cleared, 0x10 for 0x13, while
       // the patch keeps the full 0x13. The last argument, 6, is placed before the mask 0xFF.
       w.WriteConditionalWrite(d, &kHandles, kAddress, 0x123'0000'0013, 0xFF, 9, 4, 1, 0, 6);
     },
     {{k110a, {0xC0074500, 0x14, 0x34567800, 0x12, 6, 0xFF, 0x10, 0x123, 9},
       {{0x34567800, 69, 2, 0x12, 109, 3, 0}, {0x13, 69, 6, 0x123, 109, 7, 0}}}}},
    {"ConditionalExecute",
     [](CommandWriter& w, VideoDevice* d) { w.ConditionalExecute(d, &kHandles, kAddress, 13); },
     {{k110a, {0xC0022200, 0x34567800, 0x12, 13}, {{0x34567800, 69, 1, 0x12, 109, 2, 0}}},
      {k120a, {0xC0032200, 0x34567800, 0x12, 0, 13}, {{0x34567800, 69, 1, 0x12, 109, 2, 0}}}}},

    // Engines
    {"Decoder",
     [](CommandWriter& w, VideoDevice* d) {
       // Decoder words are pairs of register and value without packet headers, and the registers
       // move between variants.
       w.SetDecoderData0(d, 1);
       w.SetDecoderData1(d, 2);
       // The command is shifted left by one bit and the top bit falls out, so 0x80000003 becomes
       // 6.
       w.SetDecoderCommand(d, 0x80000003);
       w.StartDecoder(d);
       // Leaves no words on k110a, k130b and k135b; the other variants listed get one more pair
       // with the value 0.
       w.WriteDecoderNop(d);
     },
     {{k110a, {0x3BC4, 1, 0x3BC5, 2, 0x3BC3, 6, 0x3BC6, 1}},
      {k130b, {0x3BC4, 1, 0x3BC5, 2, 0x3BC3, 6, 0x3BC6, 1}},
      {k130c, {0x3BC4, 1, 0x3BC5, 2, 0x3BC3, 6, 0x3BC6, 5, 0x3BFF, 0}},
      {k135b, {0x3BC4, 1, 0x3BC5, 2, 0x3BC3, 6, 0x3BC6, 1}},
      {k135c, {0x3BC4, 1, 0x3BC5, 2, 0x3BC3, 6, 0x3BC6, 1, 0x3BFF, 0}},
      {k141a, {0x81C4, 1, 0x81C5, 2, 0x81C3, 6, 0x81C6, 1, 0x81FF, 0}},
      {k141b, {0x93C4, 1, 0x93C5, 2, 0x93C3, 6, 0x93C6, 1, 0x93FF, 0}},
      {k142a, {0x81C4, 1, 0x81C5, 2, 0x81C3, 6, 0x81C6, 1, 0x81FF, 0}},
      {k142b, {0x504, 1, 0x505, 2, 0x503, 6, 0x506, 1, 0x53F, 0}},
      {k143a, {0x504, 1, 0x505, 2, 0x503, 6, 0x506, 1, 0x53F, 0}},
      {k143b, {0x10, 1, 0x11, 2, 0x0F, 6, 0x26D, 1, 0x29, 0}}}},
    {"EngineRegisters",
     [](CommandWriter& w, VideoDevice* d) {
       // These headers have bit 1 set although isCompute is not. k130c follows the register with a
       // zero word and k141a does not, which is why their counts are 3 and 2.
       w.WriteRegisterThroughEngine(d, 0x3C38, 1);
       w.CopyImmediateToRegister(d, 0x3C39, 2);
       w.WaitRegisterEqual(d, 0x3C3A, 3, 0xFF);
     },
     {{k120a, {}},
      {k130c, {0xC0033702, 0x10000, 0x3C38, 0, 1, 0xC0044002, 0x100405, 2, 0, 0x3C39, 0,
               0xC0053C02, 3, 0x3C3A, 0, 3, 0xFF, 4}},
      {k141a, {0xC0023702, 0x10000, 0x3C38, 1, 0xC0044002, 0x100005, 2, 0, 0x3C39, 0,
               0xC0053C02, 3, 0x3C3A, 0, 3, 0xFF, 4}}}},
    {"ConditionalEngineWrites",
     [](CommandWriter& w, VideoDevice* d) {
       // The register number is cut to 16 bits on k130c but stays whole on k143b. This overload
       // takes a memory address, aligned down from 0x13 to 0x10, and sets 0x100 in the control
       // word; the next call writes to a register and does not.
       w.WriteConditionalRegister(d, 0x13C3A, 1, 2, 0x123'0000'0013, 3);
       w.WriteConditionalRegister(d, 0x3C3A, 1, 2, 0x3C3B, 3, 0);
     },
     {{k120a, {}},
      {k130c, {0xC0074502, 0x104, 0x3C3A, 0, 1, 2, 0x10, 0x123, 3,
               0xC0074502, 4, 0x3C3A, 0, 1, 2, 0x3C3B, 0, 3}},
      {k143b, {0xC0074502, 0x104, 0x13C3A, 0, 1, 2, 0x10, 0x123, 3,
               0xC0074502, 4, 0x3C3A, 0, 1, 2, 0x3C3B, 0, 3}}}},
    {"RegisterWord",
     [](CommandWriter& w, VideoDevice* d) { w.WriteRegisterWord(d, 0x41234, 0x1F, 6, 9); },
     {{k130c, {}}, {k141a, {0x6F001234, 9}}}},

    // The caller's words
    {"Nops",
     [](CommandWriter& w, VideoDevice* d) {
       w.WriteNopWord(d);
       // Two zero words and three data words make five after the header, hence the count 4. With
       // neither skipped words nor data, as in the next call, no packet is written.
       w.WriteNopPacket(d, 2, kData, 3);
       w.WriteNopPacket(d, 0, nullptr, 0);
     },
     {{k110a, {0xC0001000, 0, 0xC0041000, 0, 0, 0xD0, 0xD1, 0xD2}}}},
    {"PlainWords",
     [](CommandWriter& w, VideoDevice* d) {
       w.WriteTwoWords(d, 1, 2);
       w.WriteThreeWords(d, 3, 4, 5);
       w.WriteTwoWordsAndData(d, 6, 7, kData, 1);
       // The header is the first register with one less than the count above bit 16: 0x13BC4 for
       // two values. A count of zero writes no header either.
       w.WriteDirectRegisters(d, 0x3BC4, kData, 2);
       w.WriteDirectRegisters(d, 0x3BC4, kData, 0);
       // Only whole words are written, so 11 bytes give two words and the last three bytes are
       // left out.
       w.WriteBytes(d, kData, 11);
     },
     {{k110a, {1, 2, 3, 4, 5, 6, 7, 0xD0, 0x13BC4, 0xD0, 0xD1, 0xD0, 0xD1}}}},

    // What can't be written
    {"DataThatIsMissingOrTooLong",
     [](CommandWriter& w, VideoDevice* d) {
       static const u32 many[0x4002] = {};
       w.SetShRegisters(d, 0x2E40, nullptr, 1);
       w.SetShRegisters(d, 0x2E40, nullptr, 0);
       // The header's count has 14 bits, at most 0x3FFF. With the offset, 0x4000 values would need
       // a count of 0x4000. Write offers 0x8000 words, so it isn't the lack of room that stops
       // this packet.
       w.SetContextRegisters(d, 0xA000, many, 0x4000);
       w.WriteData(d, &kHandles, kAddress, nullptr, 1, 1, false, 0, false);
       // A length this close to the top of 32 bits wraps when the header words are added, so a
       // check made only after the addition would see a small packet.
       w.WriteData(d, &kHandles, kAddress, many, 0xFFFFFFFF, 1, false, 0, false);
       w.WriteNopPacket(d, 1, many, 0x4000);
       // Same trap with two lengths: 0xFFFFFFFF + 1 wraps to 0.
       w.WriteNopPacket(d, 0xFFFFFFFF, many, 1);
       w.WriteNopPacket(d, 1, nullptr, 1);
       w.WriteBytes(d, nullptr, 4);
     },
     {{k110a, {}}}},
};
// clang-format on

class Packets : public testing::TestWithParam<PacketCase> {
 protected:
  // Writes the packets into `space` words of an engine whose batches have no preamble.
  static Submission Write(GpuVariant variant, u32 space) {
    FakeVideoDevice device(variant);
    // The capabilities and the room are set before the writer exists and begins its batch. Each
    // call makes a new device, so no case sees the words of another.
    device.shell->platform->adapter.usesConfigIndex = 1;
    device.shell->familyCaps->decoderInstance = 1;
    device.commandSpaceWords = space;
    CommandWriter* writer = device.AddWriter(kEngineRegisterJobs);
    writer->Begin(1, true);
    GetParam().write(*writer, &device);
    writer->Flush();
    // Calls that write no words may leave no submission at all; an empty one then compares equal
    // to an empty outcome.
    return device.submissions.empty() ? Submission() : device.submissions[0];
  }

  static std::vector<Patch> GetPatches(const Submission& submission) {
    std::vector<Patch> patches;
    for (const RecordedPatch& patch : submission.patches) {
      patches.push_back({patch.value, patch.type, patch.word, patch.highValue, patch.highType,
                         patch.highWord, patch.extra});
    }
    return patches;
  }
};

TEST_P(Packets, HaveTheFormOfTheirGpu) {
  for (const Outcome& outcome : GetParam().outcomes) {
    SCOPED_TRACE("variant " + std::to_string(u32(outcome.variant)));
    const Submission submission = Write(outcome.variant, 0x8000);
    EXPECT_EQ(submission.words, outcome.words);
    EXPECT_EQ(GetPatches(submission), outcome.patches);
  }
}

TEST_P(Packets, AreLeftOutWholeWithoutRoom) {
  for (const Outcome& outcome : GetParam().outcomes) {
    SCOPED_TRACE("variant " + std::to_string(u32(outcome.variant)));
    const u32 size = u32(outcome.words.size());
    // Nothing can be left out here, and size - 1 would wrap to a huge room.
    if (size == 0) continue;
    const Words& words = outcome.words;
    u32 lastPacket = 0;  // where it begins
    // Steps from header to header by the count plus two words. For Draw the packets begin at 0, 2
    // and 4, so lastPacket ends as 4. Words that don't start with the bits 11 end the walk at
    // once.
    for (u32 next = 0; next < size && words[next] >> 30 == 3;) {
      lastPacket = next;
      next += ((words[next] >> 16) & 0x3FFF) + 2;
    }
    // One word short, so the last packet can't fit. It must vanish whole: with room for six of
    // Draw's seven words, only the first four may remain, because a header without all its words
    // would make the GPU misread what follows.
    const Submission submission = Write(outcome.variant, size - 1);
    if (words[0] >> 30 == 3) {
      EXPECT_EQ(submission.words, Words(words.begin(), words.begin() + lastPacket));
    } else {
      // Words without packet headers are written in groups too. If the last pair is missing, size
      // - 2 words are left, so filling the room to its last word would mean that a group was cut.
      EXPECT_LT(submission.words.size(), size - 1);
    }
    // A patch recorded for a packet that was left out would make the host write an address outside
    // the batch.
    for (const RecordedPatch& patch : submission.patches) {
      EXPECT_LT(patch.position, submission.words.size());
    }
    // The exact size must suffice, which shows that the limit isn't merely too strict.
    EXPECT_EQ(Write(outcome.variant, size).words, words);
  }
}

// GoogleTest allows only letters, digits and underscores in these suffixes and needs them to be
// unique, so names in kPackets must keep to that.
INSTANTIATE_TEST_SUITE_P(CommandWriter, Packets, testing::ValuesIn(kPackets),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(CommandWriter, LeavesADecoderAloneThatHasNoRegisters) {
  FakeVideoDevice device(k141b);
  device.shell->familyCaps->decoderInstance = 2;
  CommandWriter* writer = device.AddWriter(kEngineDecoder);
  writer->Begin(10, true);
  writer->StartDecoder(&device);
  writer->Flush();
  // No submission is made at all, unlike the triangle tests below, where one exists but has no
  // words.
  EXPECT_TRUE(device.submissions.empty());
}

// Values that the packets of a submission give to registers. Fails when the words are not a row of
// whole packets.
std::map<u32, u32> ReadRegisters(std::span<const u32> words) {
  // Maps the packet type in bits 8 to 15 of a header to the first register of its range. Other
  // packets are stepped over.
  const std::map<u32, u32> bases = {
      {0x68, 0x2000}, {0x69, 0xA000}, {0x76, 0x2C00}, {0x79, 0xC000}, {0x9B, 0x2C00}};
  std::map<u32, u32> registers;
  while (!words.empty()) {
    // The size is checked against the remaining words before any of them is read. It is at least
    // 2, so the loop always moves on.
    const u32 size = ((words[0] >> 16) & 0x3FFF) + 2;
    if (words[0] >> 30 != 3 || size > words.size()) {
      ADD_FAILURE() << "no packet: " << std::hex << words[0];
      break;
    }
    const auto base = bases.find((words[0] >> 8) & 0xFF);
    for (u32 i = 2; base != bases.end() && i < size; ++i) {
      // The mask removes an index in the top bits: 0x10000242 in a 0x79 packet means register
      // 0xC242. A later write replaces an earlier one, so the map holds the final values.
      registers[base->second + (words[1] & 0xFFFF) + i - 2] = words[i];
    }
    words = words.subspan(size);
  }
  return registers;
}

struct RoadCase {
  GpuVariant variant;
  Words flush;               // the last packet of the preamble
  Words typeAndDraw;         // SetPrimitiveType(4), DrawAuto(3)
  std::map<u32, u32> state;  // some registers after the preamble
};

class Road : public testing::TestWithParam<RoadCase> {};

TEST_P(Road, TheHostGetsTheWordsOfABatchInOrder) {
  const RoadCase& road = GetParam();
  FakeVideoDevice device(road.variant);
  device.shell->platform->adapter.primaryConfigWord = 0x1234;
  device.bltProfilingOptions.profiling = 4;
  CommandWriter* writer = device.GetWriter(kEngineMain);

  Words preamble;
  // Two equal frames through the same writer, to show that the preamble doesn't depend on what was
  // sent before.
  for (u32 frame = 0; frame < 2; ++frame) {
    writer->Begin(100, true);
    writer->SetPrimitiveType(&device, 4);
    writer->DrawAuto(&device, 3);
    // The words stay with the writer until Flush; the count must not have grown yet.
    EXPECT_EQ(device.submissions.size(), frame);
    writer->Flush();
    writer->FinishFrame(&device);
    ASSERT_EQ(device.submissions.size(), frame + 1);
    // After FinishFrame no command buffer is open any more.
    EXPECT_EQ(writer->context->cpuPointer, nullptr);

    const Words& words = device.submissions[frame].words;
    const Words start = {0xC0012800, 0x80000000, 0x80000000};
    // Must hold before the iterators below are moved back from the end, or they could pass the
    // beginning.
    ASSERT_GT(words.size(), start.size() + road.flush.size() + road.typeAndDraw.size());
    EXPECT_TRUE(std::equal(start.begin(), start.end(), words.begin()));
    // The preamble's length differs between variants, so the drawing and the flush before it are
    // located from the end.
    const auto drawing = words.end() - road.typeAndDraw.size();
    EXPECT_EQ(Words(drawing, words.end()), road.typeAndDraw);
    EXPECT_EQ(Words(drawing - road.flush.size(), drawing), road.flush);

    const std::map<u32, u32> registers = ReadRegisters(words);
    for (const auto& [reg, value] : road.state) {
      ASSERT_TRUE(registers.contains(reg)) << std::hex << reg;
      EXPECT_EQ(registers.at(reg), value) << std::hex << reg;
    }
    // Frame 0 supplies the reference, so the comparison below only says something in frame 1.
    if (frame == 0) preamble.assign(words.begin(), drawing);
    EXPECT_EQ(preamble, Words(words.begin(), drawing));
  }

  // Begin with false leaves out the preamble: the batch is nothing but the draw packet.
  writer->Begin(100, false);
  writer->DrawAuto(&device, 3);
  writer->Flush();
  EXPECT_EQ(device.submissions[2].words, (Words{0xC0012D00, 3, 2}));
}

const RoadCase kRoads[] = {
    {k110a,
     {0xC0034300, 0xAEE87FC3, 0xFFFFFFFF, 0, 10},
     {0xC0016800, 0x256, 4, 0xC0012D00, 3, 2},
     {{0x2010, 0x8000}, {0xA0D4, 0x1234}, {0xA08E, 0}, {0xA202, 0xCC0010}}},
    {k130c,
     {0xC0034300, 0xBEECFFC3, 0xFFFFFFFF, 0, 10},
     {0xC0016900, 0x100002AA, 0xFF, 0xC0016900, 0x200002D6, 0, 0xC0017900, 0x10000242, 4,
      0xC0012D00, 3, 2},
     {{0xA0D4, 0x1234}, {0xA0D5, 0}, {0xA08E, 0}, {0x2C07, 0xFFFF}, {0xA102, 0}}},
    {k142a,
     {0xC0055800, 0xFEC48038, 0xFFFFFFFF, 0, 0, 0, 10},
     {0xC0017900, 0x40000258, 0xD00FF, 0xC0017900, 0x10000242, 4, 0xC0012D00, 3, 2},
     {{0xC248, 0xFFFFFFFF}, {0xA08E, 0}, {0xA293, 0x060201B8}}},
    {k143b,
     {0xC0065800, 0xFEC48038, 0xFFFFFFFF, 0, 0, 0, 10, 0},
     {0xC0017900, 0x25B, 0x1FEFF, 0xC0017900, 0x10000242, 4, 0xC0012D00, 3, 2},
     {{0xA08F, 0xF}, {0xA2FD, 0x3F800000}, {0x2C75, 0}, {0xC259, 0xFFFFFFFF}, {0xA325, 0}}},
};

INSTANTIATE_TEST_SUITE_P(CommandWriter, Road, testing::ValuesIn(kRoads), [](const auto& info) {
  return "Variant" + std::to_string(u32(info.param.variant));
});

TEST(CommandWriter, ComputeWorkHasAPreambleOfItsOwn) {
  struct {
    GpuVariant variant;
    std::map<u32, u32> state;
  } const cases[] = {
      {k110a, {{0x2E0B, 32 * 40 - 1}, {0x2E16, 0xFFFFFFFF}}},
      {k141a, {{0x2E1A, 0xFFFFFFFF}, {0x2E18, 0}}},
      {k146, {{0x2E19, 0xFFFFFFFF}, {0x2E27, 0}, {0x2E2A, 0}}},
  };
  for (const auto& [variant, state] : cases) {
    SCOPED_TRACE(u32(variant));
    FakeVideoDevice device(variant);
    CommandWriter* writer = device.GetWriter(kEngineMain);
    for (const bool clearsUserData : {false, true}) {
      device.shell->platform->adapter.clearsUserData = clearsUserData;
      writer->Begin(10, true);
      // Set after Begin and before the first words; the batch must still get the compute preamble,
      // so this order has to keep working.
      writer->isCompute = true;
      writer->Dispatch(&device, 1, 1, 1);
      writer->Flush();
      const Words& words = device.submissions.back().words;
      const std::map<u32, u32> registers = ReadRegisters(words);
      for (const auto& [reg, value] : state) {
        EXPECT_TRUE(registers.contains(reg) && registers.at(reg) == value) << std::hex << reg;
      }
      // The setting changes between batches of one writer, so the preamble must follow the
      // adapter's present value.
      EXPECT_EQ(registers.contains(0x2E4F), clearsUserData);
      EXPECT_EQ(std::ranges::count(words, 0xC0001200), 0);  // no clear-state packet
    }
  }
}

// Draws, and what the GPU does at once, on the stand-in GPU.
class OnTheGpu : public testing::TestWithParam<GpuVariant> {
 protected:
  VideoResource* MakeBuffer(u32 rows) {
    VideoResource* buffer = nullptr;
    device.CreateResource(&buffer, 4096, rows, ResourceFormat::X8, {.heapType = kHeapPreferAgp});
    return buffer;
  }

  // Declared before the writer because members are initialised in this order and the writer comes
  // from the device.
  FakeVideoDevice device{GetParam()};
  CommandWriter* const writer = device.GetWriter(kEngineMain);
};

TEST_P(OnTheGpu, TimestampsReachTheirSlot) {
  VideoResource* buffer = MakeBuffer(1);
  // Points straight into the buffer's memory, where the simulated GPU has written by the time
  // Flush returns. Slots are 64 bits wide, so slot 3 begins at byte 24.
  const u64* slots = reinterpret_cast<u64*>(device.GetPixels(buffer));
  writer->Begin(100, true);
  writer->WriteTimestamp(&device, buffer, 3);
  writer->WriteTimestamp(&device, buffer, 4);
  writer->Flush();
  // The neighbours on both sides must stay zero, which catches a wrong slot size or a write that
  // is too wide.
  EXPECT_EQ(slots[2], 0u);
  EXPECT_NE(slots[3], 0u);
  EXPECT_GT(slots[4], slots[3]);
  EXPECT_EQ(slots[5], 0u);
  device.DestroyResource(buffer);
}

TEST_P(OnTheGpu, LongTransfersArriveWhole) {
  constexpr u32 kRows = 1200, kBytes = 4096 * kRows;  // more than two packets hold
  VideoResource* from = MakeBuffer(kRows);
  VideoResource* to = MakeBuffer(kRows);
  u8* source = device.GetPixels(from);
  const u8* target = device.GetPixels(to);
  // i * 31 alone repeats every 256 bytes, and so is the same in every row. Adding the row number
  // makes a piece that lands one row off visible.
  for (u32 i = 0; i < kBytes; ++i) source[i] = u8(i * 31 + i / 4096);

  const SurfaceBase* fromPlane = GetFramePlane(from, 0);
  const SurfaceBase* toPlane = GetFramePlane(to, 0);
  writer->Begin(100, true);
  writer->DmaTransfer(&device, toPlane->allocation, toPlane->GetGpuAddress(), fromPlane->allocation,
                      fromPlane->GetGpuAddress(), kBytes);
  writer->Flush();
  EXPECT_TRUE(std::equal(source, source + kBytes, target));
  EXPECT_EQ(device.gpu.badAddressCount, 0u);
  device.DestroyResource(from);
  device.DestroyResource(to);
}

TEST_P(OnTheGpu, TriangleDrawsPointAtTheirIndices) {
  const u32 first[] = {0, 4};
  writer->Begin(100, true);
  writer->DrawInlineTriangles(&device, first, 2);
  writer->Flush();
  const Words& words = device.submissions[0].words;
  // Six words of draw packet, plus seven for the six indices and the word before them.
  ASSERT_GE(words.size(), 13u);
  const u32* draw = &words[words.size() - 6];
  EXPECT_EQ(draw[0], 0xC0042700);
  EXPECT_EQ(draw[1], 6u);
  const u64 address = u64(draw[3]) << 32 | draw[2];
  // The draw must point at the indices inside the same command buffer. Each entry of `first`
  // became three consecutive numbers: 4 gave 4, 5, 6.
  const u32* indices = reinterpret_cast<u32*>(device.memory.At(address, 24));
  ASSERT_NE(indices, nullptr);
  EXPECT_EQ(Words(indices, indices + 6), (Words{0, 1, 2, 4, 5, 6}));
}

INSTANTIATE_TEST_SUITE_P(CommandWriter, OnTheGpu, testing::Values(k110a, k130c, k143b),
                         [](const auto& info) {
                           return "Variant" + std::to_string(u32(info.param));
                         });

TEST(CommandWriter, TrianglesAreDrawnWithTheirIndicesOrNotAtAll) {
  // Exactly 13 words are needed. With 12 not even the indices may remain, although they would fit
  // alone.
  for (const u32 space : {12, 13}) {
    FakeVideoDevice device;
    device.commandSpaceWords = space;
    CommandWriter* writer = device.AddWriter(kEngineHost2);
    const u32 first[] = {0, 4};
    writer->Begin(1, true);
    writer->DrawInlineTriangles(&device, first, 2);
    writer->DrawInlineTriangles(&device, first, 0);
    writer->DrawInlineTriangles(&device, first, 0x55555556);  // 3 * count wraps to 2
    writer->Flush();
    EXPECT_EQ(device.submissions[0].words.size(), space == 13 ? 13u : 0u);
  }
}

TEST(CommandWriter, NoTrianglesWithoutAGpuAddressOfTheirIndices) {
  FakeVideoDevice device;
  CommandWriter* writer = device.AddWriter(kEngineHost2);
  const u32 first[] = {0};
  writer->Begin(100, true);
  // Opens the command buffer first, so that there is an address to take away.
  writer->Reserve(&device);
  writer->context->gpuAddress = 0;
  writer->DrawInlineTriangles(&device, first, 1);
  writer->Flush();
  EXPECT_TRUE(device.submissions.at(0).words.empty());
}

// Its patches cost nothing.
class QuietContext : public FakeDeviceContext {
 public:
  using FakeDeviceContext::FakeDeviceContext;
  // Recording a patch belongs to the fake context and not to the writer, so both overrides keep
  // its cost out of the counts.
  void AddPatchLocation(const AllocationHandles*, u32, u32, u32, u32) override {}
  void AddPatchLocationPair(const AllocationHandles*, u32, u32, u32, u32, u32, u32, u32) override {}
};

TEST(CommandWriter, PacketsNeitherAllocateNorLock) {
  FakeVideoDevice device;
  const unsigned before = CountAllocations();
  for (const PacketCase& packet : kPackets) {
    CommandWriter writer(GetGpu(k130c), std::make_unique<QuietContext>(device, kEngineMain));
    EXPECT_GT(CountAllocations(), before);  // it does count
    // The batch is opened and its first words written before the counters are read, so that only
    // the packet's own cost is measured.
    writer.Begin(0x8000, true);
    writer.context->ReserveSpace(1, 128);
    writer.WriteNopWord(&device);

    const unsigned allocations = CountAllocations(), locks = CountLocks();
    packet.write(writer, &device);
    EXPECT_EQ(CountAllocations(), allocations) << packet.name;
    EXPECT_EQ(CountLocks(), locks) << packet.name;
    writer.Reset();
  }
}

TEST(CommandWriter, OnlyTheMainEngineHasBuffersForConstants) {
  FakeVideoDevice device;
  CommandWriter* writer = device.GetWriter(kEngineMain);
  EXPECT_EQ(writer->CreateBufferList(&device), kResultOk);
  EXPECT_NE(writer->buffers, nullptr);
  writer->ReleaseBufferList(&device);
  EXPECT_EQ(writer->buffers, nullptr);

  writer = device.AddWriter(kEngineDecoder);
  // Having no list is not an error, so a good result doesn't mean that `buffers` may be used.
  EXPECT_EQ(writer->CreateBufferList(&device), kResultOk);
  EXPECT_EQ(writer->buffers, nullptr);
}

}  // namespace
}  // namespace roz
