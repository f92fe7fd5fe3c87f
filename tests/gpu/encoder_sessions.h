#pragma once

#include <functional>
#include <memory>

#include "core/forward.h"
#include "standin/gpu.h"

namespace roz {

// An application's session with an encoder, and the encoder. Commands go through `Send`, with the
// picture; their third word becomes 0 when all went well.
class EncoderSession {
 public:
  using Send = std::function<bool(u32* command)>;

  static constexpr u32 kWidth = 640, kHeight = 480;

  // By the type of the interface: the older H.264 encoder, and the newer ones'.
  enum Type : u32 { kKex = 101, kHevc = 102, kH264 = 103, kOlderHevc = 106, kAnalysis = 108 };
  static std::unique_ptr<EncoderSession> Make(Type, GpuMemory&, Send);

  virtual ~EncoderSession() = default;
  virtual void AttachTo(FakeGpu&) = 0;
  virtual bool Open(VideoDevice&) = 0;
  virtual bool Submit() = 0;
  virtual bool Fetch() = 0;  // the pictures that are done; false: too many aren't

  // The application changes none until it is encoded: the older encoder then needs no copies.
  bool keepsPictures = false;

 protected:
  static constexpr u32 kMostUnderWay = 4;
  u32 underWay_ = 0;  // pictures
};

}  // namespace roz
