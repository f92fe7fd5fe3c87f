#pragma once

#include <bit>
#include <initializer_list>
#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Kernels that enhance pictures and follow their motion. The comments name the surfaces in their
// order, then the values. Vector fields have a word for each block.
enum PictureKernel : u32 {
  kFillBufferUint = 10,  // buffer, word that fills it

  // --- Motion: picture pyramids, then vector fields from coarse to fine
  kPyramidScale = 11,                   // picture; half-sized picture
  kFullSearch16x16 = 12,                // two pictures, vectors, information
  kFullSearch16x16AdvWithHistory = 13,  // two pictures; vectors, reverse, coarser, earlier and
                                        // earlier reverse ones; information, scene change. forward
  kMedianFilter3x3 = 14,                // vectors and information; the same filtered
  kVectorsScale16to8 = 15,              // two pictures, vectors and information; finer ones
  kVectorsScale16to8Adv = 16,           // the same
  kFullSearch16x16AdvWithHistoryVer2 = 34,  // two pictures, vectors, coefficients, earlier vectors,
                                            // information, scene change. forward, half pixels, with
                                            // predictor
  kMedianFilter3x3Ver2 = 35,                // like the first one
  kVectorsScale16to8AdvVer2 = 37,           // like the first one. gain
  kSearchGlobalMotionModelSimple = 38,      // histogram, weights, coefficients, zeros, completion.
                                            // greatest vector across and down, pitch
  kGlobalModelCoeffsLastLevel = 39,         // coefficients, scene change. level
  kBuild2DHistogram = 40,                   // vectors, histogram, weights. as for the search

  // --- Frames between frames
  kFRCZW_ShiftVectors = 17,         // vectors forward and backward; the same shifted. shift, scale
  kFRCZW_MCInterpolateLinear = 18,  // previous and next picture; vectors forward, backward,
                                    // previous, next; static mask, output, fallback result.
                                    // with history, with statics, with occlusion, block size,
                                    // weight, with a debug square
  kFRCZW_CalcStaticMask = 19,       // previous and next picture, gain, history
  kFRCZW_MergeOcclusionMasks =
      20,                      // previous and next picture, vectors forward and backward, mask,
                               // merged mask, fallback gain. static size, weight, block size
  kFRCZW_BlurSeparate = 21,    // picture; blurred picture
  kFRCZW_Fallback = 22,        // vectors forward and backward, both again for the output,
                               // earlier ones, information for both, output, statistics,
                               // accumulator, scene change, result. thresholds of long vectors
                               // and of occlusion, shift, unpacking shift, scale, time divisor,
                               // strength
  kFRCVer2_BlurSeparate = 41,  // like the first one
  kFRCVer2_CalculateStaticGain = 42,  // previous and next picture, vectors forward and backward,
                                      // history, gain. downscaling, block size
  kFRCVer2_Fallback = 43,       // vectors and information, forward and backward; shifted vectors,
                                // previous vectors, forward ones before these; statistics,
                                // accumulator, scene change, result, mask. shift, time, strength,
                                // thresholds as above, with block analysis
  kFRCVer2_ShiftVectrs = 44,    // vectors, shifted vectors, statistics, result, mask. shift, with
                                // block analysis
  kFRCVer2_Blend = 45,          // previous and next picture, output. weight
  kFRCVer2_MCInterpolate = 46,  // previous and next picture, output, static mask; vectors next,
                                // forward, backward, previous; fallback result, mask. block size,
                                // with history, with statics, with the mask, weight, with a debug
                                // square
  kFRCVer2_MCInterpolateMasked = 47,  // takes the place of the one before where it gets the mask
  kSCDDivergence = 48,  // previous and current histograms, values, previous ones, their history.
                        // bins, rows, regions along a side
  kSCDHistogram = 49,   // picture, histograms. regions along a side

  // --- Detail and noise
  kDE_CalculateLoGandRange = 23,         // picture, map, maximum, minimum
  kDE_CalculateLoGandRange11x11 = 24,    // picture, coefficients, map, maximum, minimum
  kDE_Enhancement = 25,                  // picture, map, maximum, minimum, output. four settings
  kDE_CalculateLoGandRange11x11SD = 26,  // like 24
  kCalcDiffAndWave = 28,                 // three fields, results. one value
  kDetect = 29,                          // picture, two maps, blocks. stride, level
  kMapBlur = 30,       // two maps, blurred map, state, second blurred map, table. blocks across
                       // and down, stride, level
  kBLPF = 31,          // blocks, smoothed blocks, blurred map. blocks across and down, stride
  kUpscaleAndMNR = 32  // picture, smoothed blocks, output, noise, blurred map, state, second
                       // blurred map. stride, strength
};

// A word for a kernel, from a number of any kind.
struct KernelValue {
  constexpr KernelValue(u32 value) : bits(value) {}
  constexpr KernelValue(i32 value) : bits(u32(value)) {}
  constexpr KernelValue(f32 value) : bits(std::bit_cast<u32>(value)) {}

  u32 bits;
};

// Only the blocks that touch the region, in pixels, are worked on; none: all. Fails, and launches
// nothing, when a surface is missing or the GPU has no such kernel.
Result RunPictureKernel(VideoDevice*, PictureKernel, std::span<VideoResource* const>,
                        std::span<const KernelValue> = {}, const FloatRect* region = nullptr);

inline Result RunPictureKernel(VideoDevice* device, PictureKernel kernel,
                               std::initializer_list<VideoResource*> surfaces,
                               std::initializer_list<KernelValue> values = {},
                               const FloatRect* region = nullptr) {
  return RunPictureKernel(device, kernel, std::span<VideoResource* const>(surfaces),
                          std::span<const KernelValue>(values), region);
}

}  // namespace roz
