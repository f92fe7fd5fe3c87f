/*
 * Plays the firmware against a logger that reads its feedback: records in one ring say which bytes
 * of an output ring belong to a picture, and the logger hands them out as pieces. Open lays out
 * the record ring and creates the logger, Answer writes a record, and Next fetches a piece. The
 * two sides meet in the first two words of the record ring: the logger advances ring[0] as it
 * consumes records, the test advances ring[1] as it adds them.
 */
#include "encode/xep/stats/encode_stats_logger.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "core/device/encoder_options.h"
#include "encode/xep/stats/encode_feedback_record.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using Record = EncodeFeedbackRecord;
using Output = PictureRequest::Output;
using Words = std::map<u32, u32>;  // by byte offset

constexpr u32 kTask = 7, kRingSize = 100;

// The two rings, with the firmware's part played by the test.
struct EncodeStatsLoggerTest : testing::Test {
  EncodeStatsLoggerTest() {
    // Every byte holds its own offset, so the contents of a piece show where it was taken from.
    for (u32 i = 0; i < kRingSize; ++i) output[i] = u8(i);
    device.xepEncodeOptions = std::make_unique<XepEncodeOptions>();
    device.hevcEncodeOptions = std::make_unique<LegacyHevcEncodeOptions>();
  }

  void Open(StatsKind kind, const FeedbackForm& form, u32 records = 3) {
    recordSize = form.GetFullSize();
    // Two words for the read and write positions, then the records. The logger gets a pointer into
    // this vector, so it is created after the vector has its final size.
    ring.assign(2 + recordSize / 4 * kCount, 0);
    logger = EncodeStatsLogger::Create(
        kind, {reinterpret_cast<u8*>(ring.data()), recordSize, kCount, output, kRingSize}, records,
        40);
    ASSERT_NE(logger, nullptr);
    logger->taskId = kTask;
  }

  // Writes the record at the write position and then moves that position on, wrapping from 3 to 0.
  // Offsets are in bytes and are divided by 4 to index words.
  void Answer(u32 taskId, const Words& words) {
    u32* const record = &ring[2 + ring[1] * recordSize / 4];
    std::memset(record, 0, recordSize);
    record[0] = taskId;
    for (const auto& [offset, word] : words) record[offset / 4] = word;
    ring[1] = (ring[1] + 1) % kCount;
  }

  static Words Piece(u32 offset, u32 size, Words more = {}) {
    // insert leaves keys alone that are already there, so a value given in more wins over the one
    // set here.
    more.insert({{Record::kHasBytes, 1}, {Record::kOffset, offset}, {Record::kSize, size}});
    return more;
  }

  Output Next() {
    // Cleared so that nothing from the previous piece can satisfy an expectation.
    piece = {};
    return logger->GetNextOutput(&device, piece);
  }
  // Widened to u32 so that failures print numbers instead of characters. A piece without data
  // gives an empty vector.
  std::vector<u32> Bytes() const { return {piece.data, piece.data + piece.size}; }

  static constexpr u32 kCount = 4;
  FakeVideoDevice device;
  std::vector<u32> ring;
  u32 recordSize = 0;
  u8 output[kRingSize];
  std::unique_ptr<EncodeStatsLogger> logger;
  XepFeedbackRecord piece;
};

TEST_F(EncodeStatsLoggerTest, HandsOutAPictureInPieces) {
  Open(StatsKind::H264, kFeedback424);
  EXPECT_FALSE(logger->HasOutput());
  EXPECT_EQ(Next(), Output::NotYet);

  // The word at 32 takes bytes off the end: 5 - 2 leaves 3, at offsets 10 to 12.
  Answer(kTask, Piece(10, 5, {{Record::kIsFirst, 1}, {32, 2}, {36, 1}, {40, 8}, {44, 9}}));
  ASSERT_EQ(Next(), Output::Ready);
  EXPECT_EQ(Bytes(), (std::vector<u32>{10, 11, 12}));
  EXPECT_TRUE(piece.isFirst && !piece.isLast && piece.hasAuxiliary);
  EXPECT_EQ(piece.auxiliary[1], 9u);
  EXPECT_EQ(Next(), Output::NotYet);
  // The picture is not finished, so it still claims all 3 records and 40 bytes that Open reserved.
  EXPECT_EQ(logger->GetClaimedRecords(), 3u);
  EXPECT_EQ(logger->GetClaimedBytes(), 40u);

  Answer(kTask, {{Record::kIsLast, 1}, {Record::kSize, 50}});  // without bytes
  Answer(kTask + 1, Piece(0, 1));
  ASSERT_EQ(Next(), Output::Ready);
  EXPECT_TRUE(piece.data == nullptr && piece.size == 0 && piece.isLast);
  EXPECT_EQ(Next(), Output::Done);
  EXPECT_EQ(logger->GetClaimedRecords(), 0u);
  // What remains claimed is the size of the first piece, including its 2 excluded bytes. The 50 of
  // the second record does not count, because that record has no bytes.
  EXPECT_EQ(logger->GetClaimedBytes(), 5u);
  EXPECT_EQ(ring[0], 2u) << "the next picture's record stays";

  logger->Reset();
  // The waiting record belongs to task 8, so the logger sees it once it has that task id.
  logger->taskId = kTask + 1;
  EXPECT_TRUE(logger->HasOutput());
}

TEST_F(EncodeStatsLoggerTest, ARecordOfAnotherTaskStopsIt) {
  Open(StatsKind::Hevc, kFeedback424);
  // The logger's own record lies behind a foreign one. Records are taken in order, so it must
  // neither skip ahead nor move the read position.
  Answer(kTask + 1, Piece(0, 1));
  Answer(kTask, Piece(0, 1));
  EXPECT_FALSE(logger->HasOutput());
  EXPECT_EQ(ring[0], 0u);
}

TEST_F(EncodeStatsLoggerTest, PiecesAroundTheEndOfTheRing) {
  struct Case {
    u32 offset, size, excluded;
    std::vector<u32> bytes;
    bool isInPlace;
  };
  for (const Case& c :
       {Case{97, 3, 0, {97, 98, 99}, true}, Case{97, 4, 0, {97, 98, 99, 0}, false},
        Case{98, 5, 2, {98, 99, 0}, false}, Case{101, 1, 0, {}, false},  // behind the ring
        Case{0, 101, 0, {}, false},                                      // longer than it
        Case{0, 0xFFFFFFFF, 0, {}, false}, Case{0xFFFFFFFF, 2, 0, {}, false},
        Case{0, 3, 4, {}, false}}) {  // nothing is left of it
    Open(StatsKind::Hevc, kFeedback424);
    Answer(kTask, Piece(c.offset, c.size, {{Record::kIsLast, 1}, {32, c.excluded}}));
    ASSERT_EQ(Next(), Output::Ready);
    // Records with impossible places still count as Ready, with an empty piece, so that the
    // picture can come to its end.
    EXPECT_EQ(Bytes(), c.bytes) << c.offset << ", " << c.size;
    EXPECT_EQ(piece.data == output + c.offset, c.isInPlace);
    EXPECT_EQ(Next(), Output::Done);
  }

  // Longer than what a picture reserves.
  Open(StatsKind::Hevc, kFeedback424);
  // 90 bytes from offset 50 are 50 up to the end of the ring and 40 from its start, although Open
  // reserved only 40. Index 49 is therefore byte 99 and index 89 is byte 39.
  Answer(kTask, Piece(50, 90));
  ASSERT_EQ(Next(), Output::Ready);
  ASSERT_EQ(piece.size, 90u);
  EXPECT_EQ(piece.data[49], 99);
  EXPECT_EQ(piece.data[89], 39);
}

TEST_F(EncodeStatsLoggerTest, EndsWhateverTheFirmwareWrites) {
  Open(StatsKind::Hevc, kFeedback424, 1);
  // Valid positions are 0 to 3.
  ring[1] = kCount;  // no such record
  EXPECT_FALSE(logger->HasOutput());

  // More pieces than were announced.
  ring[1] = 0;
  Answer(kTask, Piece(0, 1));
  Answer(kTask, Piece(1, 1));
  Answer(kTask, Piece(2, 1, {{Record::kIsLast, 1}}));
  // With one record announced, the first piece already counts as the last. The two others are
  // passed over, which leaves ring[0] at 3, ready for the next picture.
  ASSERT_EQ(Next(), Output::Ready);
  EXPECT_TRUE(piece.isLast);
  EXPECT_EQ(Next(), Output::Done);
  EXPECT_EQ(ring[0], 3u);
}

TEST_F(EncodeStatsLoggerTest, CountsTheRoomInBothRings) {
  Open(StatsKind::Hevc, kFeedback424, 2);  // 2 of 4 records, 40 of 100 bytes
  EXPECT_TRUE(logger->CanAccept(0, 0));
  // 2 + 1 records stay below 4, and 40 + 60 bytes fill the output ring exactly. Bytes may use the
  // whole ring, while one record has to stay free.
  EXPECT_TRUE(logger->CanAccept(1, 60));
  EXPECT_FALSE(logger->CanAccept(2, 60)) << "a full ring would look empty";
  EXPECT_FALSE(logger->CanAccept(1, 61));
}

TEST_F(EncodeStatsLoggerTest, FillsTheTailOfAPiece) {
  for (const auto& [kind, form] : {std::pair(StatsKind::HevcGeneration0, &kFeedback376),
                                   std::pair(StatsKind::LegacyHevc, &kFeedback384)}) {
    Open(kind, *form);
    // 12 bytes less the 2 at offset 36 leave 10. The last 8 of them, the length at offset 32,
    // become an HEVC filler data unit: start code, two header bytes, 0xFF and 0x80.
    Answer(kTask, Piece(10, 12, {{28, 2}, {32, 8}, {36, 2}}));
    // A filler of 7 bytes is not written, so the last byte is still 47.
    Answer(kTask, Piece(40, 8, {{28, 2}, {32, 7}}));
    Answer(kTask, Piece(60, 8, {{28, 2}, {32, 9}, {Record::kIsLast, 1}, {312, 5000}}));
    ASSERT_EQ(Next(), Output::Ready);
    EXPECT_EQ(Bytes(), (std::vector<u32>{10, 11, 0, 0, 0, 1, 0x4C, 1, 0xFF, 0x80}));
    ASSERT_EQ(Next(), Output::Ready);
    EXPECT_EQ(Bytes()[7], 47u);
    ASSERT_EQ(Next(), Output::Ready);  // the filler is longer than the piece
    EXPECT_EQ(Bytes()[0], 60u);
    // A filler of 9 bytes in a piece of 8 would begin one byte early, at offset 59, and overwrite
    // what belongs to somebody else.
    EXPECT_EQ(output[59], 59);
    EXPECT_EQ(logger->GetWord(form->encodingTime), 5000u);
  }
}

TEST_F(EncodeStatsLoggerTest, LogsWhatWasAskedFor) {
  struct Case {
    StatsKind kind;
    const FeedbackForm& form;
    const char* file;
    const char* start;
    const char* end;
    long columns;
  };
  const std::filesystem::path home = std::filesystem::current_path();
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "roz_stats_log";
  std::filesystem::create_directory(folder);
  // The logs are opened by bare names, so they land in the current folder.
  std::filesystem::current_path(folder);

  device.xepEncodeOptions->logDump = device.hevcEncodeOptions->logDump = true;
  for (const Case& c : {Case{StatsKind::H264Qmc3, kFeedback424, "xeph264_log.txt",
                             "total_encoding_cycle_count, 0, temporal", "hist_avg_cnt, -2, ", 65},
                        {StatsKind::Hevc, kFeedback424, "xephevc_log.txt",
                         "total_encoding_cycle_count, 0, temporal", "hist_avg_cnt, -2, ", 66},
                        {StatsKind::HevcGeneration0, kFeedback376, "xephevc_log.txt",
                         "throughput(fps), 200, temporal", "dcache_misses, -2, ", 69},
                        {StatsKind::LegacyHevc, kFeedback384, "hevc_enc_log.txt",
                         "throughput(fps), 200, temporal", "dcache_misses, -2, ", 71}}) {
    Open(c.kind, c.form);
    // A time of 5000 is logged as 200 frames per second, which is 1000000 / 5000. ~1u has to
    // appear as -2, so this word is printed as signed.
    Answer(kTask, Piece(0, 5, {{312, 5000}, {372, ~1u}}));
    Next();
    std::string line;
    std::getline(std::ifstream(c.file), line);
    EXPECT_TRUE(line.starts_with(c.start) && line.ends_with(c.end)) << line;
    // A column is a name and a value, each followed by a comma.
    EXPECT_EQ(std::ranges::count(line, ','), 2 * c.columns);
    // Two cases share a file name, and only the first line is read, so a leftover file could
    // answer for the wrong kind.
    std::filesystem::remove(c.file);
  }

  // Left before it is deleted, since Windows does not remove the current folder of a process.
  std::filesystem::current_path(home);
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace roz
