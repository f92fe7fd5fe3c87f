#include "encode/xep/stats/stats_columns.h"

#include <cstdio>
#include <cstring>

#include "core/os/files.h"

namespace roz {
namespace {

// Where the firmware writes a number: byte offsets in records of 424, 376 and 384 bytes. 0: it
// does not.
struct Column {
  const char* label;
  u32 offsets[3];
  bool isQpReset = false;
};

// clang-format off
constexpr Column kColumns[] = {
    {"total_encoding_cycle_count", {352, 0, 0}},
    {"throughput(fps)", {0, 312, 312}},
    {"temporal_layer_index", {264, 248, 256}},
    {"enabled_filler_data", {0, 0, 28}},
    {"filler_data_size", {0, 0, 32}},
    {"rc_qp_frame", {48, 0, 0}},
    {"rc_qp_first_ctb", {52, 40, 48}},
    {"rc_qp_avg_ctb", {56, 44, 52}},
    {"rc_qp_max_ctb", {60, 48, 56}},
    {"rc_qp_min_ctb", {64, 52, 60}},
    {"rc_decoder_buffer_level", {68, 56, 64}},
    {"rc_tbr_global_balance", {72, 60, 68}},
    {"rc_tbr_local_balance", {76, 64, 72}},
    {"rc_flag_scene_change_detected", {80, 68, 76}},
    {"rc_max_framesize_final", {84, 72, 80}},
    {"rc_actual_framesize", {88, 76, 84}},
    {"rc_skip_detected", {92, 80, 88}},
    {"rc_preencode_target_bitcount", {224, 212, 220}},
    {"rc_preencode_QP0", {228, 216, 224}},
    {"rc_preencode_QP1", {232, 220, 228}},
    {"rc_preencode_bc0", {236, 224, 232}},
    {"rc_preencode_bc1", {240, 228, 236}},
    {"rc_preencode_bc_final", {244, 232, 240}},
    {"rc_preencode_avg_ratio", {248, 236, 244}},
    {"rc_preencode_skip_detected0", {252, 240, 248}},
    {"rc_preencode_skip_detected1", {256, 244, 252}},
    {"rc_rd_final", {96, 84, 92}},
    {"rc_rd_intra", {100, 88, 96}},
    {"rc_rd_inter", {104, 92, 100}},
    {"rc_sad_final", {108, 96, 104}},
    {"rc_sad_intra", {112, 100, 108}},
    {"rc_sad_inter", {116, 104, 112}},
    {"rc_pix_intra", {120, 108, 116}},
    {"rc_pix_inter", {124, 112, 120}},
    {"rc_pix_skip", {128, 116, 124}},
    {"rc_bitcount_residual", {132, 120, 128}},
    {"rc_bitcount_all_minus_header", {136, 124, 132}},
    {"rc_bitcount_motion", {140, 128, 136}},
    {"rc_bitcount_inter", {144, 132, 140}},
    {"rc_bitcount_intra", {148, 136, 144}},
    {"rc_mv_x_frame", {152, 140, 148}},
    {"rc_mv_y_frame", {156, 144, 152}},
    {"rc_preencode_rd_final", {160, 148, 156}},
    {"rc_preencode_rd_intra", {164, 152, 160}},
    {"rc_preencode_rd_inter", {168, 156, 164}},
    {"rc_preencode_sad_final", {172, 160, 168}},
    {"rc_preencode_sad_intra", {176, 164, 172}},
    {"rc_preencode_sad_inter", {180, 168, 176}},
    {"rc_preencode_pix_intra", {184, 172, 180}},
    {"rc_preencode_pix_inter", {188, 176, 184}},
    {"rc_preencode_pix_skip", {192, 180, 188}},
    {"rc_preencode_bitcount_residual", {196, 184, 192}},
    {"rc_preencode_bitcount_all_minus_header", {200, 188, 196}},
    {"rc_preencode_bitcount_motion", {204, 192, 200}},
    {"rc_preencode_bitcount_inter", {208, 196, 204}},
    {"rc_preencode_bitcount_intra", {212, 200, 208}},
    {"rc_preencode_mv_x_frame", {216, 204, 212}},
    {"rc_preencode_mv_y_frame", {220, 208, 216}},
    {"rc_pa_reset_qp_mode", {260, 0, 0}, true},
    {"downsample_cycle_count", {404, 252, 376}},
    {"preencode_cycle_count", {408, 256, 380}},
    {"hist_bin0", {376, 0, 0}},
    {"hist_bin1", {380, 0, 0}},
    {"hist_bin2", {384, 0, 0}},
    {"hist_bin3", {388, 0, 0}},
    {"hist_bin4", {392, 0, 0}},
    {"hist_max", {364, 0, 0}},
    {"hist_avg", {368, 0, 0}},
    {"hist_avg_cnt", {372, 0, 0}},
    {"encLMIHistBin0", {0, 324, 324}},
    {"encLMIHistBin1", {0, 328, 328}},
    {"encLMIHistBin2", {0, 332, 332}},
    {"encLMIHistBin3", {0, 336, 336}},
    {"encLMIHistBin4", {0, 340, 340}},
    {"encLMIHistMaxLat", {0, 344, 344}},
    {"encLMIHistAccumLat", {0, 348, 348}},
    {"encLMIHistNumOfLatSamples", {0, 352, 352}},
    {"encLMIHistAccumBinCount", {0, 356, 356}},
    {"encLMIHistNumOfBinSamples", {0, 360, 360}},
    {"encLMIHistSatFlag", {0, 364, 364}},
    {"icache_misses", {0, 368, 368}},
    {"dcache_misses", {0, 372, 372}},
};
// clang-format on

static_assert(kFeedback376.encodingTime == 312 && kFeedback384.encodingTime == 312);
const Column& kThroughput = kColumns[1];  // its offset is that of the encoding time

u32 GetForm(StatsColumns columns) {
  if (columns == StatsColumns::Legacy) return 2;
  return columns == StatsColumns::Generation0 ? 1 : 0;
}

}  // namespace

void WriteStatsLine(const char* fileName, StatsColumns columns, const u8* record) {
  std::FILE* const file = OpenFile(fileName, false, kOpenWrite | kOpenAppend);
  if (file == nullptr) return;

  const u32 form = GetForm(columns);
  for (const Column& column : kColumns) {
    const u32 offset = column.offsets[form];
    if (offset == 0 || (column.isQpReset && columns != StatsColumns::WithQpReset)) continue;

    u32 value = 0;
    std::memcpy(&value, record + offset, sizeof(value));
    if (&column == &kThroughput && value != 0) value = 1'000'000 / value;
    std::fprintf(file, "%s, %d, ", column.label, i32(value));
  }
  std::fputs("\n", file);
  std::fclose(file);
}

}  // namespace roz
