#pragma once

#include "encode/xep/session/rate_parameters.h"

namespace roz {

class EncodeResourceEntry;
class VideoResource;

struct HevcVuiWindow {
  bool isPresent = false;
  u32 left = 0, right = 0, top = 0, bottom = 0;
};

struct HevcVuiTiming {
  bool isPresent = false;
  u32 unitsInTick = 0, timeScale = 0;
  u32 isPocProportional = 0, ticksPerPocMinus1 = 0;
};

// What holds for the whole stream.
struct HevcSequenceBlock {
  u32 tier = 0, level = 0;
  u32 codedWidth = 0, codedHeight = 0;                                   // multiples of 64 and 16
  u32 lumaPitch = 0, chromaPitch = 0;                                    // bytes
  u32 windowLeft = 0, windowRight = 0, windowTop = 0, windowBottom = 0;  // pairs of pixels

  u32 ctbSize = 0, minCodingBlockSize = 0;
  bool amp = false, strongIntraSmoothing = false, constrainedIntraPred = false;
  i32 cbQpOffset = 0, crQpOffset = 0;
  bool loopFilterAcrossSlices = false, deblockingDisabled = false;
  i32 betaOffset = 0, tcOffset = 0;  // half of them
  u32 log2ParallelMergeLevelMinus2 = 0;

  u32 idrTimeBased = 0, irapsPerIdr = 0, idrPeriod = 0, idrPeriodTime = 0, idrControlValue = 0;
  u32 headerRepeatMode = 0;

  u32 longTermRefCount = 0, longTermRefMode = 0;
  u32 temporalLayerCount = 0, sliceCount = 0;
  u32 intraRefreshMode = 0, intraRefreshPeriod = 0;
  u32 secondPictureMode = 0;
  bool sessionInitFlag = false;
  u32 statisticsMode = 0;

  // Written by the application, not by the session.
  VuiAspectRatio aspectRatio;
  VuiOverscan overscan;
  VuiVideoSignal videoSignal;
  VuiChromaLocation chromaLocation;
  HevcVuiWindow displayWindow;
  HevcVuiTiming timing;

  bool usesQpMap = false, saoDisabled = false;
  u32 sequenceMode = 0;
  TableConfig tableConfig;
  TableParams tableParams;
};
static_assert(sizeof(HevcSequenceBlock) == 73 * 4);

struct HevcPictureBlockA {
  u32 layersInUse = 0;
  bool insertAud = false;
};

using HevcPictureBlockB = RateControlBlock;
using HevcLayerRateBlock = LayerRateBlock;
using HevcLayerQpBlock = LayerQpBlock;

// All that the later stages need when a session starts.
struct HevcHeaderParameters {
  HevcSequenceBlock sequence;
  HevcPictureBlockA pictureA;
  HevcPictureBlockB pictureB;
  HevcLayerRateBlock layerRates[4];
  HevcLayerQpBlock layerQps[4];
  u32 auxiliaryMode = 0;
};

// What an application asks of the next picture.
struct HevcPictureControlBlock {
  EncodeResourceEntry* inputPicture = nullptr;
  u32 timestamp = 0;
  u32 typeRequest = 0;

  VideoResource* targetPicture = nullptr;  // the firmware writes it
  VideoResource* secondInput = nullptr;
  VideoResource* readBuffer = nullptr;
  VideoResource* qpMap = nullptr;
  u32 qpMapMode = 0;
  VideoResource* targetBuffer = nullptr;
  u32 usesTargetBuffer = 0;

  bool forceHeaders = false, pictureFlagB = false, markLongTerm = false;
  u32 longTermIndex = 0, longTermMask = 0;
  bool useLongTerm = false;
  u32 cabacInitMode = 0, maxMergeCandidates = 0;
};
static_assert(sizeof(HevcPictureControlBlock) == 64);

// HDR metadata as applications give it, in the units of the SEI messages that carry it. Each part
// comes with the next picture (1), with the next IDR picture (2) or not at all (0).
struct HevcHdrMetadataBlock {
  u32 masteringDisplayMode = 0;
  u32 primariesX[3] = {}, primariesY[3] = {};
  u32 whitePointX = 0, whitePointY = 0;
  u32 maxLuminance = 0, minLuminance = 0;

  u32 lightLevelMode = 0;
  u32 maxLightLevel = 0, maxAverageLightLevel = 0;
};
static_assert(sizeof(HevcHdrMetadataBlock) == 56);

// Records for the firmware.
struct HevcCodingToolsRecord {
  u32 log2MinCodingBlockSizeMinus3 = 0;
  bool amp = false, strongIntraSmoothing = false;
  u32 constrainedIntraPred = 0;
  u32 cabacInitMode = 0;
  bool codingToolFlagC = false, codingToolFlagD = false;
};

struct HevcLoopFilterRecord {
  u32 acrossSlices = 0, deblockingDisabled = 0;
  i32 betaOffset = 0, tcOffset = 0;  // half of them
  i32 cbQpOffset = 0, crQpOffset = 0;
  bool saoDisabled = false;
};

struct HevcRateControlConfig {
  u32 method = 0;  // 0 to 3
  bool flag = false, configFlagE = false, configFlagF = false, configFlagG = false;
  u32 pairs[8] = {};  // 1A, 1B, 2A ... 4B
  u32 select = 0;
  u32 rangeValues[4] = {};  // B to E
  bool configFlagH = false, configFlagI = false, configFlagJ = false, configFlagK = false,
       configFlagL = false, configFlagM = false, configFlagN = false, configFlagO = false;
};

}  // namespace roz
