#include "shader/tables/shader_table.h"

#include <gtest/gtest.h>

#include <cstring>
#include <ostream>
#include <set>
#include <string>
#include <vector>

#include "shader/engine/shader_registers.h"

namespace roz {

static void PrintTo(const RegisterValue& value, std::ostream* out) {
  *out << std::hex << "{0x" << value.reg << ", 0x" << value.value << "}";
}

static bool operator==(const RegisterValue& a, const RegisterValue& b) {
  return a.reg == b.reg && a.value == b.value;
}

static bool operator==(const UserElement& a, const UserElement& b) {
  return a.type == b.type && a.index == b.index && a.start == b.start && a.size == b.size;
}

namespace {

constexpr u32 kFinalWord = 0xBF810000;

template <class T>
std::vector<T> List(std::span<const T> values) {
  return {values.begin(), values.end()};
}

u32 GetWord(std::span<const u8> code, u32 index) {
  u32 word;
  std::memcpy(&word, &code[4 * index], 4);
  return word;
}

u32 GetValue(std::span<const RegisterValue> registers, u32 reg) {
  for (const RegisterValue& value : registers)
    if (value.reg == reg) return value.value;
  ADD_FAILURE() << "no register 0x" << std::hex << reg;
  return 0;
}

u32 GetExtent(std::span<const UserElement> elements) {
  u32 extent = 0;
  for (const UserElement& element : elements)
    extent = std::max(extent, element.start + element.size);
  return extent;
}

struct Range {
  u32 first, last;
};

struct TableCase {
  const char* name;
  ShaderTableId id;
  std::vector<Range> graphics, compute;
  u32 programs, bytes;
};

void PrintTo(const TableCase& table, std::ostream* out) { *out << table.name; }

// clang-format off
const std::vector<Range> kAllGraphics = {
    {1, 54}, {61, 71}, {76, 81}, {86, 86}, {105, 105}, {110, 111}, {204, 229}, {231, 281}};
const std::vector<Range> kLaterGraphics = {
    {1, 1}, {3, 3}, {5, 9}, {21, 22}, {24, 24}, {26, 28}, {30, 32}, {36, 41}, {44, 47}, {50, 52},
    {61, 65}, {68, 70}, {76, 81}, {105, 105}, {110, 111}, {194, 195}, {204, 229}, {231, 281}};
const std::vector<Range> kCompute130 = {
    {55, 60}, {72, 72}, {74, 75}, {82, 85}, {87, 104}, {106, 109}, {112, 135}, {141, 141},
    {151, 151}, {158, 159}, {168, 177}, {188, 193}, {198, 198}, {342, 342}};

std::vector<Range> With(std::vector<Range> ranges, const Range& more) {
  ranges.push_back(more);
  return ranges;
}

const TableCase kTables[] = {
    {"k120", ShaderTableId::k120, kAllGraphics,
     {{55, 60}, {72, 72}, {74, 75}, {82, 85}, {87, 104}, {106, 109}, {112, 135}, {141, 141},
      {151, 151}, {158, 159}, {168, 177}, {342, 342}}, 214, 493220},
    {"k125", ShaderTableId::k125, kAllGraphics,
     {{55, 60}, {72, 72}, {74, 75}, {82, 85}, {87, 104}, {106, 109}, {112, 135}, {142, 151},
      {158, 159}, {168, 177}}, 221, 514172},
    {"k130", ShaderTableId::k130, With(kLaterGraphics, {86, 86}), kCompute130, 196, 429792},
    {"k130c", ShaderTableId::k130c, With(kLaterGraphics, {86, 86}), With(kCompute130, {199, 200}),
     198, 429792 + 816 + 2364},
    {"k141", ShaderTableId::k141, kLaterGraphics,
     {{59, 60}, {72, 72}, {74, 75}, {82, 85}, {87, 97}, {100, 102}, {104, 104}, {106, 109},
      {112, 130}, {133, 135}, {141, 141}, {151, 151}, {158, 159}, {169, 172}, {174, 177},
      {189, 191}, {193, 193}, {198, 200}, {342, 342}}, 184, 331712},
    {"k143", ShaderTableId::k143, {{45, 45}}, {{72, 72}, {171, 172}, {176, 177}}, 7, 4760},
    {"k146", ShaderTableId::k146, {}, {{171, 172}, {176, 177}}, 4, 5500},
};
// clang-format on

class ShaderTables : public testing::TestWithParam<TableCase> {
 protected:
  const ShaderTable& table = GetShaderTable(GetParam().id);
};

INSTANTIATE_TEST_SUITE_P(All, ShaderTables, testing::ValuesIn(kTables),
                         [](const auto& info) { return info.param.name; });

TEST_P(ShaderTables, HoldTheOperationsOfTheFamily) {
  const auto expand = [](const std::vector<Range>& ranges) {
    std::set<u32> operations;
    for (const Range& range : ranges)
      for (u32 i = range.first; i <= range.last; ++i) operations.insert(i);
    return operations;
  };
  std::set<u32> graphics, compute;
  for (u32 i = 0; i < kShaderOperationCount; ++i) {
    const ShaderRecord& record = table.records[i];
    EXPECT_EQ(record.vertex == nullptr, record.pixel == nullptr) << i;
    EXPECT_FALSE(record.pixel != nullptr && record.compute != nullptr) << i;
    if (record.pixel != nullptr) graphics.insert(i);
    if (record.compute != nullptr) compute.insert(i);
  }
  EXPECT_EQ(graphics, expand(GetParam().graphics));
  EXPECT_EQ(compute, expand(GetParam().compute));
}

// Catches a wrong size anywhere in the rows.
TEST_P(ShaderTables, CarryTheirProgramsOnce) {
  std::set<const void*> stages;
  u32 bytes = 0;
  const auto add = [&](const auto* stage) {
    if (stage != nullptr && stages.insert(stage).second) bytes += stage->code.size();
  };
  for (const ShaderRecord& record : table.records) {
    add(record.vertex);
    add(record.pixel);
    add(record.compute);
  }
  EXPECT_EQ(stages.size(), GetParam().programs);
  EXPECT_EQ(bytes, GetParam().bytes);
}

TEST_P(ShaderTables, DescribeGraphicsProgramsThatTheEngineCanBindAndPatch) {
  for (u32 operation = 0; operation < kShaderOperationCount; ++operation) {
    const ShaderRecord& record = table.records[operation];
    if (record.pixel == nullptr) continue;
    SCOPED_TRACE(operation);
    const VertexStage& vertex = *record.vertex;
    const PixelStage& pixel = *record.pixel;

    EXPECT_EQ(GetWord(vertex.code, vertex.code.size() / 4 - 1), kFinalWord);
    EXPECT_EQ(GetValue(vertex.contextRegisters, kRegVertexOutputs),
              2 * (vertex.outputs.size() - 1));
    EXPECT_GE(GetValue(vertex.shaderRegisters, kRegVertexControl) >> 1,
              GetExtent(vertex.userElements));

    ASSERT_LE(pixel.inputs.size(), vertex.outputs.size());
    for (u32 i = 0; i < pixel.inputs.size(); ++i) {
      EXPECT_EQ(pixel.inputs[i].keyA, vertex.outputs[i].keyA);
      EXPECT_EQ(pixel.inputs[i].keyB, vertex.outputs[i].keyB);
      EXPECT_EQ(pixel.inputs[i].word, i);
      EXPECT_EQ(vertex.outputs[i].slot, i);
    }
    EXPECT_EQ(GetValue(pixel.contextRegisters, kRegPixelInputCount), pixel.inputs.size());

    const u32 extent = GetExtent(pixel.userElements);
    EXPECT_EQ(GetValue(pixel.shaderRegisters, kRegPixelControl),
              extent == 32 ? 0x10000000 : 2 * extent);
    EXPECT_EQ((GetValue(pixel.shaderRegisters, kRegPixelResources) & 63) + 1,
              (pixel.statistics[3] + 3) / 4);

    const u32 targets = pixel.patchOffsets.size(), words = pixel.wordsPerVariant;
    EXPECT_EQ(GetValue(pixel.contextRegisters, kRegColorMask), (u64{1} << 4 * targets) - 1);
    ASSERT_EQ(pixel.variants.size(), targets * 10 * words);
    const u32 stored = GetValue(pixel.contextRegisters, kRegExportFormats) & 15;
    u32 end = pixel.code.size() / 4 - 1;
    EXPECT_EQ(GetWord(pixel.code, end), kFinalWord);
    EXPECT_EQ(pixel.patchOffsets[0] + words, end);
    for (u32 target = 0; target < targets; ++target) {
      const u32 site = pixel.patchOffsets[target];
      ASSERT_LE(site + words, end) << "overlaps the export after it";
      for (u32 i = 0; i < words; ++i)
        EXPECT_EQ(GetWord(pixel.code, site + i),
                  pixel.variants[(10 * target + stored) * words + i]);
      end = site;
    }
  }
}

TEST_P(ShaderTables, DescribeComputeProgramsThatTheEngineCanBind) {
  for (u32 operation = 0; operation < kShaderOperationCount; ++operation) {
    const ShaderRecord& record = table.records[operation];
    if (record.compute == nullptr) continue;
    SCOPED_TRACE(operation);
    const ComputeStage& compute = *record.compute;

    EXPECT_EQ(GetWord(compute.code, compute.code.size() / 4 - 1), kFinalWord);
    const u32 control = GetValue(compute.registers, kRegComputeControl);
    EXPECT_EQ(control >> 1 & 31, GetExtent(compute.userElements));
    EXPECT_EQ(control & 1, compute.scratchWords > 0);
    EXPECT_GE(((GetValue(compute.registers, kRegComputeResources) & 63) + 1) * 4,
              compute.statistics[3]);
    for (const UserElement& element : compute.userElements) {
      if (element.type == kUserWritable) {
        EXPECT_EQ(element.index, compute.bufferSlots[0]);
      }
    }
  }
}

// Every export format of a target has words of its own, or patching could not be seen to work.
TEST(ShaderTable, ExportVariantsDiffer) {
  for (ShaderTableId id : {ShaderTableId::k120, ShaderTableId::k141}) {
    const PixelStage& pixel = *GetShaderTable(id).records[255].pixel;
    const u32 words = pixel.wordsPerVariant;
    std::set<std::vector<u32>> variants;
    for (u32 i = 0; i < pixel.variants.size(); i += words)
      variants.insert(List(pixel.variants.subspan(i, words)));
    EXPECT_EQ(variants.size(), 30u - 1) << "only 'no export' of targets 1 and 2 is the same";
  }
}

TEST(ShaderTable, OperationsShareStages) {
  for (ShaderTableId id : {ShaderTableId::k120, ShaderTableId::k125, ShaderTableId::k130}) {
    const auto& records = GetShaderTable(id).records;
    for (u32 i = 204; i <= 227; ++i) {
      EXPECT_EQ(records[i].pixel, records[i + 27].pixel);
      EXPECT_EQ(records[i].vertex, records[i + 27].vertex);
    }
    EXPECT_EQ(records[86].pixel, records[256].pixel);
    EXPECT_NE(records[86].vertex, records[256].vertex);
  }
  const auto& records = GetShaderTable(ShaderTableId::k120).records;
  EXPECT_EQ(records[25].pixel, records[26].pixel);
  EXPECT_EQ(records[25].vertex, records[26].vertex);
}

struct PixelCase {
  const char* name;
  ShaderTableId id;
  u32 operation, vertexBytes, bytes, resources;
  std::vector<UserElement> userElements;
  std::vector<u32> patchOffsets, statistics;
};

void PrintTo(const PixelCase& program, std::ostream* out) { *out << program.name; }

// clang-format off
const UserElement kConstants = {kUserConstants, 0, 4, 4};
const std::vector<UserElement> kStandard = {
    {kUserTextureTable, 0, 2, 2}, {kUserSampler, 0, 4, 4}, {kUserConstants, 0, 8, 4}};

const PixelCase kPixelCases[] = {
    {"FillOn120", ShaderTableId::k120, 45, 232, 44, 0xC0040, {kConstants}, {6}, {6, 1, 3, 4}},
    {"FillOn141", ShaderTableId::k141, 45, 276, 56, 0xC0040, {kConstants}, {7}, {6, 1, 3, 4}},
    {"FillOn143", ShaderTableId::k143, 45, 228, 56, 0xC0040, {kConstants}, {7}, {6, 1, 3, 4}},
    {"FourInputsOn141", ShaderTableId::k141, 22, 308, 3436, 0xC0315, kStandard, {852, 846, 840},
     {564, 20, 75, 86}},
    {"LogoOn130", ShaderTableId::k130, 86, 348, 1596, 0xC010D, kStandard, {392, 384, 377},
     {260, 14, 32, 56}},
    {"VideoToNv12On125", ShaderTableId::k125, 255, 56, 224, 0xC00C3, kStandard, {51, 45, 40},
     {26, 8, 12, 16}},
    {"BackgroundToNv12On120", ShaderTableId::k120, 260, 56, 164, 0xC0042, {kConstants},
     {36, 31, 26}, {18, 1, 6, 12}},
};
// clang-format on

class PixelPrograms : public testing::TestWithParam<PixelCase> {};

INSTANTIATE_TEST_SUITE_P(All, PixelPrograms, testing::ValuesIn(kPixelCases),
                         [](const auto& info) { return info.param.name; });

TEST_P(PixelPrograms, AreAsBuilt) {
  const PixelCase& expected = GetParam();
  const ShaderRecord& record = GetShaderTable(expected.id).records[expected.operation];
  ASSERT_NE(record.pixel, nullptr);
  const PixelStage& pixel = *record.pixel;
  EXPECT_EQ(record.vertex->code.size(), expected.vertexBytes);
  EXPECT_EQ(pixel.code.size(), expected.bytes);
  EXPECT_EQ(GetValue(pixel.shaderRegisters, kRegPixelResources), expected.resources);
  EXPECT_EQ(List(pixel.userElements), expected.userElements);
  EXPECT_EQ(List(pixel.patchOffsets), expected.patchOffsets);
  EXPECT_EQ(std::vector<u32>(pixel.statistics, pixel.statistics + 4), expected.statistics);
}

struct ComputeCase {
  const char* name;
  ShaderTableId id;
  u32 operation, bytes;
  std::vector<RegisterValue> registers;
  std::vector<UserElement> userElements;
  std::vector<u32> bufferSlots;
  u32 localBytes, scratchWords;
};

void PrintTo(const ComputeCase& program, std::ostream* out) { *out << program.name; }

std::vector<RegisterValue> Registers(u32 resources, u32 control, u32 x, u32 y, u32 z) {
  return {{0x2E12, resources}, {0x2E13, control}, {0x2E07, x}, {0x2E08, y}, {0x2E09, z}};
}

// clang-format off
const std::vector<UserElement> kWithScratch = {
    {24, 0, 0, 2}, {17, 0, 2, 2}, {1, 0, 4, 4}, {23, 0, 8, 2}, {20, 0, 10, 2}};
const std::vector<UserElement> kToOneBuffer = {
    {17, 0, 2, 2}, {1, 0, 4, 4}, {4, 12, 8, 4}, {20, 0, 12, 2}};
const std::vector<UserElement> kScaler = {
    {17, 0, 2, 2}, {2, 0, 4, 4}, {2, 1, 8, 4}, {19, 0, 12, 2}, {23, 0, 14, 2}};

const ComputeCase kComputeCases[] = {
    {"ScratchOn141", ShaderTableId::k141, 92, 22168, Registers(0xC0195, 0x79199, 16, 4, 1),
     kWithScratch, {12, 13, 14}, 7424, 176},
    {"ScratchOn130", ShaderTableId::k130, 92, 13672, Registers(0xC031A, 0x79399, 16, 4, 1),
     kWithScratch, {12, 13, 14}, 7424, 160},
    {"OneBufferOn141", ShaderTableId::k141, 72, 164, Registers(0xC0101, 0x99C, 256, 1, 1),
     kToOneBuffer, {12}, 0, 0},
    {"ScalerOn130", ShaderTableId::k130, 168, 2284, Registers(0xC0309, 0x200BA0, 256, 1, 1),
     kScaler, {12, 13}, 32768, 0},
    {"SceneChangeOn130c", ShaderTableId::k130c, 199, 816, Registers(0xC0303, 0xA139C, 32, 8, 1),
     kToOneBuffer, {12}, 10240, 0},
    {"SceneHistogramOn130c", ShaderTableId::k130c, 200, 2364,
     Registers(0xC0304, 0x48998, 256, 1, 1), {{23, 0, 2, 2}, {2, 0, 4, 4}, {2, 1, 8, 4}},
     {12, 13, 14, 15, 16}, 4112, 0},
    {"ScalerOn143", ShaderTableId::k143, 171, 1428, Registers(0xC0144, 0x2009A0, 256, 0, 0),
     kScaler, {12, 1}, 0, 0},
    {"ScalerOn146", ShaderTableId::k146, 176, 1476, Registers(0x600C0204, 0x2009A0, 256, 0, 0),
     kScaler, {12, 13, 1}, 0, 0},
};
// clang-format on

class ComputePrograms : public testing::TestWithParam<ComputeCase> {};

INSTANTIATE_TEST_SUITE_P(All, ComputePrograms, testing::ValuesIn(kComputeCases),
                         [](const auto& info) { return info.param.name; });

TEST_P(ComputePrograms, AreAsBuilt) {
  const ComputeCase& expected = GetParam();
  const ShaderRecord& record = GetShaderTable(expected.id).records[expected.operation];
  ASSERT_NE(record.compute, nullptr);
  const ComputeStage& compute = *record.compute;
  EXPECT_EQ(compute.code.size(), expected.bytes);
  EXPECT_EQ(List(compute.registers), expected.registers);
  EXPECT_EQ(List(compute.userElements), expected.userElements);
  EXPECT_EQ(List(compute.bufferSlots), expected.bufferSlots);
  EXPECT_EQ(record.localBytes, expected.localBytes);
  EXPECT_EQ(compute.scratchWords, expected.scratchWords);
}

// Callers bind by these numbers, and the families don't agree on them.
TEST(ShaderTable, BufferSlotsOfTheFamilies) {
  struct Case {
    ShaderTableId id;
    u32 operation;
    std::vector<u32> slots;
  };
  const Case cases[] = {
      {ShaderTableId::k120, 59, {12, 13, 11, 14, 10, 15}},
      {ShaderTableId::k125, 59, {14, 15, 13, 16, 12, 17}},
      {ShaderTableId::k120, 60, {12, 13, 14}},
      {ShaderTableId::k125, 60, {12, 13, 14}},
      {ShaderTableId::k120, 84, {0, 1}},
      {ShaderTableId::k125, 84, {12, 11}},
      {ShaderTableId::k120, 125, {17, 11, 12, 13, 10, 14, 15, 16}},
      {ShaderTableId::k125, 175, {12, 13, 14, 15}},
      {ShaderTableId::k120, 172, {}},
      {ShaderTableId::k143, 72, {0}},
  };
  for (const Case& expected : cases) {
    const ShaderRecord& record = GetShaderTable(expected.id).records[expected.operation];
    EXPECT_EQ(List(record.compute->bufferSlots), expected.slots) << expected.operation;
  }
}

}  // namespace
}  // namespace roz
