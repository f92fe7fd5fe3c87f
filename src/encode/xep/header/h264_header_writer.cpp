#include "encode/xep/header/h264_header_writer.h"

#include "core/log/trace_logger.h"
#include "encode/xep/firmware/xep_firmware_interface.h"

namespace roz {

Result H264HeaderWriter::Initialize(VideoDevice* device, const H264HeaderParameters& parameters,
                                    bool usesMotionAreas) {
  sequence_ = parameters.sequence;
  insertsAud_ = parameters.pictureA.insertAud;
  if (sequence_.referenceFrameCount * 2 < kSlotCount) ROZ_LOG(kLogXepEncode);

  const H264BlockCounts blocks(sequence_);
  const u32 statisticsSize = 4 * (blocks.full + 4 * blocks.small);
  return CreateContextBuffer(device, sequence_, kSlotCount, statisticsSize, usesMotionAreas);
}

Result H264HeaderWriter::ProcessPicture(VideoDevice* device, XepH264PictureRequest& request) {
  if (request.control.field == 0) return kResultInvalid;
  State state = state_;
  PlanField(state, request);

  Result result = WriteHeaders(state, request);
  if (result == kResultOk) result = EncodeStage::Process(device, &request);
  if (result != kResultOk) return result;

  state.idrPictureId = request.isIdr ? state.idrPictureId + 1 : 0;
  state.slot = (state.slot + 1) % kSlotCount;
  ++state.fieldCount;
  ++state.pictureCount;
  state_ = state;
  return kResultOk;
}

void H264HeaderWriter::PlanField(State& state, XepH264PictureRequest& request) const {
  const H264PictureControlBlock& control = request.control;
  const bool isPeriodOver =
      sequence_.idrTimeBased != 0
          ? control.timestamp - state.lastIdrTime >= sequence_.idrPeriodTime
          : sequence_.idrPeriod != 0 && state.fieldCount / 2 >= sequence_.idrPeriod;
  if (isPeriodOver || control.typeRequest == kRequestIdr) state.isIdrRequested = true;

  const bool isFirstField = state.fieldCount % 2 == 0;
  request.isIdr = state.isIdrRequested && isFirstField;
  request.codingType = request.isIdr ? 0 : GetCodingType(control.typeRequest);
  if (request.isIdr) {
    state.isIdrRequested = false;
    state.slot = state.fieldCount = 0;
    state.lastIdrTime = control.timestamp;
  }

  Slot& slot = state.slots[state.slot];
  slot = {.codingType = request.codingType,
          .field = control.field,
          .isIdr = request.isIdr,
          .pictureOrderCount = state.fieldCount};
  request.place.ownSlot = i32(state.slot);
  request.place.pictureOrderCount = slot.pictureOrderCount;
  request.longTermMask = 0xFFFF;
  if (request.codingType == 0) return;

  const Slot* const reference = FindReference(state);
  if (reference == nullptr) {
    slot.codingType = request.codingType = 0;
    return;
  }
  request.place.referenceSlot = i32(reference - state.slots);
  request.place.references[0] = {.codingType = reference->codingType,
                                 .field = reference->field,
                                 .pictureOrderCount = reference->pictureOrderCount};
}

const H264HeaderWriter::Slot* H264HeaderWriter::FindReference(const State& state) {
  const Slot& field = state.slots[state.slot];
  for (u32 distance = 1; distance < kSlotCount; ++distance) {
    const Slot& earlier = state.slots[(state.slot + kSlotCount - distance) % kSlotCount];
    if (earlier.isIdr || earlier.field == field.field) return &earlier;
  }
  ROZ_LOG(kLogXepEncode);
  return nullptr;
}

Result H264HeaderWriter::WriteHeaders(State& state, XepH264PictureRequest& request) const {
  const auto append = [&](auto write) {
    u8 bytes[256];
    ByteBufferByteSink sink(bytes);
    const u32 count = write(sink);
    return request.AppendHeader(bytes, count);
  };
  Result result = kResultOk;
  if (insertsAud_) {
    result = append([&](ByteSink& sink) { return WriteH264Aud(request.codingType, sink); });
  }
  const bool areDue =
      state.areHeadersDue || NeedsParameterSets(request, state.pictureCount, request.isIdr);
  state.areHeadersDue = areDue && state.isIdrRequested;
  if (areDue && !state.areHeadersDue) {
    if (result == kResultOk) {
      result = append([&](ByteSink& sink) { return WriteH264Sps(sequence_, sink); });
    }
    if (result == kResultOk) {
      result = append([&](ByteSink& sink) { return WriteH264Pps(sequence_, sink); });
    }
  }
  if (result != kResultOk) return result;

  H264SliceHeaderParams params = GetSliceParams(request);
  params.isReference = true;
  params.frameNumber = state.fieldCount / 2;
  params.idrPictureId = state.idrPictureId;
  result = request.packages->WriteSliceHeaderTemplate(WriteH264SliceHeader(params));
  return result == kResultOk ? WriteContextBuffer(*request.packages) : result;
}

}  // namespace roz
