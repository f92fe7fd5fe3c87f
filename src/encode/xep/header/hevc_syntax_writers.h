#pragma once

#include "encode/xep/firmware/firmware_records.h"
#include "encode/xep/header/hevc_reference_structure.h"
#include "encode/xep/header/rbsp_bit_writer.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

// Whole units with their start codes. They answer their size in bytes.
u32 WriteHevcVps(const HevcSequenceBlock& sequence, const HevcReferenceStructure& structure,
                 ByteSink& sink);
u32 WriteHevcSps(const HevcSequenceBlock& sequence, const HevcReferenceStructure& structure,
                 ByteSink& sink);
u32 WriteHevcPps(const HevcSequenceBlock& sequence, const HevcPictureBlockB& rateControl,
                 bool transformSkip, ByteSink& sink);
u32 WriteHevcMasteringDisplaySei(const HevcHdrMetadataBlock& metadata, ByteSink& sink);
u32 WriteHevcLightLevelSei(const HevcHdrMetadataBlock& metadata, ByteSink& sink);
u32 WriteHevcAud(u32 codingType, u32 temporalId, ByteSink& sink);

// What a picture is to those after it. Applications know the numbers.
enum class HevcNalKind : u32 {
  Idr = 0,
  Cra = 1,
  Layer = 2,  // of a temporal layer above 0, not referenced
  ReferencedLayer = 3,
  Trailing = 4,  // not referenced
  ReferencedTrailing = 5
};

struct HevcSliceParameters {
  struct LongTermEntry {
    u32 pocLsb = 0;
    bool hasMsbCycle = false;
    u32 msbCycle = 0;  // from the entry before
    bool isUsed = false;
  };

  u32 codingType = 0;  // 0 intra, 1 and 2 predicted
  HevcNalKind nalKind = {};
  u32 temporalId = 0;
  u32 pocLsb = 0, pocLsbBits = 4;
  u32 setCount = 0;  // in the SPS
  i32 set = -1;      // -1: refers to no short-term picture

  bool hasLongTerm = false;  // as the SPS says
  LongTermEntry longTerm[16];
  u32 longTermCount = 0;

  u32 cabacInit = 0, maxMergeCandidates = 0;
  bool loopFilterAcrossSlices = false, deblockingDisabled = false, sao = false;
};

// Leaves out the slice's place, quantiser and filters, which the firmware writes. kResultInvalid:
// the template has no room for so many long-term pictures.
Result WriteHevcSliceHeader(const HevcSliceParameters& params, HevcSliceHeaderTemplate& header);

}  // namespace roz
