#include <cstdio>
#include <cstring>
#include <filesystem>
#include <set>

#include "capability/cm2/cap_file.h"
#include "capability/cm2/policy_engine.h"
#include "capability/cm2/rolling_scramble.h"
#include "capability/description/cap_description.h"
#include "capability/featurestate/feature_state.h"
#include "capability/manager/stream_info.h"
#include "capability/manager/stream_registry.h"
#include "capability/model/cap_model_storage.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/platform_info.h"
#include "core/settings/driver_settings.h"
#include "platform/os.h"
#include "standin/machine.h"
#include "tests/capability/plain_provider.h"

namespace roz {
namespace {

constexpr char kDescription[] = R"(<?xml version="1.0"?>
<Any>
 <CapClass idValue="7"/>
 <CapClass idValue="56">
  <SupportedFeatures decode="1" decodeSecond="1" decodeType="3" decodeTile="0" deinterlace="15"
    pulldown="1" detailEnhance="7" dynamicContrast="1" colorVibrance="0" fleshtoneEnhance="1"
    blueStretch="1" staticGamma="1" mosquitoNR="1" deblock="1" cameraShake="0" scaling="1"
    yuy2ToNV12="1" trueWhite="1" smrhd="0" demoMode="3" superRes="0" maxResHeight="8192"
    maxResWidth="8192" maxResBpp="32" maxFps="60" interGfx="1" subTitle="1" mcom="1"
    dynamicRange="1" comprArtifRemov="1" frameRateConv="0"/>
  <Pipeline idValue="3">
   <CMFeature idValue="9" priority="10"><FeatureValue idValue="1" priority="1"/></CMFeature>
   <CMFeature idValue="1" priority="1">
    <FeatureValue idValue="4" priority="2"><Shader linkId="2"/></FeatureValue>
    <FeatureValue idValue="8" priority="1"><Shader linkId="1"/><Surface linkId="5"/></FeatureValue>
    <FeatureValue idValue="64" priority="0"><Shader linkId="99"/></FeatureValue>
   </CMFeature>
   <Decode size="1000000"/><Decode size="3000000"/>
  </Pipeline>
  <Pipeline idValue="4"><CMFeature idValue="19"/></Pipeline>
 </CapClass>
 <Shaders>
  <Shader linkId="1" ShaderId="11"><ShaderMetrics nAluOps="100" nTexOps="8" numVGprs="24"/>
   <Rectangle srcWidth="1920" srcHeight="1080" srcSpecMethod="1" dstWidth="1920" dstHeight="1080"
    destSpecMethod="1"/>
   <Plane count="1" width="1920" height="1080" bytesPerPixel="1.5" sizeSpecMethod="1" typeValue="1"/>
   <Efficiency><Hardware capClass="56" alu="0.5"/></Efficiency></Shader>
  <Shader linkId="2" ShaderId="12"><ShaderMetrics nAluOps="10"/>
   <Kernel xDim="240" yDim="135" zDim="1" workGroupSizeX="8" workGroupSizeY="8" workGroupSizeZ="1"/>
  </Shader>
 </Shaders>
 <Surfaces><Surface linkId="5" size="4000000"/></Surfaces>
</Any>)";

// The same class as records
class SmallModel {
 public:
  SmallModel() {
    const auto one = [this](const auto& record) { return storage_.KeepOne(record); };
    fine_.shaderId = 11;
    fine_.metrics = one(CapModelShaderMetrics{.nAluOps = 100, .nTexOps = 8, .numVGprs = 24});
    fine_.rectangle = one(CapModelRectangle{1, 1, 1920, 1080, 1920, 1080});
    fine_.planes = one(CapModelPlane{1, 1, 1, 0, 1920, 1080, 1.5f});
    fine_.efficiency = one(CapModelEfficiency{56, 0.5f, 0});
    coarse_.shaderId = 12;
    coarse_.metrics = one(CapModelShaderMetrics{.nAluOps = 10});
    coarse_.kernel = one(CapModelKernel{240, 135, 1, 8, 8, 1});

    const std::vector<CapModelFeatureValue> ways = {
        {4, 2, one(static_cast<const CapModelShader*>(&coarse_)), {}},
        {8, 1, one(static_cast<const CapModelShader*>(&fine_)),
         one(static_cast<const f32*>(&surface_))},
        {64, 0, {}, {}}};
    const std::vector<CapModelCMFeature> stages = {{9, 10, one(CapModelFeatureValue{1, 1, {}, {}})},
                                                   {1, 1, storage_.Keep(ways)}};
    const std::vector<CapModelCMFeature> conversion = {{19, 1, {}}};
    const std::vector<CapModelDecode> decodes = {{2, 1000000}, {2, 3000000}};
    const std::vector<CapModelPipeline> pipelines = {
        {3, storage_.Keep(stages), storage_.Keep(decodes)}, {4, storage_.Keep(conversion), {}}};
    CapModelHardware hardware = {.decode = 1,
                                 .decodeSecond = 1,
                                 .decodeType = 3,
                                 .deinterlace = 15,
                                 .pulldown = 1,
                                 .detailEnhance = 7,
                                 .dynamicContrast = 1,
                                 .fleshtoneEnhance = 1,
                                 .blueStretch = 1,
                                 .staticGamma = 1,
                                 .mosquitoNR = 1,
                                 .deblock = 1,
                                 .scaling = 1,
                                 .yuy2ToNv12 = 1,
                                 .trueWhite = 1,
                                 .demoMode = 3,
                                 .maxResHeight = 8192,
                                 .maxResWidth = 8192,
                                 .maxResBpp = 32,
                                 .maxFps = 60,
                                 .interGfx = 1,
                                 .subTitle = 1,
                                 .mcom = 1,
                                 .colorRange = 1,
                                 .comprArtifRemov = 1};
    root = {56, {}, one(hardware), storage_.Keep(pipelines)};
  }

  CapModelRoot root;

 private:
  CapModelStorage storage_;
  CapModelShader fine_, coarse_;
  const f32 surface_ = 4000000;
};

class CapDescriptions : public testing::Test {
 protected:
  CapDescriptions() {
    GetMachine().temporaryFolder += "cap_description/";
    std::filesystem::create_directories(GetMachine().temporaryFolder + "Windows/System32");
    settings().ReadSettings("SYSTEM");
    device.shell->featureState = std::make_unique<FeatureState>();
    device.platformInfoProvider = std::make_unique<PlainProvider>(*device.shell);
  }
  ~CapDescriptions() override {
    std::filesystem::remove_all(GetMachine().temporaryFolder);
    GetMachine().temporaryFolder = previousFolder_;
  }

  DriverSettings& settings() { return *device.shell->settings; }
  PlainProvider& provider() { return static_cast<PlainProvider&>(*device.platformInfoProvider); }

  // Into the system folder
  static void WriteFile(const std::string& text) {
    std::FILE* const file = os::OpenFile((os::GetSystemFolder() + "zorvacea.xml").c_str(), "wb");
    ASSERT_NE(file, nullptr);
    std::fwrite(text.data(), 1, text.size(), file);
    std::fclose(file);
  }

  // What a policy engine learns of the class
  std::vector<CapFeatureRecord> Evaluate(CapDescription& description) {
    EXPECT_EQ(description.Evaluate(provider(), device), kResultOk);
    return description.GetRecords();
  }

  FakeVideoDevice device{GpuVariant::k130b};

 private:
  const std::string previousFolder_ = GetMachine().temporaryFolder;
};

TEST_F(CapDescriptions, FileAndRecordsGiveTheSame) {
  WriteFile(kDescription);
  CapDescription fromFile, fromRecords;
  ASSERT_EQ(fromFile.Load(nullptr, 56), kResultOk);
  SmallModel model;
  ASSERT_EQ(fromRecords.LoadModel(model.root, false), kResultOk);
  const auto a = Evaluate(fromFile), b = Evaluate(fromRecords);
  ASSERT_EQ(a.size(), 3u);  // of the pipeline, the base and the desktop
  ASSERT_EQ(a.size(), b.size());
  EXPECT_EQ(std::memcmp(a.data(), b.data(), a.size() * sizeof(a[0])), 0);
}

TEST_F(CapDescriptions, CostsDecideWhichWayIsTaken) {
  SmallModel model;
  const auto getDeinterlacing = [&] {
    CapDescription description;
    EXPECT_EQ(description.LoadModel(model.root, false), kResultOk);
    return Evaluate(description).back();
  };
  // 8 texture reads for each of 2 million pixels, 32 at a time and half as fast as they should be:
  // 1.73 ms at 600 MHz. 75 % of a frame at 60 per second are 12.5 ms.
  CapFeatureRecord record = getDeinterlacing();
  EXPECT_EQ(record.features.deinterlace, 0xFu);
  EXPECT_EQ(record.limits.pipelineId, 3u);
  EXPECT_EQ(record.limits.minEngineClockMHz, 82u);
  EXPECT_EQ(record.limits.minMemoryClockMHz, 150u);
  EXPECT_EQ(record.limits.minMemorySizeMB, 6u);

  provider().engineClock = 5'000;  // the finer way takes 20.7 ms
  EXPECT_EQ(getDeinterlacing().features.deinterlace, 7u);
  provider().engineClock = 60'000;
  provider().memory = 5'000'000;  // the finer way keeps 4 million bytes
  EXPECT_EQ(getDeinterlacing().features.deinterlace, 7u);

  provider().displays = 3;
  CapDescription description;
  ASSERT_EQ(description.LoadModel(model.root, false), kResultOk);
  EXPECT_EQ(Evaluate(description).size(), 2u);
  provider().memoryType = 1;
  EXPECT_EQ(description.Evaluate(provider(), device), kResultFailed);
}

TEST_F(CapDescriptions, DamagedFilesAreRefused) {
  const std::string good = kDescription;
  const auto load = [&](std::string from, const std::string& to, u32 classId = 56) {
    std::string text = good;
    const size_t place = text.find(from);
    EXPECT_NE(place, std::string::npos) << from;
    text.replace(place, from.size(), to);
    WriteFile(text);
    CapDescription description;
    return description.Load(nullptr, classId);
  };
  EXPECT_EQ(load("<Any>", "<Any>"), kResultOk);
  EXPECT_EQ(load("<Any>", "<Any>", 57), kResultOutOfMemory);
  EXPECT_EQ(load("</Any>", ""), kResultOutOfMemory);
  EXPECT_EQ(load("<Surface linkId=\"5\" size", "<Surface size"), kResultOutOfMemory);
  EXPECT_EQ(load("mcom=\"1\"", ""), kResultFailed);
  EXPECT_EQ(load("Decode size=\"1000000\"", "Decode"), kResultFailed);
  EXPECT_EQ(load("Pipeline idValue=\"3\"", "Pipeline"), kResultFailed);
  EXPECT_EQ(load("<Shader linkId=\"2\"/>", "<Shader linkId=\"3\"/>"), kResultFailed);
  EXPECT_EQ(load("<ShaderMetrics nAluOps=\"10\"/>", ""), kResultFailed);
  std::filesystem::remove_all(GetMachine().temporaryFolder);
  CapDescription description;
  EXPECT_EQ(description.Load(nullptr, 56), kResultOutOfMemory);
  settings().values[kSetting_Cm_UseCM2] = 0;  // the built-in model needs no file
  EXPECT_EQ(description.Load(&provider(), 56), kResultOk);
}

TEST_F(CapDescriptions, BuiltInClassesLoad) {
  struct Totals {
    u32 classId;
    size_t pipelines, features, values, passes, shaders, planes, surfaceUses, surfaces;
    auto operator<=>(const Totals&) const = default;
  };
  const Totals cases[] = {{57, 11, 67, 126, 289, 117, 303, 0, 0},
                          {53, 25, 288, 581, 2361, 658, 2262, 3000, 2476},
                          {56, 32, 364, 787, 2651, 627, 2296, 3808, 2886},
                          {50, 25, 284, 587, 2227, 688, 2522, 25, 23},
                          {51, 25, 282, 567, 2120, 636, 2312, 25, 23},
                          {54, 17, 161, 323, 973, 439, 1669, 17, 17},
                          {59, 32, 364, 787, 2651, 627, 2296, 3808, 2886},
                          {58, 21, 190, 418, 1325, 504, 1859, 21, 19}};
  for (const Totals& expected : cases) {
    SCOPED_TRACE(expected.classId);
    CapModelStorage storage;
    CapModelRoot root;
    ASSERT_TRUE(BuildCapModel(expected.classId, &storage, &root));
    Totals totals = {.classId = root.classId, .pipelines = root.pipelines.size()};
    std::set<const CapModelShader*> shaders;
    std::set<const f32*> surfaces;
    for (const CapModelPipeline& pipeline : root.pipelines) {
      totals.features += pipeline.features.size();
      for (const CapModelCMFeature& feature : pipeline.features) {
        totals.values += feature.values.size();
        for (const CapModelFeatureValue& value : feature.values) {
          totals.passes += value.shaders.size();
          totals.surfaceUses += value.surfaces.size();
          shaders.insert(value.shaders.begin(), value.shaders.end());
          surfaces.insert(value.surfaces.begin(), value.surfaces.end());
        }
      }
    }
    totals.shaders = shaders.size();
    totals.surfaces = surfaces.size();
    for (const CapModelShader* shader : shaders) totals.planes += shader->planes.size();
    EXPECT_TRUE(totals == expected) << testing::PrintToString(totals);

    CapDescription description;
    EXPECT_EQ(description.LoadModel(root, true), kResultOk);
    EXPECT_GT(Evaluate(description).size(), 2u);
  }
  CapModelStorage storage;
  CapModelRoot none;
  EXPECT_FALSE(BuildCapModel(52, &storage, &none));
}

TEST(BuiltInModel, LeavesOutWhatTheHardwareLacks) {
  CapModelStorage storage;
  CapModelRoot model;
  ASSERT_TRUE(BuildCapModel(53, &storage, &model));
  CapFeatureBlock features = {};
  for (const FeatureWord& word : GetFeatureWords()) {
    features.*word.word = model.hardware[0].*word.hardware;
  }
  size_t values = 0, passes = 0, surfaces = 0;
  for (const CapModelPipeline& source : model.pipelines) {
    constexpr u32 kSuperResolution = 13;
    if (std::ranges::find(source.features, kSuperResolution, &CapModelCMFeature::cmId) !=
        source.features.end()) {
      continue;
    }
    CapPipeline pipeline;
    ASSERT_EQ(pipeline.Initialize(source, {.classId = 53, .features = &features}), kResultOk);
    for (const CapCmFeature& stage : pipeline.stages) {
      values += stage.values.size();
      for (const CapFeatureValue& value : stage.values) {
        passes += value.shaders.size();
        surfaces += value.surfaces.size();
      }
    }
    // What sets a variant apart is the last to give way.
    if (&source != &model.pipelines[1]) continue;
    std::vector<u32> order;
    for (const CapCmFeature& stage : pipeline.stages) order.push_back(stage.cmId);
    EXPECT_EQ(order, (std::vector<u32>{12, 1, 2, 3, 4, 5, 14, 8, 17, 18, 9, 10}));
  }
  EXPECT_EQ(values, 298u);
  EXPECT_EQ(passes, 975u);
  EXPECT_EQ(surfaces, 1296u);
}

TEST(CapFeatureRecords, StagesNeedTheirFeatures) {
  CapFeatureBlock block = {.denoise = 2, .dynamicContrast = 1, .imageStabilization = 2};
  EXPECT_TRUE(IsCmFeatureEnabled(block, 10));
  EXPECT_FALSE(IsCmFeatureEnabled(block, 5));  // also wants the gamma
  EXPECT_FALSE(IsCmFeatureEnabled(block, 22));
  EXPECT_TRUE(IsFeatureValueEnabled(1, block, 3));
  EXPECT_TRUE(IsFeatureValueEnabled(4, block, 12));
  EXPECT_FALSE(IsFeatureValueEnabled(0, block, 12));
  EXPECT_TRUE(IsFeatureValueEnabled(0, block, 9));
}

}  // namespace
}  // namespace roz
