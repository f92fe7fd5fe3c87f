#include "addressing/tiling/tiled_addressing.h"

#include "addressing/bit_math.h"
#include "core/first_form.h"

namespace roz {

bool TiledAddressing::DecodeBanks(const SurfAddrCreateInput& in) {
  if (in.bankCode > 2 || in.rankCode > 1) return false;
  banks_ = 4u << in.bankCode;
  ranks_ = 1u << in.rankCode;
  bankCount_ = banks_ * ranks_;
  return true;
}

// Pads to the largest usual macro tile.
u32 TiledAddressing::ComputeSurfaceInfo(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const {
  ROZ_FIRST_FORM();
  out.tileMode = in.tileMode;
  out.pitchAlign = 64;
  out.heightAlign = 128;
  out.depthAlign = std::max<u32>(GetTileModeProperties(in.tileMode).thickness, 1);
  out.baseAlign = 8192;
  out.pitch = AlignUp(in.width, out.pitchAlign);
  out.height = AlignUp(in.height, out.heightAlign);
  out.depth = AlignUp(in.numSlices, out.depthAlign);
  out.surfSize = u64(out.pitch) * out.height * out.depth * in.bitsPerPixel / 8 * in.numSamples;
  out.tileIndex = kNoTileIndex;
  return SurfAddrOk;
}

bool TiledAddressing::ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const {
  ROZ_FIRST_FORM();
  return false;
}

u32 TiledAddressing::ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const {
  ROZ_FIRST_FORM();
  return 0;
}

u32 TiledAddressing::ConvertTileInfo(const ConvertTileInfoRequest& request,
                                     ConvertTileInfoAnswer& answer) const {
  ROZ_FIRST_FORM();
  if (request.tileInfo == nullptr || answer.tileInfo == nullptr) return SurfAddrInvalidParams;
  *answer.tileInfo = {};
  return SurfAddrOk;
}

}  // namespace roz
