/*
 * Takes the place of a device's resource manager, passes each call on to the one it replaced, and
 * copies blocks of constants at the last moment before they are destroyed.
 */
#pragma once

#include <memory>
#include <vector>

#include "standin/fake_device.h"

namespace roz {

// What stood in the blocks of constants when they went.
class WrittenBlocks : public ResourceManager {
 public:
  // The device owns the new manager, so the reference is good only as long as the device keeps it.
  static WrittenBlocks& Watch(FakeVideoDevice& device) {
    auto manager = std::make_unique<WrittenBlocks>();
    WrittenBlocks& blocks = *manager;
    blocks.device_ = &device;
    blocks.others_ = std::move(device.resourceManager);
    device.resourceManager = std::move(manager);
    return blocks;
  }

  Result CreateResource(VideoDevice* device, VideoResource** out, u32 width, u32 height,
                        ResourceFormat format, const ResourceCreateDesc& desc,
                        const BufferPlacement* placement) override {
    return others_->CreateResource(device, out, width, height, format, desc, placement);
  }
  void DestroyResource(VideoDevice* device, VideoResource* resource) override {
    constexpr u32 kWords = 1024;
    // Blocks are known only by their shape of 1024x1. The copy must come before the call below,
    // which gives up the memory.
    if (resource->width == kWords && resource->height == 1) {
      const auto* const words = reinterpret_cast<const u32*>(device_->GetPixels(resource));
      all.emplace_back(words, words + kWords);
    }
    others_->DestroyResource(device, resource);
  }

  std::vector<std::vector<u32>> all;

 private:
  FakeVideoDevice* device_ = nullptr;
  std::unique_ptr<ResourceManager> others_;
};

}  // namespace roz
