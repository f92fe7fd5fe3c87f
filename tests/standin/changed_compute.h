#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <string_view>
#include <vector>

#include "compute/event.h"
#include "compute/kernel_container.h"
#include "compute/knv_types.h"
#include "tests/compute/container_builder.h"
#include "tests/standin/changed_sessions.h"

namespace roz {

// Works with the compute runtime of a host. After each of its calls the application may release or
// destroy something that it goes on using, or take one object for another; all comes anew before
// the next good calls.
class ComputeSession : public ApplicationSession {
 public:
  bool Open() override {
    surface_ = OpenChannel() ? CreateSurface() : 0;
    u32* const device = &objects_[kDevice];
    Call(GetDevicesCode(), {1, 0, 1, u32(device), 0});
    objects_[kContext] = Call(0x40000, {0, 1, u32(device), 0, 0, 0});
    const u32 context = objects_[kContext];
    objects_[kQueue] = Call(0x50000, {context, 0, 0, 0, 0, 0});
    objects_[kImmediateQueue] = Call(0x50000, {context, 0, 0, kQueueRunsAtOnce, 0, 0});
    objects_[kBuffer] = Call(0x60000, {context, kKnvReadWrite, 0, kBytes, 0, 0});
    objects_[kImage] = CreateImage(context, surface_);

    const u8* const binaries[] = {AsBytes(binary_).data()};
    const u32 lengths[] = {u32(binary_.size())};
    objects_[kProgram] = Call(0x80001, {context, 1, 0, u32(lengths), u32(binaries), 0, 0});
    Call(0x80005, {objects_[kProgram]});
    objects_[kKernel] = Call(0x90000, {objects_[kProgram], u32("k"), 0});
    return std::ranges::none_of(objects_, [](u32 object) { return object == 0; });
  }

  bool Play() override {
    if (std::exchange(isBroken_, false)) {
      Close();
      if (!Open()) return false;
    }
    const bool isMoved = MoveData(objects_[kQueue]) && MoveData(objects_[kImmediateQueue]);
    const bool isLaunched = Launch();
    const bool isLeft =
        LaunchAndRelease(objects_[kQueue]) && LaunchAndRelease(objects_[kImmediateQueue]);
    return WaitForItself() && isMoved && isLaunched && isLeft;
  }

  void Close() override {
    for (u32 i = 0; i < kObjectCount; ++i) Call(kReleaseCodes[i], {objects_[i]});
    objects_ = {};
    if (surface_ != 0) DestroySurface(surface_);
    surface_ = 0;
    CloseChannel();
  }

  ChangedCalls& GetChanges() { return changes_; }

  // Applications may destroy a picture right after they have read or written it.
  void DestroyCopiedPictures() {
    const u32 origin[3] = {}, region[3] = {kWidth, kHeight, 1};
    u8 data[kBytes] = {};
    for (const u32 copy : {0xD0007, 0xD0008}) {
      SCOPED_TRACE(copy);
      ASSERT_TRUE(Open());
      EXPECT_EQ(Call(copy, {objects_[kImmediateQueue], objects_[kImage], 0, u32(origin),
                            u32(region), 0, 0, u32(data), 0, 0, 0}),
                kKnvSuccess);
      DestroySurface(std::exchange(surface_, 0));
      Close();
    }
  }

  // Applications may be done when they hear of an event: the call that told them ends without the
  // device. They can still release what they had on it.
  void EndDeviceInEachCallback() {
    u8 data[kBytes] = {};
    u32 event = 0, own = 0, status = 0, needsNothing = 0;
    const auto read = [&](bool isBlocking, const u32* awaited, u32* out) {
      Call(0xD0000, {objects_[kQueue], objects_[kBuffer], isBlocking, 0, kBytes, u32(data),
                     awaited != nullptr, u32(awaited), u32(out)});
    };
    const auto launch = [&](Object queue, const u32* awaited) {
      const u32 size = kWidth;
      return Call(0xE0000, {objects_[queue], needsNothing, 1, 0, u32(&size), 0, awaited != nullptr,
                            u32(awaited), 0});
    };
    const auto map = [&] {
      Call(0xD000D,
           {objects_[kQueue], objects_[kBuffer], 1, kMapForReading, 0, 0, kBytes, 0, 0, 0, 0});
    };
    // clang-format off
    const struct {
      const char* name;
      u32 status;  // of which they hear
      std::function<void()> call;
    } calls[] = {
        {"flush", kKnvSubmitted, [&] { Call(0xC0000, {objects_[kQueue]}); }},
        {"finish", kKnvSubmitted, [&] { Call(0xC0001, {objects_[kQueue]}); }},
        {"read at once", kKnvSubmitted, [&] { read(true, nullptr, nullptr); }},
        {"map", kKnvSubmitted, map},
        {"wait", kKnvSubmitted, [&] { Call(0xA0000, {1, u32(&event)}); }},
        {"complete", kKnvSubmitted, [&] { Call(0xA0005, {own, kKnvComplete}); }},
        {"wait for the GPU", kKnvComplete, [&] { Call(0xA0000, {1, u32(&event)}); }},
        {"ask", kKnvComplete, [&] { Call(0xA0001, {event, 0x11D3, 4, u32(&status), 0}); }},
        {"release the queue", kKnvSubmitted, [&] { Call(0x50002, {objects_[kQueue]}); }},
        {"run behind it", kKnvComplete, [&] { launch(kImmediateQueue, &event); }}};
    // clang-format on
    for (const auto& [name, heardStatus, call] : calls) {
      SCOPED_TRACE(name);
      ASSERT_TRUE(Open());
      own = Call(0xA0002, {objects_[kContext], 0});
      const bool isHeldUp = std::string_view(name) == "complete";
      read(false, isHeldUp ? &own : nullptr, &event);
      needsNothing = Call(0x90000, {objects_[kProgram], u32("c"), 0});
      EXPECT_EQ(launch(kQueue, nullptr), 0u);
      if (isHeldUp || heardStatus == kKnvComplete) Call(0xC0000, {objects_[kQueue]});
      hasDevice_ = true;
      for (const u32 heard : {heardStatus, u32(kKnvComplete)}) {
        Call(0xA0006, {event, heard, u32(KnvEventFunction(EndDeviceOf)), u32(this), 0});
      }
      call();
      EXPECT_FALSE(hasDevice_);
      StartDevice();
      Call(0x90003, {needsNothing});
      Call(0xA0004, {event});
      Call(0xA0004, {own});
      Close();
    }
  }

 protected:
  virtual bool OpenChannel() = 0;
  virtual void CloseChannel() = 0;
  virtual void EndDevice() = 0;     // the host's, with all that is on it
  virtual void StartDevice() = 0;   // with a channel
  virtual u32 CreateSurface() = 0;  // kWidth x kHeight, four bytes in a pixel
  virtual void DestroySurface(u32 surface) = 0;
  virtual void Send(u32 function, void* block, u32 bytes, u32 surface) = 0;
  virtual u32 GetDevicesCode() const = 0;
  virtual u32 GetImageCode() const = 0;

  static constexpr u32 kWidth = 16, kHeight = 8;

 private:
  enum Object {
    kDevice,
    kContext,
    kQueue,
    kImmediateQueue,
    kBuffer,
    kImage,
    kProgram,
    kKernel,
    kObjectCount
  };
  static constexpr u32 kReleaseCodes[] = {0x30002, 0x40003, 0x50002, 0x50002,
                                          0x60004, 0x60004, 0x80004, 0x90003};
  static_assert(std::size(kReleaseCodes) == kObjectCount);
  static constexpr u32 kQueueRunsAtOnce = 0x10000, kBytes = 4 * kWidth * kHeight;

  u32 Call(u32 function, std::vector<u32> block, u32 surface = 0) {
    block.insert(block.begin(), 0);
    Send(function, block.data(), u32(4 * block.size()), surface);
    Break(changes_.Change("life of an object", kNothing));
    return block[0];
  }

  u32 CreateImage(u32 context, u32 surface) {
    constexpr u32 kAnyHandle = 5, kFirst = 0;
    return Call(GetImageCode(), {context, 0, 0, kAnyHandle, kFirst, 0}, surface);
  }

  void Break(u32 what) {
    if (what == kNothing) return;
    isBroken_ = true;
    what %= 2 * kObjectCount + 2;
    if (what < kObjectCount) {
      u32 block[] = {0, objects_[what]};
      Send(kReleaseCodes[what], block, sizeof(block), 0);
    } else if (what < 2 * kObjectCount) {
      objects_[what - kObjectCount] = objects_[(what + 1) % kObjectCount];
    } else if (what == 2 * kObjectCount) {
      if (surface_ != 0) DestroySurface(surface_);
      surface_ = 0;
    } else {
      EndDevice();
      StartDevice();
      surface_ = 0;
    }
  }

  [[gnu::stdcall]] static void EndDeviceOf(void*, u32, void* self) {
    auto& session = *static_cast<ComputeSession*>(self);
    EXPECT_TRUE(std::exchange(session.hasDevice_, false)) << "it hears of nothing any more";
    session.surface_ = 0;
    session.EndDevice();
  }

  u32 Change(const char* name, u32 value) { return changes_.Change(name, value); }

  bool MoveData(u32 queue) {
    std::vector<u8> written(kBytes, u8(++number_)), read(4 * kBytes);
    const u32 origin[3] = {Change("x", 0), Change("y", 0), 0};
    const u32 region[3] = {Change("width", kWidth), Change("height", kHeight), 1};
    const u32 format[2] = {Change("order", kKnvOrderRGBA), Change("type", kKnvUnorm8)};
    const u32 offset = Change("offset", 0), bytes = Change("bytes", kBytes);
    Call(0xD0002, {queue, objects_[kBuffer], 0, offset, bytes, u32(written.data()), 0, 0, 0});
    Call(0xD0000, {queue, objects_[kBuffer], 1, offset, bytes, u32(read.data()), 0, 0, 0});
    bool isGood = std::equal(written.begin(), written.end(), read.begin());

    std::ranges::fill(read, 0);
    written.resize(read.size(), u8(number_));
    const auto transfer = [&](u32 code, bool isBlocking, std::vector<u8>& data) {
      Call(code, {queue, objects_[kImage], isBlocking, u32(origin), u32(region), 0, 0,
                  u32(data.data()), 0, 0, 0});
    };
    transfer(0xD0008, false, written);
    transfer(0xD0007, false, read);
    if (format[0] != kKnvOrderRGBA || format[1] != kKnvUnorm8) {
      Call(0x13880005, {objects_[kImage], u32(format)});
      isBroken_ = true;
    }
    Call(0xC0001, {queue});
    isGood = std::equal(read.begin(), read.begin() + kBytes, written.begin()) && isGood;

    u32 pitch = 0;
    const u32 mapped = Call(0xD000E, {queue, objects_[kImage], 1, kMapForReading, 0, u32(origin),
                                      u32(region), u32(&pitch), 0, 0, 0, 0, 0});
    transfer(0xD0007, true, read);
    Call(0xD000F, {queue, objects_[kImage], mapped, 0, 0, 0});
    return mapped != 0 && isGood;
  }

  bool Launch() {
    u32 event = 0;
    constexpr u32 kMostItems = 0x10000;  // that a GPU ends with before it is reset
    const u32 global[3] = {Change("global size", kWidth) % kMostItems,
                           Change("global size", kHeight) % kMostItems, 1};
    const u32 local[3] = {Change("local size", 8), Change("local size", 8), 1};
    Call(0x90004, {objects_[kKernel], 0, 4, u32(&objects_[kBuffer])});
    Call(0x90004, {objects_[kKernel], 1, 4, u32(&objects_[kImage])});
    const i32 result =
        i32(Call(0xE0000, {objects_[kQueue], objects_[kKernel], Change("dimensions", 2), 0,
                           u32(global), u32(local), 0, 0, u32(&event)}));
    Call(0xC0000, {objects_[kQueue]});
    const i32 waited = i32(Call(0xA0000, {1, u32(&event)}));
    Call(0xA0004, {event});
    return result == kKnvSuccess && waited == kKnvSuccess;
  }

  // All that the commands use may go before they are flushed.
  bool LaunchAndRelease(u32 queue) {
    const u32 buffer = Call(0x60000, {objects_[kContext], kKnvReadWrite, 0, kBytes, 0, 0});
    const u32 kernel = Call(0x90000, {objects_[kProgram], u32("b"), 0});
    const u32 global[3] = {kWidth, kHeight, 1}, local[3] = {8, 8, 1};
    Call(0x90004, {kernel, 0, 4, u32(&buffer)});
    const i32 result = i32(Call(0xE0000, {queue, kernel, 2, 0, u32(global), u32(local), 0, 0, 0}));
    Call(kReleaseCodes[kBuffer], {buffer});
    Call(kReleaseCodes[kKernel], {kernel});
    Call(0xC0001, {queue});
    return result == kKnvSuccess;
  }

  // The queue must come back before the application has completed its event.
  bool WaitForItself() {
    u8 read[kBytes] = {};
    u32 event = 0, status = 9;
    const u32 own = Call(0xA0002, {objects_[kContext], 0});
    Call(0xD0000,
         {objects_[kQueue], objects_[kBuffer], 0, 0, kBytes, u32(read), 1, u32(&own), u32(&event)});
    Call(0xC0000, {objects_[kQueue]});
    Call(0xA0005, {own, kKnvComplete});
    Call(0xA0001, {event, 0x11D3, 4, u32(&status), 0});
    Call(0xA0004, {event});
    Call(0xA0004, {own});
    return status == kKnvComplete;
  }

  static constexpr u32 kNothing = 0x5EED, kMapForReading = 1;

  // Two of its kernels take a buffer, the first one an image, too.
  static inline const std::string kBufferArgument = Argument(
      Value("ATYP", kArgUint) + Value("POIN", 1) + Value("MEMT", kMemoryBuffer) + Value("DALG", 4));
  const std::string binary_ =
      Container(Kernel(kBufferArgument +
                       Argument(Value("ATYP", kArgImage2D) + Value("AACC", 2) + Value("CBNU", 1) +
                                Value("CBOF", 16)) +
                       AnyCode()) +
                Kernel(kBufferArgument + AnyCode(), "b") + Kernel(AnyCode(), "c"));
  ChangedCalls changes_{{}};
  std::array<u32, kObjectCount> objects_ = {};
  u32 surface_ = 0, number_ = 0;
  bool isBroken_ = false, hasDevice_ = false;
};

template <class Session>
void PlayChangedCompute() {
  constexpr u32 kRuns = 300;
  for (const GpuVariant variant : {GpuVariant::k130c, GpuVariant::k143b, GpuVariant::k146}) {
    SCOPED_TRACE(u32(variant));
    Session session(variant);
    PlayChangedSessions(session, session.GetChanges(), 1, kRuns);
    if (testing::Test::HasFatalFailure()) return;
  }
}

}  // namespace roz
