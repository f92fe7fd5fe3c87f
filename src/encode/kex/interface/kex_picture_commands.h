#pragma once

#include <memory>

#include "encode/kex/interface/kex_command.h"

namespace roz {

// Submits a picture with its parameters and whatever else the application lists.
EncodeStatus EncodeKexPicture(const KexCommandCall& call);

// Hands finished outputs to the application.
class KexOutputReader {
 public:
  // The next one as the session describes it; with number 0 there is none.
  EncodeStatus Query(const KexCommandCall& call, bool wait);

  // Several, each as a record of the application's. It may want a copy of the data, too.
  EncodeStatus Retrieve(const KexCommandCall& call);
  EncodeStatus RetrieveDisplay(const KexCommandCall& call);

 private:
  using Outputs = std::span<const KexOutputDescriptor>;

  EncodeStatus Collect(const KexCommandCall& call, u32 limit, bool wait, Outputs* out);
  void CopyOutputs(u32 chainAddress, u32 requestedCount, Outputs outputs);
  void ScrambleCopy(u8* data, u32 size);

  std::unique_ptr<KexOutputDescriptor[]> outputs_;
  u32 capacity_ = 0;

  // Whoever reads the copies runs the same sequence, from the interface's creation on.
  static constexpr u32 kScrambleSeed = 0x5A3C96E1, kScrambleStep = 0x9E3779B9;
  u32 scrambleKey_ = kScrambleSeed;
};

}  // namespace roz
