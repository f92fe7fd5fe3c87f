#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "standin/fake_device.h"

namespace roz {

// Remembers what the library creates on a device, in its order, as long as it lives.
class CreatedResources : public ResourceManager {
 public:
  static CreatedResources& Watch(FakeVideoDevice& device) {
    auto manager = std::make_unique<CreatedResources>();
    CreatedResources& created = *manager;
    created.device_ = &device;
    created.others_ = std::move(device.resourceManager);
    device.resourceManager = std::move(manager);
    return created;
  }

  Result CreateResource(VideoDevice* device, VideoResource** out, u32 width, u32 height,
                        ResourceFormat format, const ResourceCreateDesc& desc,
                        const BufferPlacement* placement) override {
    const Result result =
        others_->CreateResource(device, out, width, height, format, desc, placement);
    if (result == kResultOk) all.push_back(*out);
    return result;
  }
  void DestroyResource(VideoDevice* device, VideoResource* resource) override {
    std::erase(all, resource);
    others_->DestroyResource(device, resource);
  }

  // Buffers of one row, as wide as this.
  std::vector<VideoResource*> GetBuffers(u32 width) const {
    std::vector<VideoResource*> buffers;
    std::ranges::copy_if(all, std::back_inserter(buffers), [=](const VideoResource* resource) {
      return resource->width == width && resource->height == 1;
    });
    return buffers;
  }
  template <typename T>
  std::vector<T> Read(VideoResource* buffer, u32 firstByte, u32 count) {
    std::vector<T> values(count);
    std::memcpy(values.data(), device_->GetPixels(buffer) + firstByte, count * sizeof(T));
    return values;
  }

  std::vector<VideoResource*> all;

 private:
  FakeVideoDevice* device_ = nullptr;
  std::unique_ptr<ResourceManager> others_;
};

}  // namespace roz
