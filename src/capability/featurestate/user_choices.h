#pragma once

#include "platform/types.h"

namespace roz {

// What the user chose in the control centre, narrowed to what may run here. A choice that leads to
// a feature's modes has the name that the feature has in a ModeSet.
struct UserChoices {
  enum AutoMode : i32 { kAutoMosquitoNR = 1, kAutoDenoise = 2, kAutoDeBlocking = 4 };

  i32 deinterlacing = 0;    // the method, unless it is detected
  i32 colorRange = 0;       // 0 the video's own, 1 studio, 2 full
  i32 demoMode = 0;         // 1 split screen, 3 full screen
  i32 powerFeatureSet = 0;  // what runs on battery: 1 stabilised video, 2 all
  i32 autoModes = 0;        // AutoMode bits: strengths that follow the picture
  i32 secondPlane = 0;      // 0 closes the overlay's second plane, 1 opens it

  f32 brightness = 0, contrast = 0, hue = 0, saturation = 0;
  f32 lrtcCoefficient = 0;

  bool defaultColors = false;
  bool defaultPreset = false;
  bool deinterlaceAutoDetect = false;
  bool pulldown = false;
  bool denoise = false;
  bool detailEnhancement = false;
  bool colorVibrance = false;
  bool fleshtoneEnhancement = false;
  bool dynamicContrast = false;
  bool trueWhite = false;
  bool lcdOverdrive = false;
  bool staticGamma = false;
  bool blueStretch = false;
  bool colorOverride = false;
  bool mosquitoNR = false;
  bool deBlocking = false;
  bool internetVideo = false;
  bool imageStabilization = false;
  bool strongStabilization = false;
  bool shakeDetection = false;
  bool shakeSideBySide = false;  // the picture with and without stabilisation
  bool shakeLogo = false;
  bool falseContour = false;
  bool comprArtifRemov = false;
  bool colorStretch = false;
  bool superResolution = false;
  bool holisticAdaptivity = false;
  bool chromaCorrector = false;
  bool frameRateConv = false;
  bool videoQualityOnDx11 = false;
};

}  // namespace roz
