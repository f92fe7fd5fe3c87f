/*
 * Turns the session's properties into the configuration that the other stages start with, and
 * later, task by task, into packets and blocks of values. GetConfigSnapshot reads them all;
 * CloseConfiguration then marks the blocks of that snapshot as known. From there on Process adds
 * to a task only what is not marked in packagesKnown or blocksKnown, and marks it. A lost task, or
 * Release, clears both masks, so that everything is said again.
 */
#include "encode/xep/legacy/legacy_hevc_session.h"

#include <bit>
#include <iterator>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "encode/xep/legacy/legacy_hevc_task.h"
#include "encode/xep/property/legacy_hevc_properties.h"
#include "encode/xep/session/record_fields.h"
#include "platform/rounding.h"

namespace roz {
namespace {

using enum LegacyHevcProperty::Id;

// The later stages start with these, and need only changes.
constexpr u32 kBlocksOfSnapshot = kBlockPictureA | kBlockLayerRate * 0xF | kBlockLayerQp * 0xF;

// Zero counts as not set: a frame rate of 0/0 becomes 30/1, and 60/0 becomes 60/1, so the
// denominator is never zero.
u32 OrDefault(u32 value, u32 other) { return value != 0 ? value : other; }

struct PictureSize {
  explicit PictureSize(const PropertyReader& read)
      : width(read(PictureWidth)), height(read(PictureHeight)) {}

  // Members are initialised in the order of their declaration, so each size must stand below those
  // it is derived from.
  const u32 width, height;
  // A picture of 1920x1080 is coded as 1920x1088, since 1080 is no multiple of 16; its pitch is
  // 2048, the next multiple of 256.
  const u32 codedWidth = RoundUp(width, 64), codedHeight = RoundUp(height, 16);
  const u32 pitch = RoundUp(codedWidth, 256);
};

LayerRateBlock ReadLayerRate(const PropertyReader& read) {
  LayerRateBlock block = {.targetBitrate = read(TargetBitrate),
                          .peakBitrate = read(PeakBitrate),
                          .frameRateNumerator = OrDefault(read(FrameRateNumerator), 30),
                          .frameRateDenominator = OrDefault(read(FrameRateDenominator), 1),
                          .bufferSize = read(LayerBufferSize)};
  ComputePictureShares(block);
  return block;
}

LayerQpBlock ReadLayerQps(const PropertyReader& read) {
  return {.qpIntra = read(LayerQp1),
          .qpInter = read(LayerQp2),
          .minQpIntra = read(LayerMinQp1),
          .maxQpIntra = read(LayerMaxQp1),
          .minQpInter = read(LayerMinQp2),
          .maxQpInter = read(LayerMaxQp2),
          .limitValue = read(LayerLimitValue),
          .optionA = read(LayerOptionA),
          .layerFlagB = read(LayerFlagB),
          .layerFlagC = read(LayerFlagC)};
}

u32 ReadLayersInUse(XepSession& session) {
  return session.ReadProperty(0, ActiveTemporalLayerCount, {.blocks = kBlockPictureA});
}

HevcSequenceBlock ReadSequence(const PropertyReader& read) {
  const PictureSize size(read);
  // The window is in chroma samples, which at 4:2:0 cover two luma samples each way: 1080 lines
  // coded as 1088 give a windowBottom of 4. A merge size of 4 gives a log2ParallelMergeLevelMinus2
  // of 0.
  return {.tier = read(TierFlag),
          .level = read(Level),
          .codedWidth = size.codedWidth,
          .codedHeight = size.codedHeight,
          .lumaPitch = size.pitch,
          .chromaPitch = size.pitch,
          .windowRight = (size.codedWidth - size.width) / 2,
          .windowBottom = (size.codedHeight - size.height) / 2,

          .ctbSize = read(CtbSize),
          .minCodingBlockSize = read(MinCodingBlockSize),
          .amp = read(AmpEnable),
          .strongIntraSmoothing = read(StrongIntraSmoothing),
          .constrainedIntraPred = read(ConstrainedIntraPred),
          .cbQpOffset = read(ChromaQpOffsetA),
          .crQpOffset = read(ChromaQpOffsetB),
          .loopFilterAcrossSlices = read(LoopFilterAcrossSlices),
          .deblockingDisabled = read(DeblockingDisable),
          .betaOffset = read(DeblockingOffsetA),
          .tcOffset = read(DeblockingOffsetB),
          .log2ParallelMergeLevelMinus2 = Log2(read(ParallelMergeSize)) - 2,

          .idrTimeBased = read(IdrTimeBased),
          .irapsPerIdr = read(GopCount) ? ~0u : 0,  // only the first is an IDR, or none
          .idrPeriod = read(IdrPeriod),
          .idrPeriodTime = read(IdrPeriodTime),
          .idrControlValue = read(IdrControlValue),
          .headerRepeatMode = read(HeaderRepeatMode),

          .longTermRefCount = read(LongTermRefCount),
          .temporalLayerCount = read(TemporalLayerCount),
          .sliceCount = read(SliceCount),
          .intraRefreshMode = read(IntraRefreshMode),
          .intraRefreshPeriod = read(IntraRefreshPeriod),
          .secondPictureMode = read(PictureFormatCode),
          .sessionInitFlag = read(PictureFormatFlag),
          .saoDisabled = true};
}

}  // namespace

LegacyHevcSession::LegacyHevcSession() : XepSession(kLegacyHevcPropertyTable) {}

Result LegacyHevcSession::Initialize() { return BuildProperties({}); }

void LegacyHevcSession::GetConfigSnapshot(HevcHeaderParameters* parameters) {
  const PropertyReader read{*this, {}};
  parameters->sequence = ReadSequence(read);
  parameters->pictureA = {.layersInUse = ReadLayersInUse(*this), .insertAud = true};
  parameters->pictureB = {.method = read(RateControlMethod),
                          .limit = read(RateControlLimit),
                          .qpAdaptMode = read(QpAdaptMode),
                          .percent = read(RateControlPercent),
                          .qp = read(RateControlQp)};
  // With all bits set, the four layers are read whether they are in use or not.
  ReadLayers(~0u, *parameters);
}

void LegacyHevcSession::CloseConfiguration() {
  configurationOpen = false;
  // Picture control is not among these, so the first task still reads it. packagesKnown is left
  // alone: the snapshot has put no packet into a task.
  blocksKnown = kBlocksOfSnapshot;
}

void LegacyHevcSession::Release() {
  configurationOpen = true;
  packagesKnown = blocksKnown = 0;
}

// Packets are written for topics, while blocks are copied into the task as values. `task.blocks`
// tells which values were read this time; the others may be left from an earlier use of the same
// task.
Result LegacyHevcSession::Process(VideoDevice* device, LegacyHevcTask& task) {
  // What the lost task carried is marked as known, yet the firmware never got it. Clearing both
  // masks makes this task carry all of it.
  if (task.lostId != 0) packagesKnown = blocksKnown = 0;

  const bool chromaWorkaround = device->hevcEncodeOptions->chromaWorkaround;
  for (const Topic topic :
       {kPictureSize, kLayers, kSlices, kCodingTools, kEncodeConfig, kLoopFilter}) {
    if (!(packagesKnown & topic)) WriteTopic(topic, chromaWorkaround, task);
    // A topic is known as soon as it is in a task, not when the firmware has it; lostId makes up
    // for a task that never got there.
    packagesKnown |= topic;
  }

  // If only the rate of layer 1 has become unknown, this is kBlockLayerRate << 1 alone, and
  // ReadLayers leaves the other layers untouched.
  task.blocks = (kBlocksOfSnapshot | kBlockPictureControl) & ~blocksKnown;
  if (task.blocks & kBlockPictureA) task.layersInUse = ReadLayersInUse(*this);
  ReadLayers(task.blocks, task);
  if (task.blocks & kBlockPictureControl) ReadPictureControl(task);
  blocksKnown |= task.blocks;
  return kResultOk;
}

void LegacyHevcSession::WriteTopic(Topic topic, bool chromaWorkaround, LegacyHevcTask& task) {
  const PropertyReader read{*this, {.packages = topic}};
  switch (topic) {
    case kPictureSize: {
      const PictureSize size(read);
      // The padding goes out in whole pixels, where the sequence block holds half of it: 1080
      // lines coded as 1088 give 8 here and 4 there. The packet is longer than this list, and
      // Append fills the rest with zeros.
      return task.Append(
          kPacketPictureSize,
          {1, size.codedWidth, size.codedHeight, size.codedWidth - size.width,
           size.codedHeight - size.height, 0, 0, size.pitch, size.pitch, read(PictureFormatCode),
           read(PictureFormatFlag), read(PictureFormatFlagB)});
    }
    case kLayers:
      return task.Append(kPacketLayers, {read(TemporalLayerCount), read(ActiveTemporalLayerCount)});
    case kSlices:
      return task.Append(kPacketSlices,
                         {read(SliceMode), read(SliceSizeInCtbs), read(StaticSliceSizeInCtbs)});
    case kCodingTools:
      // Sizes go out as logarithms less that of the smallest: a minimum coding block of 8 gives 0,
      // one of 16 gives 1, and a merge size of 4 gives 0. Merge candidates count down from 5, so
      // that 5 gives 0 and 2 gives 3.
      return task.Append(
          kPacketCodingTools,
          {Log2(read(MinCodingBlockSize)) - 3, read(AmpEnable), read(StrongIntraSmoothing),
           read(ConstrainedIntraPred), Log2(read(ParallelMergeSize)) - 2, read(CodingToolMode),
           5 - read(MaxMergeCandidates).word});
    case kEncodeConfig:
      return WriteEncodeConfig(read, chromaWorkaround, task);
    case kLoopFilter:
      return task.Append(kPacketLoopFilter, {read(LoopFilterAcrossSlices), read(DeblockingDisable),
                                             read(DeblockingOffsetA), read(DeblockingOffsetB),
                                             read(ChromaQpOffsetA), read(ChromaQpOffsetB)});
  }
}

void LegacyHevcSession::WriteEncodeConfig(const PropertyReader& read, bool chromaWorkaround,
                                          LegacyHevcTask& task) {
  // The order is that of the payload: 29 entries fill the 31 words of the packet behind its size
  // and type. An entry put in or taken out shifts all those after it; kNoProperty holds a place
  // whose word stays zero.
  static constexpr XepPropertyId kProperties[] = {
      EncodeConfigMode,   EncodeConfigFlag,  CodingToolFlagC,   CodingToolFlagD,
      EncodeConfigFlagE,  EncodeConfigFlagF, EncodeConfigFlagG, ConfigPair1A,
      ConfigPair1B,       ConfigPair2A,      ConfigPair2B,      ConfigPair3A,
      ConfigPair3B,       ConfigPair4A,      ConfigPair4B,      kNoProperty,
      EncodeConfigSelect, ConfigRangeValueB, ConfigRangeValueC, ConfigRangeValueD,
      ConfigRangeValueE,  EncodeConfigFlagH, EncodeConfigFlagM, EncodeConfigFlagI,
      EncodeConfigFlagJ,  EncodeConfigFlagK, EncodeConfigFlagL, EncodeConfigFlagN,
      EncodeConfigFlagO};
  u32 words[std::size(kProperties)] = {};
  for (u32 i = 0; i < std::size(words); ++i) {
    const XepPropertyId id = kProperties[i];
    if (id == kNoProperty) continue;
    words[i] = read(id);
    // The workaround sets the lowest bit whatever the property says: 6 becomes 7, and 7 stays. The
    // comparison relies on the ids from ConfigRangeValueB to ConfigRangeValueE lying together in
    // the enumeration, with no others between them.
    if (chromaWorkaround && id >= ConfigRangeValueB && id <= ConfigRangeValueE) words[i] |= 1;
  }
  task.Append(kPacketEncodeConfig, words);
}

template <typename Target>
void LegacyHevcSession::ReadLayers(u32 blocks, Target& target) {
  // The target is either the snapshot or a task, which name these arrays alike. Each layer has a
  // bit of its own, the base shifted by its number; where it is clear, the target keeps what it
  // held.
  for (u32 layer = 0; layer < 4; ++layer) {
    const u32 rate = kBlockLayerRate << layer, qps = kBlockLayerQp << layer;
    if (blocks & rate) target.layerRates[layer] = ReadLayerRate({*this, {.blocks = rate}, layer});
    if (blocks & qps) target.layerQps[layer] = ReadLayerQps({*this, {.blocks = qps}, layer});
  }
}

void LegacyHevcSession::ReadPictureControl(LegacyHevcTask& task) {
  const PropertyReader read{*this, {.blocks = kBlockPictureControl}};
  // The task holds on to both pictures, since it may have to wait and must be able to tell later
  // whether one was lost.
  task.inputPicture = read(InputPicture);
  task.targetPicture = read(TargetPicture);
  // The block is replaced as a whole, so nothing remains from the picture that used this task
  // before.
  task.control = {.timestamp = read(PictureTimestamp),
                  .typeRequest = read(PictureTypeRequest),
                  .forceHeaders = read(ForceHeaders),
                  .pictureFlagB = read(PictureFlagB),
                  .markLongTerm = read(MarkLongTermRef),
                  .longTermIndex = read(LongTermRefIndex),
                  .longTermMask = read(LongTermRefMask),
                  .useLongTerm = read(UseLongTermRef),
                  .cabacInitMode = read(CodingToolMode),
                  .maxMergeCandidates = read(MaxMergeCandidates)};
}

}  // namespace roz
