#pragma once

#include "core/float_rect.h"
#include "core/resource/work_surface.h"
#include "shader/passes/deinterlace_pass.h"

namespace roz {

// Which field belongs to the current one, when both show the same picture of a film.
enum class FieldPartner : u32 { None = 0, Next = 1, Previous = 2 };

// Puts the picture together out of its two fields: woven into the output frame, or each field into
// its own output. Without a partner there is nothing to do. The rectangle is in rows of a field.
Result ApplyFieldPairing(VideoDevice*, const PassFieldTable&, const FloatRect&,
                         const FloatPoint* toOrNull, FieldPartner, bool weaves, bool partnerFirst);

}  // namespace roz
