#include "capability/report/cap_report_channel.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <string_view>
#include <utility>

#include "core/settings/tweak_memory.h"

namespace roz {
namespace {

constexpr u16 kMonitorPort = 1234;
constexpr u32 kMessageType = 1;
constexpr size_t kUsualLength = 5120;

// Nested sections of items: "name{key:value;}".
class ReportTextWriter {
 public:
  ReportTextWriter() { text_.reserve(kUsualLength); }

  void AppendItem(std::string_view key, u64 value) {
    text_.append(key).append(":").append(std::to_string(value)).append(";");
  }

  void AppendKeyValue(std::string_view key, std::string_view value) {
    const char* const quote = value.find(':') != value.npos ? "\"" : "";
    text_.append(key).append(":").append(quote).append(value).append(quote).append(";");
  }

  void OpenSection(std::string_view name) { text_.append(name).append("{"); }
  void CloseSection() { text_.append("}"); }

  std::string Take() { return std::move(text_); }

 private:
  std::string text_;
};

std::string WithIndex(const char* name, u32 index) { return name + std::to_string(index); }

// --- Numbers of a record, by key

struct NumberItem {
  const char* key;
  size_t offset, size;
};

#define ITEM(field) \
  { #field, offsetof(StateRecord, field), sizeof(StateRecord::field) }

constexpr NumberItem kSystemItems[] = {
    ITEM(asicID),
    ITEM(deviceID),
    ITEM(asicRevision),
    ITEM(memSize),
    ITEM(memWidth),
    ITEM(sClk),
    ITEM(mClk),
    ITEM(vClk),
    ITEM(dClk),
    ITEM(sustainableSClk),
    ITEM(sustainableCUs),
    ITEM(lastRequestedSClock),
    ITEM(lastRequestedMClock),
    ITEM(memoryType),
    ITEM(cpuCoresNum),
    ITEM(umaChannelNumber),
    ITEM(maxHTLinkWidth),
    ITEM(umaClock),
    ITEM(sidePortClock),
    ITEM(htLinkFreq),
    ITEM(sidePortSize),
    ITEM(powerPolicy),
    ITEM(perfMode),
    ITEM(currentPowerState),
    ITEM(paStatus),
    ITEM(lowPowerStateCapable),
    ITEM(pcomSupport),
    ITEM(usingPcom),
    ITEM(dwmState),
    ITEM(slsEnabled),
    // Monitor programs know it by this spelling.
    {"inExlusiveMode", offsetof(StateRecord, inExclusiveMode), 1},
    ITEM(overlaysInUse),
    ITEM(activeKdxContexts),
    ITEM(isStereoEnabled),
    ITEM(desktopSize),
    ITEM(sixtyHzNormalizedPixelCount),
    ITEM(maxPcomResSize),
    ITEM(substreamSize),
    ITEM(maxFPS),
    ITEM(rbNum),
    ITEM(simdNum),
    ITEM(isOrxCPU),
    ITEM(capClass),
    ITEM(internetVideoMode),
    ITEM(key),
};

constexpr NumberItem kStreamItems[] = {
    ITEM(isCloneMode), ITEM(streamWidth),  ITEM(streamHeight),      ITEM(isProtected),
    ITEM(sClkKDX),     ITEM(sClkMax),      ITEM(mClkKDX),           ITEM(mClkMax),
    ITEM(vClkKDX),     ITEM(dClkKDX),      ITEM(sClkMVC),           ITEM(mClkMVC),
    ITEM(vClkMVC),     ITEM(dClkMVC),      ITEM(driverInstance),    ITEM(os),
    ITEM(servicePack), ITEM(isInterlaced), ITEM(subsystemVendorID), ITEM(processId),
};

constexpr NumberItem kLastSystemItems[] = {
    ITEM(numClockwellEvents),      ITEM(cmVersion),  ITEM(dxVersion),
    ITEM(isEnforceSmoothPlayback), ITEM(pipelineId),
};

#undef ITEM
#define ITEM(field) \
  { #field, offsetof(StateRecordModeBlock, field), sizeof(u32) }

constexpr NumberItem kModeItems[] = {
    ITEM(deinterlacing),
    ITEM(denoise),
    ITEM(pulldown),
    ITEM(scaling),
    ITEM(detailEnhancement),
    ITEM(colorVibrance),
    ITEM(dynamicContrast),
    ITEM(fleshtoneEnhancement),
    ITEM(blueStretch),
    ITEM(staticGamma),
    ITEM(yuvOverlay),
    ITEM(dwmSupport),
    ITEM(demoModeFullscreen),
    ITEM(demoModeSplitscreen),
    ITEM(mosquitoNR),
    ITEM(deBlocking),
    ITEM(thirdPartyFilters),
    ITEM(maxPcomResSize),
    ITEM(maxFPS),
    ITEM(imageStabilization),
    ITEM(superResolution),
    ITEM(colorStretch),
    ITEM(holisticAdaptivity),
    ITEM(falseContour),
    ITEM(comprArtifRemov),
    ITEM(trueWhite),
    ITEM(yuy2ToNv12),
    ITEM(lcdOverdrive),
    ITEM(frameRateConv),
    ITEM(colorRange),
    ITEM(shakeDetection),
    ITEM(underlayState),
};

#undef ITEM

void AppendItems(ReportTextWriter& writer, std::span<const NumberItem> items, const void* record) {
  for (const NumberItem& item : items) {
    u64 value = 0;
    std::memcpy(&value, static_cast<const u8*>(record) + item.offset, item.size);
    writer.AppendItem(item.key, value);
  }
}

// --- Sections

template <size_t kSize>
std::string_view ToText(const char (&field)[kSize]) {
  return {field, strnlen(field, kSize)};
}

std::string_view ToText(const char* textOrNull) {
  return textOrNull != nullptr ? std::string_view(textOrNull) : std::string_view();
}

void AppendSystemInfo(ReportTextWriter& writer, const StateRecord& record, const char* reason) {
  writer.OpenSection("systemInfo");
  AppendItems(writer, kSystemItems, &record);
  for (u32 i = 0; i < std::size(record.desktopWidth); ++i) {
    writer.AppendItem(WithIndex("desktopWidth", i), record.desktopWidth[i]);
    writer.AppendItem(WithIndex("desktopHeight", i), record.desktopHeight[i]);
  }
  AppendItems(writer, kStreamItems, &record);

  char plainReason[kReasonCapacity] = {};
  if (reason != nullptr) StripNameMarker(plainReason, reason, sizeof(plainReason));
  writer.AppendKeyValue("processPath", ToText(record.processPath));
  writer.AppendKeyValue("driverVersion", ToText(record.driverVersion));
  writer.AppendKeyValue("deviceDescription", ToText(record.deviceDescription));
  writer.AppendItem("cTDP", record.cTDP);
  writer.AppendKeyValue("eventDescription", plainReason);
  writer.AppendKeyValue("biosVersion", ToText(record.bios.version));
  writer.AppendKeyValue("biosDate", ToText(record.bios.date));
  writer.AppendKeyValue("biosPartNumber", ToText(record.bios.partNumber));
  AppendItems(writer, kLastSystemItems, &record);
  writer.CloseSection();
}

void AppendDecodeInfo(ReportTextWriter& writer, const StateRecord& record) {
  writer.OpenSection("decodeInfo");
  writer.AppendItem("frameNumber", record.frameNumber);
  writer.AppendItem("numHardwareDecodeStreams", record.numHardwareDecodeStreams);
  const u32 count = std::min(record.numHardwareDecodeStreams, kReportedStreams);
  for (u32 i = 0; i < count; ++i) {
    const StateRecordStream& stream = record.streams[i];
    writer.OpenSection(WithIndex("hardwareDecodeStreamInfo", i));
    writer.AppendItem("width", stream.width);
    writer.AppendItem("height", stream.height);
    writer.AppendItem("codec", stream.codec);
    writer.AppendItem("interlaced", stream.interlaced);
    writer.AppendKeyValue("name", GetCodecName(stream.codec));
    writer.CloseSection();
  }
  writer.CloseSection();
}

// Null: no class at all.
const char* GetResolutionName(const u32 (&classes)[kResolutionClassCount]) {
  constexpr const char* kNames[16] = {nullptr, "SDi",         "SDp",         "SDi/p",
                                      "HDi",   "HDi + SDi",   "HDi + SDp",   "HDi + SDi/p",
                                      "HDp",   "HDp + SDi",   "HDp + SDp",   "HDp + SDi/p",
                                      "HDi/p", "HDi/p + SDi", "HDi/p + SDp", "HDi/p + SDi/p"};
  if (classes[kUltraHighProgressive] != 0) return "UHDp";
  u32 index = 0;
  for (u32 i = kUltraHighProgressive; i-- != 0;) index = 2 * index + (classes[i] != 0);
  return kNames[index];
}

void AppendModes(ReportTextWriter& writer, const char* name, const StateRecordModeBlock& block) {
  writer.OpenSection(name);
  for (u32 group = 0; group < 2; ++group) {
    writer.OpenSection(WithIndex("streamDecodeSupport", group));
    u32 count = 0;
    for (u32 code = 0; code < kReportedCodecs; ++code) {
      const char* const support = GetResolutionName(block.codecs[code].groups[group]);
      if ((block.codecs[code].flags & 1) == 0 || support == nullptr) continue;
      writer.OpenSection(WithIndex("codecs", count++));
      writer.AppendKeyValue("name", GetCodecName(code));
      writer.AppendKeyValue("support", support);
      writer.CloseSection();
    }
    writer.AppendItem("numSupportedCodecs", count);
    writer.CloseSection();
  }
  AppendItems(writer, kModeItems, &block);
  writer.CloseSection();
}

}  // namespace

const char* GetCodecName(u32 code) {
  constexpr const char* kNames[] = {"H.264",     "VC-1", "MPEG-2",  "MPEG-4 ASP",
                                    "H.264 MVC", "WMV9", "Unknown", "H264 Performance",
                                    "MJPEG"};
  return code < std::size(kNames) ? kNames[code] : "Unknown";
}

std::string CapStateReport(const StateRecord& record, const char* reason) {
  constexpr struct {
    const char* name;
    StateRecordBlock block;
  } kModeSections[] = {
      {"pcomSupported", kBlockPcomSupported},
      {"nonPcomSupported", kBlockNonPcomSupported},
      {"pcomAvailable", kBlockPcomAvailable},
      {"nonPcomAvailable", kBlockNonPcomAvailable},
      {"current", kBlockCurrent},
      {"allSupported", kBlockAllSupported},
      {"allAvailable", kBlockAllAvailable},
      {"zelSettings", kBlockZelSettings},
      {"currentRecord", kBlockCurrentRecord},
  };
  ReportTextWriter writer;
  writer.OpenSection("caps");
  writer.AppendItem("version", record.type);
  AppendSystemInfo(writer, record, reason);
  AppendDecodeInfo(writer, record);
  for (const auto& section : kModeSections) {
    AppendModes(writer, section.name, record.blocks[section.block]);
  }
  writer.CloseSection();
  return writer.Take();
}

CapReportChannel::CapReportChannel(std::unique_ptr<DebugMonitorConnection> connection)
    : connection_(std::move(connection)) {}

Result CapReportChannel::SendStateRecord(const StateRecord& record, const char* reason) {
  const std::lock_guard lock(mutex_);
  if (hasSent_ && std::memcmp(&record, &lastRecord_, sizeof(record)) == 0) return kResultOk;
  lastRecord_ = record;
  hasSent_ = true;
  if (connection_ == nullptr) return kResultFailed;
  const std::string text = CapStateReport(record, reason);
  return connection_->SendScrambled(text.c_str(), u32(text.size() + 1));
}

std::unique_ptr<CapReportChannel> CreateCapReportChannel(u32 address) {
  return std::unique_ptr<CapReportChannel>(new (std::nothrow) CapReportChannel(
      DebugMonitorConnection::Create(address, kMonitorPort, kMessageType)));
}

}  // namespace roz
