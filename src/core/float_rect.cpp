#include "core/float_rect.h"

#include "core/first_form.h"

namespace roz {

FloatRect FloatRect::FromSize(u32 width, u32 height) { return {0, 0, f32(width), f32(height)}; }

}  // namespace roz
