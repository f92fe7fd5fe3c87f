#pragma once

#include "core/os/os_thread.h"
#include "decode/decode_stream.h"

namespace roz {

// A stream that returns from Initialize at once: a thread of its own makes what the codec needs,
// and the first call that needs it waits. So Initialize succeeds whatever becomes of the codec;
// pictures then fail. The first pictures of a session are waited for, where the GPU family wants
// it.
class ThreadedDecodeDeviceWrapper : public DecodeStream {
 public:
  using DecodeStream::DecodeStream;

  Result Create(VideoDevice* device) override;
  void Destroy(VideoDevice* device) override;
  Result Initialize(VideoDevice* device, const DecodeCreateRequest& request) override;
  Result Execute(VideoDevice* device) override;

 protected:
  void JoinWorker() override { worker_.WaitForExit(); }

 private:
  bool isStarted_ = false;
  u32 executeCount_ = 0;
  OsThread worker_;  // last: ends before the rest goes
};

}  // namespace roz
