/*
 * Turns element coordinates into addresses and back, and computes the swizzles that shift a
 * surface's pipes and banks. Both directions start in PrepareAddressing, whose checks the later
 * steps rely on for their divisions. Linear and micro-tiled surfaces work with one bit offset;
 * macro-tiled ones insert pipe and bank bits into a byte offset. The way back from a macro address
 * tries candidates through ComputeMacroAddr, so a change to the order of tiles must be made in
 * both directions.
 */
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/tiling/bank_table.h"
#include "addressing/tiling/tile_info.h"
#include "addressing/tiling/tiled_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

// Tile swizzles count in this unit. interleaveBytes_ must be at least as large, because
// SplitTileSwizzle divides by their quotient.
constexpr u32 kSwizzleUnit = 256;  // bytes

bool RotatesPipes(u32 tileMode) {
  return tileMode == kTileModeRotated || tileMode == kTileModeRotatedThick ||
         tileMode == kTileModeRotatedThick8;
}

bool RotatesBanks(u32 tileMode) {
  return tileMode == kTileModeMacro || tileMode == kTileModeMacroThick ||
         tileMode == kTileModeMacroThick8;
}

// Of modes that put the samples beyond a tile's split into other banks
bool SpreadsSampleSlices(u32 tileMode) {
  return tileMode == kTileModeMacro || tileMode == kTileModeRotated ||
         tileMode == kTileModeBlockMacro || tileMode == kTileModeBlockRotated;
}

// Gives 1 for up to 4 pipes, 3 for 8 and 7 for 16. These steps are odd, so successive slices visit
// all pipes before one repeats.
u32 GetRotationStep(u32 pipes) { return std::max(pipes / 2, 2u) - 1; }

}  // namespace

// Samples that don't fit a tile's split go into slices of their own.
struct TiledAddressing::MacroSurface {
  // Pitch and height must cover at least one macro tile, as PrepareAddressing checks; otherwise
  // tilesPerSlice is 0 and FindMacroElement divides by it.
  MacroSurface(const AddressedSurface& surface, u32 pipeCount)
      : pipes(pipeCount),
        width(GetMacroWidth(*surface.tileInfo, pipeCount)),
        height(GetMacroHeight(*surface.tileInfo)),
        tilesPerRow(surface.pitch / width),
        tilesPerSlice(tilesPerRow * (surface.height / height)),
        tileBytes(GetTileBits(surface) / 8) {
    const u32 split = surface.tileInfo->tileSplitBytes;
    // A thin tile of 2048 bytes with a split of 1024 becomes 2 sample slices of 1024 bytes. Thick
    // tiles stay whole whatever the split.
    if (tileBytes <= split || GetThickness(surface) != 1) return;
    sampleSlices = tileBytes / split;
    tileBytes = split;
  }

  // Of a macro tile in one bank of one pipe
  u32 GetShareBytes(const TileInfo& tiles) const {
    return tiles.bankWidth * tiles.bankHeight * tileBytes;
  }

  // The order of these fields matters: members are initialized in it, and tilesPerRow and
  // tilesPerSlice are computed from the ones before them.
  u32 pipes, width, height, tilesPerRow, tilesPerSlice;
  u32 tileBytes, sampleSlices = 1;
};

// Fills in what the surface leaves open. False: it can't be addressed.
bool TiledAddressing::PrepareAddressing(const AddressedSurface& in, AddressedSurface* out) const {
  constexpr u32 kMaxBitsPerElement = 128;
  if (in.pitch == 0 || in.height == 0 || in.bitsPerElement == 0 ||
      in.bitsPerElement > kMaxBitsPerElement ||
      std::max(in.numSamples, in.numFrags) > maxSamples_) {
    return false;
  }
  *out = in;
  // A count of 0 means one.
  out->numSlices = std::max(in.numSlices, 1u);
  out->numSamples = std::max(in.numSamples, 1u);
  // Engines that store fragments keep that many values per element, so the fragment count takes
  // the place of the samples in the address.
  if (StoresFragments() && in.numFrags != 0) out->numSamples = in.numFrags;
  if (in.tileType == kTileTypeDepthOrder) out->hasDepthOrder = true;

  const TileModeProperties& mode = GetTileModeProperties(in.tileMode);
  // A micro tile is 8 by 8 elements, and the surface must hold at least one.
  if (mode.isMicro) return in.pitch >= 8 && in.height >= 8;
  if (!mode.isMacro) return mode.isLinear;
  if (!IsMadeForTileInfo(in.tileMode) || in.tileInfo == nullptr || !IsValidTileInfo(*in.tileInfo)) {
    return false;
  }
  // The incoming bankSwizzle then carries pipe and bank together, and the split replaces both
  // fields.
  if (HasFlag(kLibraryCombinedSwizzle)) {
    const BankPipeSwizzle swizzle = SplitTileSwizzle(in.bankSwizzle, *in.tileInfo);
    out->bankSwizzle = swizzle.bank;
    out->pipeSwizzle = swizzle.pipe;
  }
  return in.pitch >= GetMacroWidth(*in.tileInfo, GetPipeCount(*in.tileInfo)) &&
         in.height >= GetMacroHeight(*in.tileInfo);
}

u32 TiledAddressing::ComputeAddrFromCoord(const AddressedSurface& in, const ElementCoord& at,
                                          ElementAddr* out) const {
  AddressedSurface surface;
  if (at.x > in.pitch || at.y > in.height || !PrepareAddressing(in, &surface)) {
    return SurfAddrInvalidParams;
  }
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  if (mode.isMacro) {
    // Bit offset within the micro tile. ComputeMacroAddr works in whole bytes, so the remainder is
    // returned as the bit position.
    const u64 elementBits = GetElementBits(surface, at);
    *out = {ComputeMacroAddr(surface, at, elementBits), u32(elementBits % 8)};
  } else {
    // Elements can be smaller than a byte: bit 20 is byte 2, bit 4.
    const u64 bits = mode.isLinear ? GetLinearBits(surface, at) : GetMicroBits(surface, at);
    *out = {bits / 8, u32(bits % 8)};
  }
  return SurfAddrOk;
}

u32 TiledAddressing::ComputeCoordFromAddr(const AddressedSurface& in, const ElementAddr& address,
                                          ElementCoord* out) const {
  AddressedSurface surface;
  if (address.bitPosition >= 8 || !PrepareAddressing(in, &surface)) return SurfAddrInvalidParams;
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  const u64 bits = address.bytes * 8 + address.bitPosition;
  // The macro search needs the byte address itself, because it compares it with computed
  // addresses.
  if (mode.isMacro) {
    *out = FindMacroElement(surface, address);
  } else {
    *out = mode.isLinear ? FindLinearElement(surface, bits) : FindMicroElement(surface, bits);
  }
  return SurfAddrOk;
}

// --- Macro-tiled surfaces. Every pipe and bank holds an equal share of each macro tile. An address
// is the offset in that share, with the pipe above the interleaved bytes and the bank above it.

u64 TiledAddressing::ComputeMacroAddr(const AddressedSurface& surface, const ElementCoord& at,
                                      u64 elementBits) const {
  const TileInfo& tiles = *surface.tileInfo;
  const MacroSurface macro(surface, GetPipeCount(tiles));
  const u64 elementBytes = elementBits / 8;
  // With tiles split at 1024 bytes, byte 1500 of the unsplit tile lies in sample slice 1, at byte
  // 476.
  const u32 sampleSlice = macro.sampleSlices > 1 ? u32(elementBytes / macro.tileBytes) : 0;

  // Sample slices of one slice lie next to each other: with 2 per slice, slice 3 of a thin surface
  // occupies 6 and 7.
  const u64 slice = u64(at.slice / GetThickness(surface)) * macro.sampleSlices + sampleSlice;
  const u64 macroTile = slice * macro.tilesPerSlice + u64(at.y / macro.height) * macro.tilesPerRow +
                        at.x / macro.width;
  // Micro tile within the share. With 4 pipes, bankWidth 2 and bankHeight 2, the element at x 40,
  // y 8 gives 1 * 2 + 5 / 4 % 2 = 3. Dividing by the pipes first gives neighbours in different
  // pipe columns the same number.
  const u32 tile =
      at.y / 8 % tiles.bankHeight * tiles.bankWidth + at.x / 8 / macro.pipes % tiles.bankWidth;
  const u64 offset = macroTile * macro.GetShareBytes(tiles) + u64(tile) * macro.tileBytes +
                     (elementBytes - u64(sampleSlice) * macro.tileBytes);

  ElementCoord place = at;
  // Such modes repeat the same pipe and bank pattern in each macro tile, so the position of the
  // macro tile is dropped. The slice stays, since it drives the rotation.
  if (GetTileModeProperties(surface.tileMode).swizzlesWithinMacroTile) {
    place.x %= macro.width;
    place.y %= macro.height;
  }
  const u32 interleave = Log2(interleaveBytes_), pipeBits = Log2(macro.pipes);
  // Counted with the pipe bits already in place, so the pipe has to be inserted before the bank.
  // With an interleave of 256 bytes, 4 pipes and bankInterleave_ 2, the pipe takes bits 8 and 9,
  // bit 10 belongs to the offset and the bank starts at bit 11.
  const u32 bankPosition = interleave + pipeBits + Log2(bankInterleave_);
  const u64 address =
      InsertBits64(offset, ComputePipeFromCoord(surface, place), interleave, pipeBits);
  return InsertBits64(address, ComputeBank(surface, place, sampleSlice), bankPosition,
                      Log2(tiles.banks));
}

// Pipe and bank tell which micro tile of the macro tile it is: the one that the way there gives
// the same address.
ElementCoord TiledAddressing::FindMacroElement(const AddressedSurface& surface,
                                               const ElementAddr& address) const {
  const TileInfo& tiles = *surface.tileInfo;
  const MacroSurface macro(surface, GetPipeCount(tiles));
  const u32 interleave = Log2(interleaveBytes_), pipeBits = Log2(macro.pipes);
  const u32 bankPosition = interleave + pipeBits + Log2(bankInterleave_);
  // Undoes the insertions in reverse order, the bank first.
  const u64 offset = RemoveBits64(RemoveBits64(address.bytes, bankPosition, Log2(tiles.banks)),
                                  interleave, pipeBits);

  const u64 macroTile = offset / macro.GetShareBytes(tiles);
  const u32 inShare = u32(offset % macro.GetShareBytes(tiles)), tile = inShare / macro.tileBytes;
  const u32 slice = u32(macroTile / macro.tilesPerSlice);
  const u32 inSlice = u32(macroTile % macro.tilesPerSlice),
            sampleSlice = slice % macro.sampleSlices;

  // Leftmost pipe column and top bank cell that this offset can mean. Tile 3 with 4 pipes and
  // bankWidth 2 gives x 32, y 8 within the macro tile; the loop below adds the 8 that leads to x
  // 40.
  ElementCoord first = {
      .x = inSlice % macro.tilesPerRow * macro.width + tile % tiles.bankWidth * macro.pipes * 8,
      .y = inSlice / macro.tilesPerRow * macro.height + tile / tiles.bankWidth * 8,
      .slice = slice / macro.sampleSlices * GetThickness(surface)};
  const u64 elementBytes = inShare % macro.tileBytes + u64(sampleSlice) * macro.tileBytes;
  const u64 elementBits = elementBytes * 8 + address.bitPosition;
  AddElement(surface, elementBits, &first);

  const u32 columnWidth = tiles.bankWidth * macro.pipes * 8, rowHeight = tiles.bankHeight * 8;
  // Steps over bank cells and the pipe columns inside them. The candidates share the same offset
  // within the share, so their addresses differ in nothing but pipe and bank bits.
  for (u32 y = 0; y < macro.height; y += rowHeight) {
    for (u32 x = 0; x < macro.width; x += columnWidth) {
      for (u32 pipe = 0; pipe < macro.pipes; ++pipe) {
        ElementCoord candidate = first;
        candidate.x += x + pipe * 8;
        candidate.y += y;
        if (ComputeMacroAddr(surface, candidate, elementBits) == address.bytes) return candidate;
      }
    }
  }
  // No candidate gave the address back, so the first one is the answer.
  return first;
}

u32 TiledAddressing::ComputePipeFromCoord(const AddressedSurface& surface,
                                          const ElementCoord& at) const {
  const u32 pipes = GetPipeCount(*surface.tileInfo);
  const PipeBits& bits = GetPipeBits(*surface.tileInfo, surface.hasOnePipeGroup);
  u32 pipe = surface.pipeSwizzle;
  if (RotatesPipes(surface.tileMode)) {
    // With 8 pipes, the second slice after the first starts 6 pipes further on.
    pipe += GetRotationStep(pipes) * (at.slice / GetThickness(surface));
  }
  // Swizzle and rotation are added and wrapped before the coordinate bits are applied with XOR;
  // the other order would give different pipes.
  pipe %= pipes;
  for (u32 i = 0; i < bits.size(); ++i) pipe ^= bits[i].Evaluate(at.x, at.y, 0, 0) << i;
  return pipe;
}

u32 TiledAddressing::ComputeBank(const AddressedSurface& surface, const ElementCoord& at,
                                 u32 sampleSlice) const {
  const TileInfo& tiles = *surface.tileInfo;
  const u32 pipes = GetPipeCount(tiles), slice = at.slice / GetThickness(surface);
  // Position in bank cells, which are bankWidth * pipes micro tiles wide and bankHeight high.
  const u32 column = at.x / 8 / (tiles.bankWidth * pipes), row = at.y / 8 / tiles.bankHeight;
  const BankBits& bits = GetBankBits(tiles.banks);
  u32 bank = 0;
  for (u32 i = 0; i < bits.size(); ++i) bank |= bits[i].Evaluate(column, row, 0, 0) << i;
  bank = AdjustBank(at.x / 8, bank, tiles);

  u32 rotation = 0;
  if (RotatesBanks(surface.tileMode)) {
    // With 8 banks, each slice moves on by 3.
    rotation = slice * (tiles.banks / 2 - 1);
  } else if (RotatesPipes(surface.tileMode)) {
    // The bank moves on when the pipe rotation has gone once round: with 8 pipes, slice 2 gives 6
    // / 8 = 0 and slice 3 gives 9 / 8 = 1.
    rotation = slice * GetRotationStep(pipes) / pipes;
  }
  bank ^= surface.bankSwizzle + rotation;
  if (SpreadsSampleSlices(surface.tileMode)) bank ^= (tiles.banks / 2 + 1) * sampleSlice;
  // The XOR may have set bits above the bank count: bank 2 of 8 with a rotation of 9 gives 11,
  // which wraps to 3.
  return bank % tiles.banks;
}

// --- Swizzles

BankPipeSwizzle TiledAddressing::SplitTileSwizzle(u32 tileSwizzle, const TileInfo& tiles) const {
  // With an interleave of 512 bytes, 4 pipes and bankInterleave_ 1, swizzle 26 is 13 units: pipe
  // 1, bank 3. CombineBankPipeSwizzle turns these back into 26.
  const u32 pipes = GetPipeCount(tiles), units = tileSwizzle / (interleaveBytes_ / kSwizzleUnit);
  return {units / pipes / bankInterleave_ % std::max(tiles.banks, 1u), units % pipes};
}

u32 TiledAddressing::CombineBankPipeSwizzle(const BankPipeSwizzle& swizzle, const TileInfo& tiles,
                                            u64 baseAddress) const {
  const u32 units = swizzle.bank * bankInterleave_ * GetPipeCount(tiles) + swizzle.pipe;
  // The product is formed before the XOR. A base address of 0 leaves the swizzle as it is.
  return units * (interleaveBytes_ / kSwizzleUnit) ^ u32(baseAddress / kSwizzleUnit);
}

u32 TiledAddressing::ComputeSliceSwizzle(u32 tileMode, u32 baseSwizzle, u32 slice, u64 baseAddress,
                                         const TileInfo& tiles, u32* tileSwizzle) const {
  if (tiles.banks == 0) return SurfAddrInvalidParams;
  *tileSwizzle = 0;
  const TileModeProperties& mode = GetTileModeProperties(tileMode);
  // Modes without macro tiles succeed with a swizzle of 0.
  if (!mode.isMacro) return SurfAddrOk;

  const u32 pipes = GetPipeCount(tiles), tile = slice / mode.thickness;
  BankPipeSwizzle swizzle = SplitTileSwizzle(baseSwizzle, tiles);
  if (mode.isRotated) {
    // The same rotation as in address computation, put into the swizzle: with 8 pipes, tile 3
    // gives 9, which moves the pipe by 1 and the bank by 1.
    const u32 step = GetRotationStep(pipes) * tile;
    swizzle.pipe = (swizzle.pipe + step) % pipes;
    swizzle.bank += step / pipes;
  } else if (RotatesBanks(tileMode) || tileMode == kTileModeBlockMacro ||
             tileMode == kTileModeBlockMacroThick) {
    swizzle.bank += (tiles.banks / 2 - 1) * tile;
  }
  swizzle.bank %= tiles.banks;
  *tileSwizzle = CombineBankPipeSwizzle(swizzle, tiles, baseAddress);
  return SurfAddrOk;
}

u32 TiledAddressing::ComputeBaseSwizzle(u32 options, u32 surfaceIndex, u32 tileMode,
                                        const TileInfo* given) const {
  // Without tile info, 2 banks are assumed, and the bank then stays 0 unless kSwizzleInOrder is
  // set.
  const TileInfo tiles = given != nullptr ? *given : TileInfo{.banks = 2};
  u32 banks = std::max(tiles.banks, 1u);
  if ((options & kSwizzleHalfTheBanks) != 0 && banks > 2) banks /= 2;
  // Spreads successive surfaces over the banks: with 8 banks the step is 3, and indices 0 to 3 get
  // banks 0, 3, 6 and 1.
  const u32 step = (options & kSwizzleInOrder) != 0 ? 1 : banks > 2 ? banks / 2 - 1 : 0;
  const bool isRotated = GetTileModeProperties(tileMode).isRotated;
  return CombineBankPipeSwizzle({.bank = surfaceIndex * step % banks,
                                 .pipe = isRotated ? surfaceIndex % GetPipeCount(tiles) : 0},
                                tiles, 0);
}

u32 TiledAddressing::ComputeSecondImageSwizzle(const SurfaceInfoOutput& out) const {
  if (!GetTileModeProperties(out.tileMode).isMacro || out.secondImage == nullptr ||
      out.tileInfo == nullptr || !IsValidTileInfo(*out.tileInfo)) {
    return 0;
  }
  const AddressedSurface surface = {.tileMode = out.tileMode, .tileInfo = out.tileInfo};
  // Takes the bank of the first row below the image, as if the surface went on there.
  // ComputeMacroLayout pads the height for a stacked pair beforehand.
  return CombineBankPipeSwizzle({.bank = ComputeBank(surface, {.y = out.height}, 0)}, *out.tileInfo,
                                0);
}

}  // namespace roz
