#include "core/video/stream_desc.h"

#include "core/first_form.h"
#include "core/video/descriptors.h"

namespace roz {

StreamDesc StreamDesc::CreateFull(const u16 background[4], const FloatRect& target,
                                  u32 constrictionWidth, u32 constrictionHeight, u32 mode,
                                  std::span<SampleDesc* const>, u32 futureCount, bool secondField,
                                  const ExtendedFormatRecord&, const f32 procAmp[4]) {
  ROZ_FIRST_FORM();
  return {};
}

StreamDesc StreamDesc::CreateBasic(u32 mode, std::span<SampleDesc* const>, bool secondField,
                                   const f32 procAmp[4]) {
  ROZ_FIRST_FORM();
  return {};
}

StreamDesc StreamDesc::CreateMinimal(u32 mode, SampleDesc*) {
  ROZ_FIRST_FORM();
  return {};
}

void StreamDesc::Update() { ROZ_FIRST_FORM(); }

SampleDesc* StreamDesc::GetStream(u32 index) const {
  ROZ_FIRST_FORM();
  return {};
}

SampleDesc* StreamDesc::GetSubStream(u32 index) const {
  ROZ_FIRST_FORM();
  return {};
}

void StreamDesc::SetStreamRects(const DemoModeRenderer&, const Rects&) { ROZ_FIRST_FORM(); }

void StreamDesc::RestoreStreamRects(const Rects&) { ROZ_FIRST_FORM(); }

}  // namespace roz
