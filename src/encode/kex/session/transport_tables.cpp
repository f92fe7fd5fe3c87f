#include "encode/kex/session/transport_tables.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace roz {

namespace {

constexpr u32 kPolynomial = 0x04C11DB7;

constexpr std::array<u32, 256> MakeCrcTable() {
  std::array<u32, 256> table = {};
  for (u32 i = 0; i < 256; ++i) {
    u32 crc = i << 24;
    for (u32 bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc >> 31 != 0 ? kPolynomial : 0);
    table[i] = crc;
  }
  return table;
}
constexpr std::array<u32, 256> kCrcTable = MakeCrcTable();

class TableWriter {
 public:
  TableWriter(u8 (&packet)[kTransportTableBytes], u16 pid, u8 tableId)
      : packet_(packet), next_(packet) {
    Put({0x47, u8(0x40 | pid >> 8), u8(pid), 0x10, 0, tableId, 0xB0, 0});
  }

  void Put(std::initializer_list<u8> bytes) { next_ = std::ranges::copy(bytes, next_).out; }
  void PutPid(u32 pid) { Put({u8(0xE0 | pid >> 8), u8(pid)}); }

  void Finish() {
    u8* const section = packet_ + kSectionStart;
    constexpr u32 kCrcBytes = 4;
    section[2] = u8(next_ + kCrcBytes - (section + 3));
    u32 crc = 0xFFFFFFFF;
    for (const u8* byte = section; byte != next_; ++byte) {
      crc = crc << 8 ^ kCrcTable[crc >> 24 ^ *byte];
    }
    Put({u8(crc >> 24), u8(crc >> 16), u8(crc >> 8), u8(crc)});
    std::fill(next_, packet_ + kTransportTableBytes, 0xFF);
  }

 private:
  static constexpr u32 kSectionStart = 5;

  u8* const packet_;
  u8* next_;
};

void PutAudio(const TransportProgram& program, TableWriter* table) {
  const auto begin = [&](u8 streamType) {
    table->Put({streamType});
    table->PutPid(program.audioPid);
  };
  switch (program.audio) {
    case kTransportLpcm:
      if (program.isProtectable) {
        begin(0x83);
        table->Put({0xF0, 4, 0x83, 2, 0x27, 0x3F});
      } else {
        begin(0x80);
        table->Put({0xF0, 10, 5, 8, 'H', 'D', 'M', 'V', 0xFF, 0x80, 0x13, 0xFD});
      }
      break;
    case kTransportAac:
      begin(0x0F);
      table->Put({0xF0, 5, 0x2B, 3, 1, u8(program.aacChannels), 0});
      break;
    case kTransportAc3:
      begin(0x81);
      table->Put({0xF0, 6, 5, 4, 'A', 'C', '-', '3'});
      break;
  }
}

}  // namespace

void WriteProgramAssociation(u8 (&packet)[kTransportTableBytes]) {
  TableWriter table(packet, 0, 0);
  table.Put({0, 0, 0xC1, 0, 0, 0, 1, 0xE1, 0});
  table.Finish();
}

void WriteProgramMap(const TransportProgram& program, u8 (&packet)[kTransportTableBytes]) {
  TableWriter table(packet, 0x100, 2);
  table.Put({0, 1, u8(0xC1 | program.version << 1), 0, 0, 0xF0});
  if (program.isProtectable) {
    table.Put({0x00, 0xF0, u8(program.isProtected ? 7 : 0)});
    if (program.isProtected) table.Put({5, 5, 'H', 'D', 'C', 'P', 0x20});
  } else {
    table.Put({0x01, 0xF0, 6, 5, 4, 'H', 'D', 'M', 'V'});
  }

  constexpr u8 kH264 = 0x1B;
  table.Put({kH264});
  table.PutPid(program.videoPid);
  if (program.isProtectable) {
    table.Put(
        {0xF0, 10, 0x28, 4, u8(program.profile), 0, u8(program.level), 0x3F, 0x2A, 2, 0x7E, 0x1F});
  } else {
    table.Put({0xF0, 10, 5, 8, 'H', 'D', 'M', 'V', 0xFF, kH264, 0x76, 0xF3});
  }
  PutAudio(program, &table);
  table.Finish();
}

}  // namespace roz
