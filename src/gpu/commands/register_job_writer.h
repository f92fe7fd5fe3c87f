#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// One job of the decoder block, as clients of the encode interface describe it.
struct RegisterJob {
  u32 unused;
  u32 words[17];  // 1 to 17
  VideoResource* startTable;
  VideoResource* tables[7];
  VideoResource *output, *input, *secondOutput;
};

// Programs the decoder block's engine by register writes, job by job.
class RegisterJobWriter : public RootObject {
 public:
  static Result Create(VideoDevice* device, std::unique_ptr<RegisterJobWriter>* out);
  ~RegisterJobWriter() override;
  void Close();  // ends the use of the engine; before the destruction

  // All eleven resources must be there.
  Result EmitJob(VideoDevice* device, const RegisterJob& job);

 private:
  struct TableLoad {
    u32 start, b, c, size, d;
  };

  explicit RegisterJobWriter(CommandWriter& writer) : writer_(writer) {}
  void Write(VideoDevice* device, u32 reg, u32 value, u32 byteMask = 0, u32 space = 0);
  void WriteAddress(VideoDevice* device, u32 lowRegister, VideoResource* resource);
  void WriteTableLoad(VideoDevice* device, VideoResource* table, const TableLoad& load);

  CommandWriter& writer_;
  u32 contextId_ = 0, hostReference_ = 0;
  bool isOpen_ = false;
};

}  // namespace roz
