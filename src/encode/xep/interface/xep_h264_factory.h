/*
 * Plugs H.264 into the shared session code: the handle overrides the hooks of XepSessionHandle,
 * and the factory hands its interface description to PropertyEncodeFactory.
 */
#pragma once

#include "encode/xep/interface/xep_pipeline.h"
#include "encode/xep/session/xep_h264_session.h"

namespace roz {

class XepH264SessionHandle : public XepSessionHandle {
 public:
  // The base is constructed before session_ and parameters_, so what it gets here must not depend
  // on them; a static member doesn't.
  XepH264SessionHandle() : XepSessionHandle(kCodec) {}
  u32 WriteHeader(PropertyCommand which, ByteSink& sink) override;

 private:
  static const Codec kCodec;

  XepCodecSession& GetSession() override { return session_; }
  Result Initialize(const XepEncodeOptions& options) override;
  Stream TakeParameters() override;
  Result SelectTables(VideoDevice* device, XepTableStage& stage) override;
  Result MakeStages(VideoDevice* device) override;
  void DescribeOutput(const XepFeedbackRecord& record, u32* words) const override;

  XepH264Session session_;
  H264HeaderParameters parameters_;  // of the running stream
};

// H.264 on the newer encoders.
class XepH264Factory : public PropertyEncodeFactory {
 public:
  XepH264Factory();
};

}  // namespace roz
