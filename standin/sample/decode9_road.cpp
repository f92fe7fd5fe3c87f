#include <pthread.h>
#include <signal.h>

#include <cstdio>
#include <set>
#include <vector>

#include "standin/complaints.h"
#include "standin/dx9_player.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

struct Tally {
  std::set<u32> codecs;
  u32 decoders = 0, pictures = 0;
};

// A few pictures in a row, each of which must show.
bool PlayStream(Dx9Host& host, const Guid& guid, const SampleStream& stream, Tally* tally) {
  constexpr u32 kPictures = 3;
  Dx9Player player(host, guid, stream);
  u32 shown = 0;
  u8 last = 0;
  if (player.Open()) {
    for (u32 i = 0; i < kPictures && player.Play(u8(10 + i)); ++i) {
      shown += player.GetShade() != last;
      last = player.GetShade();
    }
  }
  player.Close();
  ++tally->decoders;
  tally->codecs.insert(stream.codec);
  tally->pictures += player.block.pictureCount;
  const bool isOk =
      shown == kPictures && player.block.mistakes.empty() && player.block.sessions.empty();
  if (!isOk) std::printf("  GPU %u: %s failed\n", u32(host.variant), stream.name);
  return isOk;
}

// Every decoder that the library offers for a codec, with pictures of that codec.
bool PlayAll(Dx9Host& host, Tally* tally) {
  u32 count = 0;
  VideoCapsRequest request = {kCapsDecoderCount, nullptr, &count, sizeof(count)};
  host.library.queryShellVideoCaps(host.shell, &request);
  std::vector<Guid> guids(count);
  request = {kCapsDecoders, nullptr, guids.data(), u32(sizeof(Guid)) * count};
  host.library.queryShellVideoCaps(host.shell, &request);

  bool isOk = true;
  for (const Guid& guid : guids) {
    const SampleStream* const stream = FindSampleStream(guid);
    if (stream != nullptr) isOk = PlayStream(host, guid, *stream, tally) && isOk;
  }
  return isOk;
}

// A program may wait for its signals, or handle them, in one thread only: others leave them to it.
void CheckSignals() {
  static const pthread_t application = pthread_self();
  sigset_t blocked;
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  if (pthread_equal(application, pthread_self()) == 0 && sigismember(&blocked, SIGTERM) == 0) {
    Complain("a thread of the library takes the program's signals");
  }
}

}  // namespace

bool RunDecode9Road(void* library) {
  Tally total;
  const bool isOkOnAll = PlayOnEachGpu([&](u32 variant) {
    bool isOk = true;
    for (const bool isThreaded : {false, true}) {
      SetAdapterSetting("EnableDx9MTDecoder", isThreaded ? "1" : "0");
      Dx9Host host(FindInitFunctions(library), GpuVariant(variant));
      host.cost.pause = CheckSignals;
      if (!host.CreateDevice()) {
        std::printf("  GPU %u has no device\n", variant);
        return false;
      }
      isOk = PlayAll(host, &total) && isOk;
      host.DestroyDevice();
      isOk = isOk && host.CountObjects() == 0;
    }
    return isOk;
  });
  SetAdapterSetting("EnableDx9MTDecoder", nullptr);
  std::printf("  %u variants, directly and on a thread: %u decoders of %zu codecs, %u pictures\n",
              kGpuVariantCount, total.decoders, total.codecs.size(), total.pictures);
  return isOkOnAll && total.codecs.size() == GetSampleStreams().size();
}

}  // namespace roz
