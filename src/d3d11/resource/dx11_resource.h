#pragma once

#include <memory>
#include <vector>

#include "core/resource/allocation_handles.h"
#include "core/resource/video_resource.h"
#include "platform/host/d3d11_ddi.h"

namespace roz {

// The allocations of a resource: one, or all pieces of a big buffer.
class SubresourceHandleList : public AllocationHandles {
 public:
  u32 GetHandleCount() const override { return u32(handles.size()); }
  u32 GetHandle(u32 index) const override { return index < handles.size() ? handles[index] : 0; }

  std::vector<u32> handles;
};

// The library's view of a resource of the Direct3D 11 host, or of one slice of an array.
class Dx11Resource : public VideoResource {
 public:
  Dx11Resource(const ResourceDescription11& description, u32 subResource, ResourceFormat format);
  ~Dx11Resource() override;

  // The slices of an array behind its first one, which is the resource itself.
  bool CreateSlots(u32 arraySize);
  Dx11Resource* GetSubresource(u32 number);  // null: not open, or out of range
  bool StoreSubresource(u32 number, std::unique_ptr<Dx11Resource>);
  void CloseSubresource(VideoDevice* device, u32 number);

  // Where the host has put it.
  Result SetAllocation(VideoDevice* device, const AllocationDescription11& allocation);
  Result SetupPlanes(VideoDevice* device) override;

  Result Lock(VideoDevice* device, u32 flags) override;
  Result Unlock(VideoDevice* device) override;
  void BeginAccess(VideoDevice* device) override;
  void EndAccess(VideoDevice* device) override;
  u32 GetHostAllocationValue(VideoDevice*) override { return allocation_.value; }

  const ResourceDescription11 description;
  const u32 subResource;
  SubresourceHandleList handles;
  bool isDriverCreated = false;  // from allocations that the library made and gives back

 protected:
  void ReleaseMembers(VideoDevice* device) override;
  u32 GetTileModeWord(VideoDevice* device, u32 tileModeIndex) const override;

 private:
  AllocationDescription11 allocation_;
  std::unique_ptr<std::unique_ptr<Dx11Resource>[]> slots_;
  u32 slotCount_ = 0;
  bool isAccessOpen_ = false;
};

}  // namespace roz
