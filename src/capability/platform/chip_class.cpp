#include "capability/platform/chip_class.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {
namespace {

constexpr u32 kLast = 0xFFFFFFFF;
constexpr u32 kAnyDevice = 0xFFFFFFFF;

struct ChipClassRow {
  u32 family;
  u32 firstRevision, lastRevision;
  u32 deviceId;
  u32 chipClass;
};

// The first row that fits decides.
// clang-format off
constexpr ChipClassRow kChipClasses[] = {
    { 90,   0,    19, kAnyDevice, 16},
    { 90,  20,    39, kAnyDevice, 17},
    { 90,  40,    59, kAnyDevice, 18},
    { 90,  60, kLast, kAnyDevice, 19},

    { 95,  36,    64, 0x9541, 41},
    { 95,  36,    64, 0x9542, 42},
    { 95,  36,    64, kAnyDevice, kNoChipClass},
    { 95,   0, kLast, 0x9532, 32},
    { 95,   0, kLast, 0x9534, 34},
    { 95,   0, kLast, 0x9535, 35},
    { 95,   0, kLast, 0x9536, 36},

    {100,   0,    19, kAnyDevice, 27},
    {100,  20,    39, kAnyDevice, 28},
    {100,  40,    49, kAnyDevice, 29},
    {100,  50,    59, kAnyDevice, 40},
    {100,  60, kLast, kAnyDevice, 30},

    {105,   0, kLast, 0xA543, 43},
    {105,   0, kLast, 0xA544, 44},
    {105,   0, kLast, 0xA545, 45},
    {105,   0, kLast, 0xA546, 46},

    {110,   0,    19, kAnyDevice, 37},
    {110,  20,    39, kAnyDevice, 38},
    {110,  40,    69, 0xB055, 55},
    {110,  40,    69, kAnyDevice, 39},
    {110,  70, kLast, kAnyDevice, kUnservedChipClass},

    {120,  20,    39, kAnyDevice, 50},
    {120,  40,    59, kAnyDevice, 51},
    {120,  60, kLast, kAnyDevice, 52},

    {125,   1,   128, kAnyDevice, 54},
    {125, 129,   191, kAnyDevice, 53},

    {130,   0,    19, kAnyDevice, kUnservedChipClass},
    {130,  20,    39, kAnyDevice, 56},
    {130,  60,    79, kAnyDevice, 59},
    {130,  80, kLast, kAnyDevice, 56},

    {135,   1,    64, kAnyDevice, 58},
    {135,  97,   254, kAnyDevice, 58},
};
// clang-format on

}  // namespace

u32 GetChipCapabilityClass(u32 family, u32 revision, u32 deviceId) {
  if (family == 91) family = 90;  // the same chips
  for (const ChipClassRow& row : kChipClasses) {
    if (family != row.family || revision < row.firstRevision || revision > row.lastRevision) {
      continue;
    }
    if (row.deviceId == kAnyDevice || row.deviceId == deviceId) return row.chipClass;
  }
  return kNoChipClass;
}

bool IsChipCapabilitySupported(u32 family, u32 revision, u32 deviceId, bool forced) {
  const bool isServed = GetChipCapabilityClass(family, revision, deviceId) != kUnservedChipClass;
  if (!isServed) ROZ_LOG(kLogCapCore);
  return (family >= 120 && isServed) || forced;
}

}  // namespace roz
