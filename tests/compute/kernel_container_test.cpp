/*
 * Builds programs from containers of tagged, sized chunks and checks what the parser takes out of
 * them, what it refuses and with which error. Build replaces the fixture's program and leaves it
 * there, so a test can look at its kernels after a failure as well as a success. The tests go from
 * one full container over a table of limits to random damage of the library's own programs. The
 * last one makes kernels from a built program and checks who holds references to it.
 */
#include "compute/kernel_container.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "compute/compute_device.h"
#include "compute/context.h"
#include "compute/kernel_library.h"
#include "compute/program.h"
#include "standin/fake_device.h"
#include "tests/compute/container_builder.h"

namespace roz {
namespace {

class KernelContainer : public testing::Test {
 protected:
  // Releases in the reverse order of creation, since the program was made from the context and the
  // context from the compute device.
  ~KernelContainer() override {
    KnvReleaseObject(program);
    KnvReleaseObject(context);
    KnvReleaseObject(computeDevice);
  }

  // Returns the result of the build alone. The earlier program is released first, so pointers
  // taken from its kernels must not be used after another call.
  i32 Build(std::span<const u8> container, bool isText = false) {
    KnvReleaseObject(program);
    program = KnvCreateProgramFromData(context, nullptr, container, isText);
    return KnvBuildProgram(program);
  }
  i32 Build(const std::string& container) { return Build(AsBytes(container)); }

  FakeVideoDevice device;
  // The order of these members counts: each initializer uses the member declared before it.
  KnvDevice* const computeDevice = new KnvDevice(&device);
  KnvContext* const context = new KnvContext(computeDevice);
  KnvProgram* program = nullptr;
};

TEST_F(KernelContainer, GivesAllThatAKernelNeeds) {
  // Twelve words make two elements of six. In the second, words 0, 3, 4 and 5 are type 0, index 5,
  // start 8 and size 8. The two nines mark words that must not turn up in the result.
  const std::string elements = Word(20) + Repeat(3, Word(0)) + Word(0) + Word(2) +  //
                               Word(0) + Repeat(2, Word(9)) + Word(5) + Word(8) + Word(8);
  // The element table comes both before and after UECO, which gives the words in one element, yet
  // two elements are expected and not four.
  const std::string code =
      Chunk("CSDA",
            Chunk("UETA", elements) + Value("SCRA", 7) + Value("UECO", 6) +
                Chunk("UETA", elements) + Chunk("REGS", Word(1) + Word(2) + Repeat(3, Word(3))) +
                Value("VGPR", 11) + Value("SGPR", 12) + Value("ALUI", 13) + Value("TFEI", 14) +
                Value("VFEI", 15) + Value("CFLI", 16) + Value("MEEI", 17) + Chunk("ISAB", "code!"));
  // Two arguments with the same buffer slot are what sets sharesBuffers.
  const std::string shared = Value("MEMT", 4) + Value("BUFN", 3) + Value("POIN", 1);
  const std::string kernel =
      Value("LDSS", 100) + Value("PRIS", 101) + Value("DSUA", 31) +
      Chunk("WREG", Word(8) + Word(4) + Word(2)) + Chunk("DENA", "device") +
      Argument(Value("ATYP", 8) + Value("AACC", 2) + Value("ASIZ", 4) + Value("ASID", 5) +
                   Value("CBNU", 1) + Value("CBOF", 32) + Value("DALG", 16) + Value("VOLO", 1),
               "flags") +
      Argument(shared, "x") + Argument(shared, "y") +
      Sampler(Value("SAID", 1) + Value("SALO", 0) + Value("SAVA", 9), "flags") +
      Sampler(Value("SAID", 2) + Value("SALO", 1) + Value("SAVA", 22), "fixed") + code;
  const std::string segment =
      Chunk("DSIN", Value("DSLO", 6) + Value("DSCB", 4) + Chunk("DASE", "12345"));
  // The VERS chunk ahead of PROG has to be stepped over, and the kernel behind the data segment
  // has to be found too.
  ASSERT_EQ(Build(Chunk("FILE", Chunk("VERS", "x") +
                                    Chunk("PROG", Kernel(kernel) + segment + Kernel("", "empty")))),
            kKnvSuccess);

  EXPECT_EQ(program->dataSegment.kind, KnvDataSegmentClass(3));
  EXPECT_EQ(program->dataSegment.constantBuffer, 4u);
  EXPECT_EQ(program->dataSegment.bytes.size(), 5u);

  ASSERT_EQ(program->kernels.size(), 2u);
  EXPECT_TRUE(program->FindKernel("empty")->code.code.empty());
  // Names are compared with their case, so K doesn't find k.
  EXPECT_EQ(program->FindKernel("K"), nullptr);
  const KnvKernelDesc& desc = *program->FindKernel("k");
  EXPECT_EQ(desc.localBytes, 100u);
  EXPECT_EQ(desc.privateBytes, 101u);
  EXPECT_EQ(desc.dataSegmentSlot, 31u);
  EXPECT_EQ(desc.requiredSize[1], 4u);
  EXPECT_TRUE(desc.sharesBuffers);

  ASSERT_EQ(desc.args.size(), 3u);
  EXPECT_STREQ(desc.args[0].name, "flags");
  // The container says type 8, a uint. The sampler entry named flags with SALO 0 turns the
  // argument into a sampler.
  EXPECT_EQ(desc.args[0].type, kArgSampler);
  EXPECT_EQ(desc.args[0].access, 2u);
  EXPECT_EQ(desc.args[0].vectorSize, 4u);
  EXPECT_EQ(desc.args[0].imageSlot, 5u);
  EXPECT_EQ(desc.args[0].constantOffset, 32u);
  EXPECT_EQ(desc.args[0].elementBytes, 16u);
  EXPECT_EQ(desc.args[2].bufferSlot, 3u);
  // SAVA counts only for a sampler with SALO 1: the 9 given with SALO 0 is dropped, and the 22 is
  // kept.
  EXPECT_EQ(desc.samplers[0].value, 0u);
  EXPECT_EQ(desc.samplers[1].value, 22u);

  EXPECT_EQ(desc.code.scratchWords, 7u);
  EXPECT_EQ(desc.code.registers[1], 2u);
  // Chunks are filled up to whole words, but the size stays that of the content, here the five
  // bytes of code!.
  EXPECT_EQ(desc.code.code.size(), 5u);
  // The second number is a sum, TFEI 14 + VFEI 15 = 29. The others are ALUI, CFLI, VGPR and MEEI,
  // and SGPR is not among them.
  const u32 statistics[] = {13, 29, 16, 11, 17};
  EXPECT_TRUE(std::ranges::equal(desc.code.statistics, statistics));
  ASSERT_EQ(desc.code.userElements.size(), 2u);
  const UserElement& last = desc.code.userElements[1];
  // Packs four fields into one number, each in its own decimal place: 0 + 10 * 5 + 100 * 8 + 1000
  // * 8 = 8850.
  EXPECT_EQ(last.type + 10 * last.index + 100 * last.start + 1000 * last.size, 8850u);
}

TEST_F(KernelContainer, AddsToAKernelThatComesAgain) {
  // Both kernels have the default name, so they become one: arguments are appended, while a single
  // value such as LDSS is taken from the later one.
  ASSERT_EQ(Build(Container(Kernel(Argument("") + Value("LDSS", 1)) +
                            Kernel(Argument("") + Value("LDSS", 2)))),
            kKnvSuccess);
  ASSERT_EQ(program->kernels.size(), 1u);
  EXPECT_EQ(program->kernels[0]->args.size(), 2u);
  EXPECT_EQ(program->kernels[0]->localBytes, 2u);
}

// Kernels that can't run are told apart at the launch.
TEST_F(KernelContainer, TakesCodeOfOtherFormsForNone) {
  const std::string isab = Chunk("ISAB", "code"), registers = Chunk("REGS", Repeat(5, Word(0)));
  // The accepted form has 5 registers and elements of 6 words. These have 6 registers, elements of
  // 5 words, and 17 elements. The build succeeds each time, but the kernel is left without code.
  const std::string codes[] = {
      isab + Chunk("REGS", Repeat(6, Word(0))),
      isab + registers + Value("UECO", 5) + Chunk("UETA", Repeat(5, Word(0))),
      isab + registers + Value("UECO", 6) + Chunk("UETA", Repeat(6 * 17, Word(0))),
  };
  for (const std::string& code : codes) {
    ASSERT_EQ(Build(Container(Kernel(Chunk("CSDA", code)))), kKnvSuccess);
    EXPECT_TRUE(program->kernels[0]->code.code.empty());
  }
}

struct Case {
  const char* name;
  std::string container;
  i32 result;
};

// Takes bytes off the end; bytes must not exceed the size of the text, or the subtraction wraps.
std::string Cut(std::string text, u32 bytes) { return text.substr(0, text.size() - bytes); }

// Each kernel gets its own number as its name, because kernels with equal names would be merged
// and never reach the limit.
std::string ManyKernels(u32 count) {
  std::string all;
  for (u32 i = 0; i < count; ++i) all += Kernel("", std::to_string(i));
  return Container(all);
}

std::vector<Case> MakeCases() {
  constexpr i32 kGood = kKnvSuccess, kBad = kKnvBuildFailure;
  const auto argument = [](const std::string& body) { return Container(Kernel(Argument(body))); };
  const auto segment = [](const std::string& body) { return Container(Chunk("DSIN", body)); };
  const std::string good = Container(Kernel(Argument(Value("ATYP", 4))));
  const std::string named = Sampler(Value("SALO", 0));
  std::string wrapping = good;
  // A chunk starts with a tag of 4 bytes followed by its size, so this overwrites the size of the
  // whole file.
  wrapping.replace(4, 4, Word(0xFFFFFFFF));
  std::string innerWrapping = Container(Kernel(Chunk("XXXX", "")));
  // The empty chunk comes last, so the final word is its size. With the 8 bytes of its head,
  // 0xFFFFFFF8 adds up to 2^32, which is 0 in 32 bits and would pass a careless range check.
  innerWrapping.replace(innerWrapping.size() - 4, 4, Word(0xFFFFFFF8));

  // The start decides the error: without a full FILE tag it is a compile failure, and damage
  // behind the tag is a build failure. Unknown chunks and bytes behind the file are accepted. Most
  // limits come as a pair, the last good value and the first bad one, such as 128 and 129 kernels.
  // A name's size must include one ending zero and no fill, so k with two zeros is refused.
  return {
      {"another tag", Chunk("ELIF", ""), kKnvCompileFailure},
      {"less than a word", "FIL", kKnvCompileFailure},
      {"only the tag", "FILE", kBad},
      {"no programs", Chunk("FILE", ""), kGood},
      {"only unknown chunks", Chunk("FILE", Chunk("XXXX", "abc")), kGood},
      {"bytes behind it", good + "abcdefghijk", kGood},
      {"cut", Cut(good, 4), kBad},
      {"cut within a word", Cut(good, 1), kBad},
      {"size near 2^32", wrapping, kBad},
      {"size near 2^32 in a kernel", innerWrapping, kBad},
      {"half a head at the end", Chunk("FILE", "PROG"), kBad},
      {"a child beyond its parent", Chunk("FILE", "PROG" + Word(1)), kBad},
      {"an argument beyond its kernel", Container(Kernel("KARG" + Word(4))), kBad},

      {"a kernel without a name", Container(Chunk("KERN", "")), kBad},
      {"a kernel whose name is late",
       Container(Chunk("KERN", Chunk("VERS", "") + Text("KNAM", "k"))), kBad},
      {"a name with fill in its size", Container(Chunk("KERN", Chunk("KNAM", {"k\0\0", 3}))), kBad},
      {"a name without an end", Container(Chunk("KERN", Chunk("KNAM", "k"))), kBad},
      {"an empty name chunk", Container(Chunk("KERN", Chunk("KNAM", ""))), kBad},
      {"128 kernels", ManyKernels(128), kGood},
      {"129 kernels", ManyKernels(129), kBad},
      {"long local size", Container(Kernel(Chunk("LDSS", "12345678"))), kBad},
      {"short required size", Container(Kernel(Chunk("WGRO", "12345678"))), kBad},
      {"data segment slot", Container(Kernel(Value("DSUA", 32))), kBad},

      {"type 22", argument(Value("ATYP", 22)), kGood},
      {"type 23", argument(Value("ATYP", 23)), kBad},
      {"access 3", argument(Value("AACC", 3)), kGood},
      {"access 4", argument(Value("AACC", 4)), kBad},
      {"memory 13", argument(Value("MEMT", 13)), kGood},
      {"memory 14", argument(Value("MEMT", 14)), kBad},
      {"image slot 31", argument(Value("ASID", 31)), kGood},
      {"image slot 32", argument(Value("ASID", 32)), kBad},
      {"buffer slot 32", argument(Value("BUFN", 32)), kBad},
      {"a flag of two bytes", argument(Chunk("REST", "ab")), kBad},
      {"an argument without a name", Container(Kernel(Chunk("KARG", Value("ATYP", 4)))), kBad},
      {"64 arguments", Container(Kernel(Repeat(64, Argument("")))), kGood},
      {"65 arguments", Container(Kernel(Repeat(65, Argument("")))), kBad},

      {"sampler of a uint", Container(Kernel(Argument(Value("ATYP", 8)) + named)), kGood},
      {"sampler of a float", Container(Kernel(Argument(Value("ATYP", 10)) + named)), kBad},
      {"sampler of nothing", Container(Kernel(named)), kBad},
      {"sampler slot 32", Container(Kernel(Sampler(Value("SALO", 1) + Value("SAID", 32)))), kBad},
      {"a sampler without a name", Container(Kernel(Chunk("SAAI", Value("SALO", 1)))), kBad},
      {"a sampler name of 255", Container(Kernel(Sampler(Value("SALO", 1), std::string(255, 's')))),
       kGood},
      {"a sampler name of 256", Container(Kernel(Sampler(Value("SALO", 1), std::string(256, 's')))),
       kBad},
      {"16 samplers", Container(Kernel(Repeat(16, Sampler(Value("SALO", 1))))), kGood},
      {"17 samplers", Container(Kernel(Repeat(17, Sampler(Value("SALO", 1))))), kBad},
      {"16 sampler arguments", Container(Kernel(Repeat(16, Argument(Value("ATYP", 22))))), kGood},
      {"17 sampler arguments", Container(Kernel(Repeat(17, Argument(Value("ATYP", 22))))), kBad},

      {"code statistics of 3 bytes", Container(Kernel(Chunk("CSDA", Chunk("ALUI", "abc")))), kBad},
      {"data location 11", segment(Value("DSLO", 11)), kGood},
      {"data location 12", segment(Value("DSLO", 12)), kBad},
      {"data in constants 32", segment(Value("DSCB", 32)), kBad},
      {"data beyond the segment", segment("DASE" + Word(1)), kBad},
  };
}

TEST_F(KernelContainer, IsCheckedBeforeItIsUsed) {
  for (const Case& test : MakeCases()) {
    SCOPED_TRACE(test.name);
    EXPECT_EQ(Build(test.container), test.result);
    // Building the same program again must give the same answer, and a refused one must not keep
    // the kernels read before the fault was found.
    EXPECT_EQ(KnvBuildProgram(program), test.result);
    if (test.result != kKnvSuccess) {
      EXPECT_TRUE(program->kernels.empty());
    }
  }
  // The text flag alone makes this fail, even though the bytes are a container.
  EXPECT_EQ(Build(AsBytes(Container("")), true), kKnvCompileFailure);
}

// Whatever is changed in a good container, it is refused or gives kernels within all limits.
TEST_F(KernelContainer, SurvivesDamage) {
  const KernelLibraryTables& tables = GetKernelLibraryTables(GpuVariant::k130c);
  // These words lie at the edges of the checks: 31 and 32 around the slot limit, and values near
  // 2^32 that wrap once a head of 8 bytes is added.
  constexpr u32 kWords[] = {0,          1,          4,          31,         32,        0x7FFFFFFF,
                            0x80000000, 0xFFFFFFF7, 0xFFFFFFF8, 0xFFFFFFFC, 0xFFFFFFFF};
  u32 refused = 0, runs = 0;
  for (const u32 index : {1u, 24u, 55u, 64u, 124u}) {
    // Seeding with the program's index repeats the same changes on every run, so a failure can be
    // reproduced.
    std::mt19937 random(index);
    const std::span<const u8> good = tables.programs[index];
    for (u32 i = 0; i < 2000; ++i, ++runs) {
      std::vector<u8> bytes(good.begin(), good.end());
      for (u32 changes = 1 + random() % 3; changes != 0; --changes) {
        const u32 at = random() % bytes.size();
        if (random() % 2 != 0) {
          bytes[at] = u8(random());
        } else {
          // Rounding down to a multiple of four replaces one whole word, such as a size or a
          // value: at = 14 writes bytes 12 to 15.
          std::memcpy(&bytes[at & ~3u], &kWords[random() % std::size(kWords)], sizeof(u32));
        }
      }
      // About one run in eight is also cut, to between 1 byte and the full length, so the
      // container is never empty.
      if (random() % 8 == 0) bytes.resize(1 + random() % bytes.size());

      const i32 result = Build(bytes);
      if (result != kKnvSuccess) {
        ++refused;
        ASSERT_TRUE(result == kKnvBuildFailure || result == kKnvCompileFailure) << result;
        ASSERT_TRUE(program->kernels.empty());
        continue;
      }
      for (const auto& kernel : program->kernels) {
        // Finding each kernel by its own name also proves that no two kernels share one.
        ASSERT_EQ(program->FindKernel(kernel->name), kernel.get());
        ASSERT_LE(kernel->args.size(), kMaxKernelArgs);
        for (const KnvKernelArg& arg : kernel->args) {
          ASSERT_LT(std::max(arg.imageSlot, arg.bufferSlot), 32u);
        }
      }
    }
  }
  // Of the 10000 runs more than 2500 must be refused, but not all. Otherwise the damage would be
  // too weak to test the checks, or the loop above would never see a kernel.
  EXPECT_GT(refused, runs / 4);
  EXPECT_LT(refused, runs);
}

TEST_F(KernelContainer, MakesProgramsAndKernels) {
  // Starts at a value that is neither expected error, so the checks show that the call wrote it.
  i32 error = 1;
  const std::string container = Container(Kernel("", "a") + Kernel("", "b"));
  EXPECT_EQ(KnvCreateProgramWithBinary(nullptr, AsBytes(container), &error), nullptr);
  EXPECT_EQ(error, kKnvInvalidContext);
  EXPECT_EQ(KnvCreateProgramWithBinary(context, {}, &error), nullptr);
  EXPECT_EQ(error, kKnvInvalidValue);

  ASSERT_EQ(Build(container), kKnvSuccess);
  KnvKernel* kernels[2] = {};
  u32 count = 0;
  // Room for one kernel is too little for two, and then none is made. With no array at all the
  // call only reports the count.
  EXPECT_EQ(KnvCreateKernelsInProgram(program, 1, kernels, &count), kKnvInvalidValue);
  EXPECT_EQ(kernels[0], nullptr);
  EXPECT_EQ(KnvCreateKernelsInProgram(program, 0, nullptr, &count), kKnvSuccess);
  EXPECT_EQ(count, 2u);
  ASSERT_EQ(KnvCreateKernelsInProgram(program, 2, kernels, nullptr), kKnvSuccess);
  EXPECT_STREQ(kernels[1]->desc.name, "b");
  // One reference is the fixture's and each of the two kernels holds another. The descriptions
  // belong to the program, so they remain when the kernels are released.
  EXPECT_EQ(program->referenceCount, 3u);
  for (KnvKernel* kernel : kernels) KnvReleaseObject(kernel);
  EXPECT_EQ(program->kernels.size(), 2u);
}

}  // namespace
}  // namespace roz
