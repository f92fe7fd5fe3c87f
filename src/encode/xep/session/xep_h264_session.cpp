#include "encode/xep/session/xep_h264_session.h"

#include "core/first_form.h"
#include "encode/pipeline/xep_h264_picture_request.h"
#include "encode/xep/property/h264_properties.h"

namespace roz {

XepH264Session::XepH264Session() : XepCodecSession(kH264PropertyTable) { SetPreset(1); }

Result XepH264Session::Initialize(const XepEncodeOptions& options, bool modeFlag) {
  return BuildProperties(GetH264PropertyOptions(options, modeFlag));
}

void XepH264Session::ProcessPicture(H264HeaderParameters* parameters) {
  ROZ_FIRST_FORM();
  const auto read = [this](XepPropertyId id) { return ReadProperty(0, id); };
  H264SequenceBlock& sequence = sequence_;
  sequence.profile = read(H264Property::Profile);
  sequence.level = read(H264Property::Level);
  sequence.codedWidth = (read(H264Property::PictureWidth) + 15) & ~15u;
  sequence.codedHeight = (read(H264Property::PictureHeight) + 15) & ~15u;
  sequence.lumaPitch = sequence.chromaPitch = (sequence.codedWidth + 255) & ~255u;
  sequence.isProgressive = read(H264Property::FieldCoding) == 0;
  sequence.referenceFrameCount = read(H264Property::ReferenceFrameCount);
  sequence.temporalLayerCount = read(H264Property::TemporalLayerCount);
  sequence.sliceCount = read(H264Property::SliceCount);
  sequence.sequenceModeCode = read(H264Property::SequenceModeCode);
  *parameters = {.sequence = sequence, .pictureA = {.layersInUse = 1, .insertAud = true}};
}

bool XepH264Session::SetVuiPart(u32 kind, const void* data) {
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
      return SetPart(sequence_.timing, data);
    default:
      return false;
  }
}

Result XepH264Session::Process(VideoDevice* device, PictureRequest* request) {
  ROZ_FIRST_FORM();
  const u32 picture = ReadProperty(0, H264Property::InputPictureResource);
  if (request->kind == RequestKind::Picture && picture != 0) {
    auto& control = static_cast<XepH264PictureRequest*>(request)->control;
    control = {.inputPicture = inputs_.Get(reinterpret_cast<VideoResource*>(picture))};
    request->blocks |= kBlockPictureControl;
  }
  return EncodeStage::Process(device, request);
}

}  // namespace roz
