#include "d3d11/resource/big_buffer.h"

#include <algorithm>
#include <new>
#include <vector>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "d3d11/device/dx11_video_device.h"
#include "d3d11/device/host_callbacks11.h"
#include "d3d11/resource/dx11_resource.h"
#include "d3d11/resource/dxgi_formats.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kPieceBytes = 4'096'000;
constexpr u32 kAllocationProtected = 0x8, kAllocationRange = 0x10;

HostDevice11 GetHostDevice(VideoDevice* device) {
  return static_cast<Dx11VideoDevice*>(device)->hostDevice;
}

class BigBufferMaker {
 public:
  BigBufferMaker(VideoDevice* device, const HostResourceRequest11& request, bool isProtected)
      : device_(device), request_(request), isProtected_(isProtected) {}

  bool AddPieces(u32 count);
  bool AddRange();
  Result Wrap(VideoResource** out);

  SubresourceHandleList handles;  // the pieces, then the range

 private:
  bool Allocate(u32 units, u32 flags, HostAllocationAnswer11* answer);

  VideoDevice* const device_;
  const HostResourceRequest11& request_;
  const bool isProtected_;
  HostAllocationAnswer11 range_;
};

bool BigBufferMaker::Allocate(u32 units, u32 flags, HostAllocationAnswer11* answer) {
  const HostAllocationCreate11 in = {.flags = flags | (isProtected_ ? kAllocationProtected : 0),
                                     .units = units,
                                     .placement = request_.placement};
  const auto create = GetHostCallbacks11().createAllocation;
  if (create == nullptr || create(GetHostDevice(device_), &in, answer) != 0) return false;
  handles.handles.push_back(answer->allocation);
  return true;
}

bool BigBufferMaker::AddPieces(u32 count) {
  for (u32 i = 0; i < count; ++i) {
    HostAllocationAnswer11 piece;
    if (!Allocate(1, 0, &piece)) return false;
  }
  return true;
}

bool BigBufferMaker::AddRange() {
  const u32 count = handles.GetHandleCount();
  if (!Allocate(count, kAllocationRange, &range_)) return false;

  u64 address = range_.gpuAddressLow | u64(range_.gpuAddressHigh) << 32;
  std::vector<HostAddressRecord11> records(count);
  for (u32 i = 0; i < count; ++i, address += kPieceBytes) {
    records[i] = {.gpuAddressLow = u32(address),
                  .gpuAddressHigh = u32(address >> 32),
                  .allocation = handles.GetHandle(i),
                  .bytes = kPieceBytes};
  }
  const HostAddressMapping11 mapping = {.count = count, .records = records.data()};
  return GetHostCallbacks11().mapGpuAddresses(GetHostDevice(device_), &mapping) == 0;
}

Result BigBufferMaker::Wrap(VideoResource** out) {
  const u32 width = request_.width, height = request_.height;
  const ResourceDescription11 description = {.width = width,
                                             .height = height,
                                             .word20 = 1,
                                             .words48 = {1, 1},
                                             .dxgiFormat = kDxgiR8,
                                             .placement = request_.placement};
  std::unique_ptr<Dx11Resource> buffer(new (std::nothrow)
                                           Dx11Resource(description, 0, ResourceFormat::X8));
  if (buffer == nullptr) return kResultFailed;
  buffer->protectedContent = isProtected_;
  buffer->isDriverCreated = true;

  const AllocationDescription11 allocation = {.allocation = range_.allocation,
                                              .gpuAddressLow = range_.gpuAddressLow,
                                              .gpuAddressHigh = range_.gpuAddressHigh,
                                              .pitch = width,
                                              .word40 = width,
                                              .rows = height,
                                              .count = 1};
  const Result result = buffer->SetAllocation(device_, allocation);
  if (result != kResultOk) {
    buffer->ReleaseResources(device_);
    return result;
  }
  buffer->handles = handles;
  *out = buffer.release();
  return kResultOk;
}

}  // namespace

Result CreateBigBuffer(VideoDevice* device, const HostResourceRequest11& request, bool isProtected,
                       VideoResource** out) {
  const u64 bytes = u64(request.width) * request.height;
  const u64 count = std::max<u64>(1, DivideUp(bytes, kPieceBytes));
  constexpr u64 kMaxCount = (u64(1) << 32) / kPieceBytes;  // pitches and offsets are 32 bits
  if (count > kMaxCount) return kResultFailed;

  BigBufferMaker maker(device, request, isProtected);
  if (maker.AddPieces(u32(count)) && maker.AddRange() && maker.Wrap(out) == kResultOk) {
    return kResultOk;
  }
  ROZ_LOG(kLogResource);
  DestroyAllocations(device, maker.handles);
  return kResultFailed;
}

void DestroyAllocations(VideoDevice* device, const AllocationHandles& handles) {
  const auto destroy = GetHostCallbacks11().destroyAllocation;
  if (destroy == nullptr) return;
  for (u32 i = 0; i < handles.GetHandleCount(); ++i) {
    const HostAllocationDestroy11 block = {.allocation = handles.GetHandle(i)};
    destroy(GetHostDevice(device), &block);
  }
}

}  // namespace roz
