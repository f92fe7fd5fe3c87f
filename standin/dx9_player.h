#pragma once

#include <functional>
#include <vector>

#include "platform/host/d3d9_ddi.h"
#include "standin/decoder_block.h"
#include "standin/dx9_host.h"
#include "standin/sample_stream.h"

namespace roz {

// An application that plays small pictures on a Direct3D 9 host, and the decoder block that it
// plays on.
//
//   Dx9Player player(host);
//   if (player.Open()) player.Play(7);
//   player.Close();
class Dx9Player {
 public:
  static constexpr u32 kWidth = SampleStream::kWidth, kHeight = SampleStream::kHeight;

  explicit Dx9Player(Dx9Host& host, const Guid& guid = kH264Decoder,
                     const SampleStream& stream = GetH264Stream());

  bool Open();  // false when the library offers no such decoder, or refuses a part of it
  void Close();

  HResult CreateDecoder(const Guid& guid, u32 width, u32 height);
  void DestroyDecoder();

  // The target of the last picture takes a colour that follows from its content.
  bool Play(u8 content) { return Begin() == 0 && Submit(content) == 0 && End() == 0; }
  HResult Begin();
  HResult Submit(u8 content);  // fills the buffers first
  HResult Execute(const std::vector<D3DDDI_DECODEBUFFERDESC>& buffers);
  HResult End();
  HResult Extend(u32 function, const DxvaPrivateBuffer* in, DxvaPrivateBuffer* out);
  void Fill(DxvaBufferType type, const std::vector<u8>& bytes);
  u8 GetShade() { return *host_.GetPixels(target); }

  void* decoder = nullptr;
  u32 target = 0;
  std::vector<D3DDDI_DECODEBUFFERDESC> buffers;  // of the last picture
  DecoderBlock block;

 private:
  Dx9Host& host_;
  const Guid guid_;
  const SampleStream& stream_;
};

}  // namespace roz
