#pragma once

#include "encode/xep/header/context_buffer.h"
#include "encode/xep/header/hevc_picture_order.h"
#include "encode/xep/pipeline/encode_stage.h"

namespace roz {

class PictureRequest;
class XepGenerationFactory;
class XepHevcEncodeTask;

// Decides what kind of picture each one becomes and to which it refers, and writes all that stands
// before its data. The decoded pictures lie in a buffer of the stage's.
//
// A picture that a later stage refuses leaves no trace: the next one takes its place.
class HevcHeaderWriter : public EncodeStage {
 public:
  explicit HevcHeaderWriter(XepGenerationFactory& generation) : generation_(generation) {}

  Result WriteParameterSets(VideoDevice* device, const HevcHeaderParameters& parameters);  // once

  Result Process(VideoDevice* device, PictureRequest* request) override;
  void Release(VideoDevice* device) override;

 private:
  // Codes of the firmware interface.
  enum HeaderKind : u32 { kAud, kVps, kSps, kPps, kMasteringDisplay = 5, kLightLevel = 6 };

  struct Header {
    u32 words[256] = {};
    u32 size = 0;  // bytes
    bool operator==(const Header&) const = default;
  };

  // Metadata that goes out with a picture to come.
  struct Metadata {
    enum Mode : u32 { kNone, kNextPicture, kNextIdr };

    // It belongs to the lowest layer, too.
    bool IsDue(const HevcSliceParameters& slice) const {
      return slice.temporalId == 0 &&
             (mode == kNextPicture || (mode == kNextIdr && slice.nalKind == HevcNalKind::Idr));
    }

    Header header;
    u32 mode = kNone;
  };

  template <typename Write>
  void Fill(Header& header, Write write) const;
  Result Add(XepHevcEncodeTask& task, HeaderKind kind, const Header& header) const;

  Result CreateContextBuffer(VideoDevice* device);
  void TakeMetadata(const HevcHdrMetadataBlock& metadata);
  Result ProcessPicture(VideoDevice* device, XepHevcEncodeTask& task);
  Result WriteHeaders(XepHevcEncodeTask& task, const HevcPicturePlan& plan,
                      const Header& pps) const;
  Result WriteSlices(XepHevcEncodeTask& task, const HevcPicturePlan& plan) const;

  XepGenerationFactory& generation_;
  HevcSequenceBlock sequence_;
  bool insertsAud_ = true;
  bool takesHeaders_ = false;   // the firmware; else they go out before its data
  bool takesMetadata_ = false;  // the same for the messages that carry them

  Header vps_, sps_, pps_;
  Header mapPps_;           // for pictures with QP maps
  bool knowsMaps_ = false;  // decoders have it, or the other one says the same
  Metadata masteringDisplay_, lightLevel_;
  HevcPictureOrder order_;
  ContextBuffer context_;
};

}  // namespace roz
