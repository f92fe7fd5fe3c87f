#include "vp/test_channel/field_pass.h"

#include <algorithm>
#include <memory>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu_variant.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/deinterlace/shader_deinterlace_pass.h"

namespace roz {
namespace {

enum class View : u8 { Same, Other, Frame };  // field of the current or the other parity
enum Form : u8 { kByShader, kByKernel, kAsFrame };

constexpr u32 kMap = 4, kNewMap = 5;  // places in the caller's list

struct Place {
  PassSurface entry;
  u8 surface;
  View view;
  u8 plane = 0;
};

constexpr Place kFieldMaps[] = {{kPassLumaMap, kMap, View::Other},
                                {kPassOtherLumaMap, kMap, View::Same}};
constexpr Place kKernelMaps[] = {{kPassLumaMap, kMap, View::Frame},
                                 {kPassNewLumaMap, kNewMap, View::Frame},
                                 {kPassOtherLumaMap, kMap, View::Frame}};
constexpr Place kFrameMap[] = {{kPassFrameLumaMap, kMap, View::Frame}};

constexpr Place kChromaFieldMaps[] = {{kPassLumaMap, kMap, View::Other},
                                      {kPassChromaMap, kMap, View::Other, 1},
                                      {kPassOtherChromaMap, kMap, View::Same, 1}};
constexpr Place kChromaKernelMaps[] = {{kPassLumaMap, kMap, View::Other},
                                       {kPassChromaMap, kMap, View::Frame},
                                       {kPassNewChromaMap, kNewMap, View::Frame},
                                       {kPassOtherChromaMap, kMap, View::Frame}};
constexpr Place kChromaFrameMaps[] = {{kPassFrameLumaMap, kMap, View::Frame},
                                      {kPassFrameChromaMap, kMap, View::Frame, 1}};

struct Row {
  u32 operation, surfaceCount;
  DeinterlaceShader step, frameShader;
  u8 firstPlane, lastPlane;
  View neighbours[3];  // by Form
  std::span<const Place> maps[3];
};

using enum DeinterlaceShader;

// clang-format off
const Row kRows[] = {
    {1, 6, Ma2Luma, Ma2LumaFrame, 0, 0,
     {View::Same, View::Other, View::Same}, {kFieldMaps, kKernelMaps, kFrameMap}},
    {3, 6, Ma2Chroma, Ma2ChromaFrame, 1, 1,
     {View::Same, View::Other, View::Same},
     {kChromaFieldMaps, kChromaKernelMaps, kChromaFrameMaps}},
    {5, 2, Bob, BobFrame, 0, 0, {}, {}},
    {22, 6, Caf7y, Caf7yFrame, 0, 0,
     {View::Other, View::Other, View::Same}, {kKernelMaps, kKernelMaps, kFrameMap}},
    {28, 3, Ma1, Ma1Frame, 0, 1,
     {View::Other, View::Other, View::Other}, {}},
    {70, 5, MotionMap, MotionMapFrame, 0, 0,
     {View::Same, View::Same, View::Same}, {kFieldMaps, kFieldMaps, kFrameMap}}};
// clang-format on

// Fills a set from the caller's list; what is missing there is noted.
class SetBuilder {
 public:
  SetBuilder(std::span<VideoResource* const> surfaces, bool secondField)
      : surfaces_(surfaces), secondField_(secondField) {}

  void Add(const Place& place) {
    SurfaceBase*& surface = set.surfaces[place.entry];
    VideoResource* const resource = surfaces_[place.surface];
    SurfacePlanes* const planes =
        resource != nullptr ? resource->GetPlaneSet(GetKind(place.view)) : nullptr;
    surface = planes != nullptr ? planes->GetPlane(place.plane) : nullptr;
    isComplete = isComplete && surface != nullptr;
  }

  PassSurfaceSet set;
  bool isComplete = true;

 private:
  PlaneSetKind GetKind(View view) const {
    if (view == View::Frame) return kFrame;
    return (view == View::Same) == secondField_ ? kBottomField : kTopField;
  }

  const std::span<VideoResource* const> surfaces_;
  const bool secondField_;
};

SetBuilder BuildSet(const Row& row, Form form, u8 plane, std::span<VideoResource* const> surfaces,
                    bool secondField) {
  SetBuilder builder(surfaces, secondField);
  const u8 current = row.surfaceCount == 2 ? 1 : 2;
  builder.set.planeIndex = row.firstPlane != row.lastPlane ? plane : 0;
  builder.Add({kPassCurrent, current, View::Same, plane});
  if (current > 1) builder.Add({kPassPrevious, 1, row.neighbours[form], plane});
  if (row.surfaceCount > 3) builder.Add({kPassNext, 3, row.neighbours[form], plane});
  for (const Place& map : row.maps[form]) builder.Add(map);
  if (form == kAsFrame) {
    builder.Add({kPassOutputFrame, 0, View::Frame, plane});
  } else {
    builder.Add({kPassOtherOutputField, 0, View::Other, plane});
    builder.Add({kPassOutputField, 0, View::Same, plane});
  }
  return builder;
}

}  // namespace

Result RunFieldPass(VideoDevice* device, u32 operation, std::span<VideoResource* const> surfaces,
                    bool secondField, bool asFrame) {
  const Row* const row = std::ranges::find(kRows, operation, &Row::operation);
  if (row == std::end(kRows) || surfaces.size() != row->surfaceCount) return kResultFailed;

  const bool usesKernels = UsesComputePasses(*device->shell, kSetting_EnableOCLShaders);
  const Form form = asFrame ? kAsFrame : usesKernels ? kByKernel : kByShader;
  ShaderDeinterlacePass shader(asFrame ? row->frameShader : MotionMap);
  std::unique_ptr<DeinterlacePass> made;
  if (!asFrame && row->step != MotionMap) {  // the map alone has no kernel here
    made = CreateDeinterlacePass(*device, row->step);
    if (made == nullptr) return kResultFailed;
  }
  DeinterlacePass& pass = made != nullptr ? *made : shader;

  Result result = kResultOk;
  for (u8 plane = row->firstPlane; plane <= row->lastPlane && result == kResultOk; ++plane) {
    const SetBuilder built = BuildSet(*row, form, plane, surfaces, secondField);
    if (!built.isComplete) return kResultFailed;
    const SurfaceBase& current = *built.set.surfaces[kPassCurrent];
    result = pass.Render(device, built.set, FloatRect::FromSize(current.width, current.height), {},
                         secondField);
  }
  return result;
}

}  // namespace roz
