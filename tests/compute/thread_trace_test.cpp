#include "compute/thread_trace.h"

#include "compute/event.h"
#include "core/adapter/platform_info.h"
#include "tests/compute/compute_fixture.h"

namespace roz {
namespace {

class ThreadTrace : public Compute {
 protected:
  ThreadTrace() {
    for (KnvMemObject*& buffer : buffers) buffer = KnvCreateBuffer(context, 0, 4096, nullptr);
  }
  ~ThreadTrace() override {
    KnvReleaseObject(trace);
    ReleaseBuffers();
    KnvReleaseObject(queue);
  }

  void ReleaseBuffers() {
    for (KnvMemObject*& buffer : buffers) KnvReleaseObject(std::exchange(buffer, nullptr));
  }

  i32 Enqueue(u32 operation) { return KnvEnqueueThreadTraceCommand(queue, trace, operation); }

  KnvCommandQueue* queue = KnvCreateCommandQueue(context, kQueueImmediate);
  KnvThreadTrace* trace = KnvCreateThreadTrace(context->device);
  KnvMemObject* buffers[4] = {};
};

TEST_F(ThreadTrace, ChecksItsParameters) {
  struct Case {
    u32 parameter, value;
    i32 error;
  };
  const Case cases[] = {
      {0, 0xFFFF, 0}, {0, 0x10000, kKnvInvalidValue}, {1, 0x100, kKnvInvalidValue},
      {2, 3, 0},      {7, 0, kKnvInvalidValue},       {28, 0, kKnvInvalidValue}};
  for (const Case& test : cases) {
    EXPECT_EQ(trace->SetParameter(test.parameter, test.value), test.error) << test.parameter;
  }
  EXPECT_EQ(trace->config.targetCu, 3);

  u32 bytes[4] = {7, 7, 7, 7}, size = 0;
  EXPECT_EQ(trace->GetInfo({2, 8, bytes, &size}), kKnvSuccess);
  EXPECT_EQ(size, 16);
  EXPECT_NE(bytes[1], 7);
  EXPECT_EQ(bytes[2], 7);
  EXPECT_EQ(trace->GetInfo({1}), kKnvInvalidValue);
}

TEST_F(ThreadTrace, NeedsABufferForEachEngine) {
  EXPECT_EQ(Enqueue(kTraceBegin), kKnvInvalidOperation);
  EXPECT_EQ(trace->BindBuffers(3, buffers, 4096), kKnvInvalidOperation);
  EXPECT_EQ(trace->BindBuffers(4, nullptr, 4096), kKnvInvalidMemObject);
  EXPECT_EQ(trace->BindBuffers(4, buffers, 0), kKnvInvalidValue);
  EXPECT_EQ(trace->BindBuffers(4, buffers, 4097), kKnvInvalidValue);
  EXPECT_EQ(trace->BindBuffers(4, buffers, 4096), kKnvSuccess);
  ReleaseBuffers();
  EXPECT_EQ(Enqueue(kTraceBegin), kKnvSuccess) << "the trace holds them";
  EXPECT_EQ(Enqueue(kTraceEnd), kKnvSuccess);
}

// Until it is told to stop.
TEST_F(ThreadTrace, TheGpuHasItsBuffersAsLongAsItWrites) {
  const u32 resources = device.liveResources;
  ASSERT_EQ(trace->BindBuffers(4, buffers, 4096), kKnvSuccess);
  EXPECT_EQ(Enqueue(kTraceBegin), kKnvSuccess);
  ReleaseBuffers();
  for (KnvMemObject*& buffer : buffers) buffer = KnvCreateBuffer(context, 0, 4096, nullptr);
  EXPECT_EQ(trace->BindBuffers(4, buffers, 4096), kKnvSuccess) << "for the next trace";
  EXPECT_EQ(device.liveResources, resources + 4);
  EXPECT_EQ(Enqueue(kTraceEnd), kKnvSuccess);
  EXPECT_EQ(device.liveResources, resources);

  EXPECT_EQ(Enqueue(kTraceBegin), kKnvSuccess);
  const size_t submissions = device.submissions.size();
  KnvReleaseObject(std::exchange(trace, nullptr));
  EXPECT_GT(device.submissions.size(), submissions) << "nobody has stopped it";
}

TEST_F(ThreadTrace, LetsGoOfItsBuffersWithTheDevice) {
  ASSERT_EQ(trace->BindBuffers(4, buffers, 4096), kKnvSuccess);
  EXPECT_EQ(Enqueue(kTraceBegin), kKnvSuccess);
  ReleaseBuffers();
  for (KnvMemObject*& buffer : buffers) buffer = KnvCreateBuffer(context, 0, 4096, nullptr);
  ASSERT_EQ(trace->BindBuffers(4, buffers, 4096), kKnvSuccess);  // only the GPU has the first ones
  KnvLeaveDevice(&device);
  EXPECT_EQ(trace->GetVideoDevice(), nullptr);
}

TEST_F(ThreadTrace, FollowsTheOrderOfItsOperations) {
  ASSERT_EQ(trace->BindBuffers(4, buffers, 4096), kKnvSuccess);
  EXPECT_EQ(Enqueue(kTraceEnd), kKnvInvalidOperation);
  EXPECT_EQ(Enqueue(kTraceResume), kKnvInvalidOperation);
  EXPECT_EQ(Enqueue(4), kKnvInvalidValue);
  for (const u32 operation : {kTraceBegin, kTracePause, kTraceResume, kTracePause, kTraceEnd}) {
    EXPECT_EQ(Enqueue(operation), kKnvSuccess) << operation;
  }
  EXPECT_FALSE(trace->isStarted);
  EXPECT_FALSE(trace->isPaused);
}

}  // namespace
}  // namespace roz
