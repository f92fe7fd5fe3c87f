#include "encode/xep/header/hevc_syntax_writers.h"

#include <bit>
#include <iterator>

#include "core/log/trace_logger.h"
#include "encode/xep/header/vui_description.h"
#include "platform/rounding.h"

namespace roz {
namespace {

enum NalType : u32 {
  kNalTrailN = 0,
  kNalTrailR = 1,
  kNalTsaN = 2,
  kNalTsaR = 3,
  kNalFirstIrap = 16,
  kNalIdrNLp = 20,
  kNalCra = 21,
  kNalVps = 32,
  kNalSps = 33,
  kNalPps = 34,
  kNalAud = 35,
  kNalPrefixSei = 39
};

void PutNalHeader(RbspBitWriter& bits, u32 type, u32 temporalId) {
  bits.PutBits(type << 9 | (temporalId + 1), 16);
}

void BeginUnit(RbspBitWriter& bits, NalType type) {
  bits.PutBits(1, 32);  // start code
  PutNalHeader(bits, type, 0);
  bits.EnableEmulationPrevention();
}

u32 EndUnit(RbspBitWriter& bits) {
  bits.PutBits(1, 1);  // rbsp_stop_one_bit
  bits.AlignToByte();
  return bits.Flush() / 8;
}

bool IsMain10(const HevcSequenceBlock& sequence) { return sequence.tableParams.highBitDepth == 1; }

void PutProfileTierLevel(RbspBitWriter& bits, const HevcSequenceBlock& sequence) {
  const bool isMain10 = IsMain10(sequence);
  bits.PutBits(0, 2);  // general_profile_space
  bits.PutBits(sequence.tier, 1);
  bits.PutBits(isMain10 ? 2 : 1, 5);
  bits.PutBits(isMain10 ? 0x20000000 : 0x60000000, 32);  // compatible profiles
  bits.PutBits(0xB0000000, 32);                          // progressive, not packed, frames only
  bits.PutBits(0, 16);
  bits.PutBits(sequence.level, 8);

  const u32 subLayers = sequence.temporalLayerCount - 1;
  if (subLayers > 0) bits.PutBits(0, 16);  // 8 pairs: no profiles and levels of their own
}

// What VPS and SPS say of the decoder's picture buffer.
void PutOrderingInfo(RbspBitWriter& bits, const HevcSequenceBlock& sequence,
                     const HevcReferenceStructure& structure) {
  bits.PutBits(0, 1);  // the same for all layers
  bits.PutUe(structure.extraPictures + sequence.longTermRefCount);
  bits.PutUe(0);  // max_num_reorder_pics
  bits.PutUe(0);  // max_latency_increase_plus1
}

void PutReferenceSets(RbspBitWriter& bits, std::span<const HevcReferenceSet> sets) {
  bits.PutUe(u32(sets.size()));
  for (const HevcReferenceSet& set : sets) {
    if (&set != &sets.front()) bits.PutBits(0, 1);  // inter_ref_pic_set_prediction_flag
    bits.PutUe(set.count);
    bits.PutUe(0);  // num_positive_pics
    for (u32 i = 0; i < set.count; ++i) {
      bits.PutUe(set.entries[i].distance - 1);
      bits.PutBits(set.entries[i].isUsed, 1);
    }
  }
}

void PutVui(RbspBitWriter& bits, const HevcSequenceBlock& sequence) {
  PutVuiDescription(bits, sequence.aspectRatio, sequence.overscan, sequence.videoSignal,
                    sequence.chromaLocation);

  bits.PutBits(0, 3);  // neutral chroma, field_seq_flag, frame_field_info_present_flag

  const HevcVuiWindow& window = sequence.displayWindow;
  bits.PutBits(window.isPresent, 1);
  if (window.isPresent) {
    for (const u32 offset : {window.left, window.right, window.top, window.bottom}) {
      bits.PutUe(offset);
    }
  }

  const HevcVuiTiming& timing = sequence.timing;
  bits.PutBits(timing.isPresent, 1);
  if (timing.isPresent) {
    bits.PutBits(timing.unitsInTick, 32);
    bits.PutBits(timing.timeScale, 32);
    bits.PutBits(timing.isPocProportional != 0, 1);
    if (timing.isPocProportional != 0) bits.PutUe(timing.ticksPerPocMinus1);
    bits.PutBits(0, 1);  // vui_hrd_parameters_present_flag
  }
  bits.PutBits(0, 1);  // bitstream_restriction_flag
}

bool HasVui(const HevcSequenceBlock& sequence) {
  return sequence.aspectRatio.isPresent || sequence.chromaLocation.isPresent ||
         sequence.displayWindow.isPresent || sequence.overscan.isPresent ||
         sequence.timing.isPresent || sequence.videoSignal.isPresent;
}

// --- Slices

enum Instruction : u32 {
  kEnd = 0,
  kIndependentPart = 1,  // what only independent slice segments carry
  kCopy = 2,
  kFirstSliceFlag = 3,
  kSliceAddress = 4,
  kQpDelta = 5,
  kSaoFlags = 6,
  kLoopFilterFlag = 7
};

u32 GetNalType(HevcNalKind kind) {
  static constexpr u32 kTypes[] = {kNalIdrNLp, kNalCra, kNalTsaN, kNalTsaR, kNalTrailN, kNalTrailR};
  return u32(kind) < std::size(kTypes) ? kTypes[u32(kind)] : kNalTrailN;
}

// Lets whoever filled the sink know that something is missing.
class CheckedSink : public WordBufferByteSink {
 public:
  using WordBufferByteSink::WordBufferByteSink;

  Result PutByte(u8 byte) override {
    const Result result = WordBufferByteSink::PutByte(byte);
    isComplete = isComplete && result == kResultOk;
    return result;
  }

  bool isComplete = true;
};

// Prepared bits, between them the instructions for what the firmware adds.
class SliceTemplateWriter {
 public:
  explicit SliceTemplateWriter(HevcSliceHeaderTemplate& header)
      : sink_(header.bits), next_(header.instructions) {}

  RbspBitWriter& Bits() { return bits_; }

  // Ends the current run of bits.
  void Add(Instruction instruction) {
    const u32 total = bits_.Flush();
    *next_++ = {kCopy, total - copied_};
    copied_ = total;
    *next_++ = {instruction, 0};
  }
  void AddAnother(Instruction instruction) { *next_++ = {instruction, 0}; }

  bool IsComplete() const { return sink_.isComplete; }

 private:
  CheckedSink sink_;
  RbspBitWriter bits_{sink_};
  SliceHeaderTemplate::Instruction* next_;
  u32 copied_ = 0;
};

void PutReferences(RbspBitWriter& bits, const HevcSliceParameters& params) {
  bits.PutBits(params.pocLsb, params.pocLsbBits);

  const bool isInSps = params.set >= 0;
  bits.PutBits(isInSps, 1);
  if (isInSps) {
    if (params.setCount > 1) bits.PutBits(u32(params.set), std::bit_width(params.setCount - 1));
  } else {
    if (params.setCount != 0) bits.PutBits(0, 1);  // inter_ref_pic_set_prediction_flag
    bits.PutUe(0);                                 // num_negative_pics
    bits.PutUe(0);                                 // num_positive_pics
  }

  if (!params.hasLongTerm) return;
  bits.PutUe(params.longTermCount);
  for (const auto& entry : std::span(params.longTerm, params.longTermCount)) {
    bits.PutBits(entry.pocLsb, params.pocLsbBits);
    bits.PutBits(entry.isUsed, 1);
    bits.PutBits(entry.hasMsbCycle, 1);
    if (entry.hasMsbCycle) bits.PutUe(entry.msbCycle);
  }
}

}  // namespace

u32 WriteHevcVps(const HevcSequenceBlock& sequence, const HevcReferenceStructure& structure,
                 ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalVps);
  bits.PutBits(0, 4);  // vps_video_parameter_set_id
  bits.PutBits(3, 2);  // the base layer is here
  bits.PutBits(0, 6);  // vps_max_layers_minus1
  bits.PutBits(sequence.temporalLayerCount - 1, 3);
  bits.PutBits(1, 1);  // vps_temporal_id_nesting_flag
  bits.PutBits(0xFFFF, 16);
  PutProfileTierLevel(bits, sequence);
  PutOrderingInfo(bits, sequence, structure);
  bits.PutBits(0, 6);  // vps_max_layer_id
  bits.PutUe(0);       // vps_num_layer_sets_minus1
  bits.PutBits(0, 2);  // no timing, no extension
  return EndUnit(bits);
}

u32 WriteHevcSps(const HevcSequenceBlock& sequence, const HevcReferenceStructure& structure,
                 ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalSps);
  bits.PutBits(0, 4);  // sps_video_parameter_set_id
  bits.PutBits(sequence.temporalLayerCount - 1, 3);
  bits.PutBits(1, 1);  // sps_temporal_id_nesting_flag
  PutProfileTierLevel(bits, sequence);
  bits.PutUe(0);  // sps_seq_parameter_set_id
  bits.PutUe(1);  // 4:2:0

  bits.PutUe(sequence.codedWidth);
  bits.PutUe(sequence.codedHeight);
  const u32 window[] = {sequence.windowLeft, sequence.windowRight, sequence.windowTop,
                        sequence.windowBottom};
  const bool hasWindow = (window[0] | window[1] | window[2] | window[3]) != 0;
  bits.PutBits(hasWindow, 1);
  for (const u32 offset : window) {
    if (hasWindow) bits.PutUe(offset);
  }
  const u32 extraBits = IsMain10(sequence) ? 2 : 0;
  bits.PutUe(extraBits);  // luma
  bits.PutUe(extraBits);  // chroma
  bits.PutUe(structure.pocLsbBits - 4);
  PutOrderingInfo(bits, sequence, structure);

  // Transform blocks go down to half the smallest coding block.
  const u32 log2MinBlock = Log2(sequence.minCodingBlockSize);
  const u32 depth = Log2(sequence.ctbSize) - log2MinBlock;
  bits.PutUe(log2MinBlock - 3);  // coding blocks
  bits.PutUe(depth);
  bits.PutUe(log2MinBlock - 3);  // transform blocks
  bits.PutUe(depth);
  bits.PutUe(depth + 1);  // max_transform_hierarchy_depth_inter
  bits.PutUe(depth + 1);  // max_transform_hierarchy_depth_intra
  bits.PutBits(0, 1);     // scaling_list_enabled_flag
  bits.PutBits(sequence.amp, 1);
  bits.PutBits(!sequence.saoDisabled, 1);
  bits.PutBits(0, 1);  // pcm_enabled_flag

  PutReferenceSets(bits, structure.sets);
  const bool hasLongTerm = sequence.longTermRefCount != 0;
  bits.PutBits(hasLongTerm, 1);
  if (hasLongTerm) bits.PutUe(0);  // num_long_term_ref_pics_sps
  bits.PutBits(0, 1);              // sps_temporal_mvp_enabled_flag
  bits.PutBits(sequence.strongIntraSmoothing, 1);

  const bool hasVui = HasVui(sequence);
  bits.PutBits(hasVui, 1);
  if (hasVui) PutVui(bits, sequence);
  bits.PutBits(0, 1);  // sps_extension_present_flag
  return EndUnit(bits);
}

u32 WriteHevcPps(const HevcSequenceBlock& sequence, const HevcPictureBlockB& rateControl,
                 bool transformSkip, ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalPps);
  bits.PutUe(0);       // pps_pic_parameter_set_id
  bits.PutUe(0);       // pps_seq_parameter_set_id
  bits.PutBits(1, 1);  // dependent_slice_segments_enabled_flag
  bits.PutBits(0, 5);  // output_flag_present_flag, extra slice header bits, sign data hiding
  bits.PutBits(1, 1);  // cabac_init_present_flag
  bits.PutUe(0);       // num_ref_idx_l0_default_active_minus1
  bits.PutUe(0);       // num_ref_idx_l1_default_active_minus1
  bits.PutSe(0);       // init_qp_minus26
  bits.PutBits(sequence.constrainedIntraPred, 1);
  bits.PutBits(transformSkip, 1);

  const bool changesQp =
      rateControl.method != 0 || rateControl.qpAdaptMode != 0 || sequence.usesQpMap;
  bits.PutBits(changesQp, 1);
  if (changesQp) bits.PutUe(0);  // diff_cu_qp_delta_depth
  bits.PutSe(sequence.cbQpOffset);
  bits.PutSe(sequence.crQpOffset);

  bits.PutBits(0, 6);  // chroma offsets of slices, weighted prediction, lossless, tiles, wavefronts
  bits.PutBits(sequence.loopFilterAcrossSlices, 1);
  bits.PutBits(1, 1);  // deblocking_filter_control_present_flag
  bits.PutBits(0, 1);  // deblocking_filter_override_enabled_flag
  bits.PutBits(sequence.deblockingDisabled, 1);
  if (!sequence.deblockingDisabled) {
    bits.PutSe(sequence.betaOffset);
    bits.PutSe(sequence.tcOffset);
  }
  bits.PutBits(0, 2);  // scaling lists, lists_modification_present_flag
  bits.PutUe(sequence.log2ParallelMergeLevelMinus2);
  bits.PutBits(0, 2);  // extensions
  return EndUnit(bits);
}

u32 WriteHevcMasteringDisplaySei(const HevcHdrMetadataBlock& metadata, ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalPrefixSei);
  bits.PutBits(137, 8);  // payload type
  bits.PutBits(24, 8);   // and size
  for (u32 i = 0; i < 3; ++i) {
    bits.PutBits(metadata.primariesX[i], 16);
    bits.PutBits(metadata.primariesY[i], 16);
  }
  bits.PutBits(metadata.whitePointX, 16);
  bits.PutBits(metadata.whitePointY, 16);
  bits.PutBits(metadata.maxLuminance, 32);
  bits.PutBits(metadata.minLuminance, 32);
  return EndUnit(bits);
}

u32 WriteHevcLightLevelSei(const HevcHdrMetadataBlock& metadata, ByteSink& sink) {
  RbspBitWriter bits(sink);
  BeginUnit(bits, kNalPrefixSei);
  bits.PutBits(144, 8);  // payload type
  bits.PutBits(4, 8);    // and size
  bits.PutBits(metadata.maxLightLevel, 16);
  bits.PutBits(metadata.maxAverageLightLevel, 16);
  return EndUnit(bits);
}

u32 WriteHevcAud(u32 codingType, u32 temporalId, ByteSink& sink) {
  RbspBitWriter bits(sink);
  bits.PutBits(1, 32);
  PutNalHeader(bits, kNalAud, temporalId);
  bits.PutBits(codingType != 0, 3);  // pic_type
  return EndUnit(bits);
}

Result WriteHevcSliceHeader(const HevcSliceParameters& params, HevcSliceHeaderTemplate& header) {
  header = {};
  SliceTemplateWriter writer(header);
  RbspBitWriter& bits = writer.Bits();

  const u32 nalType = GetNalType(params.nalKind);
  const bool isLayer =
      params.nalKind == HevcNalKind::Layer || params.nalKind == HevcNalKind::ReferencedLayer;
  if (isLayer != (params.temporalId > 0)) ROZ_LOG(kLogXepEncode);
  PutNalHeader(bits, nalType, params.temporalId);
  writer.Add(kFirstSliceFlag);

  if (nalType >= kNalFirstIrap) bits.PutBits(0, 1);  // no_output_of_prior_pics_flag
  bits.PutUe(0);                                     // slice_pic_parameter_set_id
  writer.Add(kSliceAddress);
  writer.AddAnother(kIndependentPart);

  const bool isPredicted = params.codingType != 0;
  bits.PutUe(isPredicted ? 1 : 2);
  if (nalType != kNalIdrNLp) PutReferences(bits, params);
  if (params.sao) writer.Add(kSaoFlags);
  if (isPredicted) {
    bits.PutBits(0, 1);  // num_ref_idx_active_override_flag
    bits.PutBits(params.cabacInit, 1);
    bits.PutUe(5 - params.maxMergeCandidates);
  }
  writer.Add(kQpDelta);

  if (params.loopFilterAcrossSlices && (!params.deblockingDisabled || params.sao)) {
    if (params.sao) {
      writer.Add(kLoopFilterFlag);
    } else {
      bits.PutBits(1, 1);  // slice_loop_filter_across_slices_enabled_flag
    }
  }
  writer.Add(kEnd);
  return writer.IsComplete() ? kResultOk : kResultInvalid;
}

}  // namespace roz
