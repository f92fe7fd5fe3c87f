#include "encode/xep/pipeline/xep_rate_control_stage.h"

#include "gpu/surfaces/surface_base.h"
#include "tests/encode/xep/pipeline/xep_stages.h"

namespace roz {
namespace {

using Ids = std::vector<u32>;

enum PackageId : u32 {
  kSelectLayer = 5,
  kMode = 6,
  kLayerRates = 7,
  kLayerQps = 8,
  kOptions = 9,
  kFlag = 0x10000006
};

struct XepRateControlStageTest : XepStagesTest {
  XepRateControlStageTest() {
    parameters.pictureB = {.method = 2, .limit = 9, .statisticsMode = 15, .qpAdaptStrength = 6};
    for (u32 layer = 0; layer < 4; ++layer) {
      parameters.layerRates[layer].targetBitrate = 100 + layer;
      parameters.layerQps[layer] = {.qpIntra = 10 + layer, .qpInter = 20 + layer};
    }
  }

  // What the stage adds, and gives the request back.
  std::vector<XepEncoderBlock::Package> Run(XepRateControlStage& stage,
                                            XepH264PictureRequest* request,
                                            Result expected = kResultOk) {
    stage.SetNext(nullptr);
    stage.SetNext(&last);
    EXPECT_EQ(stage.Process(&device, request), expected);
    const auto packages = GetPackages(*request);
    request->Recycle(&device);
    return packages;
  }

  static Ids GetIds(const std::vector<XepEncoderBlock::Package>& packages) {
    return XepEncoderBlock::Task{.packages = packages}.GetIds();
  }

  H264HeaderParameters parameters;
};

TEST_F(XepRateControlStageTest, TellsEverythingOnceThenWhatChanges) {
  XepRateControlStage stage(*options, parameters);
  const Ids everything = {kMode,        kOptions,    kSelectLayer, kLayerRates,
                          kSelectLayer, kLayerRates, kSelectLayer, kLayerRates,
                          kSelectLayer, kLayerRates, kSelectLayer, kLayerQps};
  last.result = kResultFailed;
  Run(stage, NewPicture(), kResultFailed);
  last.result = kResultOk;
  const auto first = Run(stage, NewPicture());  // again, as the firmware has not heard it
  EXPECT_EQ(GetIds(first), everything);
  EXPECT_EQ(first[1].payload[3], 0u);  // the device has no such statistics
  EXPECT_EQ(first[11].payload[0], 10u);

  XepH264PictureRequest* request = NewPicture();
  request->codingType = 1;
  const auto next = Run(stage, request);
  EXPECT_EQ(GetIds(next), (Ids{kSelectLayer, kLayerQps}));
  EXPECT_EQ(next[1].payload[0], 20u);

  // Layers 0 and 1 change; the picture's own comes last.
  request = NewPicture();
  request->blocks |= kBlockAuxiliary | kBlockLayerRate << 2 | kBlockLayerQp | kBlockLayerQp << 1;
  request->temporalId = 0;
  request->layerQps[0].qpIntra = 30;
  request->layerQps[1].qpIntra = 31;
  request->layerRates[2].targetBitrate = 5;
  const auto changed = Run(stage, request);
  EXPECT_EQ(GetIds(changed), (Ids{kFlag, kSelectLayer, kLayerRates, kSelectLayer, kLayerQps,
                                  kSelectLayer, kLayerQps}));
  EXPECT_EQ(changed[1].payload[0], 2u);
  EXPECT_EQ(changed[3].payload[0], 1u);
  EXPECT_EQ(changed[4].payload[0], 31u);
  EXPECT_EQ(changed[6].payload[0], 30u);
  EXPECT_EQ(Run(stage, NewPicture())[1].payload[0], 30u);  // and stays
}

TEST_F(XepRateControlStageTest, RefusesWhatTheFirmwareDoesNotKnow) {
  options->pictureStatistics = true;
  XepRateControlStage good(*options, parameters);
  EXPECT_EQ(Run(good, NewPicture())[1].payload[3], 255u);

  parameters.pictureB.method = 5;
  XepRateControlStage bad(*options, parameters);
  Run(bad, NewPicture(), kResultInvalid);
}

}  // namespace
}  // namespace roz
