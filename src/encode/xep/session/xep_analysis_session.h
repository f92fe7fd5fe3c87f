#pragma once

#include "encode/xep/firmware/xep_unified_firmware_interface.h"
#include "encode/xep/property/xep_session.h"

namespace roz {

// What a picture of the third type of session consists of.
struct XepAnalysisParameterRecord {
  u32 codedWidth = 0, codedHeight = 0;  // multiples of 64 and 16
  u32 pitch = 0;                        // bytes
  u32 outputKinds = 0;
  u32 granularity = 0;  // 1 to 4

  XepCodec codec = {};
  VideoResource *inputPicture = nullptr, *secondPicture = nullptr;
  VideoResource* outputBuffer = nullptr;
  u32 qp = 0;
};

// The settings of a session that runs the first steps of an encoder. It tells the firmware what has
// changed since the picture before.
class XepAnalysisSession : public XepSession {
 public:
  XepAnalysisSession();

  Result Initialize();
  void ApplyProperties(XepAnalysisParameterRecord* record);
  Result ProcessPicture(VideoDevice* device, XepUnifiedFirmwareInterface& packages);

  void SelectPreset();  // the firmware's choice of the encode configuration; there is only one

  // It runs, and static properties stay as they are, until Release.
  void CloseConfiguration() { configurationOpen = false; }
  void Release();

 private:
  XepAnalysisSessionInitRecord ReadSessionInit();
  XepAnalysisConfigRecord ReadEncodeConfig();
};

}  // namespace roz
