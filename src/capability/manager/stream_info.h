#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "platform/types.h"

namespace roz {

inline constexpr u32 kMaxInfoStreams = 16;

inline u32 GetRectWidth(const FloatRect& rect) { return TruncateTo<u32>(rect.right - rect.left); }
inline u32 GetRectHeight(const FloatRect& rect) { return TruncateTo<u32>(rect.bottom - rect.top); }

// What one request to a processor is about, for the capability cores. Deinterlacing is a mode bit
// of its feature, 0 for progressive content; a destination kind is 2 for RGB, else 1.

struct StreamInfoDX9 {
  u32 deinterlaceBit = 0;
  VideoResource* sourceResource = nullptr;
  u32 destinationKind = 0;
  u32 sourceWidth = 0, sourceHeight = 0;
  u32 streamCount = 0;  // of the further streams
  u32 streamFormat[kMaxInfoStreams] = {};
  u32 streamWidth[kMaxInfoStreams] = {}, streamHeight[kMaxInfoStreams] = {};
};

struct StreamInfoDX11 {
  u32 enabledCount = 0;
  u32 mainStream = 0;  // the largest film, or without any the largest picture
  u32 streamCount = 0;
  u8 hasInternetVideo = 0;
  u32 destinationKind = 0;
  u8 hasSharedPicture = 0;
  FloatRect sourceRect[kMaxInfoStreams] = {};
  u32 streamFormat[kMaxInfoStreams] = {};
  u32 deinterlaceBit[kMaxInfoStreams] = {};
  u8 enabled[kMaxInfoStreams] = {};
  u8 interlaced[kMaxInfoStreams] = {};
  u8 hasRestrictedPicture = 0;
  u8 bt2020[kMaxInfoStreams] = {};
};

struct PcomStreamInfo {
  u8 usePcom = 0;
  u8 stereoRequested = 0;
  u8 interlaced = 0;
  f32 mainSourcePixels = 0, otherSourcePixels = 0;
  f32 mainDestinationPixels = 0, otherDestinationPixels = 0;
  u32 frcRequest = 0;  // 0, 2460 or 3060
};

// What others have noted on a picture.
struct StreamMarks {
  bool isInternetVideo = false;
  bool isProtected = false;
  bool isDecoded = false;
  bool isShared = false;      // with the compute runtime: no quality features
  bool isRestricted = false;  // to the simplest ones
};
StreamMarks GetStreamMarks(const VideoResource&);

// What the last descriptions said, as a core keeps it.
struct StreamSnapshot {
  u32 sourceWidth = 0, sourceHeight = 0, formatCode = 0;
  u32 streamCount = 0;  // of the further streams
  u32 streamWidth[kMaxInfoStreams] = {}, streamHeight[kMaxInfoStreams] = {};
  u32 streamFormat[kMaxInfoStreams] = {};
  u8 interlaced = 0;
  u32 deinterlaceBit = 0;
  u8 usePcom = 0;
  f32 mainSourcePixels = 0, otherSourcePixels = 0;
  f32 mainDestinationPixels = 0, otherDestinationPixels = 0;
  u8 exclusiveMode = 0;
  u32 internetVideoMode = 0;
  u8 stereoActive = 0;
  u8 protectedPlayback = 0;
  u32 frcRequest = 0;
  u32 frameRateEstimate = 0;
  u8 restrictLevels = 0, forceLevelTwo = 0;
};

}  // namespace roz
