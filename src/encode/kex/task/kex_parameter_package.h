#pragma once

#include <span>

#include "encode/kex/task/kex_firmware_base.h"
#include "encode/kex/task/kex_package_set.h"

namespace roz {

// Where the firmware leaves what it made of the tasks of a queue.
struct KexOutputMemory {
  u8* records = nullptr;  // one for each task
  u32 recordBytes = 0;
  u8* rings = nullptr;  // one or two bitstream rings
  u32 ringBytes = 0;    // of each
  // For each ring, room for an output that begins at its end and goes on at its start.
  u8* staging[2] = {};
  u32 stagingBytes = 0;
};

// A task of a queue, and afterwards what came of it.
class KexParameterPackage : public KexPackageSet {
 public:
  KexParameterPackage(KexTaskKind kind, KexPackageWriter* writer, const KexOutputMemory* memory,
                      u32 index);

  std::span<const u8> GetRecord() const { return {record_, memory_->recordBytes}; }
  bool IsUnfinished() const { return ReadRecord().status == kKexUnfinished; }
  bool HasOutput() const { return ReadRecord().hasOutput != 0; }
  u32 GetOutputBytes() const;  // in the ring

  // Fails when there is no output or its picture type is unknown. An unfinished task has a status
  // only, and so has one whose record can't be true.
  Result GetFeedback(KexOutputDescriptor* out);

 private:
  KexFeedbackRecord ReadRecord() const;  // the firmware may write it at any time
  u8* Locate(u32 start, u32 bytes) const;
  bool ReadOutput(const KexFeedbackRecord& record, KexOutputDescriptor* out);

  const KexOutputMemory* const memory_;
  u8* const record_;

  // Padding is taken out of the ring itself, so once only.
  u32 trimmedTaskId_ = 0, trimmedBytes_ = 0;
};

}  // namespace roz
