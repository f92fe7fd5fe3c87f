#include "encode/kex/session/transport_tables.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace roz {
namespace {

// Over a section with its checksum it is 0.
u32 ComputeCrc(std::vector<u8> bytes) {
  u32 crc = 0xFFFFFFFF;
  for (const u8 byte : bytes) {
    for (i32 bit = 7; bit >= 0; --bit) {
      const bool carry = (crc >> 31) != (byte >> bit & 1u);
      crc = crc << 1 ^ (carry ? 0x04C11DB7u : 0);
    }
  }
  return crc;
}

void ExpectTable(const u8 (&packet)[kTransportTableBytes], const std::vector<u8>& section) {
  EXPECT_TRUE(std::equal(section.begin(), section.end(), packet + 5));
  const u32 bytes = 3 + packet[7];
  EXPECT_EQ(bytes, section.size() + 4);
  EXPECT_EQ(ComputeCrc({packet + 5, packet + 5 + bytes}), 0u);
  EXPECT_TRUE(std::all_of(packet + 5 + bytes, std::end(packet), [](u8 b) { return b == 0xFF; }));
}

TEST(TransportTables, ProgramAssociation) {
  u8 packet[kTransportTableBytes];
  WriteProgramAssociation(packet);
  EXPECT_EQ(std::vector<u8>(packet, packet + 5), (std::vector<u8>{0x47, 0x40, 0, 0x10, 0}));
  ExpectTable(packet, {0, 0xB0, 13, 0, 0, 0xC1, 0, 0, 0, 1, 0xE1, 0});
}

TEST(TransportTables, ProgramMapForWirelessDisplays) {
  TransportProgram program = {.version = 3,
                              .isProtectable = true,
                              .profile = 66,
                              .level = 31,
                              .videoPid = 0x1011,
                              .audioPid = 0x1100,
                              .audio = kTransportLpcm};
  u8 packet[kTransportTableBytes];
  WriteProgramMap(program, packet);
  EXPECT_EQ(std::vector<u8>(packet, packet + 5), (std::vector<u8>{0x47, 0x41, 0, 0x10, 0}));
  ExpectTable(packet, {2,    0xB0, 37,   0,    1,    0xC7, 0,    0,  0xF0, 0,  0xF0, 0,
                       0x1B, 0xF0, 0x11, 0xF0, 10,   0x28, 4,    66, 0,    31, 0x3F, 0x2A,
                       2,    0x7E, 0x1F, 0x83, 0xF1, 0,    0xF0, 4,  0x83, 2,  0x27, 0x3F});
  program.isProtected = true;
  WriteProgramMap(program, packet);
  EXPECT_EQ(packet[7], 44);
}

TEST(TransportTables, ProgramMapAsOnDiscs) {
  struct Case {
    u32 audio;
    std::vector<u8> entry;
  };
  for (const Case& row :
       {Case{0, {}},
        Case{kTransportLpcm,
             {0x80, 0xF0, 0x26, 0xF0, 10, 5, 8, 'H', 'D', 'M', 'V', 0xFF, 0x80, 0x13, 0xFD}},
        Case{kTransportAac, {0x0F, 0xF0, 0x26, 0xF0, 5, 0x2B, 3, 1, 6, 0}},
        Case{kTransportAc3, {0x81, 0xF0, 0x26, 0xF0, 6, 5, 4, 'A', 'C', '-', '3'}}}) {
    std::vector<u8> section = {2,  0xB0, 0, 0,   1,   0xC1, 0,   0,    0xF0, 1,    0xF0,
                               6,  5,    4, 'H', 'D', 'M',  'V', 0x1B, 0xF0, 0x21, 0xF0,
                               10, 5,    8, 'H', 'D', 'M',  'V', 0xFF, 0x1B, 0x76, 0xF3};
    section.insert(section.end(), row.entry.begin(), row.entry.end());
    section[2] = u8(section.size() + 1);
    u8 packet[kTransportTableBytes];
    WriteProgramMap({.videoPid = 0x1021, .audioPid = 0x1026, .audio = row.audio, .aacChannels = 6},
                    packet);
    ExpectTable(packet, section);
  }
}

}  // namespace
}  // namespace roz
