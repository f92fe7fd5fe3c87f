#include "vp/compose/compose_step.h"

#include "gpu/surfaces/surface_base.h"
#include "vp/compose/blt_request.h"
#include "vp/compose/compose_rects.h"

namespace roz {
namespace {

// Writes the steps of one region after the other.
class StepWriter {
 public:
  StepWriter(const PcomBltRequestList& layers, const ComposeTarget& target)
      : layers_(layers), target_(target) {}

  // One step for layers that lie one over the other.
  void AddStack(std::span<const RegionLayer>, u32 passId, bool isBase);
  void AddOverOutput(const RegionLayer&);
  void BeginRegion(const PcomRegion& region) {
    to_ = RotateRect(region.rect, *target_.surface, target_.frame.rotation);
  }

  u32 FindPass(std::span<const RegionLayer>) const;
  bool IsFill(const RegionLayer& layer) const { return Get(layer).surface == nullptr; }
  const PcomBltRequest& Get(const RegionLayer& layer) const {
    return *layers_.GetRequest(layer.layer);
  }

  std::vector<ComposeStep> steps;

 private:
  std::optional<ComposeStack> DescribeStack(std::span<const RegionLayer>) const;
  void AddInput(ComposeStep* step, const RegionLayer& layer) const {
    step->inputs[step->inputCount++] = {layer.layer, layer.source, Get(layer).rotation};
  }

  const PcomBltRequestList& layers_;
  const ComposeTarget& target_;
  FloatRect to_;
};

// None: videos or solid colours lie where no pass has them.
std::optional<ComposeStack> StepWriter::DescribeStack(std::span<const RegionLayer> layers) const {
  const auto isVideo = [&](u32 i) { return i < layers.size() && Get(layers[i]).IsVideo(); };
  ComposeStack stack;
  if (layers.empty()) return stack;
  if (isVideo(0)) {
    stack.base = isVideo(1) ? ComposeStack::kMainAndSub : ComposeStack::kVideo;
  } else if (IsFill(layers[0])) {
    stack.base = isVideo(1) ? ComposeStack::kFillAndSub : ComposeStack::kFill;
  } else {
    stack.base = isVideo(1) ? ComposeStack::kRgbAndSub : ComposeStack::kRgb;
  }
  const u32 named = isVideo(1) ? 2 : stack.base == ComposeStack::kRgb ? 0 : 1;
  for (const RegionLayer& layer : layers.subspan(named)) {
    if (Get(layer).IsVideo() || IsFill(layer)) return {};
  }
  stack.rgbCount = u32(layers.size()) - named;
  return stack;
}

u32 StepWriter::FindPass(std::span<const RegionLayer> layers) const {
  const std::optional<ComposeStack> stack = DescribeStack(layers);
  return stack ? FindPassId(*stack, target_.kind) : kNoPass;
}

void StepWriter::AddStack(std::span<const RegionLayer> layers, u32 passId, bool isBase) {
  ComposeStep step = {.passId = passId, .to = to_};
  if (passId != kNoPass) {
    for (const RegionLayer& layer : layers) {
      if (IsFill(layer)) {
        step.fillLayer = layer.layer;
      } else {
        AddInput(&step, layer);
      }
    }
    if (!layers.empty() && !IsFill(layers[0])) step.inputs[0].isBase = isBase;
  }
  steps.push_back(step);
}

void StepWriter::AddOverOutput(const RegionLayer& layer) {
  ComposeStep step = {.to = to_};
  if (!IsFill(layer)) {
    step.passId = FindReadBackPassId(Get(layer).IsVideo(), target_.kind);
    step.inputs[step.inputCount++] = {.layer = kOutputLayer, .source = to_, .isBase = true};
    AddInput(&step, layer);
  }
  steps.push_back(step);
}

}  // namespace

FloatPoint ComposeStep::GetScale(u32 input) const {
  const FloatRect& from = inputs[input].source;
  f32 width = to.right - to.left, height = to.bottom - to.top;
  if (width == 0 || height == 0) return {1, 1};
  if (IsOnSide(inputs[input].rotation)) std::swap(width, height);
  return {(from.right - from.left) / width, (from.bottom - from.top) / height};
}

SurfaceBase* StepInput::GetPlane(u32 plane) const {
  SurfacePlanes* const planes = surface != nullptr ? surface->GetPlaneSet(view) : nullptr;
  return planes != nullptr ? planes->GetPlane(plane) : nullptr;
}

std::vector<ComposeStep> BuildRegionSteps(std::span<const PcomRegion> regions,
                                          const PcomBltRequestList& layers,
                                          const ComposeTarget& target,
                                          const StepRenderer& renderer) {
  StepWriter writer(layers, target);
  for (const PcomRegion& region : regions) {
    const std::span<const RegionLayer> stack = region.layers;
    writer.BeginRegion(region);
    const u32 passId = writer.FindPass(stack);
    if (stack.size() < 2 || (passId != kNoPass && renderer.CanDraw(passId))) {
      writer.AddStack(stack, passId, false);
      continue;
    }
    const std::span<const RegionLayer> bottom = stack.first(2);
    writer.AddStack(bottom, writer.FindPass(bottom), true);
    for (const RegionLayer& layer : stack.subspan(2)) writer.AddOverOutput(layer);
  }
  return std::move(writer.steps);
}

void AddBlendedSteps(std::span<const PcomRegion> regions, const PcomBltRequestList& layers,
                     const ComposeTarget& target, std::vector<ComposeStep>* steps) {
  const FloatRect whole = ToFloatRect(target.frame.rect);
  const auto add = [&](const FloatRect& part) {
    const FloatRect to = RotateRect(part, *target.surface, target.frame.rotation);
    steps->push_back({.passId = FindPassId({ComposeStack::kRgb, 1}, target.kind),
                      .inputCount = 1,
                      .inputs = {{.layer = kBlendedLayer, .source = to}},
                      .to = to});
  };
  for (u32 i = 0; i < layers.GetCount(); ++i) {
    if (layers.GetRequest(i)->entry.destination == target.frame.rect) return add(whole);
  }
  for (const PcomRegion& region : regions) add(region.rect);
}

std::vector<ComposeStep> BuildLayerSteps(std::span<const PcomRegion> regions,
                                         const PcomBltRequestList& layers,
                                         const ComposeTarget& target) {
  StepWriter writer(layers, target);
  for (const PcomRegion& region : regions) {
    const RegionLayer& layer = region.layers[0];
    writer.BeginRegion(region);
    if (layer.layer == 0 || writer.Get(layer).HidesLayersBelow()) {
      writer.AddStack(region.layers, writer.FindPass(region.layers), true);
    } else {
      writer.AddOverOutput(layer);
    }
  }
  return std::move(writer.steps);
}

}  // namespace roz
