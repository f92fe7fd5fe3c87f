#include "encode/xep/session/xep_third_session.h"

#include "core/first_form.h"
#include "encode/xep/property/third_properties.h"

namespace roz {

namespace {

// Bits of packagesKnown.
enum ThirdPackage : u32 { kDetailsKnown = 0x2, kPresetKnown = 0x8 };

}  // namespace

XepThirdSession::XepThirdSession() : XepSession(kThirdPropertyTable) { SelectPreset(); }

Result XepThirdSession::Initialize() { return BuildProperties({}); }

void XepThirdSession::SelectPreset() {
  packagesKnown |= kDetailsKnown;
  packagesKnown &= ~kPresetKnown;
}

void XepThirdSession::Release() {
  configurationOpen = true;
  packagesKnown = kDetailsKnown;
  blocksKnown = 0;
}

void XepThirdSession::ApplyProperties(XepThirdParameterRecord* record) {
  ROZ_FIRST_FORM();
  const auto read = [this](XepPropertyId id) { return ReadProperty(0, id); };
  const auto readResource = [&](XepPropertyId id) {
    return reinterpret_cast<VideoResource*>(read(id));
  };
  record->codedWidth = (read(ThirdProperty::PictureWidth) + 63) & ~63u;
  record->codedHeight = (read(ThirdProperty::PictureHeight) + 15) & ~15u;
  record->pitch = (record->codedWidth + 255) & ~255u;
  record->outputKinds = read(ThirdProperty::OutputKinds);
  record->granularity = read(ThirdProperty::Granularity);
  record->codec =
      read(ThirdProperty::Codec) == ThirdProperty::kHevc ? XepCodec::Hevc : XepCodec::H264;
  record->inputPicture = readResource(ThirdProperty::InputPictureResource);
  record->secondPicture = readResource(ThirdProperty::SecondPictureResource);
  record->outputBuffer = readResource(ThirdProperty::OutputBufferResource);
  record->qp = read(ThirdProperty::Qp);
}

Result XepThirdSession::ProcessPicture(VideoDevice*, XepUnifiedFirmwareInterface& packages) {
  ROZ_FIRST_FORM();
  return packages.AppendPackage8(ReadProperty(0, ThirdProperty::Qp));
}

}  // namespace roz
