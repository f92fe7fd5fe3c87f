#pragma once

#include "platform/types.h"

namespace roz {

// One number for each piece of GPU work, whether a shader operation or a kernel. Reports and trace
// markers carry it and users name it in settings, so the assignment must not change.
using ReportSlot = u32;

inline constexpr ReportSlot kNoReportSlot = 0xFFFFFFFF;

ReportSlot FindOperationSlot(u32 operation);
ReportSlot FindKernelSlot(u32 kernelId);

// "Invalid" for a slot that stands for nothing; null for all others, which have no names.
const char* GetReportSlotName(ReportSlot slot);

}  // namespace roz
