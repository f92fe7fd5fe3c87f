#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <vector>

#include "core/device/encoder_options.h"
#include "core/resource/video_resource.h"
#include "encode/engine/encode_command_submitter.h"
#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/pipeline/encode_resource_list.h"
#include "encode/xep/pipeline/encode_stage.h"
#include "encode/xep/pipeline/xep_h264_picture_request.h"
#include "encode/xep/session/xep_generation_factory.h"
#include "standin/fake_device.h"
#include "standin/xep_encoder_block.h"

namespace roz {

// The end of a chain: takes what comes, or refuses it.
class LastStage : public EncodeStage {
 public:
  Result Process(VideoDevice*, PictureRequest*) override { return result; }
  Result result = kResultOk;
};

// A device with an encoder of the second generation, and what a running H.264 session has beside
// its stages.
struct XepStagesTest : testing::Test {
  XepStagesTest() {
    device.xepEncodeOptions = std::make_unique<XepEncodeOptions>();
    options = device.xepEncodeOptions.get();
    options->qmc2Flag = true;
    device.AddWriter(kEngineXep0);
    device.gpu.SetHandler(kEngineXep0, std::ref(encoder));
    device.CreateDefaultResource(&picture, 64, 32, ResourceFormat::NV12);
    GetFramePlane(picture, 0)->swizzleMode = 0;

    generation = ChooseGeneration(*options, XepSessionType::H264);
    generation->outputSlotSize = 4096;
    EXPECT_EQ(generation->AllocateBuffers(&device), kResultOk);
    pool = std::make_unique<XepH264RequestPool>(*generation);
  }
  ~XepStagesTest() override {
    pool.reset();
    generation->ReleaseBuffers(&device);
    inputs.ReleaseAll(&device);
    device.DestroyResource(picture);
    EXPECT_EQ(device.liveResources, 0u);
    EXPECT_EQ(encoder.mistakeCount, 0u);
  }

  // A request for the picture, as a session makes it.
  XepH264PictureRequest* NewPicture() {
    auto* const request =
        static_cast<XepH264PictureRequest*>(pool->Get(&device, RequestKind::Picture));
    request->blocks = kBlockPictureControl;
    request->control = {};
    request->control.inputPicture = inputs.Get(picture);
    return request;
  }

  // The packages of a request behind its task header, as {id, payload}.
  static std::vector<XepEncoderBlock::Package> GetPackages(const PictureRequest& request) {
    constexpr u32 kTaskHeaderWords = 5;
    std::vector<XepEncoderBlock::Package> packages;
    std::span<const u32> words = request.packages->GetWords().subspan(kTaskHeaderWords);
    while (!words.empty()) {
      const auto package = words.first(words[0] / 4);
      packages.push_back({package[1], {package.begin() + 2, package.end()}});
      words = words.subspan(package.size());
    }
    return packages;
  }

  FakeVideoDevice device{GpuVariant::k142b};
  XepEncodeOptions* options = nullptr;
  XepEncoderBlock encoder{device.memory};
  VideoResource* picture = nullptr;
  EncodeResourceList inputs;
  std::unique_ptr<XepGenerationFactory> generation;
  std::unique_ptr<PictureRequestPool> pool;
  LastStage last;
};

}  // namespace roz
