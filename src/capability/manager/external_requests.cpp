#include "capability/manager/external_requests.h"

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_manager.h"
#include "capability/manager/evaluation_request.h"
#include "core/device/video_device.h"

namespace roz {
namespace {

constexpr u32 kPerQuery = 1, kPublishedTable = 2;  // ways to call back

// What all requests begin with; the rest depends on the kind.
struct CallbackRequest {
  u32 size, kind, reserved;
};
struct RegisterRequest : CallbackRequest {
  FeatureCallback callback;
  u32 context;
};
struct OperationRequest : CallbackRequest {
  u32 operation, payloadSize;
  void* payload;
  i32 status;
};
struct PublishPayload {
  FeatureCallback callback;
  u32 context, processorInstance, deviceInstance;
};
static_assert(sizeof(RegisterRequest) == 20 && sizeof(OperationRequest) == 28 &&
              sizeof(PublishPayload) == 16);

Result RunOperation(const OperationRequest& request, VideoDevice* device, u32 processorInstance) {
  constexpr u32 kPublish = 6, kFirstQuestion = 1, kLastQuestion = 5;
  if (request.payload == nullptr || device == nullptr) return kResultFailed;
  if (request.operation == kPublish) {
    if (request.payloadSize < sizeof(PublishPayload)) return kResultFailed;
    auto& payload = *static_cast<PublishPayload*>(request.payload);
    RegisterExternalFeatureCallback(payload.callback, kPublishedTable, payload.context);
    payload.processorInstance = processorInstance;
    payload.deviceInstance = device->instanceNumber;
    return kResultOk;
  }
  if (request.operation < kFirstQuestion || request.operation > kLastQuestion ||
      request.payloadSize < sizeof(CapabilityRequestPayload)) {
    return kResultFailed;
  }
  return EvaluateCapabilityRequest(device, request.operation,
                                   static_cast<CapabilityRequestPayload*>(request.payload));
}

bool HasAll(u32 word, u32 bits) { return (word & bits) == bits; }

}  // namespace

Result HandleFeatureCallbackRequest(void* data, VideoDevice* device, u32 processorInstance) {
  constexpr u32 kRegister = 1, kOperation = 2;
  auto* const request = static_cast<CallbackRequest*>(data);
  if (request == nullptr || request->size < sizeof(*request)) return kResultFailed;
  if (request->kind == kRegister && request->size >= sizeof(RegisterRequest)) {
    const auto& registration = *static_cast<RegisterRequest*>(request);
    RegisterExternalFeatureCallback(registration.callback, kPerQuery, registration.context);
    return kResultOk;
  }
  if (request->kind != kOperation || request->size < sizeof(OperationRequest)) {
    return kResultFailed;
  }
  auto& operation = *static_cast<OperationRequest*>(request);
  const Result result = RunOperation(operation, device, processorInstance);
  operation.status = result == kResultOk                                           ? 0
                     : result == kResultIncomplete || result == kResultOutOfMemory ? -2
                                                                                   : -1;
  return result;
}

// Which pairs of streams can be decoded at the same time: a word for each pair, 0 for yes
u32 CapManager::HandleFeatureStateRequest(void* block) {
  constexpr u32 kRefused = 0x80000002, kNo = 0x80000000, kNoButSmaller = 0x81000000;
  constexpr u32 kInterlacedHd = 0x1C0, kProgressiveHd = 0xE00, kInterlacedSd = 0x7,
                kProgressiveSd = 0x38;
  if (core_ == nullptr || (QuerySupportedFeature(FeatureId::Mcom) & 1) == 0) return kRefused;

  const ModeSet all = core_->GetAllSupportedModes(), composed = core_->GetPcomSupportedModes();
  const auto query = [this](u32 classes) {
    return QueryFeature(FeatureId::Decode1stStream, classes, true);
  };
  const u32 first = query(all.decode1stStream.modes | composed.decode1stStream.modes);
  const u32 second = query(all.decode2ndStream.modes | composed.decode2ndStream.modes);
  const bool hasA = HasAll(first, kInterlacedHd), hasB = HasAll(first, kProgressiveHd);

  auto* const words = static_cast<u32*>(block);
  words[0] = hasA ? 0 : kNo;
  words[1] = hasB ? 0 : kNo;
  words[2] = hasB && HasAll(second, kProgressiveSd)  ? 0
             : hasA && HasAll(second, kInterlacedSd) ? kNoButSmaller
                                                     : kNo;
  words[3] = hasA && HasAll(second, kInterlacedHd) ? 0 : kNo;
  words[4] = hasB && HasAll(second, kProgressiveHd) ? 0 : kNo;
  return 0;
}

}  // namespace roz
