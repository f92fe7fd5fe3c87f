#pragma once

#include <initializer_list>
#include <memory>
#include <span>

#include "core/resource/kept_resource.h"
#include "encode/engine/engine_submission.h"
#include "encode/xep/legacy/legacy_hevc_packets.h"
#include "encode/xep/pipeline/encode_object_array.h"
#include "encode/xep/pipeline/picture_request.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class EncodeStatsLogger;
class LegacyHevcChannel;
class LegacyHevcEncoder;

// A piece of what the older encoder gives the application. The bytes stay until the next piece is
// asked for.
struct LegacyHevcOutputPiece {
  u32 taskId = 0;
  const u8* data = nullptr;
  u32 size = 0;
  bool isFirst = false, isLast = false;
  u32 isValid = 0;

  i32 longTermIndex = -1;  // that the picture was given
  u32 longTermUsed = 0;    // 16 bits: the one that it refers to
  u32 encodingTime = 0;    // microseconds
  u32 frameFlag = 0;
};

// One picture on its way through the older encoder. The stages add their packets and headers to it;
// it comes back with the output.
class LegacyHevcTask : public RootObject {
 public:
  // An address in a packet: its high half comes in this word, the low one in the next.
  struct Address {
    u32 word = 0;
    const SurfaceBase* plane = nullptr;
    VideoResource* resource = nullptr;  // where others use it, too
    BufferUse use = BufferUse::Own;
  };

  explicit LegacyHevcTask(std::unique_ptr<EncodeStatsLogger> statsLogger);
  ~LegacyHevcTask() override;

  void Begin(u32 taskId, u32 contextId, VideoResource* contextBuffer);

  // The packet's words from the third on are `payload`, then zeros. Close knows when anything did
  // not fit.
  void Append(const LegacyHevcPacket& packet, std::span<const u32> payload,
              std::initializer_list<Address> addresses = {});
  void Append(const LegacyHevcPacket& packet, std::initializer_list<u32> payload,
              std::initializer_list<Address> addresses = {}) {
    Append(packet, std::span(payload.begin(), payload.size()), addresses);
  }
  void AppendHeader(std::span<const u8> bytes);

  // All stages have added their part. A task may have to wait, and the application destroy what it
  // is for: closed again, it asks for nothing that has gone; only its input must be there.
  Result Close(const LegacyHevcEncodeOptions& options);
  bool HasLostPicture() const { return inputPicture.IsLost() || targetPicture.IsLost(); }
  EngineTask GetWork() const;

  // kResultBusy: there is nothing yet. kResultNotHandled: that was all.
  Result NextOutput(VideoDevice* device, LegacyHevcOutputPiece& piece);

  u32 id = 0;
  // The task before, if it never reached the firmware. What it said must be said again.
  u32 lostId = 0;
  bool isSubmitted = false;

  // From the session. A block holds only while its bit is set: picture A, layer rates, layer
  // quantisers, picture control.
  u32 blocks = 0;
  u32 layersInUse = 0;
  LayerRateBlock layerRates[4];
  LayerQpBlock layerQps[4];
  HevcPictureControlBlock control;  // but for its pictures
  KeptResource inputPicture, targetPicture;

  // From the header writer. Places in the buffer of decoded pictures.
  struct Places {
    static constexpr ContextSlot kNone = {~0u, ~0u};
    ContextSlot reference = kNone, own = kNone;
    ContextSlot secondReference = kNone, secondOwn = kNone;
    ContextSlot extra = kNone;
  };
  u32 codingType = 0;  // 0 intra, 1 predicted
  u32 temporalId = 0;
  i32 longTermIndex = -1;      // that it was given
  i32 usedLongTermIndex = -1;  // of the one that it refers to
  Places places;

  const std::unique_ptr<EncodeStatsLogger> output;

 private:
  static constexpr u32 kMaxWords = 774, kMaxAddresses = 16, kMaxHeaderBytes = 1024;

  Result WritePicture(const LegacyHevcEncodeOptions& options);

  u32 words_[kMaxWords] = {};
  u32 wordCount_ = 0;
  EngineAddress addresses_[kMaxAddresses];
  u32 addressCount_ = 0;
  u32 pictureWord_ = 0, pictureAddress_ = 0;  // where its own packets begin, once it is closed
  u8 header_[kMaxHeaderBytes] = {};
  u32 headerSize_ = 0;
  bool hasOverflowed_ = false, isHeaderDelivered_ = false;
};

// Where they come from, and where they go when they are done.
class LegacyHevcTaskPool {
 public:
  // The context buffer is the session's, for the firmware.
  LegacyHevcTaskPool(const LegacyHevcChannel& channel, const LegacyHevcEncoder& encoder,
                     VideoResource* contextBuffer)
      : channel_(channel), encoder_(encoder), contextBuffer_(contextBuffer) {}

  LegacyHevcTask* AcquireTask();  // null: out of memory
  void Put(LegacyHevcTask* task);

 private:
  const LegacyHevcChannel& channel_;
  const LegacyHevcEncoder& encoder_;
  VideoResource* const contextBuffer_;
  EncodeObjectArray<LegacyHevcTask> idle_;
  u32 nextId_ = 1, lostId_ = 0;
};

}  // namespace roz
