#include "encode/xep/pipeline/encode_submit_queue.h"

#include <future>
#include <string>

#include "encode/engine/completion_worker.h"
#include "gpu/surfaces/surface_base.h"
#include "tests/encode/xep/pipeline/xep_stages.h"

namespace roz {
namespace {

struct EncodeSubmitQueueTest : XepStagesTest {
  EncodeSubmitQueueTest() {
    EXPECT_EQ(submitter.Begin(&device), kResultOk);
    EXPECT_EQ(queue.Initialize(), kResultOk);
  }
  ~EncodeSubmitQueueTest() override {
    encoder.answersAtOnce = true;
    while (!encoder.tasks.empty() && answered < encoder.tasks.size()) Answer();
    queue.Release(&device);
    submitter.End();
  }

  void Answer() {
    encoder.AnswerOldest();
    ++answered;
  }
  Result Poll() {
    record = {};
    return queue.PollFeedback(&device, record);
  }

  EncodeCommandSubmitter submitter{0};
  CompletionWorker worker;
  EncodeSubmitQueue queue{*generation, submitter, &worker};
  XepFeedbackRecord record;
  size_t answered = 0;
};

TEST_F(EncodeSubmitQueueTest, GivesOutHeadersThenDataInTheOrderOfThePictures) {
  encoder.answersAtOnce = false;
  for (const std::string header : {"ab", ""}) {
    XepH264PictureRequest* const request = NewPicture();
    request->codingType = 1;
    request->longTermIndex = 2;
    ASSERT_EQ(request->AppendHeader(header.data(), u32(header.size())), kResultOk);
    ASSERT_EQ(queue.Process(&device, request), kResultOk);
  }
  EXPECT_EQ(Poll(), kResultBusy);
  Answer();
  Answer();

  ASSERT_EQ(Poll(), kResultOk);
  EXPECT_EQ(record.taskId, 1u);
  EXPECT_EQ(std::string(record.data, record.data + record.size), "ab");
  EXPECT_TRUE(record.isFirst && !record.isLast);
  EXPECT_EQ(record.longTermIndex, 2);
  ASSERT_EQ(Poll(), kResultOk);
  EXPECT_EQ(record.taskId, 1u);
  EXPECT_EQ(record.size, 4u);
  EXPECT_EQ(record.data[0], 1);
  EXPECT_TRUE(!record.isFirst && record.isLast);
  EXPECT_EQ(record.pictureKind, 2u);

  ASSERT_EQ(Poll(), kResultOk);
  EXPECT_EQ(record.taskId, 2u);
  EXPECT_TRUE(record.isFirst && record.isLast);
  EXPECT_EQ(Poll(), kResultBusy);
}

// Applications read all that is there, so they are told of pictures that they have. Whoever waited
// for those behind them meanwhile would leave the engine without work.
TEST_F(EncodeSubmitQueueTest, APictureThatHasBeenReadIsFinishedWhateverFollows) {
  encoder.answersAtOnce = false;
  for (u32 i = 0; i < 2; ++i) ASSERT_EQ(queue.Process(&device, NewPicture()), kResultOk);
  EXPECT_FALSE(queue.IsFinished(1));
  Answer();
  EXPECT_TRUE(queue.IsFinished(1));
  ASSERT_EQ(Poll(), kResultOk);
  EXPECT_EQ(Poll(), kResultBusy);
  EXPECT_TRUE(queue.IsFinished(1));
  EXPECT_FALSE(queue.IsFinished(2));
}

TEST_F(EncodeSubmitQueueTest, ARequestWaitsUntilThereIsRoomForItsOutput) {
  encoder.answersAtOnce = false;
  for (u32 i = 0; i < 4; ++i) ASSERT_EQ(queue.Process(&device, NewPicture()), kResultOk);
  EXPECT_EQ(encoder.tasks.size(), 3u);  // as many as have output slots

  Answer();
  EXPECT_EQ(Poll(), kResultOk);
  EXPECT_EQ(encoder.tasks.size(), 3u);  // the bytes are still there
  EXPECT_EQ(Poll(), kResultBusy);
  EXPECT_EQ(encoder.tasks.size(), 4u);
}

TEST_F(EncodeSubmitQueueTest, ARefusedRequestIsTheCallersAgain) {
  device.commandSpaceIsFull = true;
  XepH264PictureRequest* const request = NewPicture();
  ASSERT_NE(queue.Process(&device, request), kResultOk);
  request->Recycle(&device);
  device.commandSpaceIsFull = false;

  ASSERT_EQ(NewPicture(), request);  // it is idle, and in no list
  ASSERT_EQ(queue.Process(&device, request), kResultOk);
  EXPECT_EQ(Poll(), kResultOk);
  EXPECT_EQ(record.taskId, 2u);
  EXPECT_EQ(Poll(), kResultBusy);
  EXPECT_EQ(encoder.tasks.size(), 1u);
}

TEST_F(EncodeSubmitQueueTest, APictureThatNobodyNamedIsRefused) {
  XepH264PictureRequest* const request = NewPicture();
  request->Release(&device);
  EXPECT_EQ(queue.Process(&device, request), kResultInvalid);
  request->Recycle(&device);
}

TEST_F(EncodeSubmitQueueTest, TheWorkerHearsOfPicturesOnly) {
  std::promise<u64> first;
  ASSERT_EQ(worker.Start([](u32) { return true; }, [&](u64 tag) { first.set_value(tag); },
                         [&](u64 id) { return queue.IsFinished(u32(id)); }),
            kResultOk);
  ASSERT_EQ(queue.Process(&device, pool->Get(&device, RequestKind::StartStream)), kResultOk);
  ASSERT_EQ(queue.Process(&device, NewPicture()), kResultOk);
  EXPECT_EQ(first.get_future().get(), 2u);
  worker.Stop();
  EXPECT_EQ(encoder.tasks[0].packages.front().id, 0x1000001u);  // starts the stream
}

}  // namespace
}  // namespace roz
