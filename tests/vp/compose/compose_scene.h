#pragma once

#include <vector>

#include "core/resource/resource_create_desc.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/packets.h"
#include "tests/compute/compute_device.h"
#include "vp/compose/blt_request.h"

namespace roz {

// Pictures and layers on a device that has shaders and kernels.
struct ComposeScene {
  explicit ComposeScene(GpuVariant variant = GpuVariant::k125a) : device(variant) {}
  ~ComposeScene() {
    for (VideoResource* resource : resources) device.DestroyResource(resource);
  }

  VideoResource* Make(ResourceFormat format, u32 width = 640, u32 height = 480) {
    VideoResource* resource = nullptr;
    device.CreateResource(&resource, width, height, format, {.heapType = kHeapPreferLocal});
    resources.push_back(resource);
    return resource;
  }

  // A whole picture, shown at `destination`.
  PcomStreamEntry& Add(u32 kind, VideoResource* surface, const PcomRect& destination,
                       u32 rotation = 0) {
    PcomStreamEntry entry;
    entry.kind = kind;
    entry.destination = destination;
    if (surface != nullptr) entry.source = {0, 0, i32(surface->width), i32(surface->height)};
    layers.CreatePcomBltRequest(&device, surface, entry, {.rotation = rotation});
    return layers.GetRequest(layers.GetCount() - 1)->entry;
  }
  PcomStreamEntry& AddFill(u32 color, const PcomRect& destination) {
    PcomStreamEntry& entry = Add(kPcomRgb, nullptr, destination);
    entry.flags = kPcomHasFillColor;
    entry.fillColor = color;
    return entry;
  }

  // Rectangles in each draw since the last call.
  std::vector<u32> TakeDraws() {
    device.GetWriter(kEngineMain)->FinishFrame(&device);
    std::vector<u32> draws;
    for (const Submission& submission : device.submissions) {
      for (u32 i = 0; i + 5 < submission.words.size(); ++i) {
        if (submission.words[i] == PacketHeader(kPacketDrawIndexed, 6)) {
          draws.push_back(submission.words[i + 1] / 3);
        }
      }
    }
    device.submissions.clear();
    return draws;
  }
  // The shader operation that ran last since the last call, or 0.
  u32 TakeOperation() { return std::exchange(device.shaderEngine->currentOperation, 0); }

  ComputeDevice device;
  std::vector<VideoResource*> resources;
  PcomBltRequestList layers;
};

}  // namespace roz
