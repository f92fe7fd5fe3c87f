#include "encode/xep/legacy/legacy_hevc_header_writer.h"

#include <cstring>

#include "encode/xep/legacy/legacy_hevc_task.h"
#include "gpu/byte_buffer.h"

namespace roz {
namespace {

constexpr u32 kHeaderBytes = 1024;  // at most

}  // namespace

u32 WriteLegacyHevcHeader(LegacyHevcHeader header, const HevcHeaderParameters& parameters,
                          ByteSink& sink) {
  const HevcSequenceBlock& sequence = parameters.sequence;
  const HevcReferenceStructure& structure =
      GetLegacyHevcReferenceStructure(sequence.temporalLayerCount);
  switch (header) {
    case LegacyHevcHeader::Vps:
      return WriteHevcVps(sequence, structure, sink);
    case LegacyHevcHeader::Sps:
      return WriteHevcSps(sequence, structure, sink);
    case LegacyHevcHeader::Pps:  // only rate control changes quantisers within a picture
      return WriteHevcPps(sequence, {.method = parameters.pictureB.method}, false, sink);
  }
  return 0;
}

Result LegacyHevcHeaderWriter::WriteParameterSets(VideoDevice* device,
                                                  const HevcHeaderParameters& parameters) {
  if (device == nullptr) return kResultFailed;
  parameters_ = parameters;

  // The refreshed parts always overlap, as if the deblocking filter were on.
  HevcSequenceBlock sequence = parameters.sequence;
  sequence.deblockingDisabled = false;
  const Result result =
      order_.Initialize(sequence, parameters.pictureA.layersInUse,
                        GetLegacyHevcReferenceStructure(parameters.sequence.temporalLayerCount));
  return result == kResultOk ? CreateContextBuffer(device) : result;
}

Result LegacyHevcHeaderWriter::CreateContextBuffer(VideoDevice* device) {
  const HevcSequenceBlock& sequence = parameters_.sequence;
  const u64 lumaSize = u64(sequence.lumaPitch) * sequence.codedHeight;
  const u64 chromaSize = (lumaSize / 2 + 255) & ~u64(255);
  hasSecondSet_ = sequence.secondPictureMode != 0;
  context_.ReservePictures(order_.GetSlotCount(), sequence.lumaPitch, lumaSize, chromaSize,
                           hasSecondSet_);
  if (hasSecondSet_) extra_ = {context_.Reserve(lumaSize), context_.Reserve(chromaSize)};
  return CreateLegacyHevcBuffer(device, context_.GetSize(), 6, 0, &context_.resource);
}

Result LegacyHevcHeaderWriter::Process(VideoDevice* device, LegacyHevcTask& task) {
  if (task.lostId != 0 && task.lostId == lastTask_) order_ = lastOrder_;
  if (task.blocks & kBlockPictureA) order_.RequestLayers(task.layersInUse);
  if (!(task.blocks & kBlockPictureControl)) return kResultInvalid;
  Result result = context_.Admit(device, task.inputPicture);
  if (result != kResultOk) return result;

  // A picture that should begin the stream anew is intra even where the pattern forbids an IDR.
  enum TypeRequest : u32 { kIdr = 1, kIntra = 2 };
  if (context_.lacksPictures) order_.RequestIdrAtOnce();
  HevcPictureOrder order = order_;
  HevcPictureControlBlock request = task.control;
  if (request.typeRequest == kIdr || context_.lacksPictures) {
    order.RequestIdr();
    request.typeRequest = kIntra;
  }
  HevcPicturePlan plan;
  result = order.Add(request, plan);
  if (result != kResultOk) return result;

  task.codingType = plan.slice.codingType;
  task.temporalId = plan.slice.temporalId;
  task.longTermIndex = plan.longTermIndex;
  task.usedLongTermIndex = plan.usedLongTermIndex;
  Place(task, plan);
  WriteHeaders(task, plan);
  result = WriteSlices(task, plan);
  if (result != kResultOk) return result;

  lastOrder_ = order_;
  lastTask_ = task.id;
  order_ = order;
  context_.lacksPictures = false;
  return kResultOk;
}

void LegacyHevcHeaderWriter::Place(LegacyHevcTask& task, const HevcPicturePlan& plan) const {
  const ContextLayout& layout = context_.layout;
  task.places = {};
  task.places.own = layout.slots[plan.slot];
  if (plan.referenceSlot >= 0) task.places.reference = layout.slots[plan.referenceSlot];
  if (!hasSecondSet_) return;
  task.places.secondOwn = layout.secondSlots[plan.slot];
  if (plan.referenceSlot >= 0) task.places.secondReference = layout.secondSlots[plan.referenceSlot];
  task.places.extra = extra_;
}

void LegacyHevcHeaderWriter::WriteHeaders(LegacyHevcTask& task, const HevcPicturePlan& plan) const {
  u8 bytes[kHeaderBytes];
  ByteBufferByteSink aud(bytes);
  task.AppendHeader({bytes, WriteHevcAud(task.codingType, task.temporalId, aud)});
  if (!plan.bringsHeaders) return;
  for (const auto header : {LegacyHevcHeader::Vps, LegacyHevcHeader::Sps, LegacyHevcHeader::Pps}) {
    ByteBufferByteSink sink(bytes);
    task.AppendHeader({bytes, WriteLegacyHevcHeader(header, parameters_, sink)});
  }
}

Result LegacyHevcHeaderWriter::WriteSlices(LegacyHevcTask& task,
                                           const HevcPicturePlan& plan) const {
  HevcSliceParameters slice = plan.slice;
  slice.cabacInit = task.control.cabacInitMode;
  slice.maxMergeCandidates = task.control.maxMergeCandidates;
  slice.loopFilterAcrossSlices = parameters_.sequence.loopFilterAcrossSlices;
  slice.deblockingDisabled = parameters_.sequence.deblockingDisabled;
  HevcSliceHeaderTemplate header;
  const Result result = WriteHevcSliceHeader(slice, header);
  if (result != kResultOk) return result;

  u32 words[sizeof(header) / 4];
  std::memcpy(words, &header, sizeof(header));
  task.Append(kPacketSliceHeader, words);
  task.Append(kPacketSliceControl, {plan.refresh.mode, plan.refresh.start, plan.refresh.count});
  task.Append(kPacketDecodedPictures, {}, {{2, GetBufferSurface(context_.resource)}});
  return kResultOk;
}

}  // namespace roz
