#include "encode/xep/header/h264_syntax_writers.h"
#include "encode/xep/header/vui_description.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace roz {

namespace {

// nal_ref_idc and nal_unit_type
enum NalHeader : u8 {
  kNalPicture = 0x01,
  kNalReferencePicture = 0x41,
  kNalIdrPicture = 0x65,
  kNalSps = 0x67,
  kNalPps = 0x68,
  kNalAud = 0x09,
  kNalPrefix = 0x0E
};

void BeginUnit(RbspBitWriter& bits, u32 nalHeader) {
  bits.PutBits(1, 32);  // start code
  bits.PutBits(nalHeader, 8);
  bits.EnableEmulationPrevention();
}

void PutTrailingBits(RbspBitWriter& bits) {
  bits.PutBits(1, 1);
  bits.AlignToByte();
}

u32 EndUnit(RbspBitWriter& bits) { return (bits.Flush() + 7) / 8; }

bool HasChromaFormat(u32 profile) {
  static constexpr u8 kProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138};
  return std::ranges::find(kProfiles, profile) != std::end(kProfiles);
}

void PutVui(RbspBitWriter& bits, const H264SequenceBlock& sequence) {
  PutVuiDescription(bits, sequence.aspectRatio, sequence.overscan, sequence.videoSignal,
                    sequence.chromaLocation);

  const H264VuiTiming& timing = sequence.timing;
  bits.PutBits(timing.isPresent, 1);
  if (timing.isPresent) {
    bits.PutBits(timing.unitsInTick, 32);
    bits.PutBits(timing.timeScale, 32);
    bits.PutBits(timing.isFixedFrameRate, 1);
  }

  bits.PutBits(0, 3);  // HRD parameters of both kinds, pic_struct

  bits.PutBits(1, 1);  // bitstream_restriction_flag
  bits.PutBits(1, 1);  // motion_vectors_over_pic_boundaries_flag
  bits.PutUe(0);       // max_bytes_per_pic_denom
  bits.PutUe(0);       // max_bits_per_mb_denom
  bits.PutUe(16);      // log2_max_mv_length_horizontal
  bits.PutUe(16);      // log2_max_mv_length_vertical
  bits.PutUe(0);       // max_num_reorder_frames
  bits.PutUe(sequence.referenceFrameCount);
}

void PutReferenceListChange(RbspBitWriter& bits, const H264SliceHeaderParams& params) {
  enum Operation : u32 { kShortTermBefore = 0, kLongTerm = 2, kEnd = 3 };
  const bool changes = params.refersToLongTerm || params.reorderingDistance != 0;
  bits.PutBits(changes, 1);
  if (!changes) return;
  bits.PutUe(params.refersToLongTerm ? kLongTerm : kShortTermBefore);
  bits.PutUe(params.refersToLongTerm ? params.longTermPictureNumber : params.reorderingDistance);
  bits.PutUe(kEnd);
}

void PutReferenceMarking(RbspBitWriter& bits, const H264SliceHeaderParams& params) {
  enum Operation : u32 { kEnd = 0, kReleaseShortTerm = 1, kSetIndexLimit = 4, kBecomeLongTerm = 6 };
  if (params.isIdr) {
    bits.PutBits(0, 1);  // no_output_of_prior_pics_flag
    bits.PutBits(params.becomesLongTerm, 1);
    return;
  }
  const bool changes = params.releaseDistance >= 0 || params.becomesLongTerm;
  bits.PutBits(changes, 1);
  if (!changes) return;
  if (params.releaseDistance >= 0) {
    bits.PutUe(kReleaseShortTerm);
    bits.PutUe(u32(params.releaseDistance));
  }
  if (params.becomesLongTerm) {
    if (params.longTermIndexLimit > 0) {
      bits.PutUe(kSetIndexLimit);
      bits.PutUe(params.longTermIndexLimit);
    }
    bits.PutUe(kBecomeLongTerm);
    bits.PutUe(params.longTermIndex);
  }
  bits.PutUe(kEnd);
}

// From the slice's type to what precedes its quantiser.
void PutSliceStart(RbspBitWriter& bits, const H264SliceHeaderParams& params) {
  const bool isPredicted = params.codingType != 0;
  bits.PutUe(isPredicted ? 5 : 7);  // all slices of the picture are P or I
  bits.PutUe(0);                    // pic_parameter_set_id
  bits.PutBits(params.frameNumber, 4);
  if (params.field != 0) {
    bits.PutBits(1, 1);
    bits.PutBits(params.field == 2, 1);
  }
  if (params.isIdr) bits.PutUe(params.idrPictureId);
  if (params.hasPictureOrderCount) {
    bits.PutBits(params.pictureOrderCount, params.log2MaxPocLsbMinus4 + 4);
  }
  if (isPredicted) {
    bits.PutBits(0, 1);  // num_ref_idx_active_override_flag
    PutReferenceListChange(bits, params);
  }
  if (params.isIdr || params.isReference) PutReferenceMarking(bits, params);
  if (isPredicted && params.cabac) bits.PutUe(params.cabacInitMode);
}

void PutDeblocking(RbspBitWriter& bits, const H264SliceHeaderParams& params) {
  bits.PutUe(params.deblockingDisabled);
  if (params.deblockingDisabled) return;
  bits.PutSe(params.deblockingOffsetA);
  bits.PutSe(params.deblockingOffsetB);
}

}  // namespace

u32 ComputeLog2MaxPocLsbMinus4(u32 bPictureCount) {
  constexpr u32 kLeastBits = 5;  // the lowest of four layers alone counts in steps of 16
  return std::max(u32(std::bit_width(u64(bPictureCount) * 4 + 7)), kLeastBits) - 4;
}

u32 WriteH264Sps(const H264SequenceBlock& sequence, ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalSps);
  bits.PutBits(sequence.profile, 8);
  bits.PutBits(sequence.constraintFlags, 8);
  bits.PutBits(sequence.level, 8);
  bits.PutUe(0);  // seq_parameter_set_id
  if (HasChromaFormat(sequence.profile)) {
    bits.PutUe(1);       // 4:2:0
    bits.PutUe(0);       // bit_depth_luma_minus8
    bits.PutUe(0);       // bit_depth_chroma_minus8
    bits.PutBits(0, 2);  // no transform bypass, no scaling matrix
  }
  bits.PutUe(0);  // log2_max_frame_num_minus4
  bits.PutUe(sequence.picOrderCountType);
  if (sequence.picOrderCountType == 0) {
    bits.PutUe(ComputeLog2MaxPocLsbMinus4(sequence.bPictureCount));
  }
  bits.PutUe(sequence.referenceFrameCount);
  bits.PutBits(sequence.temporalLayerCount > 1, 1);  // gaps_in_frame_num_value_allowed_flag
  bits.PutUe(sequence.codedWidth / 16 - 1);
  const u32 fields = sequence.isProgressive ? 1 : 2;  // rows and vertical cropping are a field's
  bits.PutUe(sequence.codedHeight / (16 * fields) - 1);
  bits.PutBits(sequence.isProgressive, 1);
  if (!sequence.isProgressive) bits.PutBits(0, 1);  // mb_adaptive_frame_field_flag
  bits.PutBits(1, 1);                               // direct_8x8_inference_flag

  const u32 crop[] = {sequence.cropLeft, sequence.cropRight, sequence.cropTop / fields,
                      sequence.cropBottom / fields};
  const bool isCropped = std::ranges::any_of(crop, [](u32 offset) { return offset != 0; });
  bits.PutBits(isCropped, 1);
  if (isCropped) {
    for (const u32 offset : crop) bits.PutUe(offset);
  }
  bits.PutBits(1, 1);  // vui_parameters_present_flag
  PutVui(bits, sequence);
  PutTrailingBits(bits);
  return EndUnit(bits);
}

u32 WriteH264Pps(const H264SequenceBlock& sequence, ByteSink& sink) {
  constexpr u32 kImplicit = 2;
  const bool weightsImplicitly =
      sequence.bPictureCount != 0 && sequence.weightedBipredMode == kImplicit;

  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalPps);
  bits.PutUe(0);  // pic_parameter_set_id
  bits.PutUe(0);  // seq_parameter_set_id
  bits.PutBits(sequence.cabac, 1);
  bits.PutBits(0, 1);  // bottom_field_pic_order_in_frame_present_flag
  bits.PutUe(0);       // num_slice_groups_minus1
  bits.PutUe(0);       // num_ref_idx_l0_default_active_minus1
  bits.PutUe(0);       // num_ref_idx_l1_default_active_minus1
  bits.PutBits(0, 1);  // weighted_pred_flag
  bits.PutBits(weightsImplicitly ? kImplicit : 0, 2);
  bits.PutSe(0);       // pic_init_qp_minus26
  bits.PutSe(0);       // pic_init_qs_minus26
  bits.PutSe(0);       // chroma_qp_index_offset
  bits.PutBits(1, 1);  // deblocking_filter_control_present_flag
  bits.PutBits(sequence.constrainedIntraPred, 1);
  bits.PutBits(0, 1);  // redundant_pic_cnt_present_flag
  PutTrailingBits(bits);
  return EndUnit(bits);
}

u32 WriteH264Aud(u32 codingType, ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalAud);
  bits.PutBits(codingType != 0, 3);  // primary_pic_type: I, or I and P
  PutTrailingBits(bits);
  return EndUnit(bits);
}

u32 WriteH264PrefixNal(bool isIdr, bool isReference, u32 temporalId, ByteSink& sink) {
  const u32 referenceCode = isIdr ? 3 : isReference ? 2 : 0;
  RbspBitWriter bits(sink);
  BeginUnit(bits, referenceCode << 5 | kNalPrefix);
  bits.PutBits(1, 1);  // svc_extension_flag
  bits.PutBits(isIdr, 1);
  bits.PutBits(0, 6);  // priority_id
  bits.PutBits(1, 1);  // no_inter_layer_pred_flag
  bits.PutBits(0, 3);  // dependency_id
  bits.PutBits(0, 4);  // quality_id
  bits.PutBits(temporalId, 3);
  bits.PutBits(0, 2);  // use_ref_base_pic_flag, discardable_flag
  bits.PutBits(1, 1);  // output_flag
  bits.PutBits(3, 2);  // reserved
  if (referenceCode != 0) {
    bits.PutBits(0, 2);  // store_ref_base_pic_flag, no extension
    PutTrailingBits(bits);
  }
  return EndUnit(bits);
}

SliceHeaderTemplate WriteH264SliceHeader(const H264SliceHeaderParams& params) {
  enum InstructionKind : u32 { kEnd = 0, kCopy = 1, kFirstMacroblock = 2, kQuantizer = 3 };
  SliceHeaderTemplate header;
  WordBufferByteSink sink(header.bits);
  RbspBitWriter bits(sink);
  SliceHeaderTemplate::Instruction* next = header.instructions;
  u32 bitCount = 0;
  const auto endPart = [&](InstructionKind then) {
    const u32 before = bitCount;
    bitCount = bits.Flush();
    *next++ = {kCopy, bitCount - before};
    *next++ = {then, 0};
  };

  bits.PutBits(params.isIdr         ? kNalIdrPicture
               : params.isReference ? kNalReferencePicture
                                    : kNalPicture,
               8);
  endPart(kFirstMacroblock);
  PutSliceStart(bits, params);
  endPart(kQuantizer);
  PutDeblocking(bits, params);
  endPart(kEnd);
  return header;
}

}  // namespace roz
