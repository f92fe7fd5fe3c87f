#pragma once

#include "core/device/encoder_options.h"
#include "platform/types.h"

namespace roz {

// The older H.264 encoder of a GPU.
struct GpuKexEncoder {
  u32 generation = 0;       // 0: there is none
  bool isExtended = false;  // larger pictures, limits of its clocks, two more features
  bool hasBPictures = false;

  bool tilesReferences = false;  // in a form of its own
  bool asksForPower = false;     // before each picture
  bool hasTwoPipes = false;
  bool offloadsMacroblocks = false;
  bool hasReservedCache = false;
  bool hasStreamFeature = false;  // number 8 of those that applications ask for
  bool copiesInput = false;       // and has the second kind of intra refresh
  bool usesFirstEngineOnly = false;
  bool keepsPeakRate = false;  // without a margin below it
};

// Chips of a GPU by their steppings; without a device all chips are meant.
struct ChipRange {
  u16 deviceId = 0;
  u32 firstStepping = 1, lastStepping = 0;
};

// The encoders of a GPU that have the newer firmware interface.
struct GpuXepEncoder {
  XepFeatures features;
  bool choosesInstance = false;         // one of several engines has to be named
  bool readsRgbInOwnSwizzle = false;    // mode 5
  ChipRange lackingOwnSwizzle[2] = {};  // they prefer no swizzle mode
  ChipRange withLargeStatistics[2] = {};
};

}  // namespace roz
