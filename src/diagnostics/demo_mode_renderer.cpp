#include "diagnostics/demo_mode_renderer.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

DemoModeRenderer::DemoModeRenderer(VideoDevice*) { ROZ_FIRST_FORM(); }

bool DemoModeRenderer::IsActive(const K100VideoProcess&, const StreamDesc&) const {
  ROZ_FIRST_FORM();
  return {};
}

void DemoModeRenderer::SplitRect(const FloatRect& target, FloatRect* kept) const {
  ROZ_FIRST_FORM();
}

void DemoModeRenderer::ClipRects(const FloatRect& from, const FloatRect& to, const FloatRect& kept,
                                 FloatRect* clippedFrom, FloatRect* clippedTo) const {
  ROZ_FIRST_FORM();
}

Result DemoModeRenderer::ProcessSplitScreen(K100VideoProcess* main, K100VideoProcess* comparison,
                                            StreamDesc&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DemoModeRenderer::DrawDivider(VideoResource* to, const FloatRect& target) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
