#include "vp/enhance/common/shader_pass.h"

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
  if (isWritten_ && std::ranges::equal(words, words_)) return kResultOk;
  isWritten_ = false;
  const Result created = surface_.Ensure(device, kBlockWords, 1, ResourceFormat::XRGB8888,
                                         {.heapType = kHeapPreferLocal, .accessKind = 2});
  if (created != kResultOk) return created;
  u32 block[kBlockWords] = {};
  for (const ConstantWord& word : words) block[word.offset / sizeof(u32)] = word.bits;
  const Result result = WriteBuffer(device, surface_.Get(), kLockRewrite, block, sizeof(block));
  words_.assign(words.begin(), words.end());
  isWritten_ = result == kResultOk;
  return result;
}

void ConstantBlock::Release() {
  surface_.Release();
  isWritten_ = false;
}

Result ShaderPass::SetThreads(VideoDevice* device, u32 width, u32 height, u32 dimensions) {
  const u32 groupWidth = row_.threads[0], groupHeight = row_.threads[1];
  return SetGroups(device, DivideUp(width, groupWidth), DivideUp(height, groupHeight), groupWidth,
                   groupHeight, dimensions);
}

Result ShaderPass::SetGroups(VideoDevice* device, u32 across, u32 down, u32 groupWidth,
                             u32 groupHeight, u32 dimensions) {
  groupsX_ = across;
  groupsY_ = down;
  const ConstantWord words[] = {{0, groupsX_ * groupWidth},
                                {4, groupsY_ * groupHeight},
                                {8, u32(row_.fixedGroups[2])},
                                {12, dimensions},
                                {16, groupWidth},
                                {20, groupHeight},
                                {24, 1u},
                                {32, groupsX_},
                                {36, groupsY_},
                                {40, u32(row_.fixedGroups[2])},
                                {84, 0.5f},
                                {88, 1.0f},
                                {92, 2.0f}};
  return threads_.Write(device, {words, std::size(words) - (hasFractions_ ? 0 : 3)});
}

Result ShaderPass::Run(VideoDevice* device, std::initializer_list<SurfaceBase*> surfaces,
                       bool alternative) {
  constexpr size_t kMostSurfaces = 12;
  SurfaceBase* all[kMostSurfaces + 2];
  if (surfaces.size() > kMostSurfaces) return kResultFailed;
  SurfaceBase** next = all;
  const auto addConstants = [&] {
    *next++ = threads_.GetPlane();
    *next++ = constants_.GetPlane();
  };
  const bool hasConstantsFirst = row_.constants[0] == 0;
  if (hasConstantsFirst) addConstants();
  next = std::ranges::copy(surfaces, next).out;
  if (!hasConstantsFirst) addConstants();
  return RunShaderDispatch(device, row_, {all, next}, groupsX_, groupsY_, alternative);
}

void ShaderPass::Release() {
  threads_.Release();
  constants_.Release();
}

}  // namespace roz
