#include "tests/standin/changed_compute.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

class ComputeSession9 : public ComputeSession {
 public:
  explicit ComputeSession9(GpuVariant variant) : host_(mmdllInitUMDFuncs, variant) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    EXPECT_TRUE(host_.CreateDevice());
  }
  ~ComputeSession9() override {
    host_.DestroyDevice();
    EXPECT_EQ(host_.CountObjects(), 0u);
  }

 private:
  bool OpenChannel() override {
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &kComputeGuid,
        .video = {kWidth, kHeight, 2, MakeFourCc("NV12"), {30, 1}, {30, 1}},
        .targetFormat = kD3dX8R8G8B8,
        .processor = this};
    const bool isOpen = host_.Call(76, &create) == 0;
    channel_ = isOpen ? create.processor : nullptr;
    return isOpen;
  }
  void CloseChannel() override {
    if (channel_ != nullptr) host_.Call(77, std::exchange(channel_, nullptr));
  }
  void EndDevice() override {
    CloseChannel();
    host_.DestroyDevice();
    EXPECT_EQ(host_.CountObjects(), 0u);
  }
  void StartDevice() override {
    ASSERT_TRUE(host_.CreateDevice());
    OpenChannel();
  }
  u32 CreateSurface() override {
    return host_.CreateResource(kD3dX8R8G8B8, kWidth, kHeight, kResourceProcessorTarget);
  }
  void DestroySurface(u32 surface) override { host_.DestroyResource(surface); }

  void Send(u32 function, void* block, u32 bytes, u32 surface) override {
    if (channel_ == nullptr) return;
    const struct {
      u32 size = 20, version = 1, function;
      void* block;
      u32 bytes;
    } request = {.function = function, .block = block, .bytes = bytes};
    const DxvaVideoSample sample = {.hostResource = surface};
    D3DDDIARG_VIDEOPROCESSBLT blt = {.processor = channel_,
                                     .filters = {i32(u32(&request))},
                                     .samples = &sample,
                                     .sampleCount = surface != 0};
    host_.Call(81, &blt);
  }
  u32 GetDevicesCode() const override { return 0x3E80014; }
  u32 GetImageCode() const override { return 0x3E80015; }

  Dx9Host host_;
  void* channel_ = nullptr;
};

TEST(ChangedCompute9, DoesNoHarm) { PlayChangedCompute<ComputeSession9>(); }

TEST(Compute9, PicturesMayGoOnceTheyAreCopied) {
  for (const GpuVariant variant : {GpuVariant::k130c, GpuVariant::k143b}) {
    ComputeSession9(variant).DestroyCopiedPictures();
  }
}

TEST(Compute9, DevicesMayEndInCallbacks) {
  ComputeSession9(GpuVariant::k130c).EndDeviceInEachCallback();
}

}  // namespace
}  // namespace roz
