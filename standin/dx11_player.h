#pragma once

#include <vector>

#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"
#include "standin/sample_stream.h"

namespace roz {

// An application that plays small pictures on a Direct3D 11 host.
//
//   Dx11Player player(host);
//   if (player.Open()) player.Play(7);
//   player.Close();
class Dx11Player {
 public:
  static constexpr u32 kWidth = SampleStream::kWidth, kHeight = SampleStream::kHeight;

  explicit Dx11Player(Dx11Host& host, const Guid& guid = kH264Decoder,
                      const SampleStream& stream = GetH264Stream())
      : host_(host), guid_(guid), stream_(stream) {}

  bool Open();  // false when the library offers no such decoder, or refuses a part of it
  void Close();

  // The target of the last picture takes a colour that follows from its content.
  bool Play(u8 content);
  HResult Submit(u8 content);
  void Fill(u32 buffer, const std::vector<u8>& bytes);

  HostObject11 decoder, view;
  Dx11Resource* target = nullptr;

  // Picture parameters, matrices, slices, bitstream; as the host gets them.
  std::vector<DecoderBuffer11> buffers;

 private:
  Dx11Host& host_;
  const Guid guid_;
  const SampleStream& stream_;
};

}  // namespace roz
