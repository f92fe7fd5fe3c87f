/*
 * Builds the small GPU programs that load vertex inputs, and compares them word for word with
 * expected code for several instruction sets. A case pairs the inputs that a shader declares with
 * the places its data comes from. GetStage adds the register layout that the cases share, and
 * GetWords makes the built bytes comparable. Separate tests cover the register counts that a
 * shader must be raised to, and requests that have to be refused.
 */
#include "shader/engine/fetch_program.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "shader/engine/shader_registers.h"

namespace roz {
namespace {

using Words = std::vector<u32>;
using enum InstructionSet;

// The scalar wait stands between loading a descriptor and the first fetch that uses it. The vector
// wait follows the last fetch, before fetched values are moved or converted and before the return.
constexpr u32 kScalarWait = 0xBF8C007F, kVectorWait = 0xBF8C1F70;

// Return address in scalar registers 0 and 1, descriptors at 2 and 3, six registers preloaded.
constexpr UserElement kElements[] = {{kUserFetchProgram, 0, 0, 2},
                                     {kUserVertexBufferTable, 0, 2, 2}};
constexpr RegisterValue kRegisters[] = {{kRegVertexControl, 6 << 1}};

// An input is its first vector register and the index of its last component, so {1, 1} is two
// components from register 1. A source is stream, format and byte offset.
struct FetchCase {
  const char* name;
  InstructionSet instructions;
  std::vector<InputDeclaration> inputs;
  std::vector<FetchInput> sources;
  Words words;
};

// The test framework finds this by its argument's namespace and prints the name instead of the raw
// bytes of the case.
void PrintTo(const FetchCase& test, std::ostream* out) { *out << test.name; }

VertexStage GetStage(std::span<const InputDeclaration> inputs) {
  return {.shaderRegisters = kRegisters, .inputs = inputs, .userElements = kElements};
}

// Expects a whole number of words: the vector's size is rounded down, but the copy takes all the
// bytes.
Words GetWords(const FetchProgramBuilder& builder) {
  Words words(builder.GetCode().size() / sizeof(u32));
  std::memcpy(words.data(), builder.GetCode().data(), builder.GetCode().size());
  return words;
}

class FetchProgram : public testing::TestWithParam<FetchCase> {};

// In "StreamsAndOffsets", offset 64 still fits in the fetch as an inline constant, while 65 is
// first put in scalar register 12 by 0xB00C0041. Stream 1 has its descriptor 0x10 bytes into the
// table. The last input goes back to stream 0 and loads that descriptor again.
TEST_P(FetchProgram, LoadsTheInputs) {
  const FetchCase& test = GetParam();
  FetchProgramBuilder builder(test.instructions);
  ASSERT_EQ(builder.Build(GetStage(test.inputs), test.sources), kResultOk);
  // Compares order as well as content, so even a harmless rearrangement of the built code needs
  // new words in the table.
  EXPECT_EQ(GetWords(builder), test.words);
}

// clang-format off
const FetchCase kCases[] = {
    {"NoInputs", k130, {}, {{0, 1, 0}}, {0xBE801E00}},
    {"TwoFloats110", k110, {{1, 1}}, {{0, 1, 0}},
     {0xC0840300, kScalarWait, 0xEBD92000, 0x80020100, kVectorWait, 0xBE802100}},
    {"TwoFloats130", k130, {{1, 1}}, {{0, 1, 0}},
     {0xC00A0201, 0, kScalarWait, 0xEBD8A000, 0x80020100, kVectorWait, 0xBE801E00}},
    {"TwoFloats143", k143, {{1, 1}}, {{0, 1, 0}},
     {0xF40A0201, 0xFA000000, kScalarWait, 0xEA022000, 0x80020100, kVectorWait, 0xBE802100}},
    {"FourFloatsForTwo", k130, {{1, 1}}, {{0, 3, 0}},
     {0xC00A0201, 0, kScalarWait, 0xEBD8A000, 0x80020100, kVectorWait, 0xBE801E00}},
    {"HalfFloats", k130, {{1, 1}}, {{0, 15, 0}},
     {0xC00A0201, 0, kScalarWait, 0xEBA8A000, 0x80020100, kVectorWait, 0xBE801E00}},
    {"ColourIsSwapped", k130, {{1, 3}}, {{0, 4, 0}},
     {0xC00A0201, 0, kScalarWait, 0xE851A000, 0x80020500, kVectorWait,
      0x7E020307, 0x7E040306, 0x7E060305, 0x7E080308, 0xBE801E00}},
    {"SignedIntegers", k130, {{1, 2}}, {{0, 7, 0}},
     {0xC00A0201, 0, kScalarWait, 0xEAE12000, 0x80020100, kVectorWait,
      0x7E020B01, 0x7E040B02, 0x7E060B03, 0xBE801E00}},
    {"MissingComponentsAndInputs", k130, {{1, 3}, {5, 3}, {9, 0xFFFFFFFF}}, {{0, 1, 0}},
     {0xC00A0201, 0, kScalarWait, 0xEBD8A000, 0x80020100, 0x7E060280, 0x7E0802F2,
      0x7E0A0280, 0x7E0C0280, 0x7E0E0280, 0x7E1002F2, kVectorWait, 0xBE801E00}},
    {"StreamsAndOffsets", k130, {{1, 0}, {2, 0}, {3, 0}, {4, 0}},
     {{0, 0, 64}, {0, 0, 65}, {1, 0, 4}, {0, 0, 66}},
     {0xC00A0201, 0, kScalarWait, 0xEBA02000, 0xC0020100,
      0xB00C0041, 0xEBA02000, 0x0C020200,
      0xC00A0201, 0x10, kScalarWait, 0xEBA02000, 0x84020300,
      0xC00A0201, 0, kScalarWait, 0xB00C0042, 0xEBA02000, 0x0C020400, kVectorWait, 0xBE801E00}},
};
// clang-format on

INSTANTIATE_TEST_SUITE_P(All, FetchProgram, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(FetchProgramBuilder, RaisesTheRegisterCounts) {
  const InputDeclaration inputs[] = {{9, 3}};
  const FetchInput colour[] = {{0, 4, 0}};
  // A colour is fetched four registers above its place and then moved down in swapped order. Input
  // 9 thus uses registers 13 to 16, which makes 17.
  FetchProgramBuilder builder(k130);
  ASSERT_EQ(builder.Build(GetStage(inputs), colour), kResultOk);
  // 12 scalar registers are two blocks of 8, 17 vector registers five of 4.
  EXPECT_EQ(builder.RaiseRegisterCounts(0x002C0000), 0x002C0044u);
  // Fields hold blocks less one: 0xC9 is 3 for scalar and 9 for vector registers. Both exceed the
  // 1 and 4 needed, and counts are never lowered.
  EXPECT_EQ(builder.RaiseRegisterCounts(0x002C00C9), 0x002C00C9u);
}

TEST(FetchProgramBuilder, RefusesWhatDoesNotFit) {
  // Each case breaks one limit. 40 inputs with offsets above 64 make too much code, 0x8000 doesn't
  // fit a signed 16-bit constant, and a colour for register 250 would be fetched into 254 to 257,
  // past the last one, 255.
  struct {
    const char* name;
    std::vector<InputDeclaration> inputs;
    FetchInput source;
  } cases[] = {
      {"words", std::vector<InputDeclaration>(40, {4, 3}), {0, 5, 100}},
      {"offset", {{4, 3}}, {0, 1, 0x8000}},
      {"format", {{4, 3}}, {0, 17, 0}},
      {"registers", {{250, 3}}, {0, 4, 0}},
  };
  for (const auto& test : cases) {
    const std::vector<FetchInput> sources(test.inputs.size(), test.source);
    EXPECT_EQ(FetchProgramBuilder(k110).Build(GetStage(test.inputs), sources), kResultFailed)
        << test.name;
  }
}

}  // namespace
}  // namespace roz
