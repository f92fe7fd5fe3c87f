#include <algorithm>
#include <cstdio>
#include <functional>
#include <set>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/driver_settings.h"
#include "frontend/video_guids.h"
#include "gpu/family/gpu_family_caps.h"
#include "standin/decoder_block.h"
#include "standin/dx11_host.h"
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
  WriteSettings(variant, isThreaded ? "\"EnableMTDecoder\"=dword:00000001\n"
                                    : "\"EnableMTDecoder\"=dword:00000000\n");
  Dx11Host host(FindCreateFunction11(library), variant);
  DecoderBlock block(host.memory, variant);
  if (!host.CreateDevice()) return false;
  const DeviceShell& shell = *host.device->shell;
  host.gpu.SetHandler(shell.familyCaps->traits.GetDecodeEngine(), std::ref(block));

  Guid guids[kMaxDecoderGuids];
  const u32 count = ListDecoderGuids(shell, VideoApi::Direct3D11, guids);
  const std::span<const SampleStream> streams = GetSampleStreams();
  bool isOk = true;
  for (const Guid& guid : std::span(guids, count)) {
    const u32 codec = FindDecoderCodec(guid, VideoApi::Direct3D11);
    const auto stream = std::ranges::find(streams, codec, &SampleStream::codec);
    if (stream == streams.end() || IsPrivateDecodeGuid(guid)) continue;
    isOk = PlayStream(host, guid, *stream, tally) && isOk;
  }
  host.DestroyDevice();
  return isOk && block.mistakes.empty() && block.sessions.empty() && host.openAccessCount == 0 &&
         host.CountObjects() == 0;
}

}  // namespace

bool RunDecode11Road(void* library) {
  bool isOk = true;
  Tally total;
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    for (const bool isThreaded : {false, true}) {
      isOk = PlayAll(library, GpuVariant(variant), isThreaded, &total) && isOk;
    }
  }
  std::printf("  %u variants, directly and on a thread: %u decoders of %zu codecs\n",
              kGpuVariantCount, total.decoders, total.codecs.size());
  return isOk;
}

}  // namespace roz
