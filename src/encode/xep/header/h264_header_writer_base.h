#pragma once

#include "encode/xep/header/context_buffer.h"
#include "encode/xep/header/h264_syntax_writers.h"
#include "encode/xep/pipeline/encode_stage.h"
#include "encode/xep/pipeline/xep_h264_picture_request.h"

namespace roz {

class XepFirmwareInterface;
class XepGenerationFactory;

// Decides what kind of picture each one becomes and to which it refers, and writes all that stands
// before its data. The two stages differ in what they do with that: one codes frames, the other
// fields. Both keep the decoded pictures in a buffer of the encoder's.
//
// A picture that a later stage refuses leaves no trace: the next one takes its place.
class H264HeaderWriterBase : public EncodeStage {
 public:
  // Once; `usesMotionAreas` if the device has any.
  virtual Result Initialize(VideoDevice* device, const H264HeaderParameters& parameters,
                            bool usesMotionAreas) = 0;

  Result Process(VideoDevice* device, PictureRequest* request) override;
  void Release(VideoDevice* device) override;

 protected:
  // What an application asks a picture to be.
  enum TypeRequest : u32 {
    kRequestIdr = 1,
    kRequestIntra = 2,
    kRequestType4 = 4,
    kRequestType5 = 5
  };
  u32 GetCodingType(u32 typeRequest) const;

  explicit H264HeaderWriterBase(XepGenerationFactory& generation) : generation_(generation) {}

  // Only an IDR picture changes that.
  bool LacksReferences() const { return context_.lacksPictures; }

  // Writes the picture's headers into its request and passes that on.
  virtual Result ProcessPicture(VideoDevice* device, XepH264PictureRequest& request) = 0;

  // `statisticsSize` in bytes; they only need room when the device gathers them.
  Result CreateContextBuffer(VideoDevice* device, const H264SequenceBlock& sequence,
                             u32 pictureCount, u32 statisticsSize, bool usesMotionAreas);
  Result WriteContextBuffer(XepFirmwareInterface& packages) const;

  // Of a slice of the request's picture: what the stream and the request say.
  H264SliceHeaderParams GetSliceParams(const XepH264PictureRequest& request) const;

  // Whether a picture comes with the parameter sets. `isRestart`: it could be an IDR picture.
  bool NeedsParameterSets(const XepH264PictureRequest& request, u32 pictureCount,
                          bool isRestart) const;

  XepGenerationFactory& generation_;
  H264SequenceBlock sequence_;
  bool insertsAud_ = true;

 private:
  ContextBuffer context_;
};

// The macroblocks of a picture: whole ones, and those of one with a quarter of its width and
// height.
struct H264BlockCounts {
  explicit H264BlockCounts(const H264SequenceBlock& sequence);
  u32 full, small;
};

}  // namespace roz
