#include "core/adapter/engine_power_control.h"

#include "core/adapter/engine_state_setter.h"
#include "core/adapter/platform_info.h"
#include "core/device/decode_buffer_options.h"
#include "core/os/job_queues.h"
#include "core/os/os_thread.h"
#include "core/os/system_event_listener.h"
#include "frontend/engine_clocks.h"
#include "gpu/family/gpu.h"
#include "standin/machine.h"
#include "tests/core/adapter/adapter_test.h"
#include "tests/platform/process_trials.h"

namespace roz {
namespace {

class EnginePower : public AdapterTest {
 protected:
  EnginePower() {
    device.decodeBufferOptions = std::make_unique<DecodeBufferOptions>();
    power.Initialize(&device);
    requests.clear();
  }

  // {on or off, state} of each escape that set one.
  std::vector<Values> GetStateChanges() const {
    std::vector<Values> changes;
    for (const KernelDriver::Request& request : requests) {
      if (request.code == 0x01001603) changes.push_back(request.input);
    }
    return changes;
  }

  RozQueues& StartQueues() {
    shell.listener = std::make_unique<SystemEventListener>();
    shell.listener->queues = std::make_unique<RozQueues>();
    EXPECT_EQ(shell.listener->queues->Initialize(), 1u);
    return *shell.listener->queues;
  }

  EnginePowerControl& power = *shell.enginePower;
};

// --- Requests

struct RequestCase {
  const char* name;
  u32 (*send)(EnginePowerControl&, VideoDevice*);
  std::map<u32, u32> words;  // of the request, which begins at word 9 of the packet
};

const RequestCase kRequests[] = {
    {"Request",
     [](auto& p, auto* d) { return p.RequestEnginePower(d, 60, 70, 30, 40, 0, kEngineMjpeg); },
     {{0, 21}, {1, 1}, {2, 1}, {4, 60}, {5, 70}, {9, 60}, {11, 30}, {17, 60}, {18, 70}, {19, 40}}},
    {"NoWait",
     [](auto& p, auto* d) {
       return p.RequestEnginePowerNoWait(d, 60, 70, 30, 345600, 1, kEngineMjpeg, false);
     },
     {{0, 21}, {1, 2}, {4, 60}, {5, 70}, {9, 60}, {11, 30}, {15, 345600}, {17, 60}, {18, 70}}},
    {"Limits",
     [](auto& p, auto* d) { return p.ReleaseEnginePower(d, 35, 3, 40, 36, 0, kEngineMjpeg); },
     {{0, 21}, {1, 1}, {4, 35}, {9, 35}, {17, 35}, {20, 40}, {21, 36}, {22, 3}}},
};

TEST_F(EnginePower, SendsRequestsThroughTheEngine) {
  device.AddWriter(kEngineMjpeg);
  Answer(0x00400160, {});
  for (const RequestCase& row : kRequests) {
    SCOPED_TRACE(row.name);
    requests.clear();
    EXPECT_EQ(row.send(power, &device), 1u);
    ASSERT_EQ(requests.size(), 1u);

    Values expected = {144, 16, 0x00400160, 0, 0, 128, 92};
    expected.resize(37);
    for (const auto& [place, value] : row.words) expected[9 + place] = value;
    EXPECT_EQ(requests[0].input, expected);
    EXPECT_EQ(answerBytes, 68u);
  }
}

TEST_F(EnginePower, HandsOnWhatTheDriverSuggests) {
  Answer(0x00400160, {{5, 20}, {7, 500}, {8, 800}});
  u32 engine = 0, memory = 0;
  EXPECT_EQ(power.RequestEnginePower(&device, 1, 1, 0, 0, 0, kEngineMain, &engine, &memory),
            u32(kResultRetryWithClocks));
  EXPECT_EQ((Values{engine, memory}), (Values{500, 800}));
  EXPECT_EQ(power.RequestEnginePower(&device, 1, 1, 0, 0, 0, kEngineMain), 0u);

  Answer(0x00400160, {}, 5);  // an escape that fails is no refusal
  EXPECT_EQ(power.RequestEnginePower(&device, 1, 1, 0, 0, 0, kEngineMain), 1u);
  EXPECT_EQ(power.RequestEnginePower(&device, 1, 1, 0, 0, 2, kEngineMain), u32(kResultNotHandled));
}

TEST_F(EnginePower, SparesChipsThatTakeNoRequests) {
  struct {
    GpuVariant variant;
    u32 isForced, isManaged;
    bool isSent;
  } const rows[] = {{GpuVariant::k142a, 0, 1, true},
                    {GpuVariant::k142b, 0, 1, false},
                    {GpuVariant::k143a, 0, 1, false},
                    {GpuVariant::k143a, 1, 1, true},
                    {GpuVariant::k130a, 0, 0, false}};
  for (const auto& row : rows) {
    shell.gpu = &GetGpu(row.variant);
    device.SetSetting(kSetting_EnableClkRqstSorel10Above, row.isForced);
    device.SetSetting(kSetting_Cm_EnableContextBasedPowerManagement, row.isManaged);
    requests.clear();
    EXPECT_EQ(power.RequestEnginePower(&device, 1, 1, 0, 0, 0, kEngineMain), 1u);
    EXPECT_EQ(requests.size(), row.isSent) << u32(row.variant);
  }
}

TEST_F(EnginePower, ReadsTheClockCounters) {
  Answer(0x00400160, {{4, 56}, {9, 1}, {18, 10}});
  u32 counters[10] = {};
  EXPECT_EQ(power.QueryPowerInfo(&device, 2, counters), 1u);
  EXPECT_EQ(counters[0], 1u);
  EXPECT_EQ(counters[9], 10u);
  EXPECT_EQ(requests[0].input[10], 5u);
  EXPECT_EQ(power.QueryPowerInfo(&device, 3, counters), 0u);
}

TEST_F(EnginePower, TellsClocksInMegahertz) {
  EngineClocks clocks;
  Answer(0x00C00066, {});
  EXPECT_EQ(power.GetClocks(&device, &clocks), 0u);  // an answer without clocks
  Answer(0x00C00066, {{2, 60000}, {3, 8}, {4, 125000}});
  EXPECT_EQ(power.GetClocks(&device, &clocks), 1u);
  EXPECT_EQ((Values{clocks.engineMHz, clocks.engineCount, clocks.memoryMHz}),
            (Values{600, 8, 1250}));

  device.usesVcopClocks = true;  // the host tells them, but not how many units there are
  shell.platform->adapter.clockPolicy = 2;
  shell.platform->adapter.computeUnitCount = 8;
  shell.cachedClocks.words[12] = 500;
  shell.cachedClocks.words[13] = 1000;
  EXPECT_EQ(power.GetClocks(&device, &clocks), 1u);
  EXPECT_EQ((Values{clocks.engineMHz, clocks.engineCount, clocks.memoryMHz}),
            (Values{500, 8, 1000}));
}

TEST_F(EnginePower, HevcEnginesAskForTheClocksThatThereAre) {
  device.AddWriter(kEngineHevcEncode0);
  shell.platform->adapter.familyId = 130;
  Answer(0x00C00028, {{3, 60'000}, {5, 125'000}});  // engine, memory
  Answer(0x00400160, {});
  ASSERT_EQ(RequestEngineClocks(device, kEngineHevcEncode0), kResultOk);
  const Values& request = requests.back().input;
  EXPECT_EQ(request[9 + 4], 60'000u);
  EXPECT_EQ(request[9 + 5], 100'000u) << "more is never needed";
}

// --- Whether the engines run at full power

class HighClassProvider : public PlatformInfoProvider {
 public:
  using PlatformInfoProvider::PlatformInfoProvider;
  bool IsHighCapClass() const override { return true; }
};

TEST_F(EnginePower, IsActiveByTheHostsBlockAndOverride) {
  struct {
    u32 word1, word2, word72, word73;
    bool isActive;
  } const rows[] = {{0, 2, 0, 0, true}, {1, 2, 0, 0, false},    {1, 0, 1, 0, true},
                    {8, 0, 0, 0, true}, {8, 0, 1, 0x200, true}, {8, 0, 1, 0, false},
                    {9, 0, 1, 0, true}};
  for (const auto& row : rows) {
    u32 block[133] = {};
    block[1] = row.word1;
    block[2] = row.word2;
    block[72] = row.word72;
    block[73] = row.word73;
    power.UpdateStateBlock(&device, block);
    EXPECT_EQ(power.IsEngineActive(&device), row.isActive) << row.word1;
  }

  const u32 idle[133] = {0, 1, 2};
  power.UpdateStateBlock(&device, idle);
  power.SetActiveOverride(3);
  EXPECT_FALSE(power.IsEngineActive(&device));  // not for this class of chips
  device.platformInfoProvider = std::make_unique<HighClassProvider>(shell);
  EXPECT_TRUE(power.IsEngineActive(&device));
  power.SetActiveOverride(4);
  EXPECT_FALSE(power.IsEngineActive(&device));
  EXPECT_TRUE(power.IsEngineActive(nullptr));
}

// --- States

TEST_F(EnginePower, LowerStatesWait) {
  struct {
    u32 from, to;
    bool waits;
  } const rows[] = {{0x18004, 0x18003, true},  {0x10002, 0x18003, false}, {0x18003, 0x10002, true},
                    {0x10001, 0x10002, false}, {0x18003, 0x10001, true},  {0x18003, 0x18004, false},
                    {0x18003, 0, false}};
  for (const auto& row : rows) {
    power.RequestState(&device, row.from, 0, false);
    EXPECT_EQ(power.RequestState(&device, row.to, 30, false), 1u);
    EXPECT_EQ(power.GetState() == row.from, row.waits) << std::hex << row.from << " " << row.to;
  }
}

TEST_F(EnginePower, TurnsTheNewStateOnBeforeTheOldOneOff) {
  power.RequestState(&device, 0x18003, 0, false);
  power.RequestState(&device, 0x18003, 0, false);
  power.RequestState(&device, 0x18004, 0, false);
  EXPECT_EQ(GetStateChanges(), (std::vector<Values>{{1, 0x18003}, {1, 0x18004}, {0, 0x18003}}));

  Answer(0x01001603, {}, 1);
  EXPECT_EQ(power.RequestState(&device, 0x18003, 0, false), 0u);
  EXPECT_EQ(power.GetState(), 0x18004u);
}

TEST_F(EnginePower, WaitingStartsAnewForAnotherState) {
  power.RequestState(&device, 0x18004, 0, false);
  power.RequestState(&device, 0x18003, 3, false);
  PassSeconds(2);
  power.RequestState(&device, 0x18003, 5, false);  // changes nothing
  PassSeconds(2);
  EXPECT_EQ(power.GetState(), 0x18003u);

  power.RequestState(&device, 0x18004, 0, false);
  power.RequestState(&device, 0x10002, 3, false);
  power.RequestState(&device, 0x10001, 5, false);
  PassSeconds(4);
  EXPECT_EQ(power.GetState(), 0x18004u);
  PassSeconds(2);
  EXPECT_EQ(power.GetState(), 0x10002u);
}

TEST_F(EnginePower, HigherStatesEndTheWaiting) {
  power.RequestState(&device, 0x18003, 0, false);
  power.RequestState(&device, 0x10001, 3, false);
  power.RequestState(&device, 0x18004, 3, false);
  PassSeconds(4);
  EXPECT_EQ(power.GetState(), 0x18004u);
}

TEST_F(EnginePower, ADeviceThatGoesLeavesNothingBehind) {
  power.RequestState(&device, 0x18003, 0, false);
  power.RequestState(&device, 0x10001, 3, false);
  power.FinishDevice(&device);
  EXPECT_EQ(power.GetState(), 0x10001u);
  requests.clear();
  PassSeconds(4);
  EXPECT_TRUE(requests.empty());
}

TEST_F(EnginePower, QueuesChangesForDevicesThatMayBeLate) {
  RozQueues& queues = StartQueues();
  device.decodeBufferOptions->delayedCreate = true;
  queues.Pause(kQueueEnginePower);
  for (const u32 state : {0x10001, 0x10002, 0x18003}) {
    EXPECT_EQ(power.RequestState(&device, state, 0, false), 1u);
  }
  EXPECT_EQ(power.GetState(), 0u);
  queues.Resume(kQueueEnginePower);
  power.WaitAsyncDone(&device);
  EXPECT_EQ(GetStateChanges(), (std::vector<Values>{{1, 0x18003}})) << "the newest";

  queues.Pause(kQueueEnginePower);
  power.RequestState(&device, 0x18004, 0, false);
  power.RequestState(&device, 0x10002, 0, true);
  queues.Resume(kQueueEnginePower);
  power.WaitAsyncDone(&device);
  EXPECT_EQ(power.GetState(), 0x10002u) << "an older change came later";
  queues.Shutdown();

  ASSERT_EQ(queues.Initialize(), 1u);
  const NoMoreThreads limit;
  EXPECT_EQ(power.RequestState(&device, 0x18004, 0, false), 1u);
  EXPECT_EQ(power.GetState(), 0x18004u) << "at once where no thread can later";
}

TEST_F(EnginePower, ALateQueueDecidesNothing) {
  RozQueues& queues = StartQueues();
  struct {
    const char* name;
    std::vector<u32> states;
    u32 atFirst, later;
  } const rows[] = {{"two videos in turn", {0x18003, 0x18004, 0x18003}, 0x18004, 0x18003},
                    {"a new client", {0, 0x18003, 0x10002}, 0x18003, 0x10002}};
  for (const bool isQueued : {false, true}) {
    device.decodeBufferOptions->delayedCreate = isQueued;
    for (const auto& row : rows) {
      SCOPED_TRACE(row.name);
      power.RequestState(&device, 0x18004, 0, true);
      queues.Pause(kQueueEnginePower);
      for (const u32 state : row.states) power.RequestState(&device, state, 30, false);
      queues.Resume(kQueueEnginePower);
      power.WaitAsyncDone(&device);
      EXPECT_EQ(power.GetState(), row.atFirst) << isQueued;
      PassSeconds(31);
      EXPECT_EQ(power.GetState(), row.later) << isQueued;
    }
  }
}

TEST_F(AdapterTest, TellsWhatTheDriverKeepsForAState) {
  constexpr u32 kQueryState = 0x00C00028;
  Answer(kQueryState, {{2, 11}, {3, 12}, {7, 16}});
  EscapeEngineStateSetter setter;
  u32 mask = 99;
  Values values(6);
  EXPECT_EQ(setter.QueryStateInfo(&device, 0x10002, values.data(), &mask), kResultOk);
  EXPECT_EQ(values, (Values{11, 12, 0, 0, 0, 16}));
  EXPECT_EQ(mask, 0x3Fu);

  Answer(kQueryState, {}, 1);
  EXPECT_EQ(setter.QueryStateInfo(&device, 0x10002, values.data(), &mask), kResultFailed);
  EXPECT_EQ(mask, 0u);
  mask = 99;
  EXPECT_EQ(PassiveEngineStateSetter().QueryStateInfo(&device, 0x10002, values.data(), &mask),
            kResultOk);
  EXPECT_EQ(mask, 0u) << "such a driver tells nothing";
}

TEST_F(AdapterTest, LeavesEngineStatesToADriverThatManagesThem) {
  Answer(0x00C00001, {{2, 1}, {5, 1}});
  EnginePowerControl& power = *shell.enginePower;
  EXPECT_EQ(power.GetState(), 0x18003u);  // before anybody knows
  ASSERT_EQ(power.Initialize(&device), 1u);
  EXPECT_TRUE(power.IsQueueModeEnabled(&device));
  requests.clear();
  EXPECT_EQ(power.RequestState(&device, 0x18004, 0, true), 1u);
  EXPECT_TRUE(requests.empty());
}

TEST_F(AdapterTest, DevicesThatAreMadeAtTheSameMomentShareTheEngines) {
  device.driver.SetAnswer(0x00C00001, [](std::span<const u32>, std::span<u32>) -> u32 {
    os::Sleep(10);
    return 0;
  });
  EnginePowerControl& power = *shell.enginePower;
  const SharedPageRegistry* found[2] = {};
  OsThread threads[2];
  for (u32 i = 0; i < 2; ++i) {
    ASSERT_TRUE(threads[i].Start([&, i] {
      EXPECT_EQ(power.Initialize(&device), kResultOk);
      found[i] = power.sharedPages.get();
    }));
  }
  for (OsThread& thread : threads) thread.WaitForExit();
  EXPECT_EQ(found[0], found[1]);
}

}  // namespace
}  // namespace roz
