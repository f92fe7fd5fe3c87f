#include <algorithm>
#include <cstring>
#include <span>

#include "core/float_rect.h"
#include "d3d9/device/dx9_video_device.h"
#include "d3d9/overlay/overlay_entries.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

constexpr u32 kQueryAdjustments = 0x00A00004, kSetAdjustments = 0x00A00008;

// --- Blocks of the kernel driver

struct RequestHeader {
  u32 bytes = 0;  // without this word
  u32 word4 = 16, query = 0, words12[2] = {}, word20 = 32, words24[2] = {}, count = 0,
      words36[4] = {};
};
static_assert(sizeof(RequestHeader) == 52);

struct Adjustment {
  f32 minimum, maximum, preset, word12, current;
  u32 word20, isSupported, word28, word32;
};
static_assert(sizeof(Adjustment) == 36);

struct AdjustmentAnswer {
  u32 bytes = sizeof(AdjustmentAnswer) - sizeof(u32), words4[9] = {};
  Adjustment adjustments[5] = {};
  u32 words220[530] = {};
};
static_assert(sizeof(AdjustmentAnswer) == 2340);

struct AdjustmentChange {
  u32 bytes = sizeof(AdjustmentChange), id = 0, word8 = 0;
  f32 value = 0;
  u32 words16[4] = {};
};
static_assert(sizeof(AdjustmentChange) == 32);

// --- What the host calls them

struct Control {
  u32 id;  // of the driver, and the place of its record
  u32 flag;
  i32 D3DDDIARG_OVERLAYCOLORCONTROLS::*value;
  i32 lowest, normal, highest;  // normal: the display's preset
};

// In the order in which they are set. Gamma has no preset.
constexpr u32 kGamma = 4;
constexpr Control kControls[] = {
    {0, 0x01, &D3DDDIARG_OVERLAYCOLORCONTROLS::brightness, 0, 750, 10000},
    {3, 0x08, &D3DDDIARG_OVERLAYCOLORCONTROLS::saturation, 0, 10000, 20000},
    {kGamma, 0x20, &D3DDDIARG_OVERLAYCOLORCONTROLS::gamma, 1, 1, 500},
    {1, 0x02, &D3DDDIARG_OVERLAYCOLORCONTROLS::contrast, 0, 10000, 20000},
    {2, 0x04, &D3DDDIARG_OVERLAYCOLORCONTROLS::hue, -180, 0, 180},
};

i32 MapRange(i64 value, i64 inLow, i64 inHigh, i64 outLow, i64 outHigh) {
  if (inLow == inHigh) return i32(outLow);
  return i32(outLow + (outHigh - outLow) * (value - inLow) / (inHigh - inLow));
}

struct DisplayRange {
  i32 lowest, normal, highest;
};

DisplayRange GetRange(const Control& control, const Adjustment& record) {
  const i32 lowest = TruncateTo<i32>(record.minimum);
  return {lowest, control.id == kGamma ? lowest : TruncateTo<i32>(record.preset),
          TruncateTo<i32>(record.maximum)};
}

i32 ToHostValue(const Control& control, const Adjustment& record) {
  const DisplayRange range = GetRange(control, record);
  const i32 current = TruncateTo<i32>(record.current);
  if (current >= range.lowest && current < range.normal) {
    return MapRange(current, range.lowest, range.normal, control.lowest, control.normal);
  }
  if (current >= range.normal && current <= range.highest) {
    return MapRange(current, range.normal, range.highest, control.normal, control.highest);
  }
  return control.normal;
}

f32 ToDisplayValue(const Control& control, const Adjustment& record, i32 value) {
  const DisplayRange range = GetRange(control, record);
  if (value < control.normal) {
    return f32(MapRange(value, control.lowest, control.normal, range.lowest, range.normal));
  }
  return f32(MapRange(value, control.normal, control.highest, range.normal, range.highest));
}

bool QueryAdjustments(VideoDevice& device, AdjustmentAnswer* answer) {
  const RequestHeader request = {.bytes = sizeof(request) - sizeof(u32),
                                 .query = kQueryAdjustments};
  return device.SendGenericEscape(sizeof(request), &request, sizeof(*answer), answer) == 0;
}

void SendChanges(VideoDevice& device, std::span<const AdjustmentChange> changes) {
  struct {
    RequestHeader header;
    AdjustmentChange changes[std::size(kControls)];
  } request;
  const u32 bytes = u32(sizeof(RequestHeader) + changes.size_bytes());
  request.header = {
      .bytes = bytes - u32(sizeof(u32)), .query = kSetAdjustments, .count = u32(changes.size())};
  std::ranges::copy(changes, request.changes);
  u32 answer = 0;
  device.SendGenericEscape(bytes, &request, sizeof(answer), &answer);
}

}  // namespace

HResult GetOverlayColorControls(HostDevice host, D3DDDIARG_OVERLAYCOLORCONTROLS* arguments) {
  Dx9VideoDevice* const device = host != 0 ? GetVideoDevice(host) : nullptr;
  AdjustmentAnswer answer;
  if (device == nullptr || arguments == nullptr || !QueryAdjustments(*device, &answer)) {
    return kHrInvalidArgument;
  }
  arguments->flags = 0;
  for (const Control& control : kControls) {
    const Adjustment& record = answer.adjustments[control.id];
    if (record.isSupported == 0) continue;
    arguments->flags |= control.flag;
    arguments->*control.value = ToHostValue(control, record);
  }
  return kHrInvalidArgument;
}

HResult SetOverlayColorControls(HostDevice host, const D3DDDIARG_OVERLAYCOLORCONTROLS* arguments) {
  Dx9VideoDevice* const device = host != 0 ? GetVideoDevice(host) : nullptr;
  AdjustmentAnswer answer;
  if (device == nullptr || arguments == nullptr || !QueryAdjustments(*device, &answer)) {
    return kHrInvalidArgument;
  }
  AdjustmentChange changes[std::size(kControls)];
  u32 count = 0;
  for (const Control& control : kControls) {
    const Adjustment& record = answer.adjustments[control.id];
    const i32 value = arguments->*control.value;
    const bool isWanted = record.isSupported != 0 && (arguments->flags & control.flag) != 0;
    if (!isWanted || value < control.lowest || value > control.highest) continue;
    changes[count++] = {.id = control.id, .value = ToDisplayValue(control, record, value)};
  }
  if (count != 0) SendChanges(*device, {changes, count});
  return kHrInvalidArgument;
}

}  // namespace roz
