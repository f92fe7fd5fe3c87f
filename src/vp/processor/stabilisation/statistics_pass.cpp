#include "vp/processor/stabilisation/statistics_pass.h"

#include "capability/manager/cap_manager.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "vp/processor/stabilisation/motion_tweaks.h"

namespace roz {
namespace {

constexpr u32 kFilter = 14, kSearchFilter = 16;  // for traces

}  // namespace

Result DescribeFrame(VideoDevice* device, PicturePyramid& pyramid, FrameAnalyzerBase& analyzer,
                     CameraMotionAnalyzer::Frame* frame) {
  const LevelTable& table = pyramid.GetTable();
  frame->results = pyramid.GetResults();
  frame->levels = table.levels;
  frame->firstLevel = frame->lastLevel = table.bottom;

  VideoResource* const small =
      pyramid.FindPicture(FrameAnalyzerBase::kMaxWidth, FrameAnalyzerBase::kMaxHeight);
  if (small == nullptr) return kResultOk;
  const Result result = analyzer.Analyze(device, small);
  if (result != kResultOk) return result;
  if (Tune(*device, kTweakUseBars, true)) {
    frame->hasBars = analyzer.IsLetterboxed();
    frame->areBarsSure = analyzer.AreBarsSure();
  }
  if (Tune(*device, kTweakUseScene, true)) frame->sceneValue = analyzer.GetSceneValue();
  return kResultOk;
}

bool StatisticsPass::IsWanted(const VideoDevice& device) {
  const CapManager* const manager = device.GetCapManager();
  const bool isGranted =
      manager != nullptr && (manager->QueryCurrentFeature(FeatureId::ImageStabilization) & 1) != 0;
  return Tune(device, kTweakSimpleMotion, isGranted);
}

void StatisticsPass::ReleaseResources(VideoDevice* device) {
  pyramid_.Release();
  frameAnalyzer_.ReleaseResources(device);
  motionAnalyzer_.Release();
}

Result StatisticsPass::SetUp(VideoDevice* device, const LevelOptions& options) {
  if (pyramid_.HasOptions(options)) return kResultOk;
  ReleaseResources(device);
  return pyramid_.SetUp(device, options);
}

Result StatisticsPass::Run(VideoDevice* device, VideoResource* picture, StabilizationParams& params,
                           bool reset) {
  if (device == nullptr || picture == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  if (!IsWanted(*device)) {
    isActive_ = false;
    return kResultOk;
  }
  if (!IsSearchable(picture)) return kResultOk;
  reset |= !isActive_;
  isActive_ = true;

  Result result = SetUp(device, GetLevelOptions(*device, *picture));
  if (result == kResultOk) result = pyramid_.Scale(device, picture);
  if (result == kResultOk) result = SearchLevels(device, reset);
  if (result == kResultOk) result = Analyze(device, &params, reset);
  if (result == kResultOk && Tune(*device, kTweakShowBlocks, 0) > 0) {
    result = pyramid_.ShowResults(device);
  }
  return result;
}

Result StatisticsPass::SearchLevels(VideoDevice* device, bool reset) {
  LevelTable& table = pyramid_.GetTable();
  for (u32 i = table.top + 1; i-- > table.bottom;) {
    const u32 previous = i < table.top ? i + 1 : i;
    Result result = kResultOk;
    if (previous != i) {
      result = motionAnalyzer_.ReadLevel(device, pyramid_.GetResults()[previous],
                                         table.levels[previous], true);
    }
    if (result == kResultOk) {
      result = pyramid_.WritePlaces(
          device, i, motionAnalyzer_.BuildSearchTable(&table.levels[i], &table.levels[previous]));
    }
    if (result == kResultOk) {
      result = RunLevel(device, pyramid_.GetResults()[i], pyramid_.GetPicture(i), i32(i), reset,
                        false, false, false);
    }
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

Result StatisticsPass::Analyze(VideoDevice* device, StabilizationParams* params, bool reset) {
  CameraMotionAnalyzer::Frame frame = {.isReset = reset, .areBarsSure = true};
  const Result result = DescribeFrame(device, pyramid_, frameAnalyzer_, &frame);
  if (result != kResultOk) return result;
  motionAnalyzer_.Run(device, frame, params);  // without it the picture is only not corrected
  return kResultOk;
}

Result StatisticsPass::RunLevel(VideoDevice* device, VideoResource* results, VideoResource* picture,
                                i32 level, bool reset, bool standalone, bool predictFromModel,
                                bool) {
  if (device == nullptr || results == nullptr || picture == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  if (!IsSearchable(picture)) return kResultOk;
  if (standalone) {
    if (level < 0) return kResultFailed;
    LevelOptions options = GetLevelOptions(*device, *picture);
    options.top = options.bottom = level;
    options.hasResults = false;
    const Result result = SetUp(device, options);
    if (result != kResultOk) return result;
  }
  if (!pyramid_.IsSearched(level)) return kResultFailed;
  if (standalone) {
    PyramidLevel& geometry = pyramid_.GetTable().levels[level];
    const Result result = pyramid_.WritePlaces(
        device, u32(level),
        motionAnalyzer_.BuildSearchTable(&geometry, predictFromModel ? nullptr : &geometry));
    if (result != kResultOk) return result;
  }
  BlockMatchPass::Search search = pyramid_.DescribeSearch(u32(level));
  search.results = results;
  search.parameter =
      standalone ? 0 : u32(Tune(*device, kTweakSearchParameter, i32(kSearchParameter)));
  search.isReset = reset;
  search.filter = kSearchFilter;
  return pyramid_.GetPass(u32(level)).Execute(device, picture, search);
}

}  // namespace roz
