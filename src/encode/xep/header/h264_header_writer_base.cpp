#include "encode/xep/header/h264_header_writer_base.h"

#include <iterator>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/pipeline/encode_resource_list.h"
#include "encode/xep/session/xep_generation_factory.h"
#include "platform/rounding.h"

namespace roz {

namespace {

constexpr u32 kAlignment = 256;

constexpr u32 CountBlocks(u32 width, u32 height) {
  return DivideUp(width, 16) * DivideUp(height, 16);
}

}  // namespace

H264BlockCounts::H264BlockCounts(const H264SequenceBlock& sequence)
    : full(CountBlocks(sequence.codedWidth, sequence.codedHeight)),
      small(CountBlocks(sequence.codedWidth / 4, sequence.codedHeight / 4)) {}

Result H264HeaderWriterBase::Process(VideoDevice* device, PictureRequest* request) {
  if (request->kind != RequestKind::Picture) return EncodeStage::Process(device, request);
  auto& picture = static_cast<XepH264PictureRequest&>(*request);
  if (picture.blocks & kBlockPictureA) insertsAud_ = picture.pictureA.insertAud;
  EncodeResourceEntry** const input = picture.GetInputEntry();
  if (input == nullptr || *input == nullptr) return kResultInvalid;

  Result result = context_.Admit(device, (*input)->resource);
  if (context_.lacksPictures) picture.control.typeRequest = kRequestIdr;
  if (result == kResultOk) result = ProcessPicture(device, picture);
  if (result == kResultOk && picture.isIdr) context_.lacksPictures = false;
  return result;
}

void H264HeaderWriterBase::Release(VideoDevice* device) {
  EncodeStage::Release(device);
  context_.Release(device);
}

u32 H264HeaderWriterBase::GetCodingType(u32 typeRequest) const {
  if (LacksReferences()) return 0;
  switch (typeRequest) {
    case kRequestIntra:
      return 0;
    case kRequestType4:
    case kRequestType5:
      return 2;
    default:
      return 1;
  }
}

Result H264HeaderWriterBase::CreateContextBuffer(VideoDevice* device,
                                                 const H264SequenceBlock& sequence,
                                                 u32 pictureCount, u32 statisticsSize,
                                                 bool usesMotionAreas) {
  const XepEncodeOptions& options = *device->xepEncodeOptions;
  const u32 lumaSize = RoundUp(sequence.codedHeight * sequence.lumaPitch, kAlignment);
  const u32 chromaSize = RoundUp(lumaSize / 2, kAlignment);
  const bool hasStatistics = sequence.statisticsMode != 0 && options.pictureStatistics;
  const bool hasSecondSet = sequence.secondPictureMode != 0 || hasStatistics;

  if (hasStatistics) context_.Reserve(RoundUp(statisticsSize, kAlignment));
  context_.ReservePictures(pictureCount, sequence.lumaPitch, lumaSize, chromaSize, hasSecondSet);
  if (hasSecondSet) {
    for (u32& area : context_.layout.areas) area = context_.Reserve(lumaSize);
  }
  if (usesMotionAreas && options.largePictureStatistics) {
    for (u32& area : context_.layout.motionAreas) {
      area = context_.Reserve(generation_.outputSlotSize);
    }
  }
  return context_.Create(device, generation_);
}

Result H264HeaderWriterBase::WriteContextBuffer(XepFirmwareInterface& packages) const {
  return packages.WriteContextLayout(context_.resource, context_.layout);
}

H264SliceHeaderParams H264HeaderWriterBase::GetSliceParams(
    const XepH264PictureRequest& request) const {
  return {.codingType = request.codingType,
          .field = request.control.field,
          .isIdr = request.isIdr,
          .hasPictureOrderCount = sequence_.picOrderCountType == 0,
          .log2MaxPocLsbMinus4 = ComputeLog2MaxPocLsbMinus4(sequence_.bPictureCount),
          .pictureOrderCount = request.place.pictureOrderCount,
          .cabac = sequence_.cabac,
          .cabacInitMode = sequence_.cabacInitMode,
          .deblockingDisabled = sequence_.deblockingDisabled,
          .deblockingOffsetA = sequence_.deblockingOffsetA,
          .deblockingOffsetB = sequence_.deblockingOffsetB};
}

bool H264HeaderWriterBase::NeedsParameterSets(const XepH264PictureRequest& request,
                                              u32 pictureCount, bool isRestart) const {
  enum RepeatMode : u32 { kAtRestarts = 1, kAtIdrPictures = 2 };
  return pictureCount == 0 || request.control.forceHeaders ||
         (sequence_.headerRepeatMode == kAtRestarts && isRestart) ||
         (sequence_.headerRepeatMode == kAtIdrPictures && request.isIdr);
}

}  // namespace roz
