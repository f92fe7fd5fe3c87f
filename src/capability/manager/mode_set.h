#pragma once

#include "platform/types.h"

namespace roz {

enum class FeatureId : u32 {
  Deinterlacing = 1,
  Denoise,
  Pulldown,
  DetailEnhancement = 4,
  ColorVibrance,
  FleshtoneEnhancement,
  DynamicContrast,
  TrueWhite = 8,
  ComprArtifRemov,
  LcdOverdrive,
  FrameRateConv,
  Mcom = 12,
  YuvOverlay,
  BlueStretch,
  StaticGamma,
  ColorRange = 16,
  DemoMode,
  MosquitoNR,
  DeBlocking,
  DecodeTile = 20,
  Scaling,
  ImageStabilization,
  ShakeDetection,
  FalseContour = 24,
  PassState,
  ThirdPartyFilters,
  Decode1stStream,
  Yuy2ToNv12 = 28,
  Feature29,
  ColorStretch,
  HolisticAdaptivity = 31,
  Count
};

struct FeatureEntry {
  u32 modes = 0;
  bool valid = false;  // somebody has set it
};

struct ModeSet {
  FeatureEntry decode1stStream = {}, decode2ndStream = {}, deinterlacing = {}, denoise = {},
               pulldown = {}, scaling = {}, detailEnhancement = {}, colorVibrance = {},
               dynamicContrast = {}, fleshtoneEnhancement = {};
  FeatureEntry trueWhite = {}, yuy2ToNv12 = {}, comprArtifRemov = {}, lcdOverdrive = {},
               frameRateConv = {}, mcom = {}, yuvOverlay = {};
  u32 maxPcomWidth = 0, maxPcomHeight = 0, maxPcomDepth = 0, maxPcomFrameRate = 0, passState = 0;
  FeatureEntry blueStretch = {}, staticGamma = {}, colorRange = {}, thirdPartyFilters = {};
  bool dwmSupport = false, decodeType1 = false, decodeType2 = false;
  FeatureEntry demoMode = {}, mosquitoNR = {}, deBlocking = {}, decodeTile = {},
               imageStabilization = {}, shakeDetection = {}, falseContour = {};
  FeatureEntry superResolution = {}, holisticAdaptivity = {}, colorStretch = {};
  u32 pipelineId = 0, underlayRequest = 0;

  FeatureEntry* GetEntry(FeatureId feature);  // null for a feature without one
  u32 GetModes(FeatureId feature) const;      // 0 for a feature without modes
  void MarkAllValid(bool valid = true);
  void MergeValid(
      const ModeSet& from);  // entries that are valid there, and the facts of the system
};

}  // namespace roz
