#include "encode/xep/session/xep_table_stage.h"

#include <algorithm>
#include <span>

#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/pipeline/picture_request.h"

namespace roz {
namespace {

// A choice by the options of a stream.
struct TableRow {
  static constexpr u32 kColumns = 6;
  i8 options[kColumns];
  i8 tableId;
};

constexpr i8 kAny = -1, kNone = kNoDefaultTable, kUnsupported = kUnsupportedTableMode;

// Options A, B, D, F, whether there are 10 bits, whether there is option H. The first row that fits
// counts; a stream that fits none needs no table.
constexpr TableRow kHevcLowModes[] = {{{4, 0, kAny, 0, kAny, kAny}, 1},
                                      {{0, 1, 0, 0, 0, kAny}, 2},
                                      {{0, 1, 0, 0, 1, kAny}, kUnsupported},
                                      {{0, 1, 1, 0, kAny, kAny}, 2},
                                      {{0, 1, kAny, 4, kAny, kAny}, kUnsupported},
                                      {{4, 1, kAny, 0, kAny, kAny}, 1},
                                      {{4, 1, kAny, 4, 1, kAny}, 1},
                                      {{4, 1, kAny, kAny, kAny, kAny}, kUnsupported}};

constexpr TableRow kHevcHighModes[] = {{{2, kAny, 2, 0, 0, kAny}, 3},
                                       {{2, kAny, 2, 0, 1, kAny}, 2},
                                       {{2, kAny, 2, 4, kAny, 0}, 5},
                                       {{2, kAny, 2, 4, kAny, 1}, 7},
                                       {{4, kAny, 2, 0, 0, kAny}, 6},
                                       {{4, kAny, 2, 0, 1, kAny}, kUnsupported},
                                       {{4, kAny, 2, 4, 1, kAny}, 6},
                                       {{4, kAny, 2, kAny, kAny, kAny}, kNone},
                                       {{0, kAny, 0, 0, 0, kAny}, 2},
                                       {{0, kAny, 0, 0, 1, kAny}, kUnsupported},
                                       {{0, kAny, 1, 0, kAny, kAny}, 2},
                                       {{0, kAny, 0, 4, 1, 0}, 10},
                                       {{0, kAny, 0, 4, 1, 1}, 11},
                                       {{0, kAny, kAny, 4, kAny, kAny}, kUnsupported},
                                       {{4, kAny, kAny, 0, kAny, kAny}, 3},
                                       {{4, kAny, kAny, 4, 1, 0}, 8},
                                       {{4, kAny, kAny, 4, 1, 1}, 9},
                                       {{4, kAny, kAny, kAny, kAny, kAny}, kNone},
                                       {{kAny, kAny, kAny, 4, 0, kAny}, kUnsupported}};

// The same columns, of which H.264 has only the first and the third.
constexpr TableRow kH264MiddleModes[] = {{{4, kAny, kAny, kAny, kAny, kAny}, 1},
                                         {{0, kAny, kAny, kAny, kAny, kAny}, 2}};

constexpr TableRow kH264OtherModes[] = {{{2, kAny, 2, kAny, kAny, kAny}, 3},
                                        {{4, kAny, 2, kAny, kAny, kAny}, 6},
                                        {{4, kAny, kAny, kAny, kAny, kAny}, 3},
                                        {{0, kAny, kAny, kAny, kAny, kAny}, 2}};

i32 FindTable(std::span<const TableRow> rows, const u32 (&options)[TableRow::kColumns]) {
  const auto fits = [&](const TableRow& row) {
    return std::ranges::equal(row.options, options, [](i8 wanted, u32 option) {
      return wanted == kAny || u32(wanted) == option;
    });
  };
  const auto row = std::ranges::find_if(rows, fits);
  return row != rows.end() ? row->tableId : kNoDefaultTable;
}

}  // namespace

i32 H264TableIdFromParameters(const H264SequenceBlock& sequence) {
  const u32 mode = sequence.sequenceModeCode;
  if (mode == 0) return kNoDefaultTable;
  const bool isMiddle = mode >= 4 && mode <= 6;
  return FindTable(isMiddle ? std::span<const TableRow>(kH264MiddleModes) : kH264OtherModes,
                   {sequence.tableConfig.optionA, 0, sequence.tableConfig.optionD});
}

i32 HevcTableIdFromParameters(const HevcSequenceBlock& sequence) {
  const u32 mode = sequence.sequenceMode;
  if (mode == 0) return kNoDefaultTable;
  const TableConfig& config = sequence.tableConfig;
  const TableParams& params = sequence.tableParams;
  return FindTable(mode >= 4 ? std::span<const TableRow>(kHevcHighModes) : kHevcLowModes,
                   {config.optionA, config.optionB, config.optionD, params.optionF,
                    params.highBitDepth, params.optionH != 0});
}

Result XepTableStage::SelectDefaultTables(VideoDevice* device, const H264SequenceBlock& sequence) {
  config_ = sequence.tableConfig;
  params_ = {.optionF = sequence.tableOptionF,
             .optionG = sequence.tableOptionG,
             .optionH = sequence.tableOptionH};
  return Load(device, H264TableIdFromParameters(sequence));
}

Result XepTableStage::SelectDefaultTables(VideoDevice* device, const HevcSequenceBlock& sequence) {
  config_ = sequence.tableConfig;
  params_ = sequence.tableParams;
  return Load(device, HevcTableIdFromParameters(sequence));
}

Result XepTableStage::Load(VideoDevice* device, i32 tableId) {
  if (tableId == kUnsupportedTableMode) return kResultNotHandled;
  return tableId != kNoDefaultTable ? LoadDefaultTableFile(device, u32(tableId)) : kResultOk;
}

Result XepTableStage::Process(VideoDevice* device, PictureRequest* request) {
  XepFirmwareInterface& packages = *request->packages;
  Result result = kResultOk;
  if (!isConfigured_) {
    result = packages.WriteTableConfig(config_);
    if (result == kResultOk) result = packages.WriteTableParams(params_);
  }
  if (result == kResultOk && table_ != nullptr) {
    result = packages.WriteDefaultTableBuffer(table_, tableSize_);
  }
  if (result == kResultOk) result = EncodeStage::Process(device, request);
  if (result == kResultOk) isConfigured_ = true;
  return result;
}

}  // namespace roz
