#include "encode/engine/encode_command_submitter.h"

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"

namespace roz {

namespace {

// By instance. Devices without the three-engine block have two of the older engines.
constexpr EngineKind kOlderEngines[] = {kEngineHevcEncode0, kEngineHevcEncode1};
constexpr EngineKind kFirstEngines[] = {kEngineXep0, kEngineXep1, kEngineXep2};
constexpr EngineKind kSecondEngines[] = {kEngineXepSecond0, kEngineXepSecond1, kEngineXepSecond2};

std::span<const EngineKind> GetEngines(const XepEncodeOptions& options) {
  if (!options.qmcFlag && !options.qmc2Flag && !options.qmc3Flag) return kOlderEngines;
  return options.instance == 0 ? kFirstEngines : kSecondEngines;
}

}  // namespace

Result EncodeCommandSubmitter::Begin(VideoDevice* device) {
  const XepEncodeOptions* const options = device->xepEncodeOptions.get();
  if (options == nullptr) return kResultFailed;
  const std::span<const EngineKind> engines = GetEngines(*options);
  if (instance_ >= engines.size()) return kResultFailed;
  constexpr u32 kContextBytes = 16384, kContextAlignment = 64;
  return engine.Open(device, engines[instance_], kContextBytes, kContextAlignment);
}

Result EncodeCommandSubmitter::Submit(VideoDevice* device, const EngineTask& task) {
  return engine.writer != nullptr ? submission_.SubmitTask(device, *engine.writer, task)
                                  : kResultFailed;
}

Result EncodeCommandSubmitter::SignalCompletion(u32* value) {
  if (engine.writer == nullptr) return kResultFailed;
  const Result result = engine.writer->context->GetFenceValue(value);
  return result == kResultOk ? engine.writer->context->SignalSyncObject() : result;
}

Result EncodeCommandSubmitter::WaitForCompletion(u32 value) {
  return engine.writer != nullptr ? engine.writer->context->WaitSyncObject(value) : kResultFailed;
}

void EncodeCommandSubmitter::SetFlagEntry(bool on) {
  if (engine.writer != nullptr) engine.writer->context->SetFlagEntry(on);
}

}  // namespace roz
