#pragma once

#include <memory>
#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/guid.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// In the host's order, from kCapsProcessorCount on.
enum class ServiceQuery {
  DeviceGuidCount,
  DeviceGuids,
  RenderTargetFormatCount,
  RenderTargetFormats,
  SubStreamFormatCount,
  SubStreamFormats,
  ProcessorCaps,
  ProcAmpRange,
  FilterPropertyRange
};

// Whatever a Direct3D 9 host opens as a video processor. One member of the family really is one;
// the others are private: an application that knows such a GUID sends its requests in the fields of
// a Blt.
class VideoService : public RootObject {
 public:
  explicit VideoService(const Guid& guid) : guid_(guid) {}

  // Answers what an application may ask before it opens the service. `input` is a D3DDDI_VIDEODESC
  // for the GUIDs, else a DxvaProcessorInput. A private service shows itself only to who asks with
  // the private marker, and takes and makes NV12.
  virtual HResult Query(ServiceQuery query, void* out, DeviceShell* shell, const void* input);

  virtual HResult Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) { return 0; }
  virtual HResult Destroy(VideoDevice*) { return 0; }
  virtual HResult BeginFrame(VideoDevice*) { return 0; }
  virtual HResult EndFrame(VideoDevice*) { return 0; }
  virtual HResult SetRenderTarget(VideoDevice*, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*) {
    return 0;
  }
  virtual HResult Blt(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT* blt) = 0;

 private:
  const Guid guid_;
};

bool HasPrivateMarker(const D3DDDI_VIDEODESC&);

// The request of a private service.
template <typename Block>
Block* GetRequestBlock(const D3DDDIARG_VIDEOPROCESSBLT& blt) {
  return reinterpret_cast<Block*>(blt.filters[0]);
}

inline constexpr u32 kMostSamples = 1u << 20;  // whoever sends more has made a mistake

// The surfaces of a Blt's samples; null when memory is short or one of them is unknown.
std::unique_ptr<VideoResource*[]> ResolveSourceSurfaces(VideoDevice*,
                                                        const D3DDDIARG_VIDEOPROCESSBLT&);

// Fills in those from `first` on, with nulls for what is unknown. False: the samples are missing.
bool ResolveKnownSurfaces(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT&, u32 first,
                          std::span<VideoResource*>);

// Hands requests about somebody outside who limits the features to the capability manager.
class FeatureCallbackService : public VideoService {
 public:
  using VideoService::VideoService;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;
};

// Tells which features are on.
class FeatureStateService : public VideoService {
 public:
  using VideoService::VideoService;
  HResult Query(ServiceQuery, void* out, DeviceShell*, const void* input) override;
  HResult BeginFrame(VideoDevice*) override;
  HResult EndFrame(VideoDevice*) override;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;
};

// Runs numbered operations of the GPU family on surfaces of the application.
class VideoOperationService : public VideoService {
 public:
  explicit VideoOperationService(const Guid&);
  ~VideoOperationService() override;
  HResult Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) override;
  HResult Destroy(VideoDevice*) override;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;

 private:
  std::unique_ptr<ExtensionOperationHandler> handler_;
};

}  // namespace roz
