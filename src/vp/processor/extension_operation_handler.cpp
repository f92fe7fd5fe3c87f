#include "vp/processor/extension_operation_handler.h"

#include <algorithm>
#include <bit>

#include "core/device/video_device.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "gpu/commands/command_writer.h"
#include "vp/enhance/common/enhance_support.h"
#include "vp/enhance/motion/frc_base.h"
#include "vp/enhance/motion/frc_v1.h"
#include "vp/processor/stabilisation/statistics_pass.h"
#include "vp/scale/multi_stage_shader_pass.h"

namespace roz {
namespace {

enum Operation : u32 { kScaleDown = 18, kSearchMotion = 21, kConvertFrameRate = 29 };

Result ScaleDown(VideoDevice* device, VideoResource* to, VideoResource* from, const u32* words) {
  const auto get = [&](u32 index) { return std::bit_cast<f32>(words[index]); };
  const FloatRect toRect = {get(7), get(5), get(8), get(6)};
  const FloatRect fromRect = {get(2), get(0), get(3), get(1)};
  MultiStageShaderPass pass;
  const Result result = pass.Run(device, to, from, toRect, fromRect, TruncateTo<u32>(get(10)));
  pass.ReleaseResources(device);
  return result;
}

}  // namespace

ExtensionOperationHandler::ExtensionOperationHandler() = default;
ExtensionOperationHandler::~ExtensionOperationHandler() = default;

void ExtensionOperationHandler::ReleaseResources(VideoDevice* device) {
  if (frameRate_ != nullptr) frameRate_->ReleaseResources(device);
  frameRate_.reset();
  history_.ReleaseSurfaces();
}

Result ExtensionOperationHandler::Execute(VideoDevice* device, u32 operation, u32 count,
                                          VideoResource* const* surfaces, const u32* parameters) {
  const std::span all(surfaces, surfaces != nullptr ? count : 0);
  if (parameters == nullptr || std::ranges::find(all, nullptr) != all.end()) return kResultFailed;

  Result result = kResultFailed;
  if (operation == kScaleDown && all.size() == 2) {
    result = ScaleDown(device, all[0], all[1], parameters);
  } else if (operation == kSearchMotion && all.size() == 3) {
    result = SearchPictures<StatisticsPass>(device, all[0], all.subspan<1, 2>(), i32(parameters[0]),
                                            parameters[1] != 0, false);
  } else if (operation == kConvertFrameRate && all.size() >= 2) {
    result = ConvertFrameRate(device, all[1], all[0], parameters[0]);
  }
  if (result == kResultOk) device->GetWriter(kEngineMain)->FinishFrame(device);
  return result;
}

Result ExtensionOperationHandler::ConvertFrameRate(VideoDevice* device, VideoResource* to,
                                                   VideoResource* from, u32 phase) {
  constexpr u32 kCadence32 = 1;
  if (frameRate_ == nullptr) {
    frameRate_ = Make<FrcV1>();
    if (frameRate_ == nullptr) return kResultOutOfMemory;
    // Without its programs, a film is shown as it is.
    frameRate_->SetEnabled(HasEnhancePrograms(*device, EnhanceStage::FrameRateV1));
  }

  // Only two phases bring a new frame of the film; others that applications name don't.
  const bool isNew = phase == 1 || phase == 4 || history_.GetCount() == 0;
  Result result = history_.Push(device, *from, isNew);
  if (result == kResultOk && isNew) {
    result = device->surfaceBlitter->BltWithFormats(device, history_.GetSurface(0), from);
  }
  if (result != kResultOk) return result;
  return frameRate_->Render(device, &history_, to, from,
                            FloatRect::FromSize(from->width, from->height), kCadence32, phase, 1);
}

}  // namespace roz
