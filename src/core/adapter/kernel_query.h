#pragma once

#include <span>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// A question to the kernel driver as it travels: five words of header, then, if there are any
// arguments, their size and they themselves.
struct KernelPacket {
  explicit KernelPacket(u32 code, std::span<const u32> arguments = {});  // 58 arguments at most

  u32 bytes = 0;
  u32 words[64] = {};
};

// Clocks for one power context, whose word the answer renews: VideoDevice::RequestContextClocks.
inline constexpr u32 kExchangeValue = 0x00C00033;

// Asks and waits; 0 when the driver answered. Sets the two size words with which an answer begins.
u32 SendKernelQuery(VideoDevice&, u32 code, std::span<const u32> arguments, std::span<u32> answer);

// Whether the driver has a capability: words 2 and, for some, 5 of the answer tell. Zeros when the
// question fails.
struct KernelCapability {
  u32 value = 0, extra = 0;
};
KernelCapability QueryKernelCapability(VideoDevice&, u32 id);

// Six values that the driver keeps for an engine state: 1 and 3 are an engine and a memory clock.
bool QueryEngineState(VideoDevice&, u32 state, u32 values[6]);

struct ClockPair {
  u32 engine = 0, memory = 0;  // 10 kHz
};

// Clocks that the host told with the adapter, in steps of 10 kHz: MHz, but on the first chips of
// family 141.
u32 GetCachedClockUnit(const AdapterDescription&);

// Where VideoDevice::UsesVcopClocks, these stand for the driver's answer.
ClockPair GetCachedClockPair(const DeviceShell&);

// A request to the driver's power management on behalf of an engine.
struct EnginePowerRequest {
  u32 client = 0;  // the driver's number for the engine
  u32 operation = 0;
  u32 notify = 0;
  u32 word3 = 0;
  u32 values[4] = {};         // what is asked for
  u32 contextWords[15] = {};  // the same, as DeviceContext::SetEntries takes it
};
static_assert(sizeof(EnginePowerRequest) == 92);

struct EnginePowerAnswer {
  u32 size = 0, words1[3] = {};
  u32 dataBytes = 0;
  u32 status = 0;  // 0 done, 20 ask again with the suggestion
  u32 word6 = 0;
  u32 suggestion[2] = {};
  u32 data[10] = {};  // of a measurement
};

// Whether the driver answered.
bool SendEnginePowerRequest(VideoDevice&, EngineKind, const EnginePowerRequest&, EnginePowerAnswer*,
                            bool isMeasurement = false);

}  // namespace roz
