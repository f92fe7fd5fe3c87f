/*
 * Creates addressing objects through the library's client interface and checks which engine,
 * family and revision give which class, and how bad input is refused. The fixture plays the
 * client: its callbacks count blocks, and the count must be back at 0 when a test ends. A test
 * changes fields of the shared `input` and calls `SurfAddrCreate`; what succeeds must be destroyed
 * before the test is over.
 */
#include "addressing/surface_addressing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

namespace roz {
namespace {

// Counts what it gave and got back.
struct Client {
  i32 liveBlocks = 0;
  bool hasMemory = true;
};

void* Allocate(const SurfAddrAllocRequest* request) {
  // The client handle given at creation comes back in each request, which is how the callbacks
  // reach the counter without a global.
  Client& client = *static_cast<Client*>(request->clientHandle);
  // A refused request isn't counted, since no free will follow it.
  if (!client.hasMemory) return nullptr;
  ++client.liveBlocks;
  return std::calloc(1, request->byteCount);
}

u32 Free(const SurfAddrFreeRequest* request) {
  --static_cast<Client*>(request->clientHandle)->liveBlocks;
  std::free(request->pointer);
  return 0;
}

class SurfaceAddressingTest : public testing::Test {
 protected:
  // Runs after every test of the fixture, also after one that an ASSERT ended early, so a leaked
  // object shows up here as well.
  ~SurfaceAddressingTest() override { EXPECT_EQ(client.liveBlocks, 0); }

  Client client;
  u32 words[32] = {};
  // Both tables point at the same 32 zero words until a test puts in others.
  SurfAddrCreateInput input = {.allocate = Allocate,
                               .free = Free,
                               .createFlags = kCreateCheckRecordSizes,
                               .tileWords = words,
                               .macroTileWords = words,
                               .clientHandle = &client};
  SurfAddrCreateOutput output;
};

TEST_F(SurfaceAddressingTest, EngineAndFamilyChooseTheClass) {
  constexpr u32 kRefused = ~0u;
  struct {
    // For engine 8 and family 100 the revision decides: 19 gives class 4, 20 gives 3, and 80 gives
    // 4 again.
    u32 engine, family, revision, chipClass;
  } cases[] = {{6, 70, 0, 1},        {6, 85, 0, 2},          {6, 146, 0, 0},
               {8, 90, 0, 3},        {8, 100, 19, 4},        {8, 100, 20, 3},
               {8, 100, 80, 4},      {8, 105, 0, 4},         {10, 110, 45, 5},
               {10, 120, 0, 6},      {10, 125, 0, 6},        {10, 130, 0, 7},
               {10, 135, 0, 7},      {13, 141, 0, 8},        {13, 142, 0, 8},
               {13, 143, 0, 9},      {13, 146, 0, 9},        {10, 111, 0, kRefused},
               {10, 0, 0, kRefused}, {13, 144, 0, kRefused}, {13, 145, 0, kRefused},
               {7, 90, 0, kRefused}, {11, 130, 0, kRefused}, {0, 130, 0, kRefused}};
  for (const auto& [engine, family, revision, chipClass] : cases) {
    SCOPED_TRACE(testing::Message() << engine << ' ' << family << ' ' << revision);
    input.engine = engine;
    input.family = family;
    input.revision = revision;
    const u32 result = SurfAddrCreate(input, output);
    if (chipClass == kRefused) {
      EXPECT_EQ(result, SurfAddrError);
      // `output` is reused from row to row, so a refusal has to clear the handle that an earlier
      // success left there.
      EXPECT_EQ(output.handle, nullptr);
      continue;
    }
    ASSERT_EQ(result, SurfAddrOk);
    EXPECT_EQ(output.handle->GetReportedChipClass(), chipClass);
    // Engines 6 and 8 have no equation table; 10 and 13 have one.
    EXPECT_EQ(output.equationTable == nullptr, engine <= 8);
    output.handle->Destroy();
    EXPECT_EQ(client.liveBlocks, 0);
  }
}

TEST_F(SurfaceAddressingTest, UnknownConfigurationIsRejectedAndGivesTheMemoryBack) {
  struct {
    // The engine and family of each row are accepted by the test above with a configuration of 0,
    // so the refusal comes from `addrConfig` alone.
    u32 engine, family, addrConfig;
  } cases[] = {{6, 70, 4 << 1},    {6, 70, 2 << 4},     {8, 90, 4},   {8, 90, 2 << 12},
               {10, 110, 2 << 4},  {10, 130, 3u << 28}, {13, 143, 6}, {13, 143, 4 << 3},
               {13, 146, 5 << 12}, {13, 146, 3u << 26}};
  for (const auto& [engine, family, addrConfig] : cases) {
    input.engine = engine;
    input.family = family;
    input.addrConfig = addrConfig;
    EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrConfigRejected) << engine << ' ' << addrConfig;
    EXPECT_EQ(output.handle, nullptr);
    EXPECT_EQ(client.liveBlocks, 0);
  }

  // The configuration goes back to 0, so that the missing tables are now the cause.
  // `macroTileWords` stays null for the second call too.
  input.addrConfig = 0;
  input.engine = 10;
  input.family = 130;
  input.macroTileWords = nullptr;
  EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrConfigRejected);
  input.tileWords = nullptr;
  input.family = 110;
  EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrConfigRejected);
}

TEST_F(SurfaceAddressingTest, CreationChecksRecordsCallbacksAndMemory) {
  input.engine = 6;
  output.size = 12;
  EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrSizeMismatch);
  // The right size must be back, or the size check would hide the failures that follow.
  output.size = sizeof(output);
  client.hasMemory = false;
  EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrError);
  client.hasMemory = true;
  input.free = nullptr;
  EXPECT_EQ(SurfAddrCreate(input, output), SurfAddrError);
}

// The counts come from the host; the tables hold 32 and 16 entries.
TEST_F(SurfaceAddressingTest, TileTablesTakeWhatTheyHold) {
  input.engine = 10;
  input.family = 130;
  // Far more than the arrays hold: a creation that trusted the counts would read past `words` and
  // `macroWords`.
  input.tileWordCount = input.macroTileWordCount = 0x10000;
  words[0] = 17 << 6;  // 16 pipes
  u32 macroWords[16];
  std::ranges::fill(macroWords, 0xFF);  // 16 banks of 8 x 8 micro tiles
  input.macroTileWords = macroWords;
  ASSERT_EQ(SurfAddrCreate(input, output), SurfAddrOk);
  // 16 pipes x 16 banks x 64 micro tiles x 8192 bytes are 2^27 bytes, or 128 MiB.
  EXPECT_EQ(output.handle->ComputeMaxAlignment(), 16u * 16 * 8 * 8 * 8192);
  output.handle->Destroy();
}

TEST_F(SurfaceAddressingTest, SwizzleModeEnginesDeclineTheQuery) {
  input.engine = 13;
  input.family = 143;
  ASSERT_EQ(SurfAddrCreate(input, output), SurfAddrOk);
  SurfaceInfoOutput info;
  // Creation works for this engine, but this query doesn't; a null handle gets a different error.
  EXPECT_EQ(SurfAddrComputeSurfaceInfo(output.handle, {.numSlices = 1}, info),
            SurfAddrNotSupported);
  EXPECT_EQ(SurfAddrComputeSurfaceInfo(nullptr, {.numSlices = 1}, info), SurfAddrInvalidParams);
  output.handle->Destroy();
}

}  // namespace
}  // namespace roz
