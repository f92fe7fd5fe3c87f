#pragma once

#include "encode/xep/pipeline/default_table_stage.h"
#include "encode/xep/session/h264_parameters.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class PictureRequest;

// Which of the default tables fits a stream; their meaning is the firmware's.
inline constexpr i32 kNoDefaultTable = 0;         // it needs none
inline constexpr i32 kUnsupportedTableMode = -1;  // HEVC only
i32 H264TableIdFromParameters(const H264SequenceBlock& sequence);
i32 HevcTableIdFromParameters(const HevcSequenceBlock& sequence);

// Gives the firmware the default table that fits the stream: its address with every request, how
// to use it with the first.
class XepTableStage : public DefaultTableStage {
 public:
  using DefaultTableStage::DefaultTableStage;

  // Once, before the first request. kResultNotHandled: there is no table for such a stream.
  Result SelectDefaultTables(VideoDevice* device, const H264SequenceBlock& sequence);
  Result SelectDefaultTables(VideoDevice* device, const HevcSequenceBlock& sequence);

  Result Process(VideoDevice* device, PictureRequest* request) override;

 private:
  Result Load(VideoDevice* device, i32 tableId);

  TableConfig config_;
  TableParams params_;
  bool isConfigured_ = false;
};

}  // namespace roz
