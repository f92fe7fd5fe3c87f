#pragma once

#include <initializer_list>
#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/engine/encode_command_submitter.h"
#include "encode/xep/firmware/firmware_records.h"
#include "encode/xep/firmware/firmware_versions.h"
#include "encode/xep/session/h264_parameters.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

// Command packages for the encoder's firmware, in the form that its version wants, and the
// addresses that the submission must write into them. An operation adds all of its packages or none
// and gives kResultOutOfMemory when they don't fit; it adds nothing where the version has no such
// package. Each stage fills one of its own, which is then appended to the request's.
class XepFirmwareInterface : public RootObject {
 public:
  static constexpr u32 kCapacity = 16384;  // bytes
  static constexpr u32 kMaxReferences = 64;

  explicit XepFirmwareInterface(const FirmwareVersion& version) : version_(version) {}

  XepCodec GetCodec() const { return version_.codec; }

  // --- All packages so far

  void Reset();
  Result Append(const XepFirmwareInterface& other);
  std::span<const u32> GetWords() const { return {words_, size_ / 4}; }
  std::span<const ResourceReference> GetReferences() const {
    return {references_, referenceCount_};
  }

  // To write the packages behind a place anew.
  struct Place {
    u32 size = 0, referenceCount = 0, taskStart = 0;
  };
  Place GetPlace() const { return {size_, referenceCount_, taskStart_}; }
  void ReturnTo(const Place& place);

  // For the submission, which needs `addresses` until it is done.
  EngineTask GetTask(EngineAddress (&addresses)[kMaxReferences]) const;

  // --- What encloses others. The End operations write their length.

  Result BeginSubmission();
  Result EndSubmission();
  Result BeginTask(u32 taskId, u32 recordsPerPicture);
  Result EndTask();

  // --- Buffers. Sizes are in bytes.

  Result WriteInterfaceInfo(VideoResource* workBuffer);
  // The ring stays when only what asks for statistics does not fit.
  Result WriteFeedbackRing(VideoResource* ring, u32 recordSize, u32 recordCount);
  Result WriteOutputBuffer(VideoResource* ring, u32 size);
  Result WriteContextLayout(VideoResource* buffer, const ContextLayout& layout);
  Result WriteDefaultTableBuffer(VideoResource* buffer, u32 size);
  Result WriteTableConfig(const TableConfig& config);
  Result WriteTableParams(const TableParams& params);

  // --- The session

  Result WriteStreamStart();
  Result WriteStreamEnd();
  Result WriteModeCommand(u32 preset);
  Result WriteSessionInit(const SessionInitRecord& record);
  Result WriteControlWord(u32 value);
  Result WriteLayerConfig(u32 layerCount, u32 layersInUse);

  Result WriteH264SliceConfig(u32 mode, u32 sliceSize);
  Result WriteH264Config(const H264ConfigRecord& record);
  Result WriteH264Extra(bool deblockingDisabled, i32 offsetA, i32 offsetB);
  Result WritePictureControl(const H264EncodeConfigRecord& record);

  Result WriteHevcSliceConfig(u32 mode, u32 sliceSize, u32 staticSliceSize);
  Result WriteHevcConfig(const HevcCodingToolsRecord& record);
  Result WriteHevcLoopFilter(const HevcLoopFilterRecord& record);
  Result WritePictureControl(const HevcRateControlConfig& record);

  // --- Rate control. What is written for a layer is for the one selected last.

  Result WriteModeParams(u32 method, u32 limit);
  Result WriteOptionParams(const RateControlBlock& block);
  Result SelectLayer(u32 layer);
  Result WriteLayerParams(const LayerRateBlock& block);
  Result WriteLayerPictureParams(const LayerQpBlock& block, bool isIntra);
  Result WritePictureFlag(u32 flag);

  // --- Headers

  // The bytes stand in whole words, the first one highest, as WordBufferByteSink leaves them.
  Result WriteHeaderData(u32 kind, const u32* words, u32 byteCount);
  Result WriteSliceHeaderTemplate(const SliceHeaderTemplate& header);
  Result WriteSliceControl(u32 mode, u32 start, u32 count);  // the part that is refreshed

  // --- The picture. Null resources are told as missing.

  Result WriteTargetPicture(VideoResource* picture);
  Result WriteSecondInput(VideoResource* picture);
  Result WriteReadBuffer(VideoResource* buffer);
  Result WriteQpMap(u32 mode, VideoResource* map);
  Result WriteTargetBuffer(bool isUsed, VideoResource* buffer);
  Result WriteInputPicture(const InputPictureRecord& record, bool inputTiling);
  Result WriteEncodeCommand();

 protected:
  // Where an H.264 picture stands among those that it refers to.
  Result WriteReferences(const InputPictureRecord& record);

  // The items of a call, in braces or from an array.
  template <typename T>
  class Items : public std::span<const T> {
   public:
    Items(std::initializer_list<T> items) : std::span<const T>(items.begin(), items.size()) {}
    Items(std::span<const T> items) : std::span<const T>(items) {}
  };

  // An address in a package: in this word comes its low half, in the next the high one.
  struct Address {
    u32 word = 0;
    VideoResource* resource = nullptr;
    u32 plane = 0;
    BufferUse use = BufferUse::Own;
  };

  // Adds a package. Its words from the third on are `payload`, cut to its size, then zeros.
  Result Write(const PackageFormat& format, Items<u32> payload, Items<Address> addresses = {});
  const PackageFormat& GetFormat(FirmwarePackage package) const {
    return version_.packages[package];
  }

  // Runs operations, and takes back what they wrote when one fails.
  template <typename... Operations>
  Result WriteTogether(Operations... operations) {
    const Place place = GetPlace();
    Result result = kResultOk;
    (... && ((result = operations()) == kResultOk));
    if (result != kResultOk) ReturnTo(place);
    return result;
  }

  const FirmwareVersion& version_;

 private:
  static constexpr u32 kNone = ~0u;

  Result CloseFrame(u32& start, u32 lengthWord);

  u32 words_[kCapacity / 4] = {};
  u32 size_ = 0;
  ResourceReference references_[kMaxReferences];
  u32 referenceCount_ = 0;
  u32 taskStart_ = kNone, submissionStart_ = kNone;  // bytes
};

}  // namespace roz
