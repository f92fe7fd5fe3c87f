#include "core/adapter/kernel_query.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"

namespace roz {
namespace {

constexpr u32 kQueryCapability = 0x00C00001;
constexpr u32 kQueryEngineState = 0x00C00028;
constexpr u32 kRequestEnginePower = 0x00400160;

constexpr u32 kCapabilityManagesPower = 14;

constexpr u32 kEscapeToEngine = 0x03000000;
constexpr u32 kPlainAnswerBytes = 68;

}  // namespace

KernelPacket::KernelPacket(u32 code, std::span<const u32> arguments) {
  constexpr u32 kHeaderWords = 5;
  const u32 count = std::min(u32(arguments.size()), u32(std::size(words)) - kHeaderWords - 1);
  const u32 payloadBytes = count != 0 ? 4 * (count + 1) : 0;
  bytes = 4 * kHeaderWords + payloadBytes;
  words[0] = bytes - 4;
  words[1] = 16;
  words[2] = code;
  words[kHeaderWords] = payloadBytes;
  std::copy_n(arguments.begin(), count, words + kHeaderWords + 1);
}

u32 SendKernelQuery(VideoDevice& device, u32 code, std::span<const u32> arguments,
                    std::span<u32> answer) {
  const KernelPacket packet(code, arguments);
  answer[0] = answer[1] = u32(answer.size_bytes()) - 4;
  return device.SendGenericEscape(packet.bytes, packet.words, u32(answer.size_bytes()),
                                  answer.data());
}

KernelCapability QueryKernelCapability(VideoDevice& device, u32 id) {
  u32 answer[6] = {};
  if (SendKernelQuery(device, kQueryCapability, std::array{id}, answer) != 0) return {};
  return {answer[2], answer[5]};
}

bool QueryEngineState(VideoDevice& device, u32 state, u32 values[6]) {
  u32 answer[9] = {};
  if (SendKernelQuery(device, kQueryEngineState, std::array{state, 0u, 0u}, answer) != 0) {
    return false;
  }
  std::copy_n(answer + 2, 6, values);
  return true;
}

u32 GetCachedClockUnit(const AdapterDescription& adapter) {
  return adapter.familyId == 141 && adapter.revisionId < 20 ? 1 : 100;
}

ClockPair GetCachedClockPair(const DeviceShell& shell) {
  constexpr u32 kFirstRow = 4, kRowWords = 4, kRowCount = 8;
  const AdapterDescription& adapter = shell.platform->adapter;
  const u32 row = std::min(adapter.clockPolicy, kRowCount - 1);
  const u32* const clocks = shell.cachedClocks.words + kFirstRow + kRowWords * row;
  const u32 scale = GetCachedClockUnit(adapter);
  return {clocks[0] * scale, clocks[1] * scale};
}

bool SendEnginePowerRequest(VideoDevice& device, EngineKind kind, const EnginePowerRequest& request,
                            EnginePowerAnswer* answer, bool isMeasurement) {
  const CommandWriter* const engine = device.GetWriter(kind);
  if (engine == nullptr || engine->context == nullptr) return false;

  struct {
    u32 size = 144, headerSize = 16, code = kRequestEnginePower, words3[2] = {};
    u32 payloadSize = 128, requestSize = sizeof(EnginePowerRequest), words7[2] = {};
    EnginePowerRequest request;
    u32 words32[5] = {};
  } packet;
  static_assert(sizeof(packet) == 148);
  packet.request = request;

  const u32 answerBytes = isMeasurement ? u32(sizeof(*answer)) : kPlainAnswerBytes;
  answer->size = answerBytes - 4;
  return engine->context->Escape(kEscapeToEngine, sizeof(packet), &packet, answerBytes, answer) ==
         0;
}

bool VideoDevice::DriverManagesPower() {
  return QueryKernelCapability(*this, kCapabilityManagesPower).value != 0;
}

Result VideoDevice::GetAllowedClocks(u32* engine, u32* memory) {
  if (UsesVcopClocks()) {
    const ClockPair clocks = GetCachedClockPair(*shell);
    *engine = clocks.engine;
    *memory = clocks.memory;
    return kResultOk;
  }
  u32 values[6];
  if (!QueryEngineState(*this, 0, values)) return kResultFailed;
  *engine = values[1];
  *memory = values[3];
  return kResultOk;
}

Result VideoDevice::RequestContextClocks(u32 engine, u32 memory, u32* value) {
  if (value == nullptr) return kResultFailed;
  if (GetSettingValue(kSetting_Cm_EnableContextBasedPowerManagement) != 0) return kResultOk;

  constexpr u32 kRequestClocks = 3;
  const std::array<u32, 33> arguments = {
      kRequestClocks, *value, 3, engine, memory, 0, 0, 0, 0, 0, 0, 0, 1};
  u32 answer[35] = {};
  if (SendKernelQuery(*this, kExchangeValue, arguments, answer) != 0) return kResultFailed;
  *value = answer[3];
  return kResultOk;
}

}  // namespace roz
