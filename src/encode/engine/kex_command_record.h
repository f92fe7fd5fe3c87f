#pragma once

#include <memory>
#include <span>

#include "encode/engine/engine_submission.h"

namespace roz {

// Part of a command for the KEX engine. A command needs one of each kind.
struct KexCommandEntry {
  enum Kind : u32 { kParameters = 1, kOutput = 2, kFirstInput = 3, kSecondInput = 4 };

  u32 kind = 0;
  u32 parameters[3] = {};
  VideoResource* picture = nullptr;
};

// A context on the KEX engine for callers that have commands of their own.
class KexCommandRecord {
 public:
  static Result Create(VideoDevice* device, std::unique_ptr<KexCommandRecord>* out);
  // Closes the context. The record is of no use then, whatever the answer.
  Result Destroy(VideoDevice* device);

  // One command, made of the entries; of each kind the last one counts.
  Result AppendCommands(VideoDevice* device, std::span<const KexCommandEntry> entries);

 private:
  KexCommandRecord() = default;
  Result Register(VideoDevice* device);
  void Unregister(VideoDevice* device);
  u32* BeginCommand(u32 type, u32 words);  // behind its first two words
  Result Submit(VideoDevice* device);

  EngineSubmission submission_;
  CommandWriter* writer_ = nullptr;  // null: commands go nowhere
  u32 pageIndex_ = 0, pageId_ = 0, pageReference_ = 0;
};

}  // namespace roz
