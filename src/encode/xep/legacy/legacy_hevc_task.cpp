/*
 * Gathers the packets, addresses and headers of one picture, and gives its output back piece by
 * piece. The pool begins a task, the stages append to it, and Close adds the picture's own packets
 * and the encode command; only then is GetWork complete. Whatever does not fit is dropped and
 * remembered, and Close reports it. Done tasks go back to the pool for reuse, and one that was not
 * submitted leaves its id to the next.
 */
#include "encode/xep/legacy/legacy_hevc_task.h"

#include <algorithm>
#include <utility>

#include "core/device/encoder_options.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "encode/xep/legacy/legacy_hevc_channel.h"
#include "encode/xep/legacy/legacy_hevc_encoder.h"
#include "encode/xep/stats/encode_stats_logger.h"
#include "gpu/byte_buffer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

// The context packet fills words 0 to 5, so the task packet begins at word 6, and its length,
// which Close fills in, is word 8.
constexpr u32 kTaskHeader = kPacketContext.bytes / 4;  // its first word

// Luma and chroma of a picture; null where it has none.
struct Planes {
  explicit Planes(VideoResource* picture) {
    SurfacePlanes* const planes = picture != nullptr ? picture->GetPlaneSet(kFrame) : nullptr;
    if (planes == nullptr) return;
    luma = planes->GetPlane(0);
    chroma = planes->GetPlane(1);
  }
  bool AreComplete() const { return luma != nullptr && chroma != nullptr; }
  // Needs the luma plane, so AreComplete has to be asked first.
  u32 GetPitch() const { return luma->GetPitchInFormat(SurfaceFormat::R8); }

  const SurfaceBase *luma = nullptr, *chroma = nullptr;
};

}  // namespace

LegacyHevcTask::LegacyHevcTask(std::unique_ptr<EncodeStatsLogger> statsLogger)
    : output(std::move(statsLogger)) {}

LegacyHevcTask::~LegacyHevcTask() = default;

void LegacyHevcTask::Begin(u32 taskId, u32 contextId, VideoResource* contextBuffer) {
  id = taskId;
  isSubmitted = false;
  // The layer blocks and picture control keep their old values; without their bits they do not
  // count.
  blocks = 0;
  inputPicture = targetPicture = nullptr;
  longTermIndex = usedLongTermIndex = -1;
  wordCount_ = addressCount_ = headerSize_ = 0;
  pictureWord_ = 0;
  hasOverflowed_ = isHeaderDelivered_ = false;
  output->Reset();
  output->taskId = taskId;

  // These two come first and in this order, because Close finds the length by its fixed place. The
  // zero in the task packet is that length.
  Append(kPacketContext, {contextId}, {{4, GetBufferSurface(contextBuffer)}});
  Append(kPacketTask, {0, id, output->GetRecordsPerPicture()});
}

void LegacyHevcTask::Append(const LegacyHevcPacket& packet, std::span<const u32> payload,
                            std::initializer_list<Address> addresses) {
  const u32 count = packet.bytes / 4;
  // Comparing with the room left avoids a sum that could wrap. A packet goes in whole or not at
  // all.
  if (count > kMaxWords - wordCount_ || addresses.size() > kMaxAddresses - addressCount_) {
    hasOverflowed_ = true;
    return;
  }
  u32* const words = words_ + wordCount_;
  std::fill_n(words, count, 0);
  words[0] = packet.bytes;
  words[1] = packet.type;
  // A payload too long for its packet is cut off; a shorter one leaves the zeros from above.
  std::copy_n(payload.begin(), std::min<size_t>(payload.size(), count - 2), words + 2);
  for (const Address& address : addresses) {
    // Offsets count in bytes from the start of all words: word 3 of a packet that begins at word
    // 100 has its high half at byte 412 and its low half at 416.
    const u32 highByte = (wordCount_ + address.word) * 4;
    addresses_[addressCount_++] = {.plane = address.plane,
                                   .lowByte = highByte + 4,
                                   .highByte = highByte,
                                   .resource = address.resource,
                                   .use = address.use};
  }
  wordCount_ += count;
}

void LegacyHevcTask::AppendHeader(std::span<const u8> bytes) {
  if (bytes.size() > kMaxHeaderBytes - headerSize_) {
    hasOverflowed_ = true;
    return;
  }
  std::ranges::copy(bytes, header_ + headerSize_);
  headerSize_ += u32(bytes.size());
}

Result LegacyHevcTask::Close(const LegacyHevcEncodeOptions& options) {
  // Zero means not closed yet, as Begin has already written 11 words. The first closing notes
  // where the stages' packets end; a later one returns there and writes the picture's packets anew
  // instead of twice.
  if (pictureWord_ == 0) {
    pictureWord_ = wordCount_;
    pictureAddress_ = addressCount_;
  }
  wordCount_ = pictureWord_;
  addressCount_ = pictureAddress_;
  const Result result = WritePicture(options);
  if (result != kResultOk) return result;
  Append(kPacketEncode, {});
  if (hasOverflowed_) {
    ROZ_LOG(kLogHevcEncode);
    return kResultOutOfMemory;
  }
  // The context packet does not count: 200 words in all give (200 - 6) * 4 = 776 bytes.
  words_[kTaskHeader + 2] = (wordCount_ - kTaskHeader) * 4;
  return kResultOk;
}

Result LegacyHevcTask::WritePicture(const LegacyHevcEncodeOptions& options) {
  // The firmware takes every picture for NV12; one of ten bits would come out as noise.
  const Planes input(inputPicture);
  if (!input.AreComplete() || inputPicture->format == ResourceFormat::P010) return kResultInvalid;

  if (targetPicture != nullptr) {
    const Planes target(targetPicture);
    if (!target.AreComplete()) return kResultInvalid;
    const u32 pitch = target.GetPitch();
    // The two zeros are words 3 and 4, where the luma address goes. Chroma has no address here,
    // only its distance from luma.
    Append(kPacketTargetPicture,
           {1, 0, 0, u32(target.chroma->offset - target.luma->offset), pitch, pitch},
           {{3, target.luma, targetPicture, BufferUse::Written}});
  } else {
    Append(kPacketTargetPicture, {});
  }

  u32 tiling[2] = {};
  if (options.tilingForm) {
    constexpr u32 kTilingModes = 1u << 0 | 1u << 2 | 1u << 6 | 1u << 10;
    tiling[1] = input.luma->GetSwizzleMode();
    // Modes 0, 2, 6 and 10 pass. The comparison with 32 must come first, since shifting a u32 by
    // 32 or more is undefined.
    if (tiling[1] >= 32 || (kTilingModes >> tiling[1] & 1) == 0) return kResultInvalid;
  } else if (inputPicture->format == ResourceFormat::NV12Tiled) {
    tiling[0] = 2;
    tiling[1] = 4;
  }

  const u32 pitch = input.GetPitch();
  const Places& at = places;
  // The six zeros are words 3 to 8, of which the luma address takes 3 and 4 and the chroma address
  // 5 and 6. A place that is not used goes out as ~0u.
  Append(kPacketInputPicture,
         {output->GetBytesPerPicture(),
          0,
          0,
          0,
          0,
          0,
          0,
          pitch,
          pitch,
          tiling[0],
          tiling[1],
          codingType == 0 ? 2u : 1u,
          at.reference.luma,
          at.reference.chroma,
          at.own.luma,
          0,
          at.own.chroma,
          at.extra.luma,
          at.extra.chroma,
          at.secondOwn.luma,
          at.secondOwn.chroma,
          at.secondReference.luma,
          at.secondReference.chroma},
         {{3, input.luma, inputPicture, BufferUse::Read},
          {5, input.chroma, inputPicture, BufferUse::Read}});
  return kResultOk;
}

EngineTask LegacyHevcTask::GetWork() const {
  // These are views of the task's own arrays, which change when it is closed again or reused.
  return {.words = {words_, wordCount_}, .addresses = {addresses_, addressCount_}};
}

// The headers come first, but not before the firmware has answered.
Result LegacyHevcTask::NextOutput(VideoDevice* device, LegacyHevcOutputPiece& piece) {
  if (!output->HasOutput()) return kResultBusy;
  piece.taskId = id;
  piece.isValid = 1;
  piece.longTermIndex = longTermIndex;
  // Without a long-term reference, -1 becomes 0xFFFF.
  piece.longTermUsed = u16(usedLongTermIndex);
  // Without any headers there is still a first piece, of size 0.
  if (!isHeaderDelivered_) {
    isHeaderDelivered_ = true;
    piece.data = header_;
    piece.size = headerSize_;
    piece.isFirst = true;
    piece.isLast = false;
    return kResultOk;
  }

  XepFeedbackRecord record;
  switch (output->GetNextOutput(device, record)) {
    case PictureRequest::Output::NotYet:
      return kResultBusy;
    case PictureRequest::Output::Done:
      return kResultNotHandled;
    case PictureRequest::Output::Ready:
      break;
  }
  constexpr u32 kEncodingTime = 312, kFrameFlag = 316;  // of the firmware's record
  piece.data = record.data;
  piece.size = record.size;
  piece.isFirst = false;
  piece.isLast = record.isLast;
  piece.encodingTime = output->GetWord(kEncodingTime);
  const u32 frameFlag = output->GetWord(kFrameFlag);
  // 1 gives 1 and 2 gives 0; any other value leaves the field as the caller passed it.
  if (frameFlag == 1 || frameFlag == 2) piece.frameFlag = frameFlag == 1;
  return kResultOk;
}

LegacyHevcTask* LegacyHevcTaskPool::AcquireTask() {
  std::unique_ptr<LegacyHevcTask> task = idle_.Take();
  if (task == nullptr) {
    std::unique_ptr<EncodeStatsLogger> output = encoder_.CreateStatsLogger();
    if (output != nullptr) task = Make<LegacyHevcTask>(std::move(output));
  }
  if (task == nullptr) return nullptr;
  // Ids start at 1, which leaves 0 to say that no task was lost. None is used up when memory runs
  // out.
  task->Begin(nextId_++, channel_.GetContextId(), contextBuffer_);
  // Only one task is told. If that one is lost as well, Put notes its id, and the next starts
  // over.
  task->lostId = std::exchange(lostId_, 0);
  return task.release();
}

void LegacyHevcTaskPool::Put(LegacyHevcTask* task) {
  if (!task->isSubmitted) lostId_ = task->id;
  idle_.Park(std::unique_ptr<LegacyHevcTask>(task));
}

}  // namespace roz
