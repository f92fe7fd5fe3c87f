/*
 * Puts a whole video device on plain memory, keeps a record of what reaches it and fails where a
 * test asks for it. The device fills its shell first, then makes the resource manager, the blitter
 * and the writer of the main engine. Words go from a writer through ReserveSpace into a context's
 * block; Commit checks their patches, runs them on the fake GPU before it returns and adds them to
 * the device's submissions. Resources own a picture in the same memory, and their planes only
 * describe it. The countdowns and flags that make calls fail live in the device and are shared by
 * all its parts.
 */
#include "standin/fake_device.h"
#include "gpu/family/gpu.h"

#include <algorithm>
#include <cstring>

#include "core/adapter/platform_info.h"
#include "core/float_rect.h"
#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/surfaces/family_surface.h"
#include "gpu/surfaces/surface_base.h"
#include "gpu/surfaces/surface_layout.h"
#include "standin/adapter_presets.h"
#include "standin/complaints.h"

namespace roz {

namespace {

// True when the countdown reaches the call that is to fail.
bool IsDue(u32& countdown) { return countdown != 0 && --countdown == 0; }

// Planes that an entry of GetLayout leaves out are zero; SetupPlanes reads only as many as the
// picture has.
struct FormatLayout {
  PixelKind kind;
  SurfaceFormat planes[3];
};

FormatLayout GetLayout(ResourceFormat format) {
  using enum SurfaceFormat;
  switch (format) {
    case ResourceFormat::NV12Tiled:
    case ResourceFormat::NV12Stacked:
    case ResourceFormat::NV12:
      return {PixelKind::Nv12, {R8, RG8}};
    case ResourceFormat::P010:
      return {PixelKind::P010, {R16, RG16}};
    case ResourceFormat::YV12:
      return {PixelKind::Yv12, {R8, R8, R8}};
    case ResourceFormat::RGB565:
      return {PixelKind::Bytes2, {SurfaceFormat::RGB565}};
    case ResourceFormat::ARGB1555:
      return {PixelKind::Bytes2, {SurfaceFormat::ARGB1555}};
    case ResourceFormat::RGB2101010:
    case ResourceFormat::RGB2101010_XR_BIAS:
      return {PixelKind::Bytes4, {RGB10A2}};
    case ResourceFormat::X8:
      return {PixelKind::Bytes1, {R8}};
    case ResourceFormat::XX88:
      return {PixelKind::Bytes2, {RG8}};
    case ResourceFormat::X32B32G32R32F:
      return {PixelKind::Bytes16, {RGBA32F}};
    case ResourceFormat::R16G16B16A16F:
      return {PixelKind::Bytes8, {RGBA16F}};
    case ResourceFormat::R32G32:
      return {PixelKind::Bytes8, {RG32I}};
    case ResourceFormat::R32:
      return {PixelKind::Bytes4, {R32I}};
    default:
      // YUY2 and UYVY end here as well: their four bytes are one element of two pixels, which is
      // why the constructor of FakeResource halves the width for them.
      return {PixelKind::Bytes4, {RGBA8}};
  }
}

// Two pixels of these share an element.
bool IsPackedYuv(ResourceFormat format) {
  return format == ResourceFormat::YUY2 || format == ResourceFormat::UYVY;
}

HostRectangle ToHost(const FloatRect& rect) {
  return {rect.left, rect.top, rect.right, rect.bottom};
}

// Owns the resources and hands out bare pointers, which hold until DestroyResource or the end of
// the manager.
class FakeResourceManager : public ResourceManager {
 public:
  explicit FakeResourceManager(FakeVideoDevice& device) : device_(device) {}

  Result CreateResource(VideoDevice*, VideoResource** out, u32 width, u32 height,
                        ResourceFormat format, const ResourceCreateDesc& desc,
                        const BufferPlacement*) override {
    *out = nullptr;
    // The countdown stands first, so a call counts even if it would fail for another reason. With
    // failCreation at 2, this call makes it 1 and goes on, the next one makes it 0 and fails, and
    // those after it see 0 and are left alone.
    if (IsDue(device_.failCreation) || device_.isLost) return kResultFailed;
    if (format == ResourceFormat::Invalid || width == 0 || height == 0) return kResultFailed;
    auto resource = std::make_unique<FakeResource>(device_, width, height, format, desc);
    // On failure the resource dies with its unique_ptr, which frees its memory and takes it out of
    // liveResources again; the caller keeps the null from above.
    if (resource->SetupPlanes(&device_) != kResultOk) return kResultFailed;
    *out = resource.get();
    resources_.push_back(std::move(resource));
    return kResultOk;
  }

  void DestroyResource(VideoDevice*, VideoResource* resource) override {
    for (const auto& writer : device_.writers) {
      // Engines without a writer have an empty slot.
      if (writer == nullptr) continue;
      const auto& context = static_cast<FakeDeviceContext&>(*writer->context);
      // The cast leads to the whole object, from which the pointer converts to the
      // AllocationHandles base that the patches name.
      if (!context.HasUnsentUse(static_cast<FakeResource*>(resource))) continue;
      Complain("a resource goes before the commands that use it were sent");
    }
    // The resource goes even after a complaint. A pointer that the manager doesn't own matches
    // nothing and changes nothing.
    std::erase_if(resources_, [=](const auto& owned) { return owned.get() == resource; });
  }

 private:
  FakeVideoDevice& device_;
  std::vector<std::unique_ptr<FakeResource>> resources_;
};

// Between resources of one format, whole planes of one shape, and parts of the same plane, the CPU
// copies; the rest takes the library's own road.
class FakeBlitter : public SurfaceBlitter {
 public:
  explicit FakeBlitter(FakeVideoDevice& device) : device_(device) {}

  Result BltWithFormats(VideoDevice* device, VideoResource* to, VideoResource* from,
                        const FloatRect* toRect, const FloatRect* fromRect,
                        const BlitParams& params) override {
    if (!device_.blitsOnCpu || to->format != from->format) {
      return SurfaceBlitter::BltWithFormats(device, to, from, toRect, fromRect, params);
    }
    // A missing rectangle stands for the whole of its own resource, so two resources of different
    // size without rectangles are scaled.
    return BltFallback(
        device, to, from, toRect != nullptr ? *toRect : FloatRect::FromSize(to->width, to->height),
        fromRect != nullptr ? *fromRect : FloatRect::FromSize(from->width, from->height), params);
  }

  Result ConvertSurfaceRect(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                            const FloatRect* toRect, const FloatRect* fromRect,
                            const BlitParams& params) override {
    // Without rectangles, planes of different size don't count as whole and go to the library,
    // unlike whole resources in BltWithFormats.
    const bool isWhole = toRect == nullptr && fromRect == nullptr && to->width == from->width &&
                         to->height == from->height;
    if (!device_.blitsOnCpu || to->format != from->format || (!isWhole && to != from)) {
      return SurfaceBlitter::ConvertSurfaceRect(device, to, from, toRect, fromRect, params);
    }
    if (IsDue(device_.failBlit) || device_.isLost) return kResultFailed;
    const FloatRect whole = FloatRect::FromSize(to->width, to->height),
                    a = toRect != nullptr ? *toRect : whole,
                    b = fromRect != nullptr ? *fromRect : whole;
    // The loops run over the target's pixels, and each takes the nearest source pixel to the left
    // and above. From 8 columns to 4, x = 1 reads column 1 * 8 / 4 = 2.
    const f32 width = a.right - a.left, height = a.bottom - a.top;
    const u32 bytes = to->bytesPerElement;
    for (f32 y = 0; y < height; ++y) {
      u8* const target = GetRow(*to, a.top + y);
      const u8* const source = GetRow(*from, b.top + y * (b.bottom - b.top) / height);
      // A row that the memory can't give ends the copy as a failure; the rows done before it stay
      // copied.
      if (target == nullptr || source == nullptr) return kResultFailed;
      for (f32 x = 0; x < width; ++x) {
        const u32 column = u32(b.left + x * (b.right - b.left) / width);
        std::memcpy(target + u32(a.left + x) * bytes, source + column * bytes, bytes);
      }
    }
    return kResultOk;
  }

 protected:
  Result BltFallback(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                     const FloatRect& fromRect, const BlitParams&) override {
    // Uses the same countdown as ConvertSurfaceRect, so failBlit counts copies of resources and of
    // planes together.
    if (IsDue(device_.failBlit) || device_.isLost) return kResultFailed;
    return CopyPicture(device_.memory, static_cast<FakeResource*>(to)->picture, ToHost(toRect),
                       static_cast<FakeResource*>(from)->picture, ToHost(fromRect))
               ? kResultOk
               : kResultFailed;
  }

  // Left to the library's fill by planes, as a host may do.
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
    return kResultNotHandled;
  }

 private:
  // The pitch counts elements, as SetupPlanes stores it. With a pitch of 256 and 4 bytes each, row
  // 2 starts 2 * 256 * 4 = 2048 bytes after row 0. A fraction of a row is cut off.
  u8* GetRow(const SurfaceBase& plane, f32 row) {
    const u64 start = plane.baseAddress + plane.offset;
    return device_.memory.At(start + u64(row) * plane.pitch * plane.bytesPerElement,
                             plane.width * plane.bytesPerElement);
  }

  FakeVideoDevice& device_;
};

}  // namespace

FakeDeviceContext::FakeDeviceContext(FakeVideoDevice& device, EngineKind kind)
    : DeviceContext(kind), device_(device) {}

FakeDeviceContext::~FakeDeviceContext() { device_.memory.Free(space_); }

Result FakeDeviceContext::Begin(u32* id, u32, u32, u32, u32* hostReference) {
  if (device_.isLost) return kResultFailed;
  // One counter serves all contexts of the process, so two devices don't give out the same id. The
  // first one asked for is 1, with 0x201 as its host reference.
  static u32 lastId = 0;
  if (id != nullptr) *id = ++lastId;
  if (hostReference != nullptr) *hostReference = 0x200 + lastId;
  ++openUses;
  return kResultOk;
}

void FakeDeviceContext::End(u32, u32) {
  --openUses;
  Release();
}

Result FakeDeviceContext::ReserveSpace(u32 words, u32) {
  const u32 size = device_.commandSpaceWords;
  if (device_.commandSpaceIsFull || device_.isLost || words > size) return kResultFailed;
  // The block is kept from frame to frame and replaced only when a test has changed
  // commandSpaceWords. The size starts at 0, so the first reservation allocates.
  if (spaceWords_ != size) {
    device_.memory.Free(space_);
    space_ = device_.memory.Allocate(u64(size) * sizeof(u32));
    spaceWords_ = size;
  }

  // Committed words have run, so every frame may start at the front.
  bufferStart = device_.memory.At(space_, u64(size) * sizeof(u32));
  cpuPointer = reinterpret_cast<u32*>(bufferStart);
  gpuAddress = space_;
  // A caller that asks for 100 words gets a capacity of 100 with givesOnlyWhatIsAsked, else the
  // whole block of 65536 by default. The smaller one shows whether it writes more than it
  // reserved.
  capacityWords = device_.givesOnlyWhatIsAsked ? words : size;
  writeIndex = committedWords = 0;
  return kResultOk;
}

Result FakeDeviceContext::Commit() {
  // Needs a reservation, and all commits since then share its capacity: with 100 words, 60
  // committed and 50 new ones fail. Nothing is recorded then, and the patches stay where they are.
  if (cpuPointer == nullptr || committedWords + writeIndex > capacityWords) return kResultFailed;
  Submission submission;
  submission.engineKind = kind;
  submission.words.assign(cpuPointer, cpuPointer + writeIndex);
  // The swap also empties patches_, so the next commit starts with none.
  submission.patches.swap(patches_);
  // Allocations count as unsent from here until ResetSpace, which is what DestroyResource asks
  // about.
  for (const RecordedPatch& patch : submission.patches) {
    unsent_.push_back(patch.allocation);
    if (patch.allocation == nullptr || patch.word == 0 /*a marker*/) continue;
    // Positions count from the start of this submission, because writeIndex returns to 0 with each
    // commit. A patch that came at 10 with word 2 must find its address in words[12].
    FakeGpu::CheckPatch(submission.words, u64(patch.position) + patch.word, patch.value);
    // Entries from AddPatchLocation have no high half and leave its type at 0.
    if (patch.highType == 0) continue;
    FakeGpu::CheckPatch(submission.words, u64(patch.position) + patch.highWord, patch.highValue);
  }
  // This must come before the move below, which empties the words. committedWords still tells how
  // many came earlier in the same space. A lost device runs nothing, but the submission is
  // recorded and the commit succeeds.
  if (!device_.isLost) device_.gpu.Run(kind, submission.words, committedWords);
  device_.submissions.push_back(std::move(submission));
  committedWords += writeIndex;
  writeIndex = 0;
  return kResultOk;
}

// Ends the life of a reservation: Commit fails until ReserveSpace comes again. The block itself
// stays for that call. Uses that were committed now count as sent, and patches without a commit
// are dropped.
void FakeDeviceContext::ResetSpace() {
  bufferStart = nullptr;
  cpuPointer = nullptr;
  writeIndex = committedWords = capacityWords = 0;
  patches_.clear();
  unsent_.clear();
}

bool FakeDeviceContext::HasUnsentUse(const AllocationHandles* handles) const {
  return std::ranges::find(unsent_, handles) != unsent_.end();
}

void FakeDeviceContext::FlushEntries() {
  // Mask and entries are taken and the mask cleared under one lock, so that no entry set in
  // between gets lost.
  const ScopedLock lock(stateMutex);
  flushedMask = pendingMask;
  flushedEntries.clear();
  // Values come in the order of their index, and flushedMask tells which they are: with a mask of
  // 5, the list holds entries 0 and 2.
  for (u32 i = 0; i < std::size(entries); ++i) {
    if ((pendingMask >> i & 1) != 0) flushedEntries.push_back(entries[i]);
  }
  pendingMask = 0;
}

void FakeDeviceContext::AddPatchLocation(const AllocationHandles* allocation, u32 value, u32 type,
                                         u32 word, u32 extra) {
  // writeIndex is the place of the next word, so the call must come before the words it speaks of
  // are written. The zeros mark an entry without a high half.
  patches_.push_back({allocation, writeIndex, value, type, word, 0, 0, 0, extra});
}

void FakeDeviceContext::AddPatchLocationPair(const AllocationHandles* allocation, u32 lowValue,
                                             u32 lowType, u32 lowWord, u32 highValue, u32 highType,
                                             u32 highWord, u32 extra) {
  patches_.push_back(
      {allocation, writeIndex, lowValue, lowType, lowWord, highValue, highType, highWord, extra});
}

void FakeDeviceContext::AddFixedPatchPair(u32 value) {
  // It names no allocation, so Commit records the pair but looks for no address in the words.
  AddPatchLocationPair(nullptr, value, 222, 0, 0, 149, 0, 0);
}

Result FakeDeviceContext::QueryEngineInfo(u32* a, u32* b) {
  *a = engineInfo[0];
  *b = engineInfo[1];
  return kResultOk;
}

u32 FakeDeviceContext::Escape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out) {
  return device_.SendEscape(code, inBytes, in, outBytes, out, 2);
}

void FakeDeviceContext::WaitToRead(VideoResource* resource) {
  AddFence(FenceEvent::kWaitToRead, resource);
}

void FakeDeviceContext::NoteRead(VideoResource* resource) { AddFence(FenceEvent::kRead, resource); }

void FakeDeviceContext::WaitToWrite(VideoResource* resource) {
  AddFence(FenceEvent::kWaitToWrite, resource);
}

void FakeDeviceContext::NoteWritten(VideoResource* resource) {
  AddFence(FenceEvent::kWritten, resource);
}

void FakeDeviceContext::AddFence(FenceEvent::Kind kind, VideoResource* resource) {
  if (resource == nullptr) return;
  // The count puts the event between submissions: 3 means after the third and before the fourth.
  device_.fences.push_back({kind, resource, u32(device_.submissions.size())});
}

bool FakeDeviceContext::IsContextIntact() { return !device_.isLost; }

FakeResource::FakeResource(FakeVideoDevice& device, u32 width, u32 height, ResourceFormat format,
                           const ResourceCreateDesc& desc)
    : desc(desc), device_(device) {
  const FormatLayout layout = GetLayout(format);
  // An element of packed YUV holds two pixels, so a width of 1920 asks for 960 columns. The next
  // line gives the picture its width in pixels back.
  picture = HostPicture(layout.kind, IsPackedYuv(format) ? width / 2 : width, height);
  picture.width = width;
  picture.Allocate(device_.memory);

  // Handles are unique in the process, not just on one device; the first is 0x1001.
  static u32 lastHandle = 0x1000;
  handle_ = ++lastHandle;
  this->width = width;
  this->height = height;
  this->format = format;
  constexpr u32 kInvisibleHeap = 6;
  cpuLockable = desc.heapType != kInvisibleHeap;
  protectedContent = (desc.flags & 0x4000) != 0;
  ++device_.liveResources;
}

FakeResource::~FakeResource() {
  device_.memory.Free(picture.gpuAddress);
  --device_.liveResources;
}

// Describes the same memory as a frame and as its fields. A field has every second row: from 1080
// rows with a pitch of 2048 it gets 540 rows with a pitch of 4096.
Result FakeResource::SetupPlanes(VideoDevice*) {
  const FormatLayout layout = GetLayout(format);
  for (u32 view = kFrame; view <= kBottomField; ++view) {
    const u32 fields = view == kFrame ? 1 : 2;
    for (u32 i = 0; i < picture.planeCount; ++i) {
      auto& plane = planeSets[view].planes[i];
      // Planes are made once and filled in again on a later call, so pointers to them stay good.
      if (plane == nullptr) plane = Make<FamilySurface>(*device_.shell->gpu);
      if (plane == nullptr) return kResultFailed;
      const HostPicture::Plane& part = picture.planes[i];
      plane->width = part.width;
      plane->height = plane->allocatedHeight = part.height / fields;
      plane->bytesPerElement = part.elementBytes;
      // The picture counts its pitch in bytes, the plane in elements: 1024 bytes of 4-byte
      // elements make 256, or 512 in a field.
      plane->pitch = part.pitch / part.elementBytes * fields;
      plane->format = layout.planes[i];
      // Only the format of the planes says tiled here; the picture has the same kind as linear
      // NV12.
      if (format == ResourceFormat::NV12Tiled || format == ResourceFormat::NV12Stacked) {
        const GpuFamilyCaps& caps = *device_.shell->familyCaps;
        plane->format = i == 0 ? caps.GetLumaTileFormat() : caps.GetChromaTileFormat();
      } else {
        plane->tileModeIndex = plane->swizzleMode = 0;
      }
      plane->baseAddress = picture.gpuAddress;
      // The bottom field starts one row later than the frame and the top field.
      plane->offset = part.offset + (view == kBottomField ? part.pitch : 0);
      plane->allocation = this;
      plane->ownerView = &planeSets[view];
      plane->fieldKind = PlaneSetKind(view);
    }
  }
  planesReady = true;
  return kResultOk;
}

Result FakeResource::Lock(VideoDevice* device, u32 flags) {
  // Locks don't nest: a second one fails until Unlock.
  if (IsDue(device_.failLock) || device_.isLost || !cpuLockable || locked) return kResultFailed;
  CommandWriter* writer = device_.GetWriter(kEngineMain);
  // Ends the frame of the main writer before the CPU gets its addresses, unless the caller
  // declines. This happens even when the lock then answers that it is busy.
  if ((flags & kLockNoFlush) == 0 && writer != nullptr) writer->FinishFrame(device);
  if (device_.locksAreBusy && (flags & kLockNoWait) != 0) return kResultBusy;

  u8* host = device_.memory.At(picture.gpuAddress, picture.GetBytes());
  if (host == nullptr) return kResultFailed;
  // Each view has planes of its own, so all of them need an address, at their own offset. Unlock
  // takes back the same set.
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

FakeVideoDevice::FakeVideoDevice(GpuVariant variant)
    : FakeHost(variant), VideoDevice(&ownShell), variant(variant) {
  // The family's capabilities are made from the settings, the platform and the GPU, so these come
  // first. The writer comes last, as it gets the finished device for its buffer list.
  shell->settings = std::make_unique<DriverSettings>();
  shell->settings->ReadSettings(kAdapterRegistryPath);
  shell->platform = std::make_unique<PlatformInfo>();
  shell->platform->adapter = DescribeAdapter(variant);
  shell->gpu = &GetGpu(variant);
  shell->tweaks = std::make_unique<TweakMemory>();
  shell->familyCaps = Make<GpuFamilyCaps>(GetGpu(variant), *shell->settings, *shell->platform);

  resourceManager = std::make_unique<FakeResourceManager>(*this);
  surfaceBlitter = std::make_unique<FakeBlitter>(*this);
  surfaceLayout = Make<SurfaceLayout>(*shell->gpu);
  AddWriter(kEngineMain);
}

// The resource manager and the writers count and free on this device, so they go before it does.
FakeVideoDevice::~FakeVideoDevice() {
  // What the blitter and the writers hold goes back while the resource manager still exists.
  surfaceBlitter->ReleaseResources(this);
  surfaceBlitter.reset();
  for (auto& writer : writers) {
    if (writer != nullptr) writer->ReleaseBufferList(this);
    writer.reset();
  }
  resourceManager.reset();
}

void FakeVideoDevice::SetSetting(SettingId id, u32 value) { shell->settings->values[id] = value; }

CommandWriter* FakeVideoDevice::AddWriter(EngineKind kind) {
  writers[kind] = std::make_unique<CommandWriter>(GetGpu(variant), CreateContext(kind));
  writers[kind]->CreateBufferList(this);
  return writers[kind].get();
}

u8* FakeVideoDevice::GetPixels(VideoResource* resource, u32 plane) {
  const HostPicture& picture = static_cast<FakeResource*>(resource)->picture;
  // The plane must be one that the picture has: 0 or 1 for NV12.
  return memory.At(picture.gpuAddress, picture.GetBytes()) + picture.planes[plane].offset;
}

u32 FakeVideoDevice::SendEscape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out,
                                u32) {
  // A lost device answers 1 without asking the driver, and `out` stays as it was.
  return isLost ? 1 : driver.Call(code, inBytes, in, outBytes, out);
}

std::unique_ptr<DeviceContext> FakeVideoDevice::CreateContext(EngineKind kind) {
  return std::make_unique<FakeDeviceContext>(*this, kind);
}

}  // namespace roz
