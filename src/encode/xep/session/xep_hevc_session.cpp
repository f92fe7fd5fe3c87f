#include "encode/xep/session/xep_hevc_session.h"

#include "core/first_form.h"
#include "encode/xep/property/hevc_properties.h"
#include "encode/xep/session/xep_hevc_encode_task.h"

namespace roz {

XepHevcSession::XepHevcSession() : XepCodecSession(kHevcPropertyTable) { SetPreset(1); }

Result XepHevcSession::Initialize(const XepEncodeOptions& options) {
  return BuildProperties(GetHevcPropertyOptions(options));
}

void XepHevcSession::ProcessPicture(HevcHeaderParameters* parameters) {
  ROZ_FIRST_FORM();
  const auto read = [this](XepPropertyId id) { return ReadProperty(0, id); };
  HevcSequenceBlock& sequence = sequence_;
  sequence.level = read(HevcProperty::Level);
  sequence.codedWidth = (read(HevcProperty::PictureWidth) + 63) & ~63u;
  sequence.codedHeight = (read(HevcProperty::PictureHeight) + 15) & ~15u;
  sequence.lumaPitch = sequence.chromaPitch = (sequence.codedWidth + 255) & ~255u;
  sequence.ctbSize = read(HevcProperty::CtbSize);
  sequence.minCodingBlockSize = read(HevcProperty::MinCodingBlockSize);
  sequence.temporalLayerCount = read(HevcProperty::TemporalLayerCount);
  sequence.sliceCount = read(HevcProperty::SliceCount);
  sequence.saoDisabled = read(HevcProperty::SaoDisable) != 0;
  *parameters = {.sequence = sequence, .pictureA = {.layersInUse = 1, .insertAud = true}};
}

bool XepHevcSession::SetVuiPart(u32 kind, const void* data) {
  switch (kind) {
    case 0:
      return SetPart(sequence_.aspectRatio, data);
    case 1:
      return SetPart(sequence_.overscan, data);
    case 2:
      return SetPart(sequence_.videoSignal, data);
    case 3:
      return SetPart(sequence_.chromaLocation, data);
    case 4:
      return SetPart(sequence_.displayWindow, data);
    case 5:
      return SetPart(sequence_.timing, data);
    default:
      return false;
  }
}

Result XepHevcSession::Process(VideoDevice* device, PictureRequest* request) {
  ROZ_FIRST_FORM();
  const u32 picture = ReadProperty(0, HevcProperty::InputPictureResource);
  auto& task = static_cast<XepHevcEncodeTask&>(*request);
  task.hdrMetadata = hdrMetadata;
  if (request->kind == RequestKind::Picture && picture != 0) {
    task.control = {.inputPicture = inputs_.Get(reinterpret_cast<VideoResource*>(picture))};
    request->blocks |= kBlockPictureControl;
  }
  return EncodeStage::Process(device, request);
}

}  // namespace roz
