#include "encode/xep/session/xep_codec_session.h"

#include "core/log/trace_logger.h"
#include "encode/pipeline/picture_request.h"

namespace roz {

namespace {

// Bits of packagesKnown, as far as they concern both codecs.
enum SessionPackage : u32 { kDetailsKnown = 0x10, kPresetKnown = 0x40 };

constexpr u32 kBlocksOfHeaderParameters = 0x7FF;  // the later stages have them from the start

}  // namespace

void XepCodecSession::ReleasePropertyTable(VideoDevice* device) {
  inputs_.ReleaseAll(device);
  XepSession::ReleasePropertyTable(device);
}

void XepCodecSession::SetPreset(u32 preset) {
  preset_ = preset;
  packagesKnown |= kDetailsKnown;
  packagesKnown &= ~kPresetKnown;
}

void XepCodecSession::CloseConfiguration(XepGenerationFactory& generation) {
  if (!configurationOpen) ROZ_LOG(kLogXepEncode);
  generation_ = &generation;
  configurationOpen = false;
}

void XepCodecSession::SetNext(EncodeStage* next) {
  EncodeStage::SetNext(next);
  blocksKnown |= kBlocksOfHeaderParameters;
}

void XepCodecSession::Release(VideoDevice* device) {
  EncodeStage::Release(device);
  generation_ = nullptr;
  configurationOpen = true;
  packagesKnown = kDetailsKnown;
  blocksKnown = 0;
  blocksCached &= ~kBlockPictureControl;  // it names an entry that went back
}

}  // namespace roz
