#include <algorithm>
#include <initializer_list>

#include "capability/model/stage_costs.h"

// The model follows from a few rules: which features a scenario has, in which order they count and
// in which ways each can run.
namespace roz {
namespace {

enum CmFeature : u32 {
  kDeinterlacing = 1,
  kPulldown,
  kDenoise,
  kDetail,
  kContrast,
  kNoise = 8,
  kScaling,
  kOutput,
  kComposition,
  kStabilisation = 12,
  kSuperResolution,
  kColors,
  kAdaptivity = 16,
  kFalseContour,
  kArtifacts,
  kFrameRateConversion = 19,
  kMosquitoNoise,
  kDeblocking
};

// Pipelines of a class in their order. A variant has one more feature than the plain pipeline.
struct PipelineKey {
  u8 id;
  u8 variant = 0;
};

constexpr PipelineKey k57[] = {{1}, {3}, {7}, {5}, {6}, {2}, {4}, {10}, {8}, {9}, {11}};
constexpr PipelineKey k53[] = {{1},      {1, 12}, {1, 13}, {3},     {3, 12}, {3, 13}, {10},
                               {10, 13}, {8},     {8, 13}, {9},     {9, 13}, {7},     {7, 13},
                               {5},      {5, 13}, {6},     {6, 13}, {2},     {2, 12}, {2, 13},
                               {4},      {4, 12}, {4, 13}, {11}};
constexpr PipelineKey k56[] = {
    {1},     {1, 12}, {1, 13}, {3},  {3, 12},  {3, 13},  {10},     {10, 13}, {8},     {8, 13}, {9},
    {9, 13}, {7},     {7, 13}, {5},  {5, 13},  {6},      {6, 13},  {2},      {2, 12}, {2, 13}, {4},
    {4, 12}, {4, 13}, {11},    {13}, {13, 12}, {13, 13}, {12, 19}, {10, 19}, {4, 19}, {2, 19}};
constexpr PipelineKey k50[] = {{1},      {1, 12},  {3},     {3, 12}, {10},    {10, 13}, {8},
                               {8, 13},  {9},      {9, 13}, {7},     {7, 13}, {5},      {5, 13},
                               {6},      {6, 13},  {2},     {2, 12}, {4},     {4, 12},  {11},
                               {12, 19}, {10, 19}, {4, 19}, {2, 19}};
constexpr PipelineKey k54[] = {{1}, {3}, {7}, {5},  {6},      {1, 12},  {3, 12}, {10},   {8},
                               {9}, {2}, {4}, {11}, {12, 19}, {10, 19}, {2, 12}, {4, 12}};
constexpr PipelineKey k58[] = {{1},     {3},     {7},      {5},      {6},      {1, 12}, {3, 12},
                               {10},    {8},     {9},      {2},      {4},      {11},    {13},
                               {2, 12}, {4, 12}, {13, 12}, {12, 19}, {10, 19}, {4, 19}, {2, 19}};

struct ClassRow {
  u32 classId;
  std::span<const PipelineKey> pipelines;
  u32 decodeKilobytes[14];  // by pipeline id
};

constexpr ClassRow kClasses[] = {
    {57, k57, {}},
    {53,
     k53,
     {0, 140750, 136720, 23695, 29475, 274950, 165110, 137540, 316630, 193770, 158380, 142240}},
    {56,
     k56,
     {0, 140750, 136720, 23696, 29476, 274950, 165110, 137540, 316630, 193640, 158380, 142240,
      35389, 378230}},
    {50,
     k50,
     {0, 306240, 297340, 50876, 63277, 581530, 327800, 299690, 667160, 413750, 340630, 323190,
      75463}},
    {51,
     k50,
     {0, 306240, 297340, 50876, 63277, 581520, 327800, 299680, 664050, 410500, 340630, 323190,
      75463}},
    {54,
     k54,
     {0, 306240, 297340, 50876, 63277, 581520, 327800, 299690, 667160, 413740, 343740, 323190,
      75602}},
    {58,
     k58,
     {0, 295870, 289680, 51026, 61805, 560650, 314420, 289180, 653820, 402460, 330610, 450090,
      74129, 800100}}};

CapModelHardware MakeHardware(u32 classId) {
  struct Row {
    u32 classId, deinterlace, denoise, detail, fleshtone, blueStretch, mosquito, shake, scaling;
    u32 trueWhite, thirdParty, superRes, holistic, colorStretch, artifacts, falseContour, frames;
  };
  static constexpr Row kRows[] = {{57, 0xF, 1, 1, 1, 1, 1, 3, 1, 1, 8, 0, 0, 1, 1, 1, 1},
                                  {53, 0xF, 1, 1, 1, 1, 1, 3, 1, 1, 0, 0, 0, 1, 1, 1, 0},
                                  {56, 0x4F, 2, 7, 1, 1, 1, 3, 0x21, 1, 0, 7, 1, 1, 1, 1, 2},
                                  {50, 0x4F, 3, 7, 1, 1, 1, 3, 0x21, 1, 0, 7, 1, 1, 1, 3, 2},
                                  {51, 0x4F, 2, 5, 1, 1, 1, 3, 1, 1, 0, 7, 1, 1, 1, 1, 2},
                                  {54, 0xF, 1, 3, 1, 1, 2, 6, 1, 1, 0, 0, 0, 1, 0, 2, 1},
                                  {58, 0xF, 1, 7, 0, 0, 0, 6, 1, 0, 0, 0, 0, 0, 0, 0, 2}};
  const Row& row = *std::ranges::find(kRows, classId, &Row::classId);
  constexpr u32 kAllDecodeKinds = 0x0FFFFFFF;
  return {.decode = kAllDecodeKinds,
          .decodeSecond = kAllDecodeKinds,
          .decodeType = 3,
          .deinterlace = row.deinterlace,
          .pulldown = 1,
          .denoise = row.denoise,
          .detailEnhance = row.detail,
          .dynamicContrast = 1,
          .fleshtoneEnhance = row.fleshtone,
          .blueStretch = row.blueStretch,
          .staticGamma = 1,
          .mosquitoNR = row.mosquito,
          .deblock = 1,
          .imageStabilization = row.shake,
          .scaling = row.scaling,
          .yuy2ToNv12 = 1,
          .trueWhite = row.trueWhite,
          .thirdPartyFilters = row.thirdParty,
          .demoMode = 3,
          .maxResHeight = 8192,
          .maxResWidth = 8192,
          .maxResBpp = 32,
          .maxFps = 60,
          .interGfx = 1,
          .subTitle = 1,
          .mcom = 1,
          .colorRange = 1,
          .superRes = row.superRes,
          .holisticAdaptivity = row.holistic,
          .colorStretch = row.colorStretch,
          .comprArtifRemov = row.artifacts,
          .falseContour = row.falseContour,
          .frameRateConv = row.frames};
}

// The levels of class 58, from the poorest to the best
std::vector<CapModelClassItem> MakeClassItems() {
  std::vector<CapModelClassItem> items;
  for (u32 level = 1; level <= 8; ++level) {
    const bool isFine = level >= 4, isShaken = level == 3 || level == 5 || level == 7;
    CapModelClassItem item = {.level = level, .yuy2ToNv12 = 1};
    item.deinterlace = level == 1 ? 1 : level < 6 ? 4 : 8;
    item.scaling = item.pulldown = level > 1;
    item.imageStabilization = isShaken ? 6 : 0;
    item.demoMode = level > 2 ? 3 : 0;
    item.colorRange = item.denoise = item.staticGamma = item.dynamicContrast = isFine;
    item.detailEnhance = level >= 6 ? 2 : isFine;
    item.frameRateConv = level == 8 ? 2 : 0;
    items.push_back(item);
  }
  return items;
}

// Decides by a pipeline's place in its class where the ways to run a feature differ.
class ModelBuilder {
 public:
  explicit ModelBuilder(CapModelStorage& storage) : storage_(storage) {}

  CapModelRoot BuildClass(const ClassRow&);

 private:
  std::vector<u32> GetFeatures(PipelineKey) const;
  u32 GetPriority(u32 feature) const;
  std::vector<u32> GetValues(u32 feature, PipelineKey);
  const f32* GetSurface(PipelineKey);

  CapModelStorage& storage_;
  StageCosts costs_{storage_};
  u32 classId_ = 0;
  u32 denoiseLists_ = 0;
  struct SurfaceKey {
    PipelineKey pipeline;
    const f32* size;
  };
  std::vector<SurfaceKey> surfaces_;
};

std::vector<u32> ModelBuilder::GetFeatures(PipelineKey key) const {
  const u32 id = key.id;
  const bool isConverted = key.variant == kFrameRateConversion;
  if (classId_ == 54 && isConverted) {
    return {kContrast, kOutput, kComposition, kFrameRateConversion};
  }
  std::vector<u32> features;
  if (key.variant != 0) features.push_back(key.variant);  // first among those that count as much
  const auto add = [&](std::initializer_list<u32> more) { features.insert(features.end(), more); };
  add({kDenoise, kDetail, kContrast, kOutput});
  switch (classId_) {
    case 57:
      if (id == 3 || id == 4) add({kNoise});
      break;
    case 54:
      add({kColors, kArtifacts, kMosquitoNoise, kDeblocking});
      break;
    case 58:
      add({kArtifacts, kMosquitoNoise, kDeblocking});
      break;
    default:
      add({kNoise, kColors, kAdaptivity, kFalseContour, kArtifacts});
  }
  const bool isFilm = id == 2 || id == 4 || id == 13;
  if (id == 1 || id == 3 || (id >= 5 && id <= 7)) {
    add({kDeinterlacing});
    if (classId_ != 58 || id != 7) add({kPulldown});
  }
  if (isFilm && isConverted && classId_ != 58) {
    if (classId_ != 51) add({kComposition});
  } else {
    add({id == 1 || id == 3 || isFilm ? kScaling : kComposition});
  }
  return features;
}

u32 ModelBuilder::GetPriority(u32 feature) const {
  if (classId_ == 57 && feature == kScaling) return 9;
  if (classId_ == 57 && feature == kOutput) return 110;
  constexpr u8 kPriorities[] = {0,  1, 2, 3, 4, 4, 0, 0, 7, 10, 12,
                                10, 1, 1, 5, 0, 7, 8, 9, 1, 7,  8};
  return kPriorities[feature];
}

// Modes, the first choice first
std::vector<u32> ModelBuilder::GetValues(u32 feature, PipelineKey key) {
  const bool isPlain = key.variant == 0;
  switch (feature) {
    case kDeinterlacing:
      if (classId_ == 57 || classId_ == 54 || classId_ == 58) return {8, 4, 2, 1};
      return {64, 8, 4, 2, 1};
    case kOutput:
    case kComposition:
      return {1};
    case kStabilisation:
      return {2, 4};
    case kSuperResolution:
      return {4};
    case kFrameRateConversion:
      return {classId_ == 54 ? 1u : 2u};
    case kMosquitoNoise:
      return {2, 0};
    case kDenoise: {
      const u32 index = denoiseLists_++;
      const bool isSteadied = key.variant == kStabilisation;
      const bool isUsual = key.id != 11 && key.variant != kFrameRateConversion;
      bool isStrong = false;
      if (classId_ == 53) isStrong = !isSteadied;
      // No time is left for it in larger films, nor where fields in HD are steadied.
      if (classId_ == 56) isStrong = isUsual && key.id != 13 && !(key.id == 1 && isSteadied);
      // Here it takes many more passes than the plain one: too many for ordinary films.
      const bool isFilm = key.id == 2 || (key.id == 4 && isPlain);
      if (classId_ == 50 || classId_ == 51) isStrong = isUsual && !isFilm;
      if (classId_ == 54) isStrong = index < 4;
      if (classId_ == 58) isStrong = key.id == 2 || key.id == 13 || index < 12;
      return isStrong ? std::vector<u32>{2, 1, 0} : std::vector<u32>{1, 0};
    }
    case kDetail: {
      if (classId_ == 54) return {2, 1, 0};
      if (classId_ == 56 || classId_ == 58) return {4, 2, 1, 0};
      // The richest record wins. Plain pipelines have the better ways, so that nobody pays for
      // steadier or smoother films who doesn't want them.
      const bool isRich = isPlain ? key.id != 11 : key.variant == kSuperResolution && key.id >= 7;
      if ((classId_ != 50 && classId_ != 51) || !isRich) return {1, 0};
      if (classId_ == 50) return {4, 2, 1, 0};
      if (!isPlain && key.id == 7) return {1, 4, 0};
      if (key.id == 2 || (key.id >= 4 && key.id <= 7)) return {4, 1, 0};
      return {4, 0};
    }
    case kScaling:
      if (classId_ == 56 && isPlain) return {32, 1, 0};
      if ((classId_ == 56 || classId_ == 53) && key.variant == kSuperResolution) return {0};
      if ((classId_ == 50 || classId_ == 54) && !isPlain) return {0};
      return {1, 0};
    default:
      return {1, 0};
  }
}

// What the last step keeps allocated. Pipelines with frame-rate conversion share with a plain one.
const f32* ModelBuilder::GetSurface(PipelineKey key) {
  const bool isConverted = key.variant == kFrameRateConversion;
  if (isConverted && (key.id == 2 || key.id == 4)) {
    PipelineKey shared = {key.id};
    if (classId_ != 58) shared = {u8(key.id == 2 ? 10 : 12), kFrameRateConversion};
    for (const SurfaceKey& known : surfaces_) {
      if (known.pipeline.id == shared.id && known.pipeline.variant == shared.variant) {
        return known.size;
      }
    }
  }
  const bool isPicture = key.id <= 4 || key.id == 13;
  f32 size = 0;
  switch (classId_) {
    case 50:
      size = isPicture ? 8355800 : key.id == 10 ? 13730000 : key.id <= 7 ? 14365000 : 4096;
      break;
    case 51:
      size = isPicture      ? 17039000
             : key.id == 10 ? (key.variant == 0 ? 3244000 : 13730000)
             : key.id == 7  ? 14365000
             : key.id == 6  ? 6144
                            : 4096;
      break;
    case 54:
      size = isPicture      ? 16384000
             : key.id == 10 ? 3244000
             : key.id == 7  ? 14365000
             : key.id == 6  ? 6144
                            : 4096;
      break;
    default:
      size = isPicture ? 16384000 : key.id < 8 ? 3342300 : 3317800;
  }
  if (key.id == 11) size = 28465000;
  if (key.id == 12) size = classId_ == 58 ? 2852900 : 737280;
  if (key.id == 10 && isConverted && classId_ != 58) size = 3244000;
  surfaces_.push_back({key, &storage_.KeepOne(size)[0]});
  return surfaces_.back().size;
}

CapModelRoot ModelBuilder::BuildClass(const ClassRow& row) {
  classId_ = row.classId;
  denoiseLists_ = 0;
  surfaces_.clear();
  const bool hasOutputSurface =
      classId_ == 50 || classId_ == 51 || classId_ == 54 || classId_ == 58;

  std::vector<CapModelPipeline> pipelines;
  for (const PipelineKey key : row.pipelines) {
    costs_.StartPipeline(classId_, key.id);
    std::vector<CapModelCMFeature> features;
    for (const u32 id : GetFeatures(key)) {
      std::vector<CapModelFeatureValue> values;
      for (const u32 mask : GetValues(id, key)) {
        CapModelFeatureValue value = {.mask = mask, .priority = u32(values.size()) + 1};
        if (id == kOutput && hasOutputSurface) value.surfaces = storage_.KeepOne(GetSurface(key));
        values.push_back(value);
      }
      costs_.AddTo(id, values);
      features.push_back({id, GetPriority(id), storage_.Keep(std::move(values))});
    }
    CapModelPipeline pipeline = {.pipelineId = key.id,
                                 .features = storage_.Keep(std::move(features))};
    u32 decodeId = key.id;
    const bool isConverted = key.variant == kFrameRateConversion;
    if (isConverted && classId_ != 58 && (key.id == 2 || key.id == 4)) {
      decodeId = key.id == 2 ? 10 : 12;
    }
    u32 kilobytes = row.decodeKilobytes[decodeId];
    if (classId_ == 51 && key.id == 10 && key.variant == kSuperResolution) kilobytes = 340500;
    if (kilobytes != 0) {
      pipeline.decodes = storage_.KeepOne(
          CapModelDecode{key.id == 11 && classId_ != 58 ? 128u : 2u, f32(kilobytes * 1000)});
    }
    pipelines.push_back(pipeline);
  }
  return {.classId = classId_,
          .classItems = classId_ == 58 ? storage_.Keep(MakeClassItems())
                                       : std::span<const CapModelClassItem>(),
          .hardware = storage_.KeepOne(MakeHardware(classId_)),
          .pipelines = storage_.Keep(std::move(pipelines))};
}

}  // namespace

bool BuildCapModel(u32 classId, CapModelStorage* storage, CapModelRoot* model) {
  // Class 59 has the model of 56; only how well passes run there is not known.
  const auto row = std::ranges::find(kClasses, classId != 59 ? classId : 56, &ClassRow::classId);
  if (row == std::end(kClasses)) return false;
  *model = ModelBuilder(*storage).BuildClass(*row);
  model->classId = classId;
  return true;
}

}  // namespace roz
