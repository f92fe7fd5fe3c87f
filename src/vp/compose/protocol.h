#pragma once

#include <cstddef>

#include "core/forward.h"
#include "platform/types.h"

// The private protocol by which Direct3D 9 applications compose pictures: the blocks that they
// pass, each with its size in the first word. Rectangles are in pixels.
namespace roz {

enum PcomResult : u32 {
  kPcomOk = 0,
  kPcomFailed = 0x80000000,  // not in this state, or the device refused
  kPcomOutOfMemory = 0x80000001,
  kPcomInvalidArgument = 0x80000002,
  kPcomNoFreeSurface = 0x80000004,
  kPcomOverlayBusy = 0x80000005,
  kPcomOverlayBusyToo = 0x80000006,
  kPcomNotSupported = 0x80000007
};

struct PcomRect {
  i32 left = 0, top = 0, right = 0, bottom = 0;

  bool IsEmpty() const { return right <= left || bottom <= top; }
  bool operator==(const PcomRect&) const = default;
};

// --- What the composer can do

struct PcomCapsQuery {
  u32 size = 8, reserved = 0;
};
static_assert(sizeof(PcomCapsQuery) == 8);

enum PcomCapsFlags : u32 {
  kPcomCapsAlways = 0xE08,
  kPcomCapsOverlay = 0x10,
  kPcomCapsBasic = 0x40,       // no processing of the videos
  kPcomCapsProcessing = 0x80,  // the opposite
  kPcomCapsYuvOverlay = 0x100
};

struct PcomFormatList {
  u32 count = 0, fourccs[16] = {};
};

// Modes of a display, of one kind of stereo picture.
struct PcomDisplayMode {
  u32 width = 0, height = 0, refresh = 0, isSupported = 0;
};
struct PcomModeList {
  u32 count = 0;
  PcomDisplayMode modes[32];
};

struct PcomCapsBlock {
  u32 size = 1804, version = 0, flags = 0, reserved12 = 0;
  u32 maxFrameRate = 0, maxPixels = 0;
  u32 planeCount = 0;
  PcomFormatList mainFormats, subFormats, rgbFormats[2];
  u32 reserved300[68] = {};
  u32 stereoCount = 0, stereoTypes[16] = {};
  PcomModeList stereoModes[2];
  u32 rateConversionCount = 0, rateConversions[32] = {};
};
static_assert(sizeof(PcomCapsBlock) == 1804 && offsetof(PcomCapsBlock, mainFormats) == 28 &&
              offsetof(PcomCapsBlock, stereoCount) == 572 &&
              offsetof(PcomCapsBlock, rateConversionCount) == 1672);

// --- Opening

enum PcomOpenFlags : u32 {
  kPcomOpenReserved = 0x7,      // must be 0
  kPcomOpenCallerOutput = 0x8,  // into surfaces of the caller
  kPcomOpenOverlay = 0x10,      // or onto the overlay
  kPcomOpenFlipOnce = 0x20,     // never waits for the overlay
  kPcomOpenOverlayOnly = 0x40,  // refused with surfaces of the caller
  kPcomOpenStereo = 0x80
};

struct PcomOpenRequest {
  u32 size = 32, flags = 0;
  u32 overlayKeys[3] = {};  // the first is the colour key
  u32 window = 0;
  u32 reserved24 = 0;
  u32 stereoType = 0;  // 1 to 9
};
static_assert(sizeof(PcomOpenRequest) == 32);

struct PcomOpenAnswer {
  u32 size = 12, freeSurfaces = 0, reserved = 0;
};
static_assert(sizeof(PcomOpenAnswer) == 12);

// --- A frame

enum PcomOutputFlags : u32 {
  kPcomOutputFullScreen = 0x1,
  kPcomOutputHasFlipData = 0x2,
  kPcomOutputFirstView = 0x4,  // of a stereo picture
  kPcomOutputSecondView = 0x8,
  kPcomOutputViewsInOrder = 0x10  // else the second one comes first
};

struct PcomFlipData {
  u32 words[5] = {};  // for the overlay
};

struct PcomOutputRequest {
  u32 size = 36, flags = 0;
  PcomRect rect;
  u32 hasTarget = 0;  // the surface that comes with the request
  const PcomFlipData* flipData = nullptr;
  f32 rateConversionStrength = 0;
};
static_assert(sizeof(PcomOutputRequest) == 36);

enum PcomLayerKind : u32 {
  kPcomMainVideo = 0,
  kPcomSubVideo = 1,
  kPcomRgb = 2,          // also a solid colour, which has no surface
  kPcomSystemMemory = 3  // RGB in memory of the application
};

// What counts in a PcomStreamEntry.
enum PcomStreamFlags : u32 {
  kPcomHasAlpha = 0x1,
  kPcomHasLumaKey = 0x2,
  kPcomHasFillColor = 0x4,
  kPcomHasWindows = 0x8,
  kPcomHasNewPixels = 0x10,  // in system memory
  kPcomHasFrameRate = 0x20,
  kPcomHasColorMatrix = 0x40,
  kPcomHasTimes = 0x80,
  kPcomAllowsSystemMemory = 0x100,
  kPcomHasProcAmp = 0x200,
  kPcomIgnoresTimes = 0x400  // of a main video
};

inline constexpr u32 kPcomReducedSize = 1;  // option: a main video goes through 720 x 480

// A place where the videos are seen through the layers above them.
struct PcomWindow {
  u32 kind = 0;  // 0 the main video, 1 with the sub-video on it
  PcomRect rect;
};

inline constexpr u32 kMaxPcomStreams = 16, kMaxPcomWindows = 32;

struct PcomStreamEntry {
  u32 size = 784;
  u32 kind = kPcomMainVideo;
  u32 fieldType = 0;  // 0 frame, 1 and 2 fields
  u32 flags = 0, options = 0;
  f32 frameRate = 0;
  u32 surface = 0;  // the caller's handle; for system memory the address of a PcomSystemLayer
  PcomRect source, destination;
  u32 alpha = 0;       // 255: opaque
  PcomRect newPixels;  // what changed in system memory
  u8 keyLow = 0, keyHigh = 0, reserved82[2] = {};
  u32 fillColor = 0;  // alpha, R, G, B from the top byte on
  u32 windowCount = 0;
  PcomWindow windows[kMaxPcomWindows];
  u32 colorMatrix = 0;  // 1 BT.601, 2 BT.709
  u32 colorRange = 0;   // 1: full
  u32 reserved740 = 0;
  u64a start = 0, end = 0;
  u32 bufferId = 0;     // names system memory from frame to frame
  f32 procAmp[4] = {};  // brightness, contrast, saturation, hue
  u32 cadenceCode = 0;  // pulldown of a main video
};
static_assert(sizeof(PcomStreamEntry) == 784 && offsetof(PcomStreamEntry, windowCount) == 88 &&
              offsetof(PcomStreamEntry, colorMatrix) == 732 &&
              offsetof(PcomStreamEntry, start) == 744 &&
              offsetof(PcomStreamEntry, cadenceCode) == 780);

struct PcomStreamSet {
  u32 size = 25'096, count = 0;
  PcomStreamEntry entries[2][kMaxPcomStreams];  // by view
};
static_assert(sizeof(PcomStreamSet) == 25'096);

struct PcomSystemLayer {
  u32 reserved[2] = {};
  u32 fourcc = 0, width = 0, height = 0, pitch = 0;
  const u8* pixels = nullptr;
};
static_assert(sizeof(PcomSystemLayer) == 28);

struct PcomRenderRequest {
  u32 size = 8, flags = 0;  // 1: compose nothing
};
static_assert(sizeof(PcomRenderRequest) == 8);

struct PcomPresentAnswer {
  u32 size = 12, queuedFrames = 0;
  u32 flipAnswer = 0;  // of the kernel driver, when only the overlay is used
};
static_assert(sizeof(PcomPresentAnswer) == 12);

}  // namespace roz
