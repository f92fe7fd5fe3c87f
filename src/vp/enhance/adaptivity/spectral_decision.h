#pragma once

#include "platform/types.h"

namespace roz {

// Tells by the spectra of the last pictures whether their details are mostly coding noise.
class SpectralDecision {
 public:
  static constexpr u32 kBins = 256;  // the first half counts, from the lowest frequency on

  // Pictures come in order: the spectrum of the one before, if there is one, then NextPicture.
  void Add(const f32 spectrum[kBins / 2], u32 lowBins, u32 pictureWidth);
  void NextPicture() { ++picture_; }

  void Restart() { picture_ = lastChange_ = 0; }  // another video
  void NoteChange() { lastChange_ = picture_; }   // only soon after one may it begin
  void Set(bool isNoisy) { isNoisy_ = isNoisy; }
  bool IsNoisy() const { return isNoisy_; }

 private:
  static constexpr u32 kHistory = 15;

  f32 MeasureSlope(const f32 spectrum[kBins / 2], u32 pictureWidth);

  bool isNoisy_ = false;
  f32 slopeStrength_ = 0;  // smoothed
  f32 ratios_[kHistory] = {}, slopes_[kHistory] = {};
  u32 picture_ = 0, lastChange_ = 0;
};

}  // namespace roz
