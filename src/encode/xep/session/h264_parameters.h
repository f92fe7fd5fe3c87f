#pragma once

#include "encode/xep/session/rate_parameters.h"

namespace roz {

class EncodeResourceEntry;
class VideoResource;

struct H264VuiTiming {
  bool isPresent = false;
  u32 unitsInTick = 0, timeScale = 0, isFixedFrameRate = 0;
};

// What holds for the whole stream.
struct H264SequenceBlock {
  u32 profile = 0, level = 0, constraintFlags = 0;
  u32 codedWidth = 0, codedHeight = 0;                           // multiples of 16
  u32 lumaPitch = 0, chromaPitch = 0;                            // bytes
  u32 cropLeft = 0, cropRight = 0, cropTop = 0, cropBottom = 0;  // pairs of pixels

  bool isProgressive = false;
  u32 picOrderCountType = 0;
  bool constrainedIntraPred = false, cabac = false;
  u32 cabacInitMode = 0;
  bool deblockingDisabled = false;
  i32 deblockingOffsetA = 0, deblockingOffsetB = 0;

  u32 idrTimeBased = 0, idrPeriod = 0, idrPeriodTime = 0, idrControlValue = 0;
  u32 headerRepeatMode = 0;

  u32 referenceFrameCount = 0, longTermRefCount = 0, longTermRefMode = 0;
  u32 temporalLayerCount = 0, sliceCount = 0, bPictureCount = 0, weightedBipredMode = 0;
  u32 intraRefreshMode = 0, intraRefreshPeriod = 0;
  u32 secondPictureMode = 0;
  bool sessionInitFlag = false;
  u32 statisticsMode = 0;

  // Written by the application, not by the session.
  VuiAspectRatio aspectRatio;
  VuiOverscan overscan;
  VuiVideoSignal videoSignal;
  VuiChromaLocation chromaLocation;
  H264VuiTiming timing;

  u32 sequenceModeCode = 0;
  TableConfig tableConfig;
  u32 tableOptionF = 0, tableOptionG = 0, tableOptionH = 0;
};
static_assert(sizeof(H264SequenceBlock) == 264);

struct H264PictureBlockA {
  u32 layersInUse = 0;
  bool insertAud = false;
  u32 value = 0;
  bool flag = false;
};
static_assert(sizeof(H264PictureBlockA) == 16);

using H264PictureBlockB = RateControlBlock;
using H264LayerRateBlock = LayerRateBlock;
using H264LayerQpBlock = LayerQpBlock;

// All that the later stages need when a session starts.
struct H264HeaderParameters {
  H264SequenceBlock sequence;
  H264PictureBlockA pictureA;
  H264PictureBlockB pictureB;
  H264LayerRateBlock layerRates[4];
  H264LayerQpBlock layerQps[4];
  u32 auxiliaryMode = 0;
};
static_assert(sizeof(H264HeaderParameters) == 600);

// What an application asks of the next picture.
struct H264PictureControlBlock {
  EncodeResourceEntry* inputPicture = nullptr;
  u32 timestamp = 0;
  u32 field = 0;  // 0 frame, 1 top, 2 bottom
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
};
static_assert(sizeof(H264PictureControlBlock) == 60);

// Records for the firmware.
struct H264ConfigRecord {
  u32 constrainedIntraPred = 0;
  bool cabac = false;
  u32 cabacInitMode = 0;
  bool codingToolFlagC = false, codingToolFlagD = false;
  u32 profile = 0, level = 0;
  bool hasBPictures = false;
  u32 weightedBipredMode = 0;
};

struct H264EncodeConfigRecord {
  u32 mode = 0;  // 0 to 5
  bool flag = false;
  u32 pairs[8] = {};  // 1A, 1B, 2A ... 4B
  u32 mask = 0;
  bool configFlagA = false;
  u32 level = 0;
  bool configFlagB = false, configFlagC = false;
  i32 offsetA = 0, offsetB = 0;
  bool configFlagD = false;
};

}  // namespace roz
