#include "capability/description/cap_eval_context.h"

#include <algorithm>
#include <cmath>

#include "capability/platform/chip_class.h"
#include "capability/platform/platform_info_provider.h"
#include "core/log/trace_logger.h"
#include "gpu/family/gpu.h"

namespace roz {
namespace {

constexpr f32 kClockUnit = 10000;  // clocks are told in 10 kHz
constexpr f32 kMega = 1000000;
constexpr f32 kShaderStartCycles = 7400;

f32 GetPlaneBytes(const CapModelPlane& plane, f32 pixels) {
  constexpr i32 kRead = 1, kWritten = 2, kWrittenToo = 3;
  const bool isMoved =
      plane.typeValue == kRead || plane.typeValue == kWritten || plane.typeValue == kWrittenToo;
  return isMoved ? plane.count * plane.bytesPerPixel * pixels : 0;
}

// Many registers leave room for a single wave, which can't hide its own latency.
f32 GetExposedOps(const CapModelShaderMetrics& metrics) {
  constexpr f32 kRegisters = 256;
  const f32 registers = metrics.numVGprs != 0 ? metrics.numVGprs : 1;
  return std::floor(kRegisters / registers) == 1 ? metrics.nAluOps + metrics.nTexOps : 0;
}

}  // namespace

CapWork& CapWork::operator+=(const CapWork& other) {
  engine += other.engine;
  memory += other.memory;
  bytes += other.bytes;
  return *this;
}

// --- DisplaySnapshot

Result DisplaySnapshot::Fill(const PlatformInfoProvider& provider) {
  constexpr u32 kUsualRate = 60, kUsualDepth = 32;
  *this = {};
  u32 largestArea = 0;
  Result result = kResultOk;
  for (u32 i = 0; i < std::size(displays); ++i) {
    Display& display = displays[i];
    const Result answer = provider.GetDesktopResolution(i, &display.width, &display.height);
    if (answer != kResultOk) {
      if (result == kResultOk) result = answer;
      display.width = display.height = 0;
    } else {
      const u32 area = display.GetArea();
      displayArea += area;
      if (area != 0) ++displayCount;
      if (area > largestArea) {
        largestArea = area;
        largestDisplay = i;
      }
    }
    display.refreshRate = provider.GetDisplayRefreshRate(i);
    display.bitsPerPixel = provider.GetDisplayBitsPerPixel(i);
    if (display.refreshRate == 0) display.refreshRate = kUsualRate;
    if (display.bitsPerPixel == 0) display.bitsPerPixel = kUsualDepth;
  }
  if (displayCount == 0 && result == kResultOk) {  // on servers, or it sleeps
    const PlatformInfoProvider* const plain =
        const_cast<PlatformInfoProvider&>(provider).GetReferenceProvider();
    return plain != nullptr && plain != &provider ? Fill(*plain) : kResultFailed;
  }
  desktopSize = provider.GetDesktopSize();
  hasMultiDisplaySurface = provider.IsSlsEnabled();
  isSpanning = displayCount == 1 && largestArea != desktopSize && !hasMultiDisplaySurface;
  return result;
}

// --- CapEvalContext

CapEvalContext::CapEvalContext(const Gpu& gpu)
    : isUhd_(gpu.decoder.sizes.h264.width >= 3840), asksEngineClock_(gpu.tellsSustainedClocks) {}

Result CapEvalContext::Initialize(const PlatformInfoProvider& provider) {
  Result result = ReadEngine(provider);
  if (result == kResultOk) result = displays.Fill(provider);
  return result == kResultOk ? ReadMemory(provider) : result;
}

Result CapEvalContext::ReadEngine(const PlatformInfoProvider& provider) {
  u32 engine = 0, memory = 0, other[2], units = provider.GetSimdCount();
  engineClock_ = computeUnits_ = 0;
  if (provider.GetMaxClocks(&engine, &memory, &other[0], &other[1]) == kResultOk) {
    const u32 deviceId = provider.GetDeviceId();
    if (deviceId == kBoostDevice || deviceId == provider.GetSetting(kSetting_CmBoostFixDeviceId)) {
      const i32 sustained = i32(provider.GetSetting(kSetting_Cm2SustainableSclkMHz));
      const i32 sustainedUnits = i32(provider.GetSetting(kSetting_Cm2SustainableCuNum));
      if (sustained > 0) engine = u32(sustained) * 100;
      if (sustainedUnits > 0) units = u32(sustainedUnits);
    }
    engineClock_ = f32(engine) * kClockUnit;
    computeUnits_ = f32(units);
  }
  if (!asksEngineClock_) return kResultOk;
  u32 clockMHz = 0, count = 0;
  const Result result = provider.GetEngineClockInfo(&clockMHz, &count);
  if (result == kResultOk) {  // 0: the driver manages the clocks and doesn't tell
    if (clockMHz != 0) engineClock_ = f32(clockMHz) * kMega;
    if (count != 0) computeUnits_ = f32(count);
  }
  return result;
}

Result CapEvalContext::ReadMemory(const PlatformInfoProvider& provider) {
  enum : u32 { kDdr3 = 2, kGddr5 = 0x20, kHbm = 0x40, kDdr4 = 0x80 };
  constexpr i32 kClassWithSlowDdr3 = 58;
  u32 type = 0;
  provider.GetMemoryType(&type);
  transfersPerClock_ = type == kGddr5 ? 4 : 2;
  switch (type) {
    case kDdr3:
      memoryEfficiency_ = provider.GetCapClass() == kClassWithSlowDdr3 ? 0.65f : 0.8f;
      break;
    case kDdr4:
      memoryEfficiency_ = 0.65f;
      break;
    case kGddr5:
    case kHbm:
      memoryEfficiency_ = 0.8f;
      break;
    default:
      return kResultFailed;
  }
  u32 engine = 0, memory = 0;
  const Result result = provider.GetDisplayDriverClocks(&engine, &memory);
  if (result == kResultOk) {
    memoryClock_ = f32(memory) * kClockUnit;
    busWidth_ = f32(provider.GetMemoryWidth());
  }
  memoryClockFloor_ = std::min(f32(provider.GetMinimumMemoryClock()) * kMega, memoryClock_);
  return result;
}

void CapEvalContext::SetClockFloor(u32 engineClockMHz, u32 computeUnits) {
  if (engineClockMHz != 0) engineClock_ = f32(engineClockMHz) * kMega;
  if (computeUnits != 0) computeUnits_ = f32(computeUnits);
}

void CapEvalContext::SetMemoryLoad(f32 displayTraffic, f32 decodeLoad) {
  displayTraffic_ = displayTraffic;
  decodeLoad_ = decodeLoad;
}

f32 CapEvalContext::GetDisplayTraffic() const {
  const auto getTraffic = [](const DisplaySnapshot::Display& display, f32 pixels) {
    return pixels * f32(display.bitsPerPixel / 8) * f32(display.refreshRate);
  };
  if (displays.isSpanning) return getTraffic(displays.displays[0], f32(displays.desktopSize));
  f32 traffic = 0;
  for (const DisplaySnapshot::Display& display : displays.displays) {
    traffic += getTraffic(display, f32(display.width) * f32(display.height));
  }
  return traffic;
}

f32 CapEvalContext::GetDecodeLoad(i32 pipelineId, i32 fpsCap) const {
  switch (pipelineId) {
    case 1:
    case 2:
    case 7:
    case 10:
      return 629145600;
    case 3:
    case 4:
    case 12:
      return 93206752;
    case 5:
    case 8:
    case 11:
      return 1258291200;
    case 6:
    case 9:
      return 722352384;
    case 13:
    case 14:
      if (!isUhd_) return 0;
      if (fpsCap != -1 && fpsCap != 30 && fpsCap != 60) ROZ_LOG(kLogCapDescription);
      return fpsCap == 60 ? 5971968000.0f : 2985984000.0f;
    default:
      return 0;
  }
}

// --- Times

f32 CapEvalContext::ComputeTransferTime(f32 bytes) const {
  constexpr f64 kReserve = 0.2;  // of the bandwidth
  const f64 peak = f64(busWidth_) * 0.125 * memoryClock_ * transfersPerClock_;
  const f64 net = std::max(0.0, peak - displayTraffic_ - decodeLoad_ - kReserve * peak);
  return f32(bytes / net / memoryEfficiency_);
}

f32 CapEvalContext::ResolveSizeSpec(f32 width, f32 height, i32 method) const {
  enum : i32 { kAbsolute = 1, kOfLargestDisplay = 3, kOfAllDisplays = 4 };
  const DisplaySnapshot::Display& largest = displays.displays[displays.largestDisplay];
  switch (method) {
    case kAbsolute:
      return width * height;
    case kOfLargestDisplay:
      return width * f32(largest.width) * (height * f32(largest.height));
    case kOfAllDisplays:
      return width * height * f32(displays.displayArea);
    default:
      return 0;
  }
}

f32 CapEvalContext::ComputeMemoryTime(const CapShaderRef& reference) const {
  f32 bytes = 0;
  for (const CapModelPlane& plane : reference.shader->planes) {
    bytes += GetPlaneBytes(plane, ResolveSizeSpec(plane.width, plane.height, plane.sizeSpecMethod));
  }
  const f32 time = ComputeTransferTime(bytes);
  return asksEngineClock_ ? time / reference.memoryEfficiency : time * reference.memoryEfficiency;
}

f32 CapEvalContext::ComputeShaderTime(const CapShaderRef& reference, CapWork* work) const {
  const f32 memoryTime = ComputeMemoryTime(reference);
  return reference.shader->rectangle.empty() ? ComputeKernelTime(reference, memoryTime, work)
                                             : ComputeRectangleTime(reference, memoryTime, work);
}

f32 CapEvalContext::ComputeRectangleTime(const CapShaderRef& reference, f32 memoryTime,
                                         CapWork* work) const {
  const CapModelShaderMetrics& metrics = reference.shader->metrics[0];
  const CapModelRectangle& rectangle = reference.shader->rectangle[0];
  const f32 pixels =
      ResolveSizeSpec(rectangle.dstWidth, rectangle.dstHeight, rectangle.destSpecMethod);
  const f32 lanes = std::min(computeUnits_, pixels) * 64;
  if (lanes == 0) return 0;
  const f32 aluTime = metrics.nAluOps * pixels / (engineClock_ * lanes) / reference.aluEfficiency;
  const f32 textureTime =
      metrics.nTexOps * pixels / (4 * computeUnits_ * engineClock_) / reference.aluEfficiency;
  const f32 engineTime =
      std::max({aluTime, textureTime, 4 * GetExposedOps(metrics) / engineClock_});
  work->engine = engineClock_ * engineTime;
  work->memory = memoryClock_ * memoryTime;
  return std::max(memoryTime, engineTime) + kShaderStartCycles / engineClock_;
}

f32 CapEvalContext::ComputeKernelTime(const CapShaderRef& reference, f32 memoryTime,
                                      CapWork* work) const {
  const CapModelShaderMetrics& metrics = reference.shader->metrics[0];
  const CapModelKernel& kernel = reference.shader->kernel[0];
  const f32 groups = kernel.xDim * kernel.yDim * kernel.zDim;
  const f32 groupSize = kernel.workGroupSizeX * kernel.workGroupSizeY * kernel.workGroupSizeZ;
  const f32 waves = std::ceil(groups / std::min(computeUnits_, groups));
  const f32 aluTime =
      waves * (metrics.nAluOps / (engineClock_ * 64) * groupSize) / reference.aluEfficiency;
  const f32 textureTime =
      metrics.nTexOps * groupSize / (engineClock_ * 4) / reference.aluEfficiency;
  const f32 time =
      std::max({textureTime, 4 * GetExposedOps(metrics) / engineClock_, aluTime, memoryTime});
  work->engine = engineClock_ * time;
  work->memory = memoryClock_ * memoryTime;
  return time;
}

}  // namespace roz
