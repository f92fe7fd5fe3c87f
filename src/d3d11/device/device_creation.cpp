#include "d3d11/device/device_creation.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "d3d11/decoder/decoder_entries.h"
#include "d3d11/device/dx11_video_device.h"
#include "d3d11/device/function_table.h"
#include "d3d11/device/host_callbacks11.h"
#include "d3d11/device/page_slot_entries.h"
#include "d3d11/device/versioned_block.h"
#include "d3d11/processor/processor_entries.h"
#include "d3d11/resource/resource_entries11.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

// Every handle of the video interface is the address of one pointer.
u32 CalcPrivateObjectSize(void* device, const void* description) { return sizeof(void*); }

// A host with a callback table of another length has what follows the table at another place.
bool NormalizeArguments(const Dx11CreateDeviceArgs& given, Dx11CreateDeviceArgs* out) {
  constexpr u32 kTable = offsetof(Dx11CreateDeviceArgs, callbackBytes);
  constexpr u32 kAfterTable = offsetof(Dx11CreateDeviceArgs, creationArguments);
  constexpr u32 kTableBytes = kAfterTable - kTable;
  if (given.size < kTable + sizeof(u32)) return false;
  if (given.callbackBytes < sizeof(u32) || given.callbackBytes > given.size - kTable) return false;

  const u8* const from = reinterpret_cast<const u8*>(&given);
  u8* const to = reinterpret_cast<u8*>(out);
  const u32 rest = kTable + given.callbackBytes;
  std::memcpy(to, from, kTable);
  std::memcpy(to + kTable, from + kTable, std::min(given.callbackBytes, kTableBytes));
  std::memcpy(to + kAfterTable, from + rest,
              std::min<u32>(given.size - rest, sizeof(*out) - kAfterTable));
  out->size = sizeof(*out);
  return true;
}

void FillDeviceFunctions(Dx11DeviceFunctionsOut& out) {
  FillResourceFunctions(out.deviceFunctions);
  SetEntryWithoutTurn(out.deviceFunctions, 11, GetSupportedEventIds);
  SetEntryWithoutTurn(out.deviceFunctions, 12, PostDeviceEvent);
  SetEntryWithoutTurn(out.pageSlotFunctions, 0, QueryUnsupported);
  SetEntry<ReleasePageSlot>(out.pageSlotFunctions, 1);
  SetEntry<AcquirePageSlot>(out.pageSlotFunctions, 2);
  SetEntry<DetachPageSlot>(out.pageSlotFunctions, 3);
  SetEntry<QueryPageSlot>(out.pageSlotFunctions, 4);
}

void FillVideoFunctions(Dx11DeviceFunctionsOut& out) {
  for (const u32 index : {7, 14, 22, 48, 51, 54}) {
    SetEntryWithoutTurn(out.videoFunctions, index, CalcPrivateObjectSize);
  }
  const VideoFunctionTables tables = {out.videoFunctions, out.laterFunctionsA, out.laterFunctionsB};
  FillDecoderFunctions(tables);
  FillProcessorFunctions(tables);
}

HResult FillDx11DeviceFunctions(const Dx11CreateDeviceArgs& arguments,
                                Dx11DeviceFunctionsOut& out) {
  if (!HasRequiredCallbacks(arguments.callbacks)) return kHrInvalidArgument;
  CaptureHostCallbacks(arguments.callbacks);
  FillDeviceFunctions(out);
  std::unique_ptr<Dx11VideoDevice> device = Dx11VideoDevice::Create(arguments);
  if (device == nullptr) return kHrFail;
  out.device = static_cast<VideoDevice*>(device.release());
  SetEntryWithoutTurn(out.deviceFunctions, 0, DestroyDevice);
  FillVideoFunctions(out);
  return kHrOk;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] HResult RozDxxCreateDevice(
    const Dx11CreateDeviceArgs* arguments, Dx11DeviceFunctionsOut* result) {
  if (arguments == nullptr || result == nullptr) return kHrFail;
  Dx11CreateDeviceArgs normalized = {};
  if (arguments->size != sizeof(*arguments)) {
    if (!NormalizeArguments(*arguments, &normalized)) return kHrInvalidArgument;
    arguments = &normalized;
  }
  VersionedOutput<Dx11DeviceFunctionsOut> out(result);
  return FillDx11DeviceFunctions(*arguments, *out);
}

}  // namespace roz
