#include "encode/xep/session/xep_codec_session.h"

#include "core/log/trace_logger.h"
#include "encode/xep/pipeline/picture_request.h"

namespace roz {
namespace {

// The later stages start with these, and need only changes.
constexpr u32 kBlocksOfHeaderParameters = 0x7FF;

constexpr u32 kBlocksOfRequests = (kBlocksOfHeaderParameters & ~kBlockSequence) | kBlockAuxiliary;

}  // namespace

XepCodecSession::XepCodecSession(const PropertyTable& table) : XepSession(table) {
  packagesKnown = kEncodeConfig;
}

void XepCodecSession::ReleasePropertyTable(VideoDevice* device) {
  inputs_.ReleaseAll(device);
  XepSession::ReleasePropertyTable(device);
}

void XepCodecSession::SetPreset(u32 preset) {
  preset_ = preset;
  packagesKnown |= kEncodeConfig;
  packagesKnown &= ~kPreset;
}

void XepCodecSession::SetNext(EncodeStage* next) {
  EncodeStage::SetNext(next);
  blocksKnown |= kBlocksOfHeaderParameters;
}

// Whatever a later stage refuses never reaches the firmware, and must come again.
Result XepCodecSession::Process(VideoDevice* device, PictureRequest* request) {
  if (configurationOpen) ROZ_LOG(kLogXepEncode);

  // Either the encode configuration holds or a preset.
  u32 told = packagesKnown;
  if (!(told & kEncodeConfig)) told |= kPreset;
  for (const Topic topic : {kPictureSize, kControlWord, kLayers, kSlices, kCodingTools, kLoopFilter,
                            kEncodeConfig, kPreset}) {
    if (told & topic) continue;
    const Result result = WriteTopic(topic, *request->packages);
    if (result != kResultOk) return result;
    told |= topic;
  }

  u32 blocks = kBlocksOfRequests & ~blocksKnown;
  if (request->kind == RequestKind::Picture) blocks |= kBlockPictureControl & ~blocksKnown;
  request->blocks = blocks;
  Result result = FillBlocks(*request);
  if (result == kResultOk) result = EncodeStage::Process(device, request);
  if (result == kResultOk) {
    packagesKnown = told;
    blocksKnown |= blocks;
  }
  return result;
}

void XepCodecSession::Release(VideoDevice* device) {
  EncodeStage::Release(device);
  configurationOpen = true;
  packagesKnown = kEncodeConfig;
  blocksKnown = 0;
}

bool XepCodecSession::TakeInputPicture(VideoResource* picture, EncodeResourceEntry** entry) {
  *entry = picture != nullptr ? inputs_.Get(picture) : nullptr;
  return *entry != nullptr || picture == nullptr;
}

}  // namespace roz
