#include "encode/engine/engine_submission.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "encode/engine/resource_use.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

void EngineSubmission::Clear() {
  std::fill_n(words_, size_, 0);
  size_ = addressCount_ = resourceCount_ = 0;
}

u32* EngineSubmission::Append(u32 count) {
  if (count > capacity_ - size_) return nullptr;
  u32* const room = words_ + size_;
  size_ += count;
  return room;
}

bool EngineSubmission::Append(std::span<const u32> words) {
  u32* const room = words.size() <= kMaxWords ? Append(u32(words.size())) : nullptr;
  if (room == nullptr) return false;
  std::ranges::copy(words, room);
  return true;
}

bool EngineSubmission::WriteAddress(const SurfaceBase& plane, u32* low, u32* high, u32 offset) {
  const u64 address = plane.GetGpuAddress() + offset;
  *low = u32(address);
  *high = u32(address >> 32);
  if (addressCount_ == kMaxAddresses) return false;
  addresses_[addressCount_++] = {plane.allocation, u32(low - words_), u32(high - words_)};
  return true;
}

bool EngineSubmission::UseResource(VideoResource* resource, bool read) {
  for (ResourceAccessEntry& used : std::span(resources_, resourceCount_)) {
    if (used.resource != resource) continue;
    used.read = used.read && read;
    return true;
  }
  if (resourceCount_ == kMaxResources) return false;
  resources_[resourceCount_++] = {.resource = resource, .arraySlice = 1, .read = read};
  return true;
}

Result EngineSubmission::Submit(VideoDevice* device, CommandWriter& writer) {
  DeviceContext& context = *writer.context;
  writer.Begin(size_, false);
  if (!writer.MakeRoom(device, size_)) {
    writer.Reset();
    return kResultFailed;
  }
  for (u32 i = 0; i < addressCount_; ++i) {
    const Address& address = addresses_[i];
    context.AddPatchLocationPair(address.allocation, words_[address.lowWord], types_.low,
                                 address.lowWord, words_[address.highWord], types_.high,
                                 address.highWord, 0);
  }
  writer.WriteWords(device, words_, size_);

  const ResourceUse use(device, context, {resources_, resourceCount_});
  writer.Flush();
  writer.FinishFrame(device);
  return kResultOk;
}

Result EngineSubmission::SubmitTask(VideoDevice* device, CommandWriter& writer,
                                    const EngineTask& task) {
  Clear();
  if (!Append(task.words)) return kResultFailed;
  for (const EngineAddress& address : task.addresses) {
    const u32 low = address.lowByte / sizeof(u32), high = address.highByte / sizeof(u32);
    if (address.plane == nullptr || low >= task.words.size() || high >= task.words.size() ||
        !WriteAddress(*address.plane, words_ + low, words_ + high)) {
      ROZ_LOG(kLogEncodePath);
      return kResultFailed;
    }
    if (address.use != BufferUse::Own) {
      UseResource(address.resource, address.use == BufferUse::Read);
    }
  }
  return Submit(device, writer);
}

}  // namespace roz
