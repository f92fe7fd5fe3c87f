/*
 * Creates and destroys addressing objects in memory that the client provides. SurfAddrCreate picks
 * a class by engine and family, asks the client for as many bytes as that class needs, constructs
 * the object there and lets Configure set it up. Destroy runs the destructor and returns the
 * memory through the client's callback. The base class also has default answers for classes
 * without tile info conversion or equations.
 */
#include "addressing/surface_addressing.h"

#include <algorithm>
#include <new>

#include "addressing/swizzling/engine13_addressing.h"
#include "addressing/swizzling/engine13b_addressing.h"
#include "addressing/tiling/engine10b_addressing.h"
#include "addressing/tiling/older/engine6_addressing.h"
#include "addressing/tiling/older/engine8_addressing.h"

namespace roz {
namespace {

constexpr u32 kMaxFamilies = 4;

struct AddressingClass {
  u32 engine;
  u32 families[kMaxFamilies];  // none: any
  u32 byteCount;
  SurfAddressing* (*construct)(void* memory);
};

template <class T>
constexpr AddressingClass Describe(u32 engine, u32 a = 0, u32 b = 0, u32 c = 0, u32 d = 0) {
  // The lambda captures nothing, so it converts to a plain function pointer and the table can be
  // constexpr.
  return {engine, {a, b, c, d}, sizeof(T), [](void* memory) -> SurfAddressing* {
            return new (memory) T;
          }};
}

constexpr AddressingClass kClasses[] = {Describe<AddressingEngine6>(6),
                                        Describe<AddressingEngine8>(8),
                                        Describe<AddressingEngine10>(10, 110),
                                        Describe<AddressingEngine10B>(10, 120, 125, 130, 135),
                                        Describe<Engine13AddressingB>(13, 141, 142),
                                        Describe<Engine13Addressing>(13, 143, 146)};

const AddressingClass* FindClass(u32 engine, u32 family) {
  for (const AddressingClass& entry : kClasses) {
    if (entry.engine != engine) continue;
    // Unused places in families hold 0, so family 0 has to be ruled out: otherwise it would match
    // the padding of {110, 0, 0, 0}.
    if (entry.families[0] == 0 ||
        (family != 0 && std::ranges::count(entry.families, family) != 0)) {
      return &entry;
    }
  }
  return nullptr;
}

// The first two create flags are library flags 1 and 2, the next five 4 to 8.
constexpr u32 GetLibraryFlags(u32 createFlags) {
  // For example, 0x41 becomes 2 | 0x100. Library flag 8, kLibraryUseCallerTileInfo, can't be
  // reached from here.
  return (createFlags & 3) << 1 | (createFlags & 0x7C) << 2;
}

static_assert(GetLibraryFlags(kCreateExactSlices) == kLibraryExactSlices &&
              GetLibraryFlags(kCreateCheckRecordSizes) == kLibraryCheckRecordSizes &&
              GetLibraryFlags(kCreateUseTileIndex) == kLibraryUseTileIndex &&
              GetLibraryFlags(kCreateKeepThickModes) == kLibraryKeepThickModes);

}  // namespace

void SurfAddressing::Destroy() {
  // Both members are copied out first, because they mustn't be read once the destructor has run.
  const SurfAddrFree free = free_;
  // Passes `this` as the address of the block, so SurfAddressing has to lie at the very start of
  // each derived object.
  const SurfAddrFreeRequest request = {sizeof(request), this, clientHandle_};
  this->~SurfAddressing();
  free(&request);
}

u32 SurfAddressing::ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const {
  return SurfAddrNotSupported;
}

u32 SurfAddressing::SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex,
                                         TileInfo*, u32* tileMode, u32* tileType) const {
  return SurfAddrNotSupported;
}

u32 SurfAddressing::GetEquationTable(const SwizzleEquation** table) const {
  *table = nullptr;
  return 0;
}

bool SurfAddressing::Configure(const SurfAddrCreateInput& in) {
  // Stored before anything can be refused, since SurfAddrCreate calls Destroy after a failure and
  // Destroy needs both.
  free_ = in.free;
  clientHandle_ = in.clientHandle;
  libFlags_ = GetLibraryFlags(in.createFlags);
  minPitchAlign_ = std::max(in.minPitchAlign, 1u);
  chipClass_ = GetChipClass(in.family, in.revision);
  return InitFromConfig(in);
}

u32 SurfAddrCreate(const SurfAddrCreateInput& in, SurfAddrCreateOutput& out) {
  // Cleared first, so that the error returns below leave a null handle.
  out.handle = nullptr;
  // Sizes are compared only if the client asks for it with the flag.
  if ((in.createFlags & kCreateCheckRecordSizes) != 0 &&
      (in.size != sizeof(in) || out.size != sizeof(out))) {
    return SurfAddrSizeMismatch;
  }
  const AddressingClass* const chosen = FindClass(in.engine, in.family);
  if (chosen == nullptr || in.allocate == nullptr || in.free == nullptr) return SurfAddrError;

  const SurfAddrAllocRequest request = {
      .size = sizeof(request), .byteCount = chosen->byteCount, .clientHandle = in.clientHandle};
  void* const memory = in.allocate(&request);
  if (memory == nullptr) return SurfAddrError;

  SurfAddressing* const addressing = chosen->construct(memory);
  if (!addressing->Configure(in)) {
    // The object is already constructed, so it has to be destroyed as well as freed.
    addressing->Destroy();
    return SurfAddrConfigRejected;
  }
  out.handle = addressing;
  out.equationCount = addressing->GetEquationTable(&out.equationTable);
  return SurfAddrOk;
}

}  // namespace roz
