#pragma once

#include <cstring>
#include <vector>

#include "core/resource/resource_create_desc.h"
#include "gpu/commands/command_writer.h"
#include "tests/compute/compute_device.h"

namespace roz {

// Pictures on a device with kernels.
class Pictures {
 public:
  explicit Pictures(GpuVariant variant) : device(variant) {}
  ~Pictures() {
    for (VideoResource* resource : resources_) device.DestroyResource(resource);
  }

  VideoResource* Make(ResourceFormat format, u32 width = 64, u32 height = 32) {
    VideoResource* resource = nullptr;
    device.CreateResource(&resource, width, height, format, {.heapType = kHeapPreferLocal});
    resources_.push_back(resource);
    return resource;
  }
  SurfaceBase* Plane(VideoResource* resource, u32 plane, PlaneSetKind kind = kFrame) {
    return resource->GetPlaneSet(kind)->GetPlane(plane);
  }

  // A value argument of the last launch.
  template <typename T>
  T Get(u32 kernelId, u32 index) {
    const KnvKernel* const kernel = device.kernelLibrary->GetKernel(&device, kernelId);
    T value = {};
    std::memcpy(&value, kernel->constants + kernel->desc.args[index].constantOffset, sizeof(T));
    return value;
  }

  // The groups of what was launched since the last call; none: zeros.
  std::vector<u32> TakeDispatch() {
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    std::vector<u32> groups(3);
    for (const Submission& submission : device.submissions) {
      if (FindDispatch(submission)[0] != 0) groups = FindDispatch(submission);
    }
    device.submissions.clear();
    return groups;
  }

  ComputeDevice device;

 private:
  std::vector<VideoResource*> resources_;
};

}  // namespace roz
