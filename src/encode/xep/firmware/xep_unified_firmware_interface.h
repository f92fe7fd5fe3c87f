#pragma once

#include "encode/xep/firmware/xep_firmware_interface.h"

namespace roz {

struct XepAnalysisSessionInitRecord {
  u32 codedWidth = 0, codedHeight = 0;  // multiples of 64 and 16
  u32 widthPadding = 0, heightPadding = 0;
  bool amp = false, strongIntraSmoothing = false, constrainedIntraPred = false;
  bool codingToolFlagC = false, codingToolFlagD = false;
};

// The configuration of the session's codec counts.
struct XepAnalysisConfigRecord {
  u32 mode = 0;  // as the application set it
  bool configFlagM = false;
  H264EncodeConfigRecord h264;
  HevcRateControlConfig hevc;
};

// The second picture, and the buffer that gets what the firmware finds.
struct ReferencePairRecord {
  VideoResource* secondPicture = nullptr;
  VideoResource* outputBuffer = nullptr;
  u32 outputKinds = 0, granularity = 0;
};

// Packages of the third type of session, which has the first steps of an encoder run without
// encoding anything. Where it says the same as other sessions, it does so in their packages.
class XepUnifiedFirmwareInterface : public XepFirmwareInterface {
 public:
  using XepFirmwareInterface::XepFirmwareInterface;  // V13 and V14

  Result AppendSessionInfo(VideoResource* workBuffer);
  Result AppendUnifiedTaskHeader();
  Result AppendUnifiedSessionConfig(const XepAnalysisSessionInitRecord& record);
  Result AppendEncodeConfig(const XepAnalysisConfigRecord& record);
  Result AppendOp9(u32 preset);
  Result AppendPackage8(u32 qp);

  // The picture store has room for one picture.
  Result AppendPictureStore(VideoResource* buffer, u32 pitch, u32 chromaOffset);
  Result AppendInputPicture(VideoResource* picture, u32 outputSlotSize);
  Result AppendReferencePair(const ReferencePairRecord& record);
  Result AppendPictureOp();
};

}  // namespace roz
