#pragma once

#include "encode/xep/pipeline/encode_stage.h"

namespace roz {

class XepGenerationFactory;

// Base of the stages that give the firmware one of the default tables, which come with the driver
// in a file.
class DefaultTableStage : public EncodeStage {
 public:
  explicit DefaultTableStage(XepGenerationFactory& generation) : generation_(generation) {}
  ~DefaultTableStage() override;

  void Release(VideoDevice* device) override;

 protected:
  // Once for a stage.
  Result LoadDefaultTableFile(VideoDevice* device, u32 tableId);

  XepGenerationFactory& generation_;
  VideoResource* table_ = nullptr;  // null: none is loaded
  u32 tableSize_ = 0;               // bytes
};

}  // namespace roz
