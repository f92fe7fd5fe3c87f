#include "encode/kex/task/kex_parameter_package.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

namespace roz {
namespace {

constexpr u32 kRingBytes = 256;

struct KexParameterPackageTest : testing::Test {
  KexParameterPackageTest() {
    std::iota(rings.begin(), rings.end(), u8(1));
    record.hasOutput = 1;
    record.bytes = 40;
    task.taskId = 9;
  }

  Result Read() {
    records[1] = record;
    out = {};
    return task.GetFeedback(&out);
  }
  std::vector<u8> GetData() const { return {out.data, out.data + out.size}; }

  std::vector<KexFeedbackRecord> records{2};
  std::vector<u8> rings = std::vector<u8>(2 * kRingBytes);
  std::vector<u8> staging = std::vector<u8>(2 * 64);
  const KexOutputMemory memory = {.records = reinterpret_cast<u8*>(records.data()),
                                  .recordBytes = sizeof(KexFeedbackRecord),
                                  .rings = rings.data(),
                                  .ringBytes = kRingBytes,
                                  .staging = {staging.data(), staging.data() + 64},
                                  .stagingBytes = 64};
  KexParameterPackage task{kKexTask, nullptr, &memory, 1};
  KexFeedbackRecord record;
  KexOutputDescriptor out;
};

TEST_F(KexParameterPackageTest, OutputThatWrapsIsJoined) {
  task.ringIndex = record.ringIndex = 1;
  record.start = kRingBytes - 40;
  record.pictureType = 3;
  record.flags = 0x12;
  record.referenceIndex = 77;
  ASSERT_EQ(Read(), kResultOk);
  EXPECT_EQ(out.data, &rings[2 * kRingBytes - 40]);
  EXPECT_EQ(out.size, 40u);
  EXPECT_EQ(out.number, 9u);
  EXPECT_EQ(out.status, 1u);
  EXPECT_EQ(out.pictureType, 1u);
  EXPECT_EQ(out.flags[1], 1u);
  EXPECT_EQ(out.referenceIndex, 77u);

  ++record.start;  // one byte more
  ASSERT_EQ(Read(), kResultOk);
  EXPECT_EQ(out.data, &staging[64]);
  EXPECT_EQ(out.data[38], rings[2 * kRingBytes - 1]);
  EXPECT_EQ(out.data[39], rings[kRingBytes]);
}

TEST_F(KexParameterPackageTest, FillerUnitTakesTheEnd) {
  record.fillerBytes = 16;
  const std::vector<u8> before = rings;
  ASSERT_EQ(Read(), kResultOk);
  EXPECT_EQ(rings, before);

  record.fillerBytes = 17;
  ASSERT_EQ(Read(), kResultOk);
  std::vector<u8> unit = {0, 0, 0, 1, 0x0C};
  unit.insert(unit.end(), 11, 0xFF);
  unit.push_back(0x80);
  EXPECT_TRUE(std::equal(unit.begin(), unit.end(), out.data + out.size - 17));
}

TEST_F(KexParameterPackageTest, PaddingBehindThePartsGoes) {
  // Parts of 8, 8, 16 and 8 bytes: padded, all zero, padded, full.
  const std::vector<u8> stream = {1, 0, 2, 0, 0, 0, 0, 0,  //
                                  0, 0, 0, 0, 0, 0, 0, 0,  //
                                  3, 3, 3, 3, 3, 3, 3, 3, 4, 0, 0, 0,
                                  0, 0, 0, 0, 5, 5, 5, 5, 5, 5, 5, 5};
  std::ranges::copy(stream, rings.begin());
  record.hasPadding = 1;
  record.partUnits[0] = 1;
  record.partUnits[1] = 2;
  record.partUnits[3] = 1;
  const std::vector<u8> trimmed = {1, 0, 2, 3, 3, 3, 3, 3, 3, 3, 3, 4, 5, 5, 5, 5, 5, 5, 5, 5};
  for (u32 i = 0; i < 2; ++i) {  // whoever asks twice gets the same
    ASSERT_EQ(Read(), kResultOk);
    EXPECT_EQ(GetData(), trimmed);
  }
}

TEST_F(KexParameterPackageTest, ImpossibleRecordsAreBrokenOutput) {
  struct Case {
    const char* name;
    void (*spoil)(KexFeedbackRecord&);
  };
  for (const Case& row :
       {Case{"start", [](KexFeedbackRecord& r) { r.start = kRingBytes + 1; }},
        Case{"size", [](KexFeedbackRecord& r) { r.bytes = 0xFFFFFFF0; }},
        Case{"excluded", [](KexFeedbackRecord& r) { r.excludedBytes = 41; }},
        Case{"staging", [](KexFeedbackRecord& r) { r.start = 250, r.bytes = 65; }},
        Case{"filler", [](KexFeedbackRecord& r) { r.fillerBytes = 41; }},
        Case{"parts", [](KexFeedbackRecord& r) { r.hasPadding = 1, r.partUnits[2] = 0x20000000; }},
        Case{"region", [](KexFeedbackRecord& r) { r.regionBytes = kRingBytes + 1; }}}) {
    const KexFeedbackRecord sound = record;
    row.spoil(record);
    EXPECT_EQ(Read(), kResultOk) << row.name;
    EXPECT_EQ(out.status, 2u) << row.name;
    EXPECT_EQ(out.data, nullptr) << row.name;
    record = sound;
  }
}

TEST_F(KexParameterPackageTest, UnfinishedTaskHasOnlyAStatus) {
  record.status = kKexUnfinished;
  ASSERT_EQ(Read(), kResultOk);
  EXPECT_TRUE(task.IsUnfinished());
  EXPECT_EQ(out.status, 3u);
  EXPECT_EQ(out.data, nullptr);

  record = {};
  EXPECT_EQ(Read(), kResultFailed);  // finished, and nothing came
  record = {.hasOutput = 1, .pictureType = 4};
  EXPECT_EQ(Read(), kResultFailed);
}

}  // namespace
}  // namespace roz
