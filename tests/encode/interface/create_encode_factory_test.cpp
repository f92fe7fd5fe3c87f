#include "encode/interface/create_encode_factory.h"

#include <gtest/gtest.h>

#include "standin/fake_device.h"
#include "standin/machine.h"

namespace roz {
namespace {

TEST(CreateEncodeFactory, RawInterfacesOfTheCapabilityManagerNeedDirect3D11) {
  struct Case {
    u32 typeCode;
    bool onDirect3D9, onDirect3D11;
  };
  for (const Case& c : {Case{0, false, false},
                        {1, true, true},
                        {2, false, false},
                        {100, false, false},
                        {101, true, true},
                        {104, true, true},
                        {105, false, true},
                        {107, false, true},
                        {109, false, false},
                        {201, true, true},
                        {202, false, false}}) {
    EXPECT_EQ(CreateEncodeInterfaceFactory(c.typeCode, false) != nullptr, c.onDirect3D9)
        << c.typeCode;
    EXPECT_EQ(CreateEncodeInterfaceFactory(c.typeCode, true) != nullptr, c.onDirect3D11)
        << c.typeCode;
  }
}

TEST(AgreedVersion, OnlyTheNewestIsKnownByItsMinorVersion) {
  struct Case {
    InterfaceVersion newest, wanted;  // {minor, major}
    bool isAgreed;
    u32 level;
  };
  for (const Case& c : {Case{{0, 17}, {0, 17}, true, 17},
                        {{0, 17}, {0, 30}, true, 17},
                        {{0, 17}, {1, 17}, false, 0},
                        {{2, 1}, {2, 1}, true, 2},
                        {{2, 1}, {1, 1}, false, 0},
                        {{2, 1}, {0, 5}, true, 1},
                        {{7, 4}, {7, 4}, true, 5},
                        {{3, 18}, {3, 17}, false, 0},
                        {{3, 18}, {0, 0}, true, 0}}) {
    AgreedVersion version;
    EXPECT_EQ(version.Agree(c.newest, c.wanted), c.isAgreed);
    EXPECT_EQ(version.level, c.level) << c.wanted.major << "." << c.wanted.minor;
  }
}

TEST(XepLibraryFactory, HandsOutTheLibrary) {
  FakeVideoDevice device;
  const auto factory = CreateEncodeInterfaceFactory(1, false);
  u32 answer[3] = {1, 2, 3};
  u32 block[4] = {1, 7, 0, reinterpret_cast<u32>(answer)};
  EXPECT_EQ(factory->Execute(&device, block, 0, nullptr), 1u);
  EXPECT_EQ(block[1], kEncodeFailed);  // this machine has none
  EXPECT_EQ(answer[2], 0u);

  GetMachine().libraries["orxxep32.dll"] = {};
  EXPECT_EQ(factory->Execute(&device, block, 0, nullptr), 1u);
  EXPECT_EQ(block[1], kEncodeOk);
  EXPECT_NE(answer[2], 0u);
  GetMachine().libraries.erase("orxxep32.dll");

  block[0] = 2;
  EXPECT_EQ(factory->Execute(&device, block, 0, nullptr), 0u);
  EXPECT_EQ(block[1], kEncodeUnknownCommand);
  EXPECT_EQ(factory->Execute(&device, nullptr, 0, nullptr), 0u);
}

}  // namespace
}  // namespace roz
