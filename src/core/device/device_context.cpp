#include "core/device/device_context.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

void DeviceContext::Acquire() { ++nesting; }

u32 DeviceContext::Release() { return nesting != 0 ? --nesting : 0; }

Result DeviceContext::Begin(u32*, u32, u32, u32, u32*) { return kResultOk; }

void DeviceContext::End(u32, u32) {}

Result DeviceContext::Reopen(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference) {
  if (kind != kEngineMjpeg && kind != kEngineMjpegNew) ROZ_LOG(kLogDeviceContext);

  const u32 uses = nesting;
  for (u32 i = 0; i < uses; ++i) End(0, 0);
  const Result result = Begin(id, sizeA, sizeB, priority, hostReference);
  for (u32 i = 0; i < uses; ++i) Acquire();
  return result;
}

Result DeviceContext::IsAvailable() { return kResultOk; }

bool DeviceContext::IsContextIntact() { return true; }

void DeviceContext::ReleasePowerTag() {}

u32 DeviceContext::GetFreeWords() { return capacityWords - writeIndex; }

u32 DeviceContext::GetWritePosition() const {
  return u32(reinterpret_cast<u8*>(cpuPointer + writeIndex) - bufferStart) & ~3u;
}

bool DeviceContext::CanCommit() const {
  return cpuPointer != nullptr && writeIndex <= capacityWords &&
         committedWords <= capacityWords - writeIndex;
}

void DeviceContext::NoteCommit() {
  committedWords += writeIndex;
  writeIndex = 0;
}

void DeviceContext::SetEntries(const u32 block[15]) {
  const ScopedLock lock(stateMutex);
  for (u32 i = 0; i < std::size(entries); ++i) {
    const u32 value = block[i + 1];
    if (value == 0 && entries[i] == 0) continue;
    entries[i] = value;
    pendingMask |= 1u << i;
  }
}

void DeviceContext::SetFlagEntry(bool on) {
  u32 block[15] = {};
  block[7] = on ? 1 : 0;
  SetEntries(block);
}

u32 DeviceContext::Escape(u32, u32, const void*, u32, void*) { return 0; }

void DeviceContext::TagJobStart(std::span<const u32>) {}

void DeviceContext::TagJobEnd(u32[18]) {}

void DeviceContext::WaitToRead(VideoResource*) {}

void DeviceContext::NoteRead(VideoResource*) {}

void DeviceContext::WaitToWrite(VideoResource*) {}

void DeviceContext::NoteWritten(VideoResource*) {}

Result DeviceContext::SignalSyncObject() { return kResultNotHandled; }

Result DeviceContext::WaitSyncObject(u32) { return kResultNotHandled; }

Result DeviceContext::GetFenceValue(u32*) { return kResultNotHandled; }

void DeviceContext::EmitStartMarkers(VideoDevice*) {}

void DeviceContext::SetProtectedMode(bool) {}

}  // namespace roz
