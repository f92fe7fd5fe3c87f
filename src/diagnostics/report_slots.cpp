#include "diagnostics/report_slots.h"

#include <algorithm>
#include <array>
#include <span>

namespace roz {

namespace {

struct Range {
  u16 firstSlot, firstId, count;
};

constexpr Range kOperations[] = {
    {1, 1, 56},    {57, 58, 31},  {88, 90, 19},  {107, 110, 4},  {112, 115, 18}, {131, 204, 76},
    {207, 282, 1}, {208, 133, 2}, {210, 114, 1}, {211, 135, 17}, {228, 160, 1},  {229, 152, 5},
    {234, 158, 2}, {236, 157, 1}, {237, 161, 6}, {243, 280, 2},  {267, 168, 10}, {277, 167, 1},
    {278, 109, 1}, {279, 57, 1},  {280, 89, 1},  {308, 188, 6},  {314, 342, 1},  {315, 194, 2},
    {317, 198, 1}, {318, 202, 1}, {336, 199, 2},
};

constexpr Range kKernels[] = {
    {245, 2, 4},   {249, 11, 5},  {254, 17, 6},  {260, 16, 1},  {261, 1, 1},   {262, 6, 5},
    {281, 23, 5},  {286, 29, 4},  {290, 28, 1},  {291, 33, 17}, {319, 52, 9},  {328, 66, 1},
    {329, 103, 7}, {338, 142, 6}, {344, 164, 2}, {346, 67, 36}, {382, 152, 2},
};

template <u32 kCount>
constexpr std::array<ReportSlot, kCount> MakeMap(std::span<const Range> ranges) {
  std::array<ReportSlot, kCount> map;
  map.fill(kNoReportSlot);
  for (const Range& range : ranges) {
    for (u32 i = 0; i < range.count; ++i) map[range.firstId + i] = range.firstSlot + i;
  }
  return map;
}

constexpr auto kOperationSlots = MakeMap<357>(kOperations);
constexpr auto kKernelSlots = MakeMap<168>(kKernels);

template <typename Map>
constexpr ReportSlot Find(const Map& map, u32 id) {
  return id < map.size() ? map[id] : kNoReportSlot;
}

}  // namespace

ReportSlot FindOperationSlot(u32 operation) { return Find(kOperationSlots, operation); }

ReportSlot FindKernelSlot(u32 kernelId) { return Find(kKernelSlots, kernelId); }

const char* GetReportSlotName(ReportSlot slot) {
  const auto covers = [=](const Range& range) {
    return slot >= range.firstSlot && slot < u32(range.firstSlot) + range.count;
  };
  const bool isAssigned =
      std::ranges::any_of(kOperations, covers) || std::ranges::any_of(kKernels, covers);
  return isAssigned ? nullptr : "Invalid";
}

}  // namespace roz
