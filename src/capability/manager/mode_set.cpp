#include "capability/manager/mode_set.h"

#include <iterator>

namespace roz {

namespace {

using Entry = FeatureEntry ModeSet::*;

constexpr Entry kEntries[] = {
    &ModeSet::decode1stStream,   &ModeSet::decode2ndStream,
    &ModeSet::deinterlacing,     &ModeSet::denoise,
    &ModeSet::pulldown,          &ModeSet::scaling,
    &ModeSet::detailEnhancement, &ModeSet::colorVibrance,
    &ModeSet::dynamicContrast,   &ModeSet::fleshtoneEnhancement,
    &ModeSet::trueWhite,         &ModeSet::yuy2ToNv12,
    &ModeSet::comprArtifRemov,   &ModeSet::lcdOverdrive,
    &ModeSet::frameRateConv,     &ModeSet::mcom,
    &ModeSet::yuvOverlay,        &ModeSet::blueStretch,
    &ModeSet::staticGamma,       &ModeSet::colorRange,
    &ModeSet::thirdPartyFilters, &ModeSet::demoMode,
    &ModeSet::mosquitoNR,        &ModeSet::deBlocking,
    &ModeSet::decodeTile,        &ModeSet::imageStabilization,
    &ModeSet::shakeDetection,    &ModeSet::falseContour,
    &ModeSet::superResolution,   &ModeSet::holisticAdaptivity,
    &ModeSet::colorStretch,
};
static_assert(std::size(kEntries) == 31);

// By FeatureId; null: a feature without an entry.
constexpr Entry kFeatures[] = {
    nullptr,
    &ModeSet::deinterlacing,
    &ModeSet::denoise,
    &ModeSet::pulldown,
    &ModeSet::detailEnhancement,
    &ModeSet::colorVibrance,
    &ModeSet::fleshtoneEnhancement,
    &ModeSet::dynamicContrast,
    &ModeSet::trueWhite,
    &ModeSet::comprArtifRemov,
    &ModeSet::lcdOverdrive,
    &ModeSet::frameRateConv,
    &ModeSet::mcom,
    &ModeSet::yuvOverlay,
    &ModeSet::blueStretch,
    &ModeSet::staticGamma,
    &ModeSet::colorRange,
    &ModeSet::demoMode,
    &ModeSet::mosquitoNR,
    &ModeSet::deBlocking,
    &ModeSet::decodeTile,
    &ModeSet::scaling,
    &ModeSet::imageStabilization,
    &ModeSet::shakeDetection,
    &ModeSet::falseContour,
    nullptr,
    &ModeSet::thirdPartyFilters,
    &ModeSet::decode1stStream,
    &ModeSet::yuy2ToNv12,
    nullptr,
    &ModeSet::colorStretch,
    &ModeSet::holisticAdaptivity,
};
static_assert(std::size(kFeatures) == u32(FeatureId::Count));

}  // namespace

FeatureEntry* ModeSet::GetEntry(FeatureId feature) {
  const Entry entry = feature < FeatureId::Count ? kFeatures[u32(feature)] : nullptr;
  return entry != nullptr ? &(this->*entry) : nullptr;
}

u32 ModeSet::GetModes(FeatureId feature) const {
  if (feature == FeatureId::PassState) return passState;
  const Entry entry = feature < FeatureId::Count ? kFeatures[u32(feature)] : nullptr;
  return entry != nullptr ? (this->*entry).modes : 0;
}

void ModeSet::MarkAllValid(bool valid) {
  for (const Entry entry : kEntries) (this->*entry).valid = valid;
}

void ModeSet::MergeValid(const ModeSet& from) {
  for (const Entry entry : kEntries) {
    if ((from.*entry).valid) this->*entry = from.*entry;
  }
  dwmSupport = from.dwmSupport;
  decodeType1 = from.decodeType1;
  decodeType2 = from.decodeType2;
  passState = from.passState;
  pipelineId = from.pipelineId;
}

}  // namespace roz
