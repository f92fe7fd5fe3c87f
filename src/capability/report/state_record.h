#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <type_traits>

#include "capability/manager/mode_set.h"
#include "core/adapter/platform_info.h"
#include "core/forward.h"
#include "core/log/log_categories.h"
#include "core/root_object.h"

namespace roz {

class CapReportChannel;
class StreamRegistry;
struct DecisionInputs;
struct StreamSnapshot;

// --- The record

inline constexpr u32 kReportedCodecs = 13;
inline constexpr u32 kReportedStreams = 4;

enum ResolutionClass : u32 {
  kStandardInterlaced,
  kStandardProgressive,
  kHighInterlaced,
  kHighProgressive,
  kUltraHighProgressive,
  kResolutionClassCount
};

struct StateRecordCodec {
  u32 flags = 0;                              // bit 0: reported
  u32 groups[2][kResolutionClassCount] = {};  // of the first decode stream, of the second
};

struct StateRecordModeBlock {
  StateRecordCodec codecs[kReportedCodecs];
  u32 blueStretch = 0, colorRange = 0, colorStretch = 0, colorVibrance = 0, comprArtifRemov = 0;
  u32 deBlocking = 0, deinterlacing = 0, demoModeFullscreen = 0, demoModeSplitscreen = 0;
  u32 denoise = 0, detailEnhancement = 0, dwmSupport = 0, dynamicContrast = 0, falseContour = 0;
  u32 fleshtoneEnhancement = 0, frameRateConv = 0, holisticAdaptivity = 0, imageStabilization = 0;
  u32 lcdOverdrive = 0, maxFPS = 0, maxPcomResSize = 0, mosquitoNR = 0, pulldown = 0, scaling = 0;
  u32 shakeDetection = 0, staticGamma = 0, superResolution = 0, thirdPartyFilters = 0;
  u32 trueWhite = 0, yuvOverlay = 0, yuy2ToNv12 = 0, underlayState = 0;
};
static_assert(sizeof(StateRecordModeBlock) == 700);
static_assert(offsetof(StateRecordModeBlock, blueStretch) == 572);

// The mode sets of a core, in the order of the record.
enum StateRecordBlock : u32 {
  kBlockPcomSupported,
  kBlockNonPcomSupported,
  kBlockPcomAvailable,
  kBlockNonPcomAvailable,
  kBlockAllSupported,
  kBlockAllAvailable,
  kBlockCurrent,
  kBlockZelSettings,
  kBlockCurrentRecord,
  kBlockCount
};

struct StateRecordStream {
  u16 width = 0, height = 0;
  u32 codec = 0;
  u8 interlaced = 0, pad9[3] = {};
};

// All that the capability manager tells a monitor program. The fields are called as in the report.
// Clocks are in MHz.
struct StateRecord {
  u32 type = 14, size = sizeof(StateRecord);
  u32 frameNumber = 0;
  u32 numHardwareDecodeStreams = 0;  // all of them, also those that have no place below
  StateRecordStream streams[kReportedStreams];

  u32 asicID = 0, deviceID = 0, asicRevision = 0;
  u16 memSize = 0 /*MiB*/, memWidth = 0;
  u16 sClk = 0, mClk = 0, vClk = 0, dClk = 0;
  u16 sustainableSClk = 0, sustainableCUs = 0;
  u8 memoryType = 0, cpuCoresNum = 0, umaChannelNumber = 0, maxHTLinkWidth = 0;
  u16 umaClock = 0, sidePortClock = 0, htLinkFreq = 0, sidePortSize = 0;
  u8 powerPolicy = 0, perfMode = 0, currentPowerState = 0, paStatus = 0, lowPowerStateCapable = 0;
  u8 pcomSupport = 0, usingPcom = 0, dwmState = 0, slsEnabled = 0, inExclusiveMode = 0;
  u8 overlaysInUse = 0, activeKdxContexts = 0, isStereoEnabled = 0, pad117[3] = {};
  u32 desktopSize = 0, sixtyHzNormalizedPixelCount = 0, maxPcomResSize = 0;
  u16 substreamSize = 0;  // percent of the main stream
  u8 maxFPS = 0, rbNum = 0, simdNum = 0, isOrxCPU = 0, capClass = 0, internetVideoMode = 0;
  u32 key = 0;
  u32 desktopWidth[6] = {}, desktopHeight[6] = {};
  u8 isCloneMode = 0, pad193[3] = {};
  u32 streamWidth = 0, streamHeight = 0;
  u8 isProtected = 0, pad205 = 0;
  u16 sClkKDX = 0, sClkMax = 0, mClkKDX = 0, mClkMax = 0, vClkKDX = 0, dClkKDX = 0;
  u16 sClkMVC = 0, mClkMVC = 0, vClkMVC = 0, dClkMVC = 0;
  u16 lastRequestedSClock = 0, lastRequestedMClock = 0, pad230 = 0;
  u64a driverInstance = 0;
  u8 os = 0, servicePack = 0, isInterlaced = 0, pad243 = 0;
  u32 subsystemVendorID = 0, processId = 0;
  const char* processPath = nullptr;
  const char* driverVersion = nullptr;
  const char* deviceDescription = nullptr;
  u32 cTDP = 0, isEnforceSmoothPlayback = 0, pipelineId = 0;
  BiosInfo bios;
  u32 numClockwellEvents = 0, cmVersion = 0;
  u32 dxVersion = 0;  // 1 Direct3D 9, 2 Direct3D 11

  StateRecordModeBlock blocks[kBlockCount];
  u32 pad6700 = 0;
};
static_assert(sizeof(StateRecord) == 6704);
static_assert(offsetof(StateRecord, asicID) == 64);
static_assert(offsetof(StateRecord, memoryType) == 92);
static_assert(offsetof(StateRecord, desktopSize) == 120);
static_assert(offsetof(StateRecord, key) == 140);
static_assert(offsetof(StateRecord, sClkKDX) == 206);
static_assert(offsetof(StateRecord, driverInstance) == 232);
static_assert(offsetof(StateRecord, processPath) == 252);
static_assert(offsetof(StateRecord, bios) == 276);
static_assert(offsetof(StateRecord, blocks) == 400);
static_assert(std::has_unique_object_representations_v<StateRecord>);  // compared as memory

// --- Filling it

// What the record-based core has beside the rest. Clocks are in 10 kHz.
struct PolicyReport {
  u32 updateCount = 0, clockwellEventCount = 0;
  bool hasDescription = false;  // of capabilities
  u32 desktopWidth[6] = {}, desktopHeight[6] = {};
  bool isSingleDisplay = false;
  u32 displayDriverClocks[2] = {};  // engine, memory
  u32 extraMaxClocks[2] = {};
  u32 maxClocks[4] = {};  // engine, memory, two more
};

// What a core tells of itself; the record takes the rest from the device.
struct CoreReport {
  const void* core = nullptr;
  const StreamRegistry* streams = nullptr;
  const StreamSnapshot* snapshot = nullptr;
  u32 streamInfoSource = 0;                   // 1 Direct3D 9, 2 Direct3D 11
  std::optional<ModeSet> modes[kBlockCount];  // what is missing stays all zero
  u32 underlayState = 0;
  u32 requestedEngineMHz = 0, requestedMemoryMHz = 0;
  u32 sustainableEngineMHz = 0, sustainableEngines = 0;  // where there is no policy
  std::optional<PolicyReport> policy;
};

void BuildStateRecord(VideoDevice& device, const CoreReport& core, StateRecord* record);

// Tells the monitor program of the core's state if it has changed. Without a channel, and, unless
// forced, while the settings want forced reports only, `describe` is not even asked.
void SendStateReport(CapReportChannel* channel, VideoDevice* device, const char* reason, bool force,
                     LogCategory category, const std::function<void(CoreReport&)>& describe);

// --- Reasons

inline constexpr u32 kReasonCapacity = 1280;

// Adds what changed to a text of kReasonCapacity bytes; what does not fit is left out. Both begin
// with the marker of names, ROZ_TWEAK. Without a channel nobody reads the text.
void AppendChangeReason(const CapReportChannel* channel, char* text, const char* fragment);

// --- "sys.csv"

// Appends what the last decision was made from to a file in the temporary folder.
Result WriteSysCsv(u32 family, u32 revision, u32 auxId, const DecisionInputs& inputs);

}  // namespace roz
