#pragma once

#include <span>
#include <vector>

#include "platform/types.h"
#include "standin/gpu_memory.h"

namespace roz {

// The GPU's newer encoder block: reads the packages of its sessions and answers every task with a
// record in the feedback ring, pictures also with a few bytes in the output ring. It takes the
// place of an engine:
//
//   XepEncoderBlock block(device.memory);
//   device.gpu.SetHandler(kEngineXep0, std::ref(block));
class XepEncoderBlock {
 public:
  explicit XepEncoderBlock(GpuMemory& memory) : memory_(memory) {}

  void operator()(std::span<const u32> words);

  // What came.
  struct Package {
    u32 id = 0;
    std::vector<u32> payload;
  };
  struct Task {
    u32 id = 0;
    bool isPicture = false;
    std::vector<Package> packages;

    std::vector<u32> GetIds() const;
    const Package* Find(u32 packageId) const;  // the first of them, or null
  };
  std::vector<Task> tasks;
  u32 mistakeCount = 0;  // packages that make no sense

  // It is the older HEVC encoder, whose packets don't name a version. It answers only pictures.
  bool isLegacy = false;

  // Whether tasks are answered at once, or only by AnswerOldest.
  bool answersAtOnce = true;
  void AnswerOldest();

  u32 pictureBytes = 4;  // of output: the task's id, again and again

 private:
  struct Version;
  static const Version kVersions[];

  void ReadPackage(const Package& package);
  u64 ReadRing(const Package& package, u32& size) const;
  void Answer(const Task& task);
  u8* Find(u64 address, u64 bytes) const;

  GpuMemory& memory_;
  const Version* version_ = nullptr;

  u64 feedbackRing_ = 0, outputRing_ = 0;
  u32 recordCount_ = 0, recordSize_ = 0, outputSize_ = 0;
  u32 outputPosition_ = 0;
  size_t answeredCount_ = 0;
};

}  // namespace roz
