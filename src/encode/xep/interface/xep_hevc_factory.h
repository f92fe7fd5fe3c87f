#pragma once

#include "encode/xep/interface/xep_pipeline.h"
#include "encode/xep/session/xep_hevc_session.h"

namespace roz {

class XepHevcSessionHandle : public XepSessionHandle {
 public:
  XepHevcSessionHandle() : XepSessionHandle(kCodec) {}
  u32 WriteHeader(PropertyCommand which, ByteSink& sink) override;
  EncodeStatus SetSideBlock(u32 kind, const void* data, u32 mode) override;

 private:
  static const Codec kCodec;

  XepCodecSession& GetSession() override { return session_; }
  Result Initialize(const XepEncodeOptions& options) override;
  Stream TakeParameters() override;
  Result SelectTables(VideoDevice* device, XepTableStage& stage) override;
  Result MakeStages(VideoDevice* device) override;
  void DescribeOutput(const XepFeedbackRecord& record, u32* words) const override;

  XepHevcSession session_;
  HevcHeaderParameters parameters_;  // of the running stream
  bool transformSkip_ = false;       // the device's encoder has it
};

// HEVC on the newer encoders.
class XepHevcFactory : public PropertyEncodeFactory {
 public:
  XepHevcFactory();
};

}  // namespace roz
