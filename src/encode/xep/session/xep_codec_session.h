#pragma once

#include <cstring>

#include "encode/pipeline/encode_resource_list.h"
#include "encode/pipeline/encode_stage.h"
#include "encode/xep/property/xep_session.h"

namespace roz {

// An H.264 or HEVC session: its settings, and the first stage of its encoder, which puts into each
// request what has changed since the one before.
class XepCodecSession : public XepSession, public EncodeStage {
 public:
  using XepSession::XepSession;

  void ReleasePropertyTable(VideoDevice* device) override;

  // The firmware's own choice of all that the encode configuration would say: 0 to 2. It holds
  // until one of these properties changes.
  void SetPreset(u32 preset);

  // A part of the stream's VUI, in the words of the interface; without data it goes. False: there
  // is no such part.
  virtual bool SetVuiPart(u32 kind, const void* data) = 0;

  // From CloseConfiguration to Release the session runs, and static properties stay as they are.
  void CloseConfiguration(XepGenerationFactory& generation);
  void SetNext(EncodeStage* next) override;
  void Release(VideoDevice* device) override;

 protected:
  // A part begins with whether it is there; the data is all that follows.
  template <typename Part>
  static bool SetPart(Part& part, const void* data) {
    part.isPresent = data != nullptr;
    if (data != nullptr) std::memcpy(reinterpret_cast<u32*>(&part) + 1, data, sizeof(part) - 4);
    return true;
  }

  u32 preset_ = 1;
  EncodeResourceList inputs_;
  XepGenerationFactory* generation_ = nullptr;
};

}  // namespace roz
