/*
 * Writes a starting set of register values from constant tables. WriteInitialState picks a table
 * by packet generation and by whether the writer serves compute, then sends the rows in table
 * order, each through the writer call that its kind selects. Rows whose value depends on the
 * adapter hold a marker instead of a number, and GetAdapterValue resolves it during writing. A new
 * register therefore needs just a row, while a new row kind or adapter value also needs a case in
 * the matching switch.
 */
#include <array>
#include <bit>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/packet_form.h"

namespace roz {

namespace {

// Selects the writer call for a row. Instances names no register: its `first` is 0 and goes
// unused, and its value is handed to SetNumInstances.
enum class StateKind : u8 { Context, Sh, IndexedSh, Uconfig, Instances };
using enum StateKind;

// Values that differ from adapter to adapter.
enum class AdapterValue : u8 { None, PrimaryConfig, SecondaryConfig, SampleMask, WaveLimit };
using enum AdapterValue;

// One packet: the values of registers in a row.
struct StateRow {
  // Takes up to seven values for consecutive registers; an eighth fails to compile because the
  // array has seven places. `first` is cut to 16 bits, which is enough for the numbers used here,
  // up to 0xC259.
  template <typename... Values>
  constexpr StateRow(StateKind kind, u32 first, Values... list)
      : kind(kind), count(sizeof...(list)), first(u16(first)), values{u32(list)...} {}
  // As a non-template, this wins overload resolution when the third argument is an AdapterValue.
  // The template would otherwise store the enumerator's own number as the register value.
  constexpr StateRow(StateKind kind, u32 first, AdapterValue value)
      : kind(kind), count(1), source(value), first(u16(first)) {}

  StateKind kind;
  u8 count;
  // None means that `values` holds the numbers. Otherwise `values` stays zero and the single
  // number is looked up at write time.
  AdapterValue source = AdapterValue::None;
  u16 first;
  std::array<u32, 7> values = {};
};

// clang-format off
constexpr StateRow kDraw110[] = {
    {Context, 0xA100, 0xFFFFFFFF}, {Context, 0xA2F9, 0x2C}, {Context, 0xA204, 0x90000},
    {Context, 0xA205, 4}, {Context, 0xA206, 0x300}, {Context, 0xA0D4, PrimaryConfig},
    {Context, 0xA30E, 0xFFFFFFFF}, {Context, 0xA30F, 0xFFFFFFFF}, {Context, 0xA001, 1},
    {Context, 0xA202, 0xCC0010}, {Context, 0xA08E, SampleMask}, {Context, 0xA101, 0},
    {Context, 0xA102, 0}, {Instances, 0, 1},
};

// Serves k130 as well as k120. Compared with kDraw110 it adds SecondaryConfig and two Sh rows.
constexpr StateRow kDraw120[] = {
    {Context, 0xA100, 0xFFFFFFFF}, {Context, 0xA2F9, 0x2C}, {Context, 0xA204, 0x90000},
    {Context, 0xA205, 4}, {Context, 0xA206, 0x300}, {Context, 0xA0D4, PrimaryConfig},
    {Context, 0xA0D5, SecondaryConfig}, {Context, 0xA30E, 0xFFFFFFFF},
    {Context, 0xA30F, 0xFFFFFFFF}, {Context, 0xA001, 1}, {Context, 0xA202, 0xCC0010},
    {Context, 0xA08E, SampleMask}, {Sh, 0x2C07, 0xFFFF}, {Sh, 0x2C46, 0xFFFF},
    {Context, 0xA101, 0}, {Context, 0xA102, 0}, {Instances, 0, 1},
};

// Has no adapter configuration words and no rows for 0xA100 to 0xA102; four Uconfig registers are
// set instead. The value for 0xA202 also differs from the earlier tables.
constexpr StateRow kDraw141[] = {
    {Uconfig, 0xC248, 0xFFFFFFFF}, {Context, 0xA2F9, 0x2C}, {Context, 0xA204, 0x90000},
    {Context, 0xA205, 4}, {Context, 0xA206, 0x300}, {Context, 0xA30E, 0xFFFFFFFF},
    {Context, 0xA30F, 0xFFFFFFFF}, {Context, 0xA001, 1}, {Context, 0xA202, 0xCC0011},
    {Context, 0xA08E, SampleMask}, {Sh, 0x2C07, 0xFFFF}, {Sh, 0x2C46, 0xFFFF},
    {Uconfig, 0xC249, 0}, {Uconfig, 0xC24A, 0}, {Instances, 0, 1}, {Context, 0xA2D5, 0x10000},
    {Uconfig, 0xC24B, 0}, {Context, 0xA2B2, 0}, {Context, 0xA20C, 0}, {Context, 0xA003, 0x2A},
    {Context, 0xA109, 0x12}, {Context, 0xA201, 0x10000}, {Context, 0xA293, 0x060201B8},
};

// Takes nothing from the adapter: 0xA08E gets fixed values here, so the profiling option does not
// change this table. Runs are merged where registers adjoin, for example 0xA204 with 0x90000 and 4
// sets 0xA204 and 0xA205 in one row.
constexpr StateRow kDraw143[] = {
    {Context, 0xA081, 0x80000000, 0x40004000}, {Context, 0xA08C, 0xAA99AAAA, 0},
    {Context, 0xA090, 0x80000000, 0x40004000}, {Context, 0xA094, 0x80000000, 0x40004000},
    {Context, 0xA0B4, 0, 0x3F800000}, {Context, 0xA103, 0},

    {Context, 0xA208, 0}, {Context, 0xA290, 0}, {Context, 0xA2A1, 0}, {Context, 0xA2AD, 0, 0},
    {Context, 0xA2D5, 0x10000}, {Context, 0xA2DC, 0}, {Context, 0xA2DE, 0, 0, 0, 0, 0, 0},
    {Context, 0xA2E5, 0, 0},
    {Context, 0xA2F9, 4, 0x3F800000, 0x3F800000, 0x3F800000, 0x3F800000},
    {Context, 0xA311, 3, 0}, {Context, 0xA316, 30, 32}, {Context, 0xA349, 0}, {Context, 0xA358, 0},
    {Context, 0xA367, 0}, {Context, 0xA376, 0}, {Context, 0xA385, 0}, {Context, 0xA006, 0},
    {Context, 0xA0E8, 0, 0, 0, 0, 0}, {Context, 0xA1E1, 0, 0, 0, 0, 0, 0, 0},
    {Context, 0xA204, 0x90000, 4}, {Context, 0xA20C, 0, 0, 0, 0}, {Context, 0xA2B2, 0},
    {Context, 0xA30E, 0xFFFFFFFF, 0xFFFFFFFF}, {Context, 0xA314, 0}, {Context, 0xA104, 0x550055},
    {Context, 0xA01F, 0x150055},

    {Instances, 0, 1}, {Context, 0xA001, 1}, {Context, 0xA00E, 2}, {Context, 0xA206, 0x300},

    {Uconfig, 0xC243, 0}, {Uconfig, 0xC259, 0xFFFFFFFF}, {Uconfig, 0xC249, 0}, {Uconfig, 0xC24A, 0},
    {Uconfig, 0xC24B, 0},

    {IndexedSh, 0x2C45, 0}, {IndexedSh, 0x2C06, 0}, {IndexedSh, 0x2C70, 0}, {IndexedSh, 0x2C71, 0},
    {IndexedSh, 0x2C72, 0}, {IndexedSh, 0x2C73, 0}, {IndexedSh, 0x2C74, 0}, {IndexedSh, 0x2C75, 0},
    {IndexedSh, 0x2C30, 0}, {IndexedSh, 0x2C31, 0}, {IndexedSh, 0x2C32, 0}, {IndexedSh, 0x2C33, 0},
    {IndexedSh, 0x2C34, 0}, {IndexedSh, 0x2C35, 0},

    {Context, 0xA000, 0}, {Context, 0xA003, 0x2A, 0}, {Context, 0xA00A, 0, 0, 0, 0x40004000},
    {Context, 0xA083, 0xFFFF}, {Context, 0xA08E, 0xF, 0xF}, {Context, 0xA105, 0, 0, 0, 0, 0x10},
    {Context, 0xA10B, 0, 0}, {Context, 0xA1E0, 0}, {Context, 0xA200, 0, 0x10000, 0xCC0011},
    {Context, 0xA292, 0x20, 0x060201B8}, {Context, 0xA2B0, 0, 0},

    {Context, 0xA2F8, 0}, {Context, 0xA31A, 0}, {Context, 0xA320, 0}, {Context, 0xA322, 0},
    {Context, 0xA318, 0}, {Context, 0xA390, 0}, {Context, 0xA3B0, 0}, {Context, 0xA31B, 0},
    {Context, 0xA31C, 0}, {Context, 0xA31D, 0}, {Context, 0xA31E, 0}, {Context, 0xA31F, 0},
    {Context, 0xA398, 0}, {Context, 0xA321, 0}, {Context, 0xA3A0, 0}, {Context, 0xA323, 0},
    {Context, 0xA324, 0}, {Context, 0xA325, 0},
};

// The only table that uses WaveLimit.
constexpr StateRow kCompute110[] = {
    {Sh, 0x2E04, 0}, {Sh, 0x2E05, 0}, {Sh, 0x2E06, 0}, {Sh, 0x2E0B, WaveLimit}, {Sh, 0x2E15, 0},
    {Sh, 0x2E16, 0xFFFFFFFF}, {Sh, 0x2E17, 0xFFFFFFFF},
};

constexpr StateRow kCompute120[] = {
    {Sh, 0x2E04, 0}, {Sh, 0x2E05, 0}, {Sh, 0x2E06, 0}, {Sh, 0x2E15, 0}, {Sh, 0x2E16, 0xFFFFFFFF},
    {Sh, 0x2E17, 0xFFFFFFFF}, {Sh, 0x2E19, 0xFFFFFFFF}, {Sh, 0x2E1A, 0xFFFFFFFF}, {Sh, 0x2E18, 0},
};

// Covers the registers of kCompute120, but sends the four 0xFFFFFFFF values as IndexedSh, one
// value per row. The last row sets six registers, 0x2E22 to 0x2E27.
constexpr StateRow kCompute143[] = {
    {Sh, 0x2E04, 0}, {Sh, 0x2E05, 0}, {Sh, 0x2E06, 0}, {Sh, 0x2E15, 0},
    {IndexedSh, 0x2E16, 0xFFFFFFFF}, {IndexedSh, 0x2E17, 0xFFFFFFFF},
    {IndexedSh, 0x2E19, 0xFFFFFFFF}, {IndexedSh, 0x2E1A, 0xFFFFFFFF}, {Sh, 0x2E18, 0},
    {Sh, 0x2E2A, 0}, {Sh, 0x2E22, 0, 0, 0, 0, 0, 0},
};
// clang-format on

std::span<const StateRow> GetState(PacketGeneration generation, bool isCompute) {
  switch (generation) {
    case PacketGeneration::k110:
      if (isCompute) return kCompute110;
      return kDraw110;
    case PacketGeneration::k120:
    case PacketGeneration::k130:
      if (isCompute) return kCompute120;
      return kDraw120;
    // Compute shares the k120 table although drawing has its own from this generation on.
    case PacketGeneration::k141:
      if (isCompute) return kCompute120;
      return kDraw141;
    case PacketGeneration::k143:
      if (isCompute) return kCompute143;
      return kDraw143;
  }
  // A generation without a case gets an empty span, so WriteInitialState writes no rows for it.
  return {};
}

u32 GetAdapterValue(const VideoDevice& device, AdapterValue value) {
  const AdapterDescription& adapter = device.shell->platform->adapter;
  switch (value) {
    case PrimaryConfig:
      return adapter.primaryConfigWord;
    case SecondaryConfig:
      return adapter.secondaryConfigWord;
    case SampleMask:
      // Bit 2 of the profiling options turns the mask from all ones to 0.
      return (device.bltProfilingOptions.profiling & 4) != 0 ? 0 : 0xFFFFFFFF;
    case WaveLimit: {
      constexpr u32 kWavesPerUnit = 40;
      u32 units = 0;
      for (const auto& engine : adapter.activeUnitMask) {
        // Counts just the low 16 bits of each mask.
        for (const u32 mask : engine) units += std::popcount(mask & 0xFFFF);
      }
      // The field holds the limit minus one in 12 bits. Two masks of 0xFF give 16 units, 640 waves
      // and the value 639. Up to 102 units (4079) fit; with no units the unsigned subtraction
      // wraps and the result is 0xFFF.
      return (units * kWavesPerUnit - 1) & 0xFFF;
    }
    case AdapterValue::None:
      break;
  }
  return 0;
}

}  // namespace

void CommandWriter::WriteInitialState(VideoDevice* device) {
  for (const StateRow& row : GetState(form_.generation, isCompute)) {
    const u32 adapterValue = GetAdapterValue(*device, row.source);
    // One local word is enough for an adapter row because its constructor fixes `count` at 1.
    const u32* values = row.source == AdapterValue::None ? row.values.data() : &adapterValue;
    switch (row.kind) {
      case Context:
        SetContextRegisters(device, row.first, values, row.count);
        break;
      case Sh:
        SetShRegisters(device, row.first, values, row.count);
        break;
      case IndexedSh:
        // Sends exactly one value and ignores `count`, so a run of registers must be split into
        // single rows. The second word carries index 3 from bit 28 up and, below it, the
        // register's distance from the start of the Sh space.
        WritePacket(device, {PacketHeader(kPacketSetShRegisterIndexed, 3),
                             3u << 28 | (row.first - kShRegisters.first), *values});
        break;
      case Uconfig:
        SetUconfigRegisters(device, row.first, values, row.count);
        break;
      case Instances:
        SetNumInstances(device, *values);
        break;
    }
  }

  // On adapters with this flag, compute also zeroes 0x2E14 and then the sixteen registers 0x2E40
  // to 0x2E4F, after the table's rows.
  if (isCompute && device->shell->platform->adapter.clearsUserData != 0) {
    constexpr u32 kUserDataControl = 0x2E14, kUserData = 0x2E40, kUserDataCount = 16;
    SetShRegister(device, kUserDataControl, 0);
    for (u32 i = 0; i < kUserDataCount; ++i) SetShRegister(device, kUserData + i, 0);
  }
}

}  // namespace roz
