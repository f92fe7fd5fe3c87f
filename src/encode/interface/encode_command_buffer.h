#pragma once

#include <new>

#include "encode/engine/engine_binding.h"
#include "encode/engine/engine_submission.h"

namespace roz {

// What the engine behind the command interface reads: packets of 256 bytes, mostly zeros.
struct EncodeCommandPacket {
  enum Type : u32 {
    kContext = 1,
    kFrameHeader = 2,
    kGeometry = 3,
    kInput = 4,
    kReference = 5,
    kWorkPicture = 6,
    kOutput = 7,
    kOpen = 0x08000001,
    kClose = 0x08000002,
    kKick = 0x08000003
  };
  struct Address {
    u32 high = 0, low = 0;
  };

  u32 size = 256;
  Type type;
};

// The packets of one submission, and the engine that gets them.
class EncodeCommandBuffer {
 public:
  struct Input {
    VideoResource *picture, *statusBuffer;
  };

  Result Open(VideoDevice* device);
  void Close() { binding_.Close(); }

  // The next packets. False: there is no room. Resources must have a frame of two planes, buffers
  // one plane.
  bool AppendContextPacket(VideoResource* workSurface);
  bool AppendPlainPacket(EncodeCommandPacket::Type type);
  bool AppendGeometryPacket(u32 width, u32 height);
  bool AppendInputPacket(const Input& input);
  bool AppendPicturePacket(VideoResource* picture, EncodeCommandPacket::Type type);
  bool AppendSizedPicturePacket(VideoResource* picture);

  // The engine writes the fence value when it is done with the packets between the two.
  bool BeginGroup(u32 fenceValue);
  void EndGroup();

  void Reset();
  Result Submit(VideoDevice* device);

 private:
  static constexpr u32 kPacketWords = 64, kMaxPackets = 8;

  template <typename Packet>
  Packet* Append() {
    static_assert(sizeof(Packet) <= kPacketWords * sizeof(u32));
    u32* const room = submission_.Append(kPacketWords);
    return room != nullptr ? new (room) Packet : nullptr;
  }
  void WriteAddress(VideoResource* resource, u32 plane, EncodeCommandPacket::Address* out);

  EngineBinding binding_;
  EngineSubmission submission_{kPacketWords * kMaxPackets};
  u32* groupBytes_ = nullptr;  // in the open group's header
  u32 groupStart_ = 0;         // words
};

}  // namespace roz
