#include <cstdio>
#include <set>

#include "standin/decoder_block.h"
#include "standin/dx11_player.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

struct Tally {
  std::set<u32> codecs;
  u32 decoders = 0;
};

// A few pictures in a row, each of which must show.
bool PlayStream(Dx11Host& host, const Guid& guid, const SampleStream& stream, Tally* tally) {
  constexpr u32 kPictures = 3;
  Dx11Player player(host, guid, stream);
  u32 shown = 0;
  u8 last = 0;
  if (player.Open()) {
    for (u32 i = 0; i < kPictures && player.Play(u8(10 + i)); ++i) {
      const u8 shade = *host.GetPixels(player.target);
      shown += shade != last;
      last = shade;
    }
  }
  player.Close();
  ++tally->decoders;
  tally->codecs.insert(stream.codec);
  if (shown != kPictures) std::printf("  %s failed\n", stream.name);
  return shown == kPictures;
}

// Every decoder that the library offers for a codec, with pictures of that codec.
bool PlayAll(void* library, GpuVariant variant, bool isThreaded, Tally* tally) {
  SetAdapterSetting("EnableMTDecoder", isThreaded ? "1" : "0");
  Dx11Host host(FindCreateFunction11(library), variant);
  DecoderBlock block(host.memory, variant);
  block.AttachTo(host.gpu);
  if (!host.CreateDevice()) return false;

  u32 count = 0;
  host.CallVideo(0, &count);
  bool isOk = true;
  for (u32 i = 0; i < count; ++i) {
    Guid guid;
    host.CallVideo(1, i, &guid);
    const SampleStream* const stream = FindSampleStream(guid);
    if (stream != nullptr) isOk = PlayStream(host, guid, *stream, tally) && isOk;
  }
  host.DestroyDevice();
  return isOk && block.mistakes.empty() && block.sessions.empty() && host.openAccessCount == 0 &&
         host.CountObjects() == 0;
}

}  // namespace

bool RunDecode11Road(void* library) {
  Tally total;
  const bool isOkOnAll = PlayOnEachGpu([&](u32 variant) {
    bool isOk = true;
    for (const bool isThreaded : {false, true}) {
      isOk = PlayAll(library, GpuVariant(variant), isThreaded, &total) && isOk;
    }
    return isOk;
  });
  SetAdapterSetting("EnableMTDecoder", nullptr);
  std::printf("  %u variants, directly and on a thread: %u decoders of %zu codecs\n",
              kGpuVariantCount, total.decoders, total.codecs.size());
  return isOkOnAll;
}

}  // namespace roz
