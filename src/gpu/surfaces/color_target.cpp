#include <bit>

#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/surfaces/family_surface.h"
#include "platform/rounding.h"

namespace roz {

namespace {

// Registers of target 0; those of the next one lie 15 further on.
constexpr u32 kBlockRegisters = 15;
constexpr u32 kBase = 0xA318;  // in units of 256 bytes
constexpr u32 kPitch110 = 0xA319, kBaseHigh141 = 0xA319;
constexpr u32 kSlice110 = 0xA31A, kSize141 = 0xA31A;
constexpr u32 kView = 0xA31B;
constexpr u32 kInfo = 0xA31C;
constexpr u32 kAttributes = 0xA31D;
constexpr u32 kMask = 0xA31F, kAuxA = 0xA320, kAuxB = 0xA322;
constexpr u32 kUnused[] = {0xA321, 0xA323, 0xA324};

// These have one register for each target, in a row.
constexpr u32 kPitch141 = 0xA1E8;
constexpr u32 kBaseHigh143 = 0xA390, kSize143 = 0xA3B0, kAttributes143 = 0xA3B8;

// What family 143 clears before any target, whichever it is.
constexpr u32 kCleared143[] = {0xA31A, 0xA320, 0xA322, 0xA318, 0xA390, 0xA3B0,
                               0xA31B, 0xA31C, 0xA31D, 0xA31E, 0xA31F, 0xA398,
                               0xA321, 0xA3A0, 0xA323, 0xA324, 0xA325};
struct PatchedClear {
  u32 patchType, reg;
};
constexpr PatchedClear kPatchedClears143[] = {{196, 0xA398}, {197, 0xA3A0}, {196, 0xA3A8}};

constexpr PatchTypes kPatchTarget{1, 195};
constexpr u32 kPatchMask = 55;
constexpr u32 kPacketWords = 3, kValueWord = 2;  // of one register
constexpr u32 kLongestSequence = 128;

struct TargetInfo {
  u32 pad0 : 2 = 0;
  u32 colorFormat : 5 = 0;
  u32 pad7 : 1 = 0;
  u32 numberFormat : 3 = 0;
  u32 swap : 2 = 0;
  u32 pad13 : 2 = 0;
  u32 since143 : 1 = 0;
  u32 byNumbers : 1 = 0;  // integers before family 141, all others since
  u32 pad17 : 1 = 0;
  u32 clamp : 1 = 0;
  u32 pad19 : 13 = 0;
};

// A surface in the registers of one target.
class TargetWriter {
 public:
  TargetWriter(const SurfaceBase& surface, VideoDevice* device, CommandWriter& writer, u32 target)
      : surface_(surface),
        device_(device),
        writer_(writer),
        target_(target),
        base_(surface.GetGpuAddress() >> 8) {}

  void Write110(SurfaceFormat format, TargetInfo info);
  void Write141(SurfaceFormat format, TargetInfo info);
  void Write143(SurfaceFormat format, TargetInfo info);

 private:
  void Write(u32 reg, u32 value) { writer_.WriteRegister(device_, reg, value); }
  void WriteInBlock(u32 reg, u32 value) { Write(reg + kBlockRegisters * target_, value); }
  void AddPatch(const AllocationHandles* handles, u32 value, u32 type) {
    writer_.context->AddPatchLocation(handles, value, type, kValueWord, target_);
  }

  void SetBase();
  void SetBase(u32 highRegister);
  void SetView(u32 firstSlice, u32 lastSlice);
  void SetPitch(u32 pitch, u32 rows);
  void SetMask(const AllocationHandles* handles, u32 value);
  void SetAux(u32 a, u32 b);
  void ClearUnused();

  u32 GetLastOfPitch(SurfaceFormat format) const { return surface_.GetPitchInFormat(format) - 1; }
  u32 GetSizeWord(SurfaceFormat format) const {
    return (GetLastOfPitch(format) & 0x3FFF) << 14 | ((surface_.allocatedHeight - 1) & 0x3FFF);
  }
  u32 GetSwizzleBits() const { return surface_.swizzleModeWord & 0x1F; }

  const SurfaceBase& surface_;
  VideoDevice* const device_;
  CommandWriter& writer_;
  const u32 target_;
  const u64 base_;
};

void TargetWriter::SetBase() {
  AddPatch(surface_.allocation, u32(base_), kPatchTarget.low);
  WriteInBlock(kBase, u32(base_));
}

void TargetWriter::SetBase(u32 highRegister) {
  const u32 high = u32(base_ >> 32);
  writer_.context->AddPatchLocationPair(surface_.allocation, u32(base_), kPatchTarget.low,
                                        kValueWord, high, kPatchTarget.high,
                                        kPacketWords + kValueWord, target_);
  WriteInBlock(kBase, u32(base_));
  Write(highRegister, high & 0xFF);
}

void TargetWriter::SetView(u32 firstSlice, u32 lastSlice) {
  WriteInBlock(kView, (lastSlice & 0x7FF) << 13 | (firstSlice & 0x7FF));
}

void TargetWriter::SetPitch(u32 pitch, u32 rows) {
  WriteInBlock(kPitch110, DivideUp(pitch, 8u) - 1);
  WriteInBlock(kSlice110, DivideUp(pitch * rows, 64u) - 1);
}

void TargetWriter::SetMask(const AllocationHandles* handles, u32 value) {
  AddPatch(handles, value, kPatchMask);
  WriteInBlock(kMask, value);
}

void TargetWriter::SetAux(u32 a, u32 b) {
  WriteInBlock(kAuxA, a);
  WriteInBlock(kAuxB, b);
}

void TargetWriter::ClearUnused() {
  for (u32 reg : kUnused) WriteInBlock(reg, 0);
}

void TargetWriter::Write110(SurfaceFormat format, TargetInfo info) {
  SetBase();
  SetView(0, 0);
  SetPitch(surface_.GetPitchInFormat(format), surface_.allocatedHeight);
  WriteInBlock(kInfo, std::bit_cast<u32>(info));
  SetMask(nullptr, 0);
  SetAux(0, 0);
  ClearUnused();
  WriteInBlock(kAttributes, surface_.tileIndex & 0x1F);
}

void TargetWriter::Write141(SurfaceFormat format, TargetInfo info) {
  constexpr u32 kAlwaysOn = 0x400;
  SetBase(kBaseHigh141 + kBlockRegisters * target_);
  Write(kPitch141 + target_, GetLastOfPitch(format) & 0xFFFF);
  WriteInBlock(kSize141, GetSizeWord(format));
  SetView(0, 0);
  WriteInBlock(kInfo, std::bit_cast<u32>(info));
  SetMask(nullptr, 0);
  ClearUnused();
  WriteInBlock(kAttributes, (GetSwizzleBits() | kAlwaysOn) << 18);
}

void TargetWriter::Write143(SurfaceFormat format, TargetInfo info) {
  constexpr u32 kAlwaysOn = 0x2400;
  for (u32 reg : kCleared143) Write(reg, 0);
  SetBase(kBaseHigh143 + target_);
  for (const PatchedClear& clear : kPatchedClears143) {
    AddPatch(nullptr, 0, clear.patchType);
    Write(clear.reg, 0);
  }
  Write(kInfo + kBlockRegisters, 0);
  Write(kInfo + kBlockRegisters * 2, 0);

  Write(kSize143 + target_, GetSizeWord(format));
  SetView(0, 0);
  info.since143 = 1;
  WriteInBlock(kInfo, std::bit_cast<u32>(info));
  SetMask(nullptr, 0);
  ClearUnused();
  WriteInBlock(kAttributes, 0);
  Write(kAttributes143 + target_, (GetSwizzleBits() | kAlwaysOn) << 14);

  constexpr u32 kZeros[16] = {};
  Write(0xA010, 0);
  Write(0xA0D7, 1);
  writer_.SetContextRegisters(device_, 0xA2FE, kZeros, 16);
  writer_.SetContextRegisters(device_, 0xA2F5, kZeros, 2);
}

constexpr bool IsInteger(u32 numberFormat) {
  return numberFormat == kNumberUint || numberFormat == kNumberSint;
}

constexpr bool IsNormalised(u32 numberFormat) {
  return numberFormat == kNumberUnorm || numberFormat == kNumberSnorm ||
         numberFormat == kNumberSrgb;
}

}  // namespace

void FamilySurface::BindColorTarget(VideoDevice* device, u32 target, SurfaceFormat viewFormat,
                                    u32 numberFormat, u32 swap) {
  constexpr u32 kTargetCount = 8;
  CommandWriter* writer = device->GetWriter(kEngineMain);
  if (writer == nullptr) return;
  if (numberFormat == kNumberNone) {
    numberFormat = IsFloatFormat(format) ? kNumberFloat : kNumberUnorm;
  }

  // Compute work has no targets; there the surface is a writable image.
  if (writer->isCompute) {
    constexpr u8 kChannels[3][4] = {{0, 1, 2, 3}, {2, 1, 0, 3}, {4, 0, 0, 0}};
    WriteImageDescriptor(device, target, viewFormat, numberFormat, kChannels[swap < 2 ? swap : 2],
                         kImageWrite, 0, 0);
    return;
  }
  if (numberFormat == kNumberUscaled || numberFormat == kNumberSscaled) return;
  if (target >= kTargetCount || !writer->MakeRoom(device, kLongestSequence)) return;

  TargetInfo info;
  info.colorFormat = ColorFormatOfFormat(viewFormat) & 0x1F;
  info.numberFormat = numberFormat & 7;
  info.swap = swap == 1;
  info.byNumbers = IsInteger(numberFormat) != HasSwizzleModes();
  info.clamp = !IsNormalised(numberFormat);

  TargetWriter registers(*this, device, *writer, target);
  switch (form_.generation) {
    case SurfaceGeneration::k110:
      registers.Write110(viewFormat, info);
      break;
    case SurfaceGeneration::k141:
      registers.Write141(viewFormat, info);
      break;
    case SurfaceGeneration::k143:
      registers.Write143(viewFormat, info);
      break;
  }
  if (RegisterProgrammer* programmer = GetRegisters(device)) {
    programmer->SetConstant(SelectExportFormat(viewFormat, numberFormat, swap), target);
  }
}

}  // namespace roz
