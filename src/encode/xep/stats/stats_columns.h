#pragma once

#include "encode/xep/stats/encode_feedback_record.h"

namespace roz {

// Which numbers a log has. H.264 and HEVC of one generation share them.
enum class StatsColumns : u32 { First, WithQpReset, Generation0, Legacy };

// Appends a line about a piece to the log, which lies in the current folder. Without the file there
// is no line.
void WriteStatsLine(const char* fileName, StatsColumns columns, const u8* record);

}  // namespace roz
