#include "standin/fake_device.h"

#include <algorithm>
#include <cstring>

#include "core/adapter/platform_info.h"
#include "core/float_rect.h"
#include "core/resource/resource_create_desc.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/family_features.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/family/gpu_family_factory.h"
#include "gpu/surfaces/surface_base.h"
#include "gpu/surfaces/surface_layout.h"
#include "standin/adapter_presets.h"

namespace roz {

namespace {

constexpr u32 kReadRegister = 0x03000301;

// True when the countdown reaches the call that is to fail.
bool IsDue(u32& countdown) { return countdown != 0 && --countdown == 0; }

struct PlaneLayout {
  SurfaceFormat format;
  u32 bytesPerElement;
  u32 widthDivisor, heightDivisor;
};

constexpr PlaneLayout kNv12[] = {{SurfaceFormat::R8, 1, 1, 1}, {SurfaceFormat::RG8, 2, 2, 2}};
constexpr PlaneLayout kP010[] = {{SurfaceFormat::R16, 2, 1, 1}, {SurfaceFormat::RG16, 4, 2, 2}};
constexpr PlaneLayout kYv12[] = {
    {SurfaceFormat::R8, 1, 1, 1}, {SurfaceFormat::R8, 1, 2, 2}, {SurfaceFormat::R8, 1, 2, 2}};
constexpr PlaneLayout kPacked422[] = {{SurfaceFormat::RGBA8, 4, 2, 1}};
constexpr PlaneLayout kTwoBytes[] = {{SurfaceFormat::RGB565, 2, 1, 1}};
constexpr PlaneLayout kTwoBytes1555[] = {{SurfaceFormat::ARGB1555, 2, 1, 1}};
constexpr PlaneLayout kTenBit[] = {{SurfaceFormat::RGB10A2, 4, 1, 1}};
constexpr PlaneLayout kOneByte[] = {{SurfaceFormat::R8, 1, 1, 1}};
constexpr PlaneLayout kBytePair[] = {{SurfaceFormat::RG8, 2, 1, 1}};
constexpr PlaneLayout kFourFloats[] = {{SurfaceFormat::RGBA32F, 16, 1, 1}};
constexpr PlaneLayout kFourHalves[] = {{SurfaceFormat::RGBA16F, 8, 1, 1}};
constexpr PlaneLayout kIntPair[] = {{SurfaceFormat::RG32I, 8, 1, 1}};
constexpr PlaneLayout kInt[] = {{SurfaceFormat::R32I, 4, 1, 1}};
constexpr PlaneLayout kFourBytes[] = {{SurfaceFormat::RGBA8, 4, 1, 1}};

std::span<const PlaneLayout> GetPlaneLayouts(ResourceFormat format) {
  switch (format) {
    case ResourceFormat::NV12Tiled:
    case ResourceFormat::NV12Stacked:
    case ResourceFormat::NV12:
      return kNv12;
    case ResourceFormat::P010:
      return kP010;
    case ResourceFormat::YV12:
      return kYv12;
    case ResourceFormat::YUY2:
    case ResourceFormat::UYVY:
      return kPacked422;
    case ResourceFormat::RGB565:
      return kTwoBytes;
    case ResourceFormat::ARGB1555:
      return kTwoBytes1555;
    case ResourceFormat::RGB2101010:
    case ResourceFormat::RGB2101010_XR_BIAS:
      return kTenBit;
    case ResourceFormat::X8:
      return kOneByte;
    case ResourceFormat::XX88:
      return kBytePair;
    case ResourceFormat::X32B32G32R32F:
      return kFourFloats;
    case ResourceFormat::R16G16B16A16F:
      return kFourHalves;
    case ResourceFormat::R32G32:
      return kIntPair;
    case ResourceFormat::R32:
      return kInt;
    default:
      return kFourBytes;
  }
}

class FakeResourceManager : public ResourceManager {
 public:
  explicit FakeResourceManager(FakeVideoDevice& device) : device_(device) {}

  Result CreateResource(VideoDevice*, VideoResource** out, u32 width, u32 height,
                        ResourceFormat format, const ResourceCreateDesc& desc,
                        const BufferPlacement*) override {
    *out = nullptr;
    if (IsDue(device_.failCreation) || device_.isLost) return kResultFailed;
    if (format == ResourceFormat::Invalid || width == 0 || height == 0) return kResultFailed;
    auto resource = std::make_unique<FakeResource>(device_, width, height, format, desc);
    if (resource->SetupPlanes(&device_) != kResultOk) return kResultFailed;
    *out = resource.get();
    resources_.push_back(std::move(resource));
    return kResultOk;
  }

  void DestroyResource(VideoDevice*, VideoResource* resource) override {
    std::erase_if(resources_, [=](const auto& owned) { return owned.get() == resource; });
  }

 private:
  FakeVideoDevice& device_;
  std::vector<std::unique_ptr<FakeResource>> resources_;
};

// The host's blit and fill: nearest element, plane by plane.
class FakeBlitter : public SurfaceBlitter {
 public:
  explicit FakeBlitter(FakeVideoDevice& device) : device_(device) {}

 protected:
  Result BltFallback(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                     const FloatRect& fromRect, const BlitParams&) override {
    if (device_.isLost || to->format != from->format) return kResultFailed;
    SurfacePlanes* toPlanes = to->GetPlaneSet(kFrame);
    SurfacePlanes* fromPlanes = from->GetPlaneSet(kFrame);
    if (toPlanes == nullptr || fromPlanes == nullptr) return kResultFailed;
    for (u32 plane = 0; plane < toPlanes->Count(); ++plane) {
      CopyPlane(*to, *toPlanes->GetPlane(plane), toRect, *from, *fromPlanes->GetPlane(plane),
                fromRect);
    }
    return kResultOk;
  }

  // Left to the shaders, as a host may do.
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
    return kResultNotHandled;
  }

 private:
  void CopyPlane(const VideoResource& toResource, const SurfaceBase& to, const FloatRect& toRect,
                 const VideoResource& fromResource, const SurfaceBase& from,
                 const FloatRect& fromRect) {
    const f32 toScaleX = f32(to.width) / f32(toResource.width);
    const f32 toScaleY = f32(to.height) / f32(toResource.height);
    const f32 fromScaleX = f32(from.width) / f32(fromResource.width);
    const f32 fromScaleY = f32(from.height) / f32(fromResource.height);
    const u32 left = u32(std::max(0.0f, toRect.left * toScaleX));
    const u32 top = u32(std::max(0.0f, toRect.top * toScaleY));
    const u32 right = std::min(to.width, u32(std::max(0.0f, toRect.right * toScaleX)));
    const u32 bottom = std::min(to.height, u32(std::max(0.0f, toRect.bottom * toScaleY)));
    if (left >= right || top >= bottom) return;

    const f32 stepX = (fromRect.right - fromRect.left) * fromScaleX / f32(right - left);
    const f32 stepY = (fromRect.bottom - fromRect.top) * fromScaleY / f32(bottom - top);
    u8* target = device_.memory.At(to.GetGpuAddress(), to.GetSize());
    const u8* source = device_.memory.At(from.GetGpuAddress(), from.GetSize());
    if (target == nullptr || source == nullptr) return;

    const u32 size = to.bytesPerElement;
    for (u32 y = top; y < bottom; ++y) {
      const f32 sourceY = fromRect.top * fromScaleY + (f32(y - top) + 0.5f) * stepY;
      const u32 row = std::min(from.height - 1, u32(std::max(0.0f, sourceY)));
      for (u32 x = left; x < right; ++x) {
        const f32 sourceX = fromRect.left * fromScaleX + (f32(x - left) + 0.5f) * stepX;
        const u32 column = std::min(from.width - 1, u32(std::max(0.0f, sourceX)));
        std::memcpy(target + (size_t(y) * to.pitch + x) * size,
                    source + (size_t(row) * from.pitch + column) * size, size);
      }
    }
  }

  FakeVideoDevice& device_;
};

}  // namespace

FakeDeviceContext::FakeDeviceContext(FakeVideoDevice& device, EngineKind kind)
    : DeviceContext(kind), device_(device) {}

FakeDeviceContext::~FakeDeviceContext() { device_.memory.Free(space_); }

Result FakeDeviceContext::ReserveSpace(u32 words, u32) {
  const u32 size = device_.commandSpaceWords;
  if (device_.commandSpaceIsFull || device_.isLost || words > size) return kResultFailed;
  if (space_ == 0) space_ = device_.memory.Allocate(u64(size) * sizeof(u32));

  // Committed words have run, so every frame may start at the front.
  bufferStart = device_.memory.At(space_, u64(size) * sizeof(u32));
  cpuPointer = reinterpret_cast<u32*>(bufferStart);
  gpuAddress = space_;
  capacityWords = size;
  writeIndex = committedWords = 0;
  return kResultOk;
}

Result FakeDeviceContext::Commit() {
  if (cpuPointer == nullptr || committedWords + writeIndex > capacityWords) return kResultFailed;
  Submission submission;
  submission.engineKind = kind;
  submission.words.assign(cpuPointer, cpuPointer + writeIndex);
  submission.patches.swap(patches_);
  if (!device_.isLost) device_.gpu.Run(kind, submission.words);
  device_.submissions.push_back(std::move(submission));
  committedWords += writeIndex;
  writeIndex = 0;
  return kResultOk;
}

void FakeDeviceContext::ResetSpace() {
  bufferStart = nullptr;
  cpuPointer = nullptr;
  writeIndex = committedWords = capacityWords = 0;
  patches_.clear();
}

void FakeDeviceContext::FlushEntries() {
  const ScopedLock lock(stateMutex);
  flushedMask = pendingMask;
  flushedEntries.clear();
  for (u32 i = 0; i < std::size(entries); ++i) {
    if ((pendingMask >> i & 1) != 0) flushedEntries.push_back(entries[i]);
  }
  pendingMask = 0;
}

void FakeDeviceContext::AddPatchLocation(const AllocationHandles* allocation, u32 value, u32 type,
                                         u32 word, u32 extra) {
  patches_.push_back({allocation, writeIndex, value, type, word, 0, 0, 0, extra});
}

void FakeDeviceContext::AddPatchLocationPair(const AllocationHandles* allocation, u32 lowValue,
                                             u32 lowType, u32 lowWord, u32 highValue, u32 highType,
                                             u32 highWord, u32 extra) {
  patches_.push_back(
      {allocation, writeIndex, lowValue, lowType, lowWord, highValue, highType, highWord, extra});
}

void FakeDeviceContext::AddFixedPatchPair(u32 value) {
  AddPatchLocationPair(nullptr, value, 222, 0, 0, 149, 0, 0);
}

Result FakeDeviceContext::QueryEngineInfo(u32* a, u32* b) {
  *a = *b = 0;
  return kResultOk;
}

u32 FakeDeviceContext::Escape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out) {
  return device_.SendEscape(code, inBytes, in, outBytes, out, 2);
}

void FakeDeviceContext::WaitFirstFence(VideoResource* resource) {
  AddFence(FenceEvent::kWaitFirst, resource);
}

void FakeDeviceContext::SignalSecondFence(VideoResource* resource) {
  AddFence(FenceEvent::kSignalSecond, resource);
}

void FakeDeviceContext::WaitSecondFence(VideoResource* resource) {
  AddFence(FenceEvent::kWaitSecond, resource);
}

void FakeDeviceContext::SignalFirstFence(VideoResource* resource) {
  AddFence(FenceEvent::kSignalFirst, resource);
}

void FakeDeviceContext::AddFence(FenceEvent::Kind kind, VideoResource* resource) {
  device_.fences.push_back({kind, resource, u32(device_.submissions.size())});
}

bool FakeDeviceContext::IsContextIntact() { return !device_.isLost; }

FakeResource::FakeResource(FakeVideoDevice& device, u32 width, u32 height, ResourceFormat format,
                           const ResourceCreateDesc& desc)
    : desc(desc), device_(device) {
  static u32 lastHandle = 0x1000;
  handle_ = ++lastHandle;
  this->width = width;
  this->height = height;
  this->format = format;
  createdByManager = true;
  constexpr u32 kInvisibleHeap = 6;
  cpuLockable = desc.heapType != kInvisibleHeap;
  protectedContent = (desc.flags & 0x4000) != 0;
  ++device_.liveResources;
}

FakeResource::~FakeResource() {
  device_.memory.Free(gpuAddress);
  --device_.liveResources;
}

Result FakeResource::SetupPlanes(VideoDevice*) {
  constexpr u32 kRowAlignment = 512;  // half a row is still aligned
  GpuFamilyFactory* factory = device_.shell->factory.get();

  u64 offset = 0;
  u32 index = 0;
  const auto layouts = GetPlaneLayouts(format);
  const PlaneLayout& first = layouts[0];
  const u32 rowBytes = width / first.widthDivisor * first.bytesPerElement;
  const u32 firstPitch = (rowBytes + kRowAlignment - 1) / kRowAlignment * kRowAlignment;
  for (const PlaneLayout& layout : layouts) {
    const u32 pitch = firstPitch * layout.bytesPerElement * first.widthDivisor /
                      (first.bytesPerElement * layout.widthDivisor);
    for (u32 view = kFrame; view <= kBottomField; ++view) {
      auto& plane = planeSets[view].planes[index];
      if (plane == nullptr) plane = factory->CreateSurfaceBase();
      if (plane == nullptr) return kResultFailed;
      const u32 fields = view == kFrame ? 1 : 2;
      plane->width = width / layout.widthDivisor;
      plane->height = plane->allocatedHeight = height / layout.heightDivisor / fields;
      plane->bytesPerElement = layout.bytesPerElement;
      plane->pitch = pitch / layout.bytesPerElement * fields;
      plane->format = layout.format;
      plane->offset = offset + (view == kBottomField ? pitch : 0);
      plane->allocation = this;
      plane->ownerView = &planeSets[view];
      plane->fieldKind = PlaneSetKind(view);
    }
    offset += u64(pitch) * (height / layout.heightDivisor);
    ++index;
  }

  if (gpuAddress == 0) gpuAddress = device_.memory.Allocate(offset);
  bytes = u32(offset);
  for (SurfacePlanes& view : planeSets) {
    for (u32 i = 0; i < index; ++i) view.planes[i]->baseAddress = gpuAddress;
  }
  planesReady = true;
  return kResultOk;
}

Result FakeResource::Lock(VideoDevice* device, u32 flags) {
  if (IsDue(device_.failLock) || device_.isLost || !cpuLockable || locked) return kResultFailed;
  CommandWriter* writer = device_.GetAuxObject(kEngineMain);
  if ((flags & kLockNoFlush) == 0 && writer != nullptr) writer->FinishFrame(device);
  if (device_.locksAreBusy && (flags & kLockNoWait) != 0) return kResultBusy;

  u8* host = device_.memory.At(gpuAddress, bytes);
  if (host == nullptr) return kResultFailed;
  for (SurfacePlanes& view : planeSets) {
    for (u32 i = 0; i < view.Count(); ++i) {
      view.planes[i]->cpuAddress = host + view.planes[i]->offset;
    }
  }
  locked = true;
  return kResultOk;
}

Result FakeResource::Unlock(VideoDevice*) {
  if (!locked) return kResultFailed;
  for (SurfacePlanes& view : planeSets) {
    for (u32 i = 0; i < view.Count(); ++i) view.planes[i]->cpuAddress = nullptr;
  }
  locked = false;
  return kResultOk;
}

FakeVideoDevice::FakeVideoDevice(GpuVariant variant) : VideoDevice(&ownShell), variant(variant) {
  shell->settings = std::make_unique<DriverSettings>();
  shell->settings->ReadSettings("SYSTEM\\StandIn");
  shell->platform = std::make_unique<PlatformInfo>();
  shell->platform->adapter = DescribeAdapter(variant);
  shell->tweaks = std::make_unique<TweakMemory>();
  shell->factory = std::make_unique<GpuFamilyFactory>(variant);
  shell->familyCaps =
      shell->factory->CreateGpuFamilyCaps(shell->settings.get(), shell->platform.get());
  shell->featureDefaults = shell->factory->CreateFamilyFeatureDefaults();

  resourceManager = std::make_unique<FakeResourceManager>(*this);
  surfaceBlitter = std::make_unique<FakeBlitter>(*this);
  surfaceLayout = shell->factory->CreateSurfaceLayout();
  AddWriter(kEngineMain);
}

// The resource manager and the writers count and free on this device, so they go before it does.
FakeVideoDevice::~FakeVideoDevice() {
  for (auto& writer : writers) writer.reset();
  surfaceBlitter.reset();
  resourceManager.reset();
}

void FakeVideoDevice::SetSetting(SettingId id, u32 value) { shell->settings->values[id] = value; }

CommandWriter* FakeVideoDevice::AddWriter(EngineKind kind) {
  writers[kind] = std::make_unique<CommandWriter>(variant, CreateContext(kind));
  writers[kind]->CreateBufferList(this);
  return writers[kind].get();
}

u8* FakeVideoDevice::GetPixels(VideoResource* resource, u32 plane) {
  const SurfaceBase* surface = resource->GetPlaneSet(kFrame)->GetPlane(plane);
  return memory.At(surface->baseAddress + surface->offset, surface->GetSize());
}

u32 FakeVideoDevice::SendEscape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out,
                                u32) {
  return isLost ? 1 : driver.Call(code, inBytes, in, outBytes, out);
}

u32 FakeVideoDevice::SendGenericEscape(u32 inBytes, const void* in, u32 outBytes, void* out) {
  return SendEscape(0x03000000, inBytes, in, outBytes, out, 0);
}

u32 FakeVideoDevice::QueryEscapeValue(u32 gpuRegister) {
  const u32 in[2] = {8, gpuRegister};
  u32 out[2] = {8, 0};
  return SendEscape(kReadRegister, sizeof(in), in, sizeof(out), out, 0) == 0 ? out[1] : 0;
}

std::unique_ptr<DeviceContext> FakeVideoDevice::CreateContext(EngineKind kind) {
  return std::make_unique<FakeDeviceContext>(*this, kind);
}

}  // namespace roz
