#include "capability/manager/external_requests.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/manager/evaluation_request.h"
#include "capability/platform/platform_info_provider.h"
#include "standin/fake_device.h"
#include "tests/capability/recording_manager.h"

namespace roz {
namespace {

// Decides that everything supported runs, if the user wants it.
class ObedientCore : public CapCore {
 public:
  Result streamResult = kResultOk;
  StreamSnapshot stream;
  bool hadColorOverride = false;

  void Support(const ModeSet& all, const ModeSet& composed = {}) {
    ChangeDecisions([&](Decisions& decisions) {
      decisions.allSupported = all;
      decisions.pcomSupported = composed;
    });
  }

  Result SetStreamState(const StreamSnapshot& snapshot) override {
    stream = snapshot;
    return streamResult;
  }
  Result UpdateCurrentModes(VideoDevice* device) override {
    const PlatformInfoProvider& provider = *device->platformInfoProvider;
    hadColorOverride |= provider.GetUserChoices().colorOverride;
    ModeSet current;
    current.denoise = {1, provider.GetUserChoices().denoise};
    ChangeDecisions([&](Decisions& decisions) { decisions.current = current; });
    return kResultOk;
  }
  void ReadZelSettings(ModeSet* modes, const UserChoices&) const override {
    modes->deinterlacing = {4, true};
  }
};

class Manager : public CapManager {
 public:
  Manager() : CapManager(false) { core_ = std::make_unique<ObedientCore>(); }
  ObedientCore& GetObedientCore() { return static_cast<ObedientCore&>(*core_); }
};

struct Request {
  u32 size, kind, reserved;
  u32 operation, payloadSize;  // or callback, context
  void* payload;
  i32 status;
};

class ExternalRequests : public testing::Test {
 protected:
  ExternalRequests() {
    auto newManager = std::make_unique<Manager>();
    manager = newManager.get();
    device.shell->capManager = std::move(newManager);
    device.shell->featureState = std::make_unique<FeatureState>();
    device.platformInfoProvider = std::make_unique<PlatformInfoProvider>(*device.shell);
  }
  ~ExternalRequests() override { RegisterExternalFeatureCallback(nullptr, 1, 0); }

  Result Ask(u32 operation, CapabilityRequestPayload* payload) {
    Request request = {28, 2, 0, operation, 40, payload, 99};
    return HandleFeatureCallbackRequest(&request, &device, 0);
  }

  FakeVideoDevice device{GpuVariant::k130c};
  Manager* manager;
};

// Never in an EXPECT_EQ: with sanitizers g++ 12 crashes over the printing of such pointers.
[[gnu::stdcall]] u32 Callback(u32, u32, u32 bits, u32, u32) { return bits; }

TEST_F(ExternalRequests, RefuseWhatIsTooShort) {
  u32 payload[10] = {};
  struct {
    u32 size, kind, operation, payloadSize;
    bool hasPayload;
    Result result;
    i32 status;
  } const cases[] = {
      {11, 2, 6, 40, true, kResultFailed, 99},  {16, 1, 0, 0, true, kResultFailed, 99},
      {27, 2, 6, 40, true, kResultFailed, 99},  {28, 3, 6, 40, true, kResultFailed, 99},
      {28, 2, 6, 12, true, kResultFailed, -1},  {28, 2, 6, 16, false, kResultFailed, -1},
      {28, 2, 7, 40, true, kResultFailed, -1},  {28, 2, 1, 39, true, kResultFailed, -1},
      {28, 2, 1, 40, false, kResultFailed, -1}, {28, 2, 1, 40, true, kResultIncomplete, -2}};
  for (const auto& row : cases) {
    SCOPED_TRACE(testing::Message() << row.size << ' ' << row.kind << ' ' << row.operation);
    Request request = {
        row.size, row.kind, 0, row.operation, row.payloadSize, row.hasPayload ? payload : nullptr,
        99};
    EXPECT_EQ(HandleFeatureCallbackRequest(&request, &device, 0), row.result);
    EXPECT_EQ(request.status, row.status);
    u32 context = 0;
    EXPECT_TRUE(GetExternalFeatureCallback(&context) == nullptr);
  }
  EXPECT_EQ(HandleFeatureCallbackRequest(nullptr, &device, 0), kResultFailed);
}

TEST_F(ExternalRequests, RegisterCallbacks) {
  u32 request[] = {20, 1, 0, u32(reinterpret_cast<uintptr_t>(&Callback)), 55};
  EXPECT_EQ(HandleFeatureCallbackRequest(request, &device, 0), kResultOk);
  u32 context = 0;
  EXPECT_TRUE(GetExternalFeatureCallback(&context) == &Callback);
  EXPECT_EQ(context, 55u);
  request[3] = 0;
  EXPECT_EQ(HandleFeatureCallbackRequest(request, &device, 0), kResultOk);
  EXPECT_TRUE(GetExternalFeatureCallback(&context) == nullptr);

  u32 payload[] = {u32(reinterpret_cast<uintptr_t>(&Callback)), 56, 99, 99};
  Request table = {28, 2, 0, 6, 16, payload, 99};
  EXPECT_EQ(HandleFeatureCallbackRequest(&table, &device, 3), kResultOk);
  EXPECT_EQ(table.status, 0);
  EXPECT_EQ(payload[2], 3u);
  EXPECT_EQ(payload[3], device.instanceNumber);
}

TEST_F(ExternalRequests, AnswerWhichStreamsDecodeTogether) {
  u32 words[5] = {1, 2, 3, 4, 5};
  EXPECT_EQ(manager->HandleFeatureStateRequest(words), 0x80000002u);
  EXPECT_EQ(words[0], 1u);

  ModeSet all, composed;
  all.mcom = {1, true};
  all.decode1stStream = {0x140, true};
  composed.decode1stStream = {0x80, true};
  all.decode2ndStream = {7, true};
  manager->GetObedientCore().Support(all, composed);
  EXPECT_EQ(manager->HandleFeatureStateRequest(words), 0u);
  const u32 expected[] = {0, 0x80000000, 0x81000000, 0x80000000, 0x80000000};
  EXPECT_EQ(std::vector(words, words + 5), std::vector(expected, expected + 5));

  all.decode1stStream.modes = all.decode2ndStream.modes = 0xFFF;
  manager->GetObedientCore().Support(all);
  EXPECT_EQ(manager->HandleFeatureStateRequest(words), 0u);
  EXPECT_EQ(std::vector(words, words + 5), std::vector<u32>(5, 0));
}

TEST_F(ExternalRequests, ListModes) {
  FeatureModeEntry entries[31] = {};
  CapabilityRequestPayload payload = {.capacity = 247, .buffer = entries};
  EXPECT_EQ(Ask(kQuestionSupported, &payload), kResultIncomplete);
  EXPECT_EQ(payload.size, 248u);

  payload.capacity = 255;
  EXPECT_EQ(Ask(kQuestionSupported, &payload), kResultOk);
  EXPECT_EQ(payload.size, 8u);
  EXPECT_EQ(entries[0].featureId, 25u);

  ModeSet all;
  all.denoise = {1, true};
  all.thirdPartyFilters = {3, true};
  all.superResolution = {0x1234, true};
  manager->GetObedientCore().Support(all);
  EXPECT_EQ(Ask(kQuestionSupported, &payload), kResultOk);
  ASSERT_EQ(payload.size, 32u);
  EXPECT_EQ(entries[0].featureId, u32(FeatureId::Denoise));
  EXPECT_EQ(entries[2].featureId, 26u);
  EXPECT_EQ(entries[2].modes, 0u);
  EXPECT_EQ(entries[3].featureId, 29u);
  EXPECT_EQ(entries[3].modes, 0x1234u);

  EXPECT_EQ(Ask(kQuestionChosen, &payload), kResultOk);
  ASSERT_EQ(payload.size, 16u);
  EXPECT_EQ(entries[0].featureId, u32(FeatureId::Deinterlacing));
  EXPECT_EQ(entries[0].modes, 4u);
}

// Only the classic settings have parameters; a preset's rows are no others' by chance.
TEST_F(ExternalRequests, ListParametersOfClassicSettings) {
  DriverSettings& settings = *device.shell->settings;
  settings.ReadSettings("SYSTEM");
  device.shell->infoProvider = std::make_unique<PlatformInfoProvider>(*device.shell);
  for (const bool isClassic : {false, true}) {
    settings.values[kSetting_ZELNextVideoSettings_NA] = isClassic;
    device.shell->featureState = CreateFeatureState(settings);
    ASSERT_EQ(device.shell->featureState->Initialize(*device.shell), kResultOk);
    VideoQualityParameterEntry entries[80];
    CapabilityRequestPayload payload = {.capacity = sizeof(entries), .buffer = entries};
    EXPECT_EQ(Ask(kQuestionParameters, &payload), kResultOk);
    EXPECT_EQ(payload.size != 0, isClassic);
  }
}

TEST_F(ExternalRequests, TryOutAStream) {
  ObedientCore& core = manager->GetObedientCore();
  ModeSet all;
  all.denoise = {1, true};
  core.Support(all);
  const PlatformInfoProvider* const usual = device.platformInfoProvider.get();
  FeatureModeEntry entries[31] = {};
  CapabilityRequestPayload payload = {.deinterlaceBit = 8,
                                      .width = 1920,
                                      .height = 1080,
                                      .capacity = sizeof(entries),
                                      .buffer = entries};
  for (const u32 question : {kQuestionForStream, kQuestionForStreamOverridden}) {
    core.hadColorOverride = false;
    EXPECT_EQ(Ask(question, &payload), kResultOk);
    EXPECT_EQ(payload.size, 16u);
    EXPECT_EQ(entries[0].featureId, u32(FeatureId::Denoise));
    EXPECT_EQ(core.stream.sourceWidth, 1920u);
    EXPECT_EQ(core.stream.deinterlaceBit, 0u);  // progressive
    EXPECT_EQ(core.hadColorOverride, question == kQuestionForStreamOverridden);
    EXPECT_EQ(device.platformInfoProvider.get(), usual);
  }

  core.stream = {};
  payload.reserved = 1;
  EXPECT_EQ(Ask(kQuestionForStream, &payload), kResultFailed);
  EXPECT_EQ(payload.size, 0u);
  EXPECT_EQ(core.stream.sourceWidth, 0u);

  payload.reserved = 0;
  core.streamResult = kResultFailed;
  EXPECT_EQ(Ask(kQuestionForStream, &payload), kResultFailed);
  EXPECT_EQ(payload.size, 0u);
  EXPECT_EQ(device.platformInfoProvider.get(), usual);
}

}  // namespace
}  // namespace roz
