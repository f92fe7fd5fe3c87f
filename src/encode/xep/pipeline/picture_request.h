#pragma once

#include <memory>

#include "core/forward.h"
#include "core/resource/kept_resource.h"
#include "core/root_object.h"
#include "encode/xep/firmware/firmware_records.h"
#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/session/rate_parameters.h"

namespace roz {

class EncodeResourceEntry;
class EncodeStatsLogger;
class PictureRequestPool;
class XepGenerationFactory;

enum class RequestKind : u32 { None, StartStream, EndStream, Picture };

// Groups of parameters that a session derives from its properties. A request carries those that
// have changed. The bits of layers follow that of layer 0.
enum ParameterBlock : u32 {
  kBlockSequence = 0x1,  // never in a request
  kBlockPictureA = 0x2,
  kBlockPictureB = 0x4,
  kBlockLayerRate = 0x8,
  kBlockLayerQp = 0x80,
  kBlockPictureControl = 0x800,
  kBlockAuxiliary = 0x1000
};

// A piece of what a request gives the application: headers, encoded data, trailing bytes. The bytes
// stay until the next piece is asked for.
struct XepFeedbackRecord {
  enum Segment : u32 { kHeader = 0, kData = 1, kTrailer = 100 };

  u32 taskId = 0;
  const u8* data = nullptr;  // null: a piece without bytes
  u32 size = 0;
  bool isFirst = false, isLast = false;
  u32 segment = kHeader;

  bool hasAuxiliary = false;
  u32 auxiliary[2] = {};

  i32 longTermIndex = -1;  // that the picture was given
  u32 longTermMask = 0;    // that it refers to
  u32 pictureKind = 0;     // H.264: 0 IDR, 1 other intra, 2 predicted; HEVC: 0 intra, 1 predicted
  u32 nalKind = 0;         // HEVC only
};

// One thing that an encoder is asked to do: start a stream, encode a picture, end the stream. It
// goes down the chain of stages, each of which adds its packages, and comes back with the output.
// A request that any stage refuses is recycled, whatever was added to it.
class PictureRequest : public RootObject {
 public:
  enum class Output { Ready, Done, NotYet };

  PictureRequest(XepGenerationFactory& generation, PictureRequestPool& home);
  ~PictureRequest() override;

  virtual Result Prepare(u32 id, RequestKind requestKind);  // for a new use
  virtual Result CloseTask(VideoDevice* device);            // all stages have added their part

  // A request may have to wait, and the application destroy what it is for. Closed again, it asks
  // for nothing that has gone; only the picture to encode must be there.
  bool HasLostResources();
  Result CloseAgain(VideoDevice* device);

  virtual Output NextOutput(VideoDevice* device, XepFeedbackRecord& record);
  virtual void Release(VideoDevice* device);  // what it holds of the application
  void Recycle(VideoDevice* device);          // back to its pool, released

  // Where the picture to encode stands; null: the request has no picture.
  virtual EncodeResourceEntry** GetInputEntry() { return nullptr; }

  Result AppendHeader(const void* bytes, u32 count);  // kResultInvalid: there is no room

  u32 taskId = 0;
  RequestKind kind = RequestKind::None;

  // From the session. A block holds only while its bit is set.
  u32 blocks = 0;
  RateControlBlock pictureB;
  LayerRateBlock layerRates[4];
  LayerQpBlock layerQps[4];
  u32 auxiliaryMode = 0;

  // From the header stage.
  u32 codingType = 0;  // 0 intra, 1 and 2 predicted
  u32 temporalId = 0;

  std::unique_ptr<EncodeStatsLogger> output;
  std::unique_ptr<XepFirmwareInterface> packages;

 protected:
  static constexpr u32 kAreaSize = 1024;

  // Says of encoded data what picture it belongs to. False: nothing for the application.
  virtual bool DescribeData(XepFeedbackRecord&) const { return true; }
  virtual void DescribeReferences(XepFeedbackRecord&) const {}  // also of headers

  // The last packages of a picture, from the codec's picture control block and what the header
  // stage said of its references.
  template <typename ControlBlock>
  Result WritePicture(VideoDevice* device, const ControlBlock& control, InputPictureRecord record) {
    return WritePicture(
        device,
        {control.targetPicture, control.secondInput, control.readBuffer, control.qpMap,
         control.qpMapMode, control.targetBuffer, control.usesTargetBuffer != 0},
        record);
  }

  XepGenerationFactory& generation_;
  PictureRequestPool& home_;
  u8 header_[kAreaSize] = {}, trailer_[kAreaSize] = {};
  u32 headerSize_ = 0, trailerSize_ = 0;

 private:
  struct Buffers {
    KeptResource targetPicture, secondInput, readBuffer;
    KeptResource qpMap;
    u32 qpMapMode = 0;
    KeptResource targetBuffer;
    bool usesTargetBuffer = false;
  };

  Result WritePicture(VideoDevice* device, const Buffers& buffers,
                      const InputPictureRecord& record);
  Result WritePicture(VideoDevice* device);
  void DescribeArea(const u8* bytes, u32 size, XepFeedbackRecord& record) const;

  Buffers buffers_;
  InputPictureRecord record_;
  XepFirmwareInterface::Place picturePlace_;  // of their packages

  bool isHeaderDelivered_ = false, isTrailerDelivered_ = false;
};

u32 GetPictureDataSize(VideoResource& picture);  // the bytes of its rows

}  // namespace roz
