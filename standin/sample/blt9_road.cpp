#include <cstdio>

#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

constexpr u32 kNv12 = MakeFourCc("NV12");
constexpr u32 kWidth = 1280, kHeight = 720, kScreenWidth = 1920, kScreenHeight = 1080;

// Scales a video to the screen, with each processor that the library offers.
bool DrawVideo(Dx9Host& host, const Guid& guid, const D3DDDI_VIDEODESC& video) {
  enum Entry : u32 { kCreate = 76, kDestroy, kBegin, kEnd, kSetTarget, kBlt };
  const u32 passes = CountPasses(host.gpu);
  const u32 from = host.CreateResource(kNv12, kWidth, kHeight, kResourceDecodeTarget);
  const u32 to =
      host.CreateResource(kD3dX8R8G8B8, kScreenWidth, kScreenHeight, kResourceProcessorTarget);
  D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
      .guid = &guid, .video = video, .targetFormat = kD3dX8R8G8B8};
  bool isOk = host.Call(kCreate, &create) == 0;
  for (i64 time = 0; isOk && time < 4; ++time) {
    if (time == 1 || time == 2) host.SwitchDisplay(time == 2);  // it sleeps for a picture
    constexpr i32 kOne = 0x10000;
    const DxvaVideoSample sample = {.start = time,
                                    .end = time + 1,
                                    .format = video.sampleFormat,
                                    .hostResource = from,
                                    .source = {0, 0, kWidth, kHeight},
                                    .destination = {0, 0, kScreenWidth, kScreenHeight},
                                    .planarAlpha = kOne};
    const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET target = {create.processor, to, 0};
    const D3DDDIARG_VIDEOPROCESSBLT blt = {.targetFrame = time,
                                           .processor = create.processor,
                                           .target = {0, 0, kScreenWidth, kScreenHeight},
                                           .procAmp = {0, kOne, 0, kOne},
                                           .alpha = kOne,
                                           .samples = &sample,
                                           .sampleCount = 1};
    const D3DDDIARG_VIDEOPROCESSENDFRAME end = {create.processor};
    isOk = host.Call(kBegin, create.processor) == 0 && host.Call(kSetTarget, &target) == 0 &&
           host.Call(kBlt, &blt) == 0 && host.Call(kEnd, &end) == 0;
  }
  if (create.processor != nullptr) host.Call(kDestroy, create.processor);
  host.DestroyResource(from);
  host.DestroyResource(to);
  host.engines.FinishAll();
  return isOk && CountPasses(host.gpu) != passes;
}

}  // namespace

bool RunBlt9Road(void* library) {
  u32 count = 0, passes = 0;
  const bool isOkOnAll = PlayOnEachGpu([&](u32 variant) {
    bool isOk = true;
    Dx9Host host(FindInitFunctions(library), GpuVariant(variant));
    if (!host.CreateDevice()) return false;
    for (const u32 sampleFormat :
         {2, 3}) {  // whole pictures, and fields of which the even is first
      const D3DDDI_VIDEODESC video = {kWidth, kHeight, sampleFormat, kNv12, {30, 1}, {60, 1}};
      Guid guids[kProcessorGuidCount];
      u32 offered = 0;
      VideoCapsRequest request = {kCapsProcessorCount, &video, &offered, sizeof(offered)};
      host.library.queryShellVideoCaps(host.shell, &request);
      request = {kCapsProcessorCount + 1, &video, guids, sizeof(guids)};
      host.library.queryShellVideoCaps(host.shell, &request);
      for (u32 i = 0; i < offered; ++i, ++count) {
        if (DrawVideo(host, guids[i], video)) continue;
        std::printf("  GPU %u failed, processor %u for format %u\n", variant, i, sampleFormat);
        isOk = false;
      }
    }
    passes += CountPasses(host.gpu);
    host.DestroyDevice();
    if (host.CountObjects() != 0) {
      std::printf("  GPU %u: %u objects are left\n", variant, host.CountObjects());
      isOk = false;
    }
    return isOk;
  });
  std::printf("  %u processors on %u variants, %u passes\n", count, kGpuVariantCount, passes);
  return isOkOnAll;
}

}  // namespace roz
