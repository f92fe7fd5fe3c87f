#include "tests/standin/changed_compute.h"
#include "d3d11/device/device_creation.h"
#include "d3d11/resource/dxgi_formats.h"
#include "frontend/video_guids.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

class ComputeSession11 : public ComputeSession {
 public:
  explicit ComputeSession11(GpuVariant variant) : host_(RozDxxCreateDevice, variant) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    EXPECT_TRUE(host_.CreateDevice());
  }
  ~ComputeSession11() override {
    host_.DestroyDevice();
    EXPECT_EQ(host_.CountObjects(), 0u);
    EXPECT_EQ(host_.openAccessCount, 0);
  }

 private:
  bool OpenChannel() override {
    const DecoderCreate11 create = {.description = {kComputeGuid, kWidth, kHeight, kDxgiNv12}};
    return host_.CallVideo(8, &create, &channel_, 0u) == 0;
  }
  void CloseChannel() override {
    host_.CallVideo(9, &channel_);
    channel_ = {};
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
  u32 CreateSurface() override { return u32(host_.CreateResource(kDxgiBgra8, kWidth, kHeight)); }
  void DestroySurface(u32 surface) override {
    host_.DestroyResource(reinterpret_cast<Dx11Resource*>(surface));
  }

  void Send(u32 function, void* block, u32 bytes, u32 surface) override {
    auto* resource = reinterpret_cast<Dx11Resource*>(surface);
    DecoderExtension11 call = {.function = function,
                               .out = block,
                               .outBytes = bytes,
                               .resourceCount = resource != nullptr,
                               .resources = &resource};
    host_.CallVideo(10, &channel_, &call);
  }
  u32 GetDevicesCode() const override { return 0x3E80000; }
  u32 GetImageCode() const override { return 0x3E80003; }

  Dx11Host host_;
  HostObject11 channel_;
};

TEST(ChangedCompute11, DoesNoHarm) { PlayChangedCompute<ComputeSession11>(); }

TEST(Compute11, PicturesMayGoOnceTheyAreCopied) {
  for (const GpuVariant variant : {GpuVariant::k130c, GpuVariant::k143b}) {
    ComputeSession11(variant).DestroyCopiedPictures();
  }
}

TEST(Compute11, DevicesMayEndInCallbacks) {
  ComputeSession11(GpuVariant::k130c).EndDeviceInEachCallback();
}

}  // namespace
}  // namespace roz
