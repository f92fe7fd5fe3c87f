#pragma once

#include "core/device/device_context.h"
#include "core/device/device_shell.h"
#include "shader/engine/shader_engine.h"
#include "standin/draw_scene.h"

namespace roz {

// Lets pictures and tables note what is done with their planes. Those that the library creates are
// named a, b, c, ..., a letter for each plane; all their views have the same names.
class RecordingResources : public ResourceManager {
 public:
  RecordingResources(FakeVideoDevice& device, std::string& log)
      : device_(device), log_(log), others_(std::move(device.resourceManager)) {}

  VideoResource* Add(ResourceFormat format, u32 width, u32 height, const std::string& names,
                     const ResourceCreateDesc& desc = {}) {
    auto resource = std::make_unique<FakeResource>(device_, width, height, format, desc);
    u32 name = 0;
    for (const PlaneSetKind view : {kFrame, kTopField, kBottomField}) {
      SurfacePlanes* const planes = resource->GetPlaneSet(view);
      for (u32 i = 0; i < resource->picture.planeCount && planes != nullptr; ++i) {
        planes->planes[i] = MakePlane(log_, names[name++ % names.size()]);
      }
    }
    resource->tiledLayoutAvailable = resource->IsNv12Family();
    resource->SetupPlanes(&device_);
    created.push_back(std::move(resource));
    return created.back().get();
  }

  Result CreateResource(VideoDevice* device, VideoResource** out, u32 width, u32 height,
                        ResourceFormat format, const ResourceCreateDesc& desc,
                        const BufferPlacement* placement) override {
    if (height == 1 || format == ResourceFormat::X8) {
      return others_->CreateResource(device, out, width, height, format, desc, placement);
    }
    *out = nullptr;
    if (device_.failCreation != 0 && --device_.failCreation == 0) return kResultOutOfMemory;
    const std::string names = {nextName, char(nextName + 1), char(nextName + 2)};
    const u32 planeCount = format == ResourceFormat::NV12   ? 2
                           : format == ResourceFormat::YV12 ? 3
                                                            : 1;
    nextName = char(nextName + planeCount);
    *out = Add(format, width, height, names.substr(0, planeCount), desc);
    return kResultOk;
  }

  void DestroyResource(VideoDevice* device, VideoResource* resource) override {
    const auto isIt = [=](const auto& owned) { return owned.get() == resource; };
    if (std::erase_if(created, isIt) == 0) others_->DestroyResource(device, resource);
  }

  char nextName = 'a';
  std::vector<std::unique_ptr<FakeResource>> created;

 protected:
  virtual std::unique_ptr<SurfaceBase> MakePlane(std::string& log, char name) {
    return std::make_unique<RecordingSurface>(log, name, 0, 0, SurfaceFormat::None);
  }

 private:
  FakeVideoDevice& device_;
  std::string& log_;
  const std::unique_ptr<ResourceManager> others_;
};

// A device with a shader engine, on which passes run from their first line to the last.
struct PassScene : DrawScene {
  explicit PassScene(GpuVariant variant = GpuVariant::k120a) : DrawScene(variant) {
    auto manager = std::make_unique<RecordingResources>(device, log);
    resources = manager.get();
    device.resourceManager = std::move(manager);
    device.surfaceBlitter->CreateOperationTable(&device);
  }

  // What came since the last time.
  std::string TakeLog() { return std::exchange(log, {}); }

  // Names: those of the frame's planes, then of the top and the bottom field's.
  VideoResource* AddPicture(ResourceFormat format, u32 width, u32 height, const char* names) {
    return resources->Add(format, width, height, names);
  }

  RecordingResources* resources;
};

}  // namespace roz
