#pragma once

#include "platform/types.h"

namespace roz {

// What an entry of the trace logger is about. The settings switch them on by groups.
enum LogCategory : u32 {
  kLogCadence = 1,
  kLogContrast = 2,
  kLogScaling = 3,
  kLogPyramid = 4,
  kLogMotion = 5,
  kLogGamma = 6,
  kLogHaNoise = 7,
  kLogMosquitoNoise = 8,
  kLogColorEnhance = 9,
  kLogAdaptivity = 10,
  kLogPictureAnalysis = 11,
  kLogTemporalDenoise = 13,
  kLogFieldWindow = 14,
  kLogHaMnr = 15,
  kLogFrameRate = 16,
  kLogSceneChange = 17,
  kLogCompute = 18,
  kLogTimeoutGuard = 19,
  kLogChromaCorrector = 20,
  kLogDetail = 21,
  kLogUpscaleNoise = 22,
  kLogDecodeDevice = 23,
  kLogDecode = 24,
  kLogPageSlots = 25,
  kLogPower = 27,
  kLogKexEncode = 28,
  kLogHevcEncode = 29,
  kLogXepEncode = 30,  // in no group: never logged
  kLogVideoProcess = 32,
  kLogCompose = 36,
  kLogOverlay = 38,
  kLogDeviceContext = 41,
  kLogFence = 48,
  kLogUnderlay = 49,
  kLogCapManager = 50,
  kLogCapCore = 51,
  kLogCapDescription = 52,
  kLogAfsCore = 55,
  kLogThreads = 56,
  kLogOs = 57,
  kLogSettings = 58,
  kLogCapReport = 60,
  kLogPlatform = 61,
  kLogStreams = 62,
  kLogSurfaceHistory = 64,
  kLogDeviceWorker = 65,
  kLogHandleTable = 67,
  kLogShaderState = 76,
  kLogTimestamps = 77,
  kLogDeviceLock = 79,
  kLogEncodePath = 82,
  kLogResource = 95,
  kLogStreamDesc = 96,
  kLogDeviceShell = 99,
  kLogDevice = 100,
  kLogBlit = 101,
  kLogAppProfile = 102,
  kLogFeatureState = 103,
  kLogCapEvents = 104,
};

inline constexpr u32 kLogCategoryCount = 105;

}  // namespace roz
