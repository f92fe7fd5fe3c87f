/*
 * Keeps the constants and group counts of a compute dispatch from call to call. ConstantBlock puts
 * together a whole block in memory and uploads it only if its words differ from the last
 * successful upload. ShaderPass owns two of them: SetThreads or SetGroups fills the first and
 * stores the group counts, SetConstants fills the second, and Run dispatches with both. The group
 * counts are 0 until one of the first two was called.
 */
#include "shader/operations/shader_pass.h"

#include <algorithm>
#include <cstring>

#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kBlockWords = 1024;

}  // namespace

Result ConstantBlock::Write(VideoDevice* device, std::span<const ConstantWord> words) {
  // Compares in list order, so the same words in another order are uploaded again.
  if (isWritten_ && std::ranges::equal(words, words_)) return kResultOk;
  // Stays false if a step below fails, so the next call writes even when the words are the same.
  isWritten_ = false;
  const Result created = surface_.Ensure(device, kBlockWords, 1, ResourceFormat::XRGB8888,
                                         {.heapType = kHeapPreferLocal, .accessKind = 2});
  if (created != kResultOk) return created;
  u32 block[kBlockWords] = {};
  // Offsets are in bytes and must be below 4096: 84 lands at index 21.
  for (const ConstantWord& word : words) block[word.offset / sizeof(u32)] = word.bits;
  const Result result = WriteBuffer(device, surface_.Get(), kLockRewrite, block, sizeof(block));
  words_.assign(words.begin(), words.end());
  isWritten_ = result == kResultOk;
  return result;
}

Result ConstantBlock::WriteThreads(VideoDevice* device, const ThreadGrid& grid) {
  // The type of a value picks the constructor: 1u is stored as the integer 1, 1.0f as the bits
  // 0x3F800000. The group sizes divide here, so they must not be 0.
  const ConstantWord words[] = {{0, grid.width},
                                {4, grid.height},
                                {8, grid.depth},
                                {12, grid.dimensions},
                                {16, grid.groupWidth},
                                {20, grid.groupHeight},
                                {24, 1u},
                                {32, grid.width / grid.groupWidth},
                                {36, grid.height / grid.groupHeight},
                                {40, grid.depth},
                                {84, 0.5f},
                                {88, 1.0f},
                                {92, 2.0f}};
  // The fractions have to stay last, as they are cut off by count: 10 of 13 words remain.
  return Write(device, {words, std::size(words) - (grid.hasFractions ? 0 : 3)});
}

void ConstantBlock::Release() {
  surface_.Release();
  // Makes the next Write fill the new surface, even with the words that the old one had.
  isWritten_ = false;
}

Result ShaderPass::SetThreads(VideoDevice* device, u32 width, u32 height, u32 dimensions) {
  const u32 groupWidth = row_.threads[0], groupHeight = row_.threads[1];
  // Rounds up to whole groups: 100 by 50 threads in groups of 16 by 4 make 7 by 13 groups, and the
  // program is told 112 by 52.
  return SetGroups(device, DivideUp(width, groupWidth), DivideUp(height, groupHeight), groupWidth,
                   groupHeight, dimensions);
}

Result ShaderPass::SetGroups(VideoDevice* device, u32 across, u32 down, u32 groupWidth,
                             u32 groupHeight, u32 dimensions) {
  return SetGroups(device, across, down,
                   {across * groupWidth, down * groupHeight, groupWidth, groupHeight,
                    row_.fixedGroups[2], dimensions});
}

Result ShaderPass::SetGroups(VideoDevice* device, u32 across, u32 down, ThreadGrid counted) {
  // The pass's own setting replaces whatever the caller's grid says.
  counted.hasFractions = hasFractions_;
  groupsX_ = across;
  groupsY_ = down;
  return threads_.WriteThreads(device, counted);
}

Result ShaderPass::Run(VideoDevice* device, std::initializer_list<SurfaceBase*> surfaces,
                       bool alternative) {
  constexpr size_t kMostSurfaces = 12;
  SurfaceBase* all[kMostSurfaces + 2];
  if (surfaces.size() > kMostSurfaces) return kResultFailed;
  // The thread block follows the caller's surfaces and the constants come last, which gives them
  // slots 0 and 1.
  SurfaceBase** next = std::ranges::copy(surfaces, all).out;
  *next++ = threads_.GetPlane();
  *next++ = constants_.GetPlane();
  return RunShaderDispatch(device, row_, {all, next}, groupsX_, groupsY_, alternative);
}

void ShaderPass::Release() {
  threads_.Release();
  constants_.Release();
}

}  // namespace roz
