#pragma once

#include <memory>
#include <utility>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/resource_manager.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "gpu/surfaces/family_surface.h"
#include "tests/vp/granted_features.h"

namespace roz {

// Learns what programs are given while they are made ready.
class ProgramObserver {
 public:
  virtual ~ProgramObserver() = default;
  virtual void Begin(VideoResource&) {}  // a new one
  // Textures, and images that are read or written: so many samples wide, perhaps with some beyond
  // the end.
  virtual void Read(SurfaceBase&, const u8 channels[4], u32 width, u32 height) {}
  virtual void ReadBeyond(SurfaceBase&, const f32* borderOrNull) {}  // a texture's border
  virtual void BindTarget(SurfaceBase&, SurfaceFormat view, bool isExchanged) {}
  virtual void BindConstants(SurfaceBase&, u32 bytes, u32 offset, u32 slot) {}
  virtual void BindElements(SurfaceBase&, u32 bytes, u32 offset) {}
  virtual void BindVertices(SurfaceBase&) {}
  virtual void Finish(SurfaceBase&) {}  // has been written
};

// Whether the fourth byte of XRGB pictures counts as alpha.
struct AlphaWatch : ProgramObserver {
  void Read(SurfaceBase& surface, const u8 channels[4], u32, u32) override {
    isRead |= surface.GetResource()->format == ResourceFormat::XRGB8888 && channels[3] == 3;
  }
  bool isRead = false;
};

class ObservedPlane : public FamilySurface {
 public:
  ObservedPlane(const FamilySurface& from, ProgramObserver& observer)
      : FamilySurface(from), observer_(observer) {}

  void WriteImageDescriptor(VideoDevice* device, u32 slot, SurfaceFormat view, u32 numberFormat,
                            const u8 channels[4], u32 access, u32 viewWidth,
                            u32 viewHeight) override {
    const u32 elements = viewWidth != 0 ? viewWidth : GetWidthInFormat(view);
    observer_.Read(*this, channels, elements * BytesPerElementOfFormat(view) / bytesPerElement,
                   viewHeight);
    FamilySurface::WriteImageDescriptor(device, slot, view, numberFormat, channels, access,
                                        viewWidth, viewHeight);
  }
  Result BindTexture(VideoDevice* device, u32 slot, const TextureView& view) override {
    observer_.ReadBeyond(*this, view.border);
    return FamilySurface::BindTexture(device, slot, view);
  }
  void BindColorTarget(VideoDevice* device, u32 target, SurfaceFormat view, u32 numberFormat,
                       u32 swap) override {
    observer_.BindTarget(*this, view, swap == 1);
    FamilySurface::BindColorTarget(device, target, view, numberFormat, swap);
  }
  void BindRawBuffer(VideoDevice* device, u32 bytes, u32 start, u32 slot) override {
    observer_.BindConstants(*this, bytes, start, slot);
    FamilySurface::BindRawBuffer(device, bytes, start, slot);
  }
  void BindTypedBuffer(VideoDevice* device, u32 slot, u32 elementBytes, u32 count, u32 start,
                       bool nullBase) override {
    observer_.BindElements(*this, elementBytes * count, start);
    FamilySurface::BindTypedBuffer(device, slot, elementBytes, count, start, nullBase);
  }
  void BindStructuredBuffer(VideoDevice* device, u32 count, u32 dwords) override {
    observer_.BindVertices(*this);
    FamilySurface::BindStructuredBuffer(device, count, dwords);
  }
  void SyncSurface(VideoDevice* device) override {
    observer_.Finish(*this);
    FamilySurface::SyncSurface(device);
  }

 private:
  ProgramObserver& observer_;
};

// Lets an observer see all pictures and buffers that a device makes from now on. The device must
// outlive it.
class ObservedPictures {
 public:
  ObservedPictures(VideoDevice& device, ProgramObserver& observer)
      : device_(device), observer_(observer) {
    device.resourceManager = std::make_unique<Resources>(*this, std::move(device.resourceManager));
  }
  ~ObservedPictures() {
    device_.resourceManager = static_cast<Resources&>(*device_.resourceManager).TakeReal();
  }
  ObservedPictures(const ObservedPictures&) = delete;

  void Observe(VideoResource& resource) {
    observer_.Begin(resource);
    if (!resource.planesReady) resource.SetupPlanes(&device_);
    for (const PlaneSetKind view : {kFrame, kTopField, kBottomField}) {
      SurfacePlanes* const planes = resource.GetPlaneSet(view);
      if (planes == nullptr) continue;
      for (std::unique_ptr<SurfaceBase>& plane : planes->planes) {
        if (plane == nullptr) continue;
        plane = std::make_unique<ObservedPlane>(static_cast<FamilySurface&>(*plane), observer_);
      }
    }
  }

 private:
  class Resources : public ResourceManager {
   public:
    Resources(ObservedPictures& owner, std::unique_ptr<ResourceManager> real)
        : owner_(owner), real_(std::move(real)) {}

    Result CreateResource(VideoDevice* device, VideoResource** out, u32 width, u32 height,
                          ResourceFormat format, const ResourceCreateDesc& desc,
                          const BufferPlacement* placement) override {
      const Result result =
          real_->CreateResource(device, out, width, height, format, desc, placement);
      if (result == kResultOk) owner_.Observe(**out);
      return result;
    }
    void DestroyResource(VideoDevice* device, VideoResource* resource) override {
      real_->DestroyResource(device, resource);
    }
    std::unique_ptr<ResourceManager> TakeReal() { return std::move(real_); }

   private:
    ObservedPictures& owner_;
    std::unique_ptr<ResourceManager> real_;
  };

  VideoDevice& device_;
  ProgramObserver& observer_;
};

// Also grants the device only the features that the test wants.
class ObservedDevice : public ObservedPictures {
 public:
  ObservedDevice(VideoDevice& device, ProgramObserver& observer)
      : ObservedPictures(device, observer),
        device_(device),
        manager_(std::move(device.shell->capManager)),
        choices_(std::move(device.shell->featureState)),
        features(*device.shell) {
    device.shell->featureState.swap(choices_);  // the user's own
    ForgetConstants();
  }
  ~ObservedDevice() { device_.shell->capManager = std::move(manager_); }

  // Programs may leave some of their constants as older ones left them.
  void ForgetConstants() {
    RecycledBufferList* const buffers = device_.GetWriter(kEngineMain)->buffers.get();
    if (buffers != nullptr) buffers->ReleaseAll(&device_);
  }

 private:
  VideoDevice& device_;
  std::unique_ptr<CapManager> manager_;
  std::unique_ptr<FeatureState> choices_;

 public:
  GrantedFeatures features;
};

}  // namespace roz
