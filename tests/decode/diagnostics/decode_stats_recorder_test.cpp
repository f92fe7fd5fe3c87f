#include "decode/diagnostics/decode_stats_recorder.h"

#include <sys/resource.h>

#include <csignal>
#include <numeric>

#include "core/resource/video_resource.h"
#include "tests/decode/diagnostics/dump_folder.h"

namespace roz {
namespace {

using Words = std::vector<u32>;

constexpr u32 kHeaderBytes = 32, kRecordBytes = 152, kRecordWords = 38;
constexpr char kFile[] = "KDXStats.0000ABCD.bin";

// The recorder only compares targets.
VideoResource* MakeTarget(u32 number) { return reinterpret_cast<VideoResource*>(number * 16); }

std::span<const u8> AsBytes(const Words& words) {
  return {reinterpret_cast<const u8*>(words.data()), words.size() * sizeof(u32)};
}

Words CountFrom(u32 first, u32 count) {
  Words words(count);
  std::iota(words.begin(), words.end(), first);
  return words;
}

class DecodeStatsRecorderTest : public DumpFolder {
 protected:
  void Open() { ASSERT_EQ(recorder_.Open(0xABCD), kResultOk); }

  void AddPicture(u32 frameNumber) {
    recorder_.OpenEntry(MakeTarget(1), frameNumber, 7);
    recorder_.OnFeedback(MakeTarget(1), FeedbackForm::Small, {});
  }

  // Records with one word in common tell the key: it is the same for all files, and grows evenly.
  std::vector<Words> ReadRecords() {
    std::vector<u8> bytes = ReadFile(kFile);
    const u32 count = u32(bytes.size() - kHeaderBytes) / kRecordBytes;
    EXPECT_EQ(bytes.size(), kHeaderBytes + count * kRecordBytes);
    Words words(count * kRecordWords);
    std::memcpy(words.data(), &bytes[kHeaderBytes], words.size() * sizeof(u32));
    // Words 26 and 27 of a record are always 0.
    const u32 step = words[25] - words[24];
    std::vector<Words> records(count, Words(kRecordWords));
    for (u32 i = 0; i < words.size(); ++i) {
      const u32 key = words[24] + (i - 24) * step;
      records[i / kRecordWords][i % kRecordWords] = words[i] ^ key;
    }
    return records;
  }

  DecodeStatsRecorder recorder_;
};

TEST_F(DecodeStatsRecorderTest, KeepsTheWordsOfEachForm) {
  Open();
  EXPECT_EQ(ReadFile(kFile).size(), kHeaderBytes);

  const Words flat = CountFrom(100, 40);
  Words sectioned = CountFrom(200, 100);
  const Words sections = {2, 200, 200, 200, 200, 1, 76, 140, 0, 9, 216, 12, 0};
  std::ranges::copy(sections, sectioned.begin() + 2);
  sectioned[3] = 203;
  sectioned[6] = 206;

  recorder_.OpenEntry(MakeTarget(1), 5, 1000);
  recorder_.OpenEntry(MakeTarget(2), 6, 2000);
  recorder_.OnFeedback(MakeTarget(2), FeedbackForm::Sectioned, AsBytes(sectioned));
  recorder_.OnFeedback(MakeTarget(1), FeedbackForm::Large, AsBytes(flat));
  recorder_.OnFeedback(MakeTarget(1), FeedbackForm::Large, AsBytes(flat));  // no entry any more
  EXPECT_EQ(ReadFile(kFile).size(), kHeaderBytes);
  recorder_.Close();

  const std::vector<Words> records = ReadRecords();
  ASSERT_EQ(records.size(), 2u);
  // The section of times begins at word 19, the other one at word 54.
  Words expected = {6, 2000, 0xABCD, 203};
  const auto append = [&](const Words& words) {
    expected.insert(expected.end(), words.begin(), words.end());
  };
  append(CountFrom(220, 20));
  append({0, 0});
  append(CountFrom(240, 9));
  append({206, 255, 256});
  EXPECT_EQ(records[0], expected);

  expected = {5, 1000, 0xABCD, 101};
  append(CountFrom(105, 20));
  append({0, 0});
  append(CountFrom(125, 10));
  append({0, 0});
  EXPECT_EQ(records[1], expected);
}

TEST_F(DecodeStatsRecorderTest, PicturesThatFindNoEntryShareTheFirst) {
  Open();
  for (u32 i = 1; i <= 65; ++i) recorder_.OpenEntry(MakeTarget(i), i, 7);
  for (u32 i = 1; i <= 65; ++i) recorder_.OnFeedback(MakeTarget(i), FeedbackForm::Small, {});
  // A target with two pictures in flight: their feedback comes in order.
  recorder_.OpenEntry(MakeTarget(1), 100, 7);
  recorder_.OpenEntry(MakeTarget(1), 101, 7);
  for (u32 i = 0; i < 2; ++i) recorder_.OnFeedback(MakeTarget(1), FeedbackForm::Small, {});
  recorder_.Close();

  Words frames;
  for (const Words& record : ReadRecords()) frames.push_back(record[0]);
  Words expected = CountFrom(1, 63);
  expected.insert(expected.end(), {0, 100, 101});  // 64 had to go for 65
  EXPECT_EQ(frames, expected);
}

// A disk that is full for a while.
TEST_F(DecodeStatsRecorderTest, ShortWritesLoseNothing) {
  Open();
  rlimit previous;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &previous), 0);
  const auto ignored = std::signal(SIGXFSZ, SIG_IGN);

  for (u32 i = 0; i < 5; ++i) AddPicture(i);
  const rlimit full = {kHeaderBytes + 2 * kRecordBytes + 50, previous.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  recorder_.Flush();
  recorder_.Flush();
  setrlimit(RLIMIT_FSIZE, &previous);
  std::signal(SIGXFSZ, ignored);
  AddPicture(5);
  recorder_.Close();

  const std::vector<Words> records = ReadRecords();
  ASSERT_EQ(records.size(), 6u);
  for (u32 i = 0; i < 6; ++i) EXPECT_EQ(records[i][0], i);
}

TEST_F(DecodeStatsRecorderTest, WritesWhenItIsFull) {
  Open();
  for (u32 i = 0; i < 21599; ++i) AddPicture(i);
  EXPECT_EQ(ReadFile(kFile).size(), kHeaderBytes);
  AddPicture(21599);
  EXPECT_EQ(ReadFile(kFile).size(), kHeaderBytes + 21600 * kRecordBytes);
  AddPicture(21600);
  recorder_.Close();
  EXPECT_EQ(ReadRecords().back()[0], 21600u);
}

TEST_F(DecodeStatsRecorderTest, WorksWithoutItsFile) {
  GetMachine().temporaryFolder += "missing/";
  Open();
  AddPicture(1);
  recorder_.Close();
  EXPECT_TRUE(GetFiles().empty());
}

}  // namespace
}  // namespace roz
