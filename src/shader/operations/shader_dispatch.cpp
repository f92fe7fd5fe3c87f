/*
 * Runs one compute operation, either from a filled ShaderDispatch or from a constant
 * ShaderDispatchRow with a list of surfaces. The row form turns places into surfaces, counts
 * elements and chooses the thread groups, then hands over to the other form. That one checks the
 * surfaces, takes the lock, begins the operation, binds, dispatches and at last syncs what was
 * written. A failure of BeginOperation ends the call before anything is bound.
 */
#include "shader/operations/shader_dispatch.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/commands/command_writer.h"
#include "shader/engine/device_lock.h"
#include "shader/engine/shader_engine.h"
#include "shader/operations/shader_draw.h"

namespace roz {

namespace {

// Stands in the program's record for a buffer that has no slot; RunShaderDispatch then gives up.
constexpr u32 kNoBufferSlot = 0xFFFFFFFF;

// Empty lists pass, as an operation may do without a kind of binding. A null surface doesn't,
// because the binding loops call its methods unchecked.
bool IsComplete(const ShaderDispatch& dispatch) {
  const auto isThere = [](const auto& binding) { return binding.surface != nullptr; };
  return std::ranges::all_of(dispatch.textures, isThere) &&
         std::ranges::all_of(dispatch.buffers, isThere) &&
         std::ranges::all_of(dispatch.targets, isThere) &&
         std::ranges::find(dispatch.constants, nullptr) == dispatch.constants.end();
}

u32 CountElements(const ShaderDispatchRow::Buffer& buffer, const SurfaceBase& surface) {
  // The pitch is in elements of the buffer's format, which may differ from the surface's own; the
  // height is in rows.
  const u32 height = surface.height, pitch = surface.GetPitchInFormat(buffer.format);
  switch (buffer.count) {
    case CountRule::PitchHeight:
      return pitch * height;
    case CountRule::WidthHeight:
      return surface.GetWidthInFormat(buffer.format) * height;
    case CountRule::Fixed:
      return buffer.fixedCount;
    case CountRule::PitchHeightAndHalf:
      // A height of 1080 counts as 1620 rows. The half rounds down, so 5 counts as 7.
      return pitch * (height + height / 2);
    case CountRule::Bytes16:
      // 1920 bytes by 1080 rows make 129,600 elements of 16 bytes.
      return surface.GetWidthInFormat(SurfaceFormat::R8) * height / 16;
  }
  // Reached only by a value that is none of the enumerators.
  return 0;
}

// `groups` comes in with the caller's counts, and a rule overwrites only those that it fixes. The
// third count isn't touched here, as the row has already given it.
void ChooseGroups(const ShaderDispatchRow& row, const ShaderDispatch& dispatch, u32 groups[2]) {
  constexpr u32 kBlock = 32;
  switch (row.groups) {
    case GroupRule::Caller:
      break;
    case GroupRule::One:
      groups[0] = groups[1] = 1;
      break;
    case GroupRule::Row:
      groups[1] = 1;
      break;
    case GroupRule::Column:
      groups[0] = 1;
      break;
    case GroupRule::Fixed:
      std::copy_n(row.fixedGroups, 2, groups);
      break;
    case GroupRule::Texture0: {
      // A row with this rule must have a texture, since the list isn't checked here. 7680 bytes by
      // 1080 rows give 240 by 33 groups: the division rounds down.
      const SurfaceBase& picture = *dispatch.textures[0].surface;
      groups[0] = picture.GetWidthInFormat(SurfaceFormat::R8) / kBlock;
      groups[1] = picture.height / kBlock;
      break;
    }
  }
}

}  // namespace

Result RunShaderDispatch(VideoDevice* device, const ShaderDispatch& dispatch) {
  if (device == nullptr || device->shaderEngine == nullptr || !IsComplete(dispatch)) {
    ROZ_LOG(kLogShaderState);
    return kResultFailed;
  }
  // Held until the function returns, by whichever way, so that binding, dispatch and syncs stay
  // together.
  const DeviceLock lock(device);
  ShaderEngine& engine = *device->shaderEngine;
  const Result result = engine.BeginOperation(device, dispatch.operation);
  if (result != kResultOk) return result;

  if (dispatch.localBytes != 0) engine.SetRecordParameter(dispatch.operation, dispatch.localBytes);
  if (dispatch.jobTag != kTagNone) {
    device->GetWriter(kEngineMain)->SetJobTagBit(dispatch.jobTag);
  }
  u32 slot = 0;
  for (SurfaceBase* const block : dispatch.constants) {
    // The size is that of one row in bytes: a ConstantBlock of 1024 words binds 4096.
    block->BindRawBuffer(device, block->GetWidthInFormat(SurfaceFormat::R8), 0, slot++);
  }
  slot = 0;
  for (const TextureInput& input : dispatch.textures) {
    input.surface->BindTexture(device, slot++, input.view);
  }
  for (const BufferBinding& buffer : dispatch.buffers) {
    const u32 place = engine.GetRecordValue(dispatch.operation, buffer.valueIndex);
    // Constants and textures are bound by now, but without a dispatch nothing gets written.
    if (place == kNoBufferSlot) {
      ROZ_LOG(kLogShaderState);
      return kResultFailed;
    }
    buffer.surface->BindTypedBuffer(device, place, buffer.elementBytes, buffer.count);
  }
  slot = 0;
  for (const ColorTarget& target : dispatch.targets) {
    target.surface->BindColorTarget(device, slot++, target.format, target.numberFormat,
                                    target.swap);
  }
  engine.Dispatch(device, dispatch.groups[0], dispatch.groups[1], dispatch.groups[2],
                  dispatch.threads[0], dispatch.threads[1]);

  // Targets count as written without a flag; buffers are synced below only if they are marked so.
  for (const ColorTarget& target : dispatch.targets) target.surface->SyncSurface(device);
  // A surface may stand at several slots.
  for (auto buffer = dispatch.buffers.begin(); buffer != dispatch.buffers.end(); ++buffer) {
    // Read-only bindings don't count as earlier ones: if A is read, then written, then written
    // again, the second binding syncs it and the third doesn't.
    const auto isSame = [&](const BufferBinding& earlier) {
      return earlier.written && earlier.surface == buffer->surface;
    };
    if (buffer->written && std::none_of(dispatch.buffers.begin(), buffer, isSame)) {
      buffer->surface->SyncSurface(device);
    }
  }
  return kResultOk;
}

Result RunShaderDispatch(VideoDevice* device, const ShaderDispatchRow& row,
                         std::span<SurfaceBase* const> surfaces, u32 groupsX, u32 groupsY,
                         bool alternative) {
  constexpr size_t kBlocks = 2;
  bool isComplete = surfaces.size() >= kBlocks;
  // Stays at 0 for a list that is too short, so the subtraction can't wrap around, and the copy
  // from subspan below still fits its array.
  const size_t places = isComplete ? surfaces.size() - kBlocks : 0;
  const auto getSurface = [&](u8 place) {
    SurfaceBase* const surface = place < places ? surfaces[place] : nullptr;
    // Once false it stays false, so the loops below can run on and a single check after them is
    // enough.
    isComplete &= surface != nullptr;
    return surface;
  };

  constexpr u8 kNone = 0xFF;
  SurfaceBase* constants[kBlocks + 1];
  TextureInput textures[std::size(row.textures)];
  BufferBinding buffers[std::size(row.buffers)];
  u32 constantCount = 0, textureCount = 0, bufferCount = 0;
  for (SurfaceBase* const block : surfaces.subspan(places)) constants[constantCount++] = block;
  // Comes behind the two blocks from the end of the list, so it takes slot 2.
  if (row.moreConstants != kNone) constants[constantCount++] = getSurface(row.moreConstants);
  for (const auto& texture : row.textures) {
    // An unused entry takes no slot: places 3, none and 5 land in slots 0 and 1.
    if (texture.place == kNone) continue;
    textures[textureCount++] = {getSurface(texture.place),
                                {.format = texture.format,
                                 .addressMode = texture.addressMode,
                                 .filter = texture.filter,
                                 .numericClass = kClassInteger}};
  }
  for (const auto& buffer : row.buffers) {
    if (buffer.place == kNone) continue;
    SurfaceBase* const surface = getSurface(buffer.place);
    // A missing surface gets a count of 0 only to get past the null pointer; the check below then
    // ends the call.
    const SurfaceBase* const sized =
        buffer.sizePlace != kNone ? getSurface(buffer.sizePlace) : surface;
    buffers[bufferCount++] = {surface, buffer.valueIndex, buffer.written, buffer.elementBytes,
                              sized != nullptr ? CountElements(buffer, *sized) : 0};
  }
  // Has to come before ChooseGroups, which may read the first texture's surface.
  if (!isComplete) {
    ROZ_LOG(kLogShaderState);
    return kResultFailed;
  }

  // The spans point into the local arrays above, which last until the inner call has returned.
  ShaderDispatch dispatch = {.operation = alternative ? row.alternative : row.operation,
                             .jobTag = row.jobTag,
                             .constants = {constants, constantCount},
                             .textures = {textures, textureCount},
                             .buffers = {buffers, bufferCount},
                             .groups = {groupsX, groupsY, row.fixedGroups[2]},
                             .threads = {row.threads[0], row.threads[1]}};
  ChooseGroups(row, dispatch, dispatch.groups);
  return RunShaderDispatch(device, dispatch);
}

}  // namespace roz
