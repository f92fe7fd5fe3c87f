#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/enhance/adaptivity/mnr_parameters.h"

// What the programs against false contours and mosquito noise read, for whoever runs them. Pitches
// and places are in bytes, unless something else is said.
namespace roz {

// --- False contours (kMapContours and its neighbours)

struct ContourMap {
  u32 width = 0, height = 0;  // of the plane
  u32 pitch = 0;              // of the map, in blocks
  u32 options = 0;
};
ConstantWords DescribeContourMap(const ContourMap&);

// Its blocks, to smooth them.
ConstantWords DescribeContourBlocks(u32 across, u32 down, u32 pitch);

struct ContourOutput {
  u32 width = 0, height = 0;  // of the plane
  u32 mapPitch = 0;           // in blocks
  i32 strength = 0;           // for chroma; luma has a buffer for it
  u32 pitch = 0;
  u32 left = 0, right = 0, top = 0, bottom = 0;  // in elements: four bytes of luma, two of chroma
  i32 byteOffset = 0;
  u32 options = 0;
};
ConstantWords DescribeContourOutput(const ContourOutput&);

// --- Mosquito noise (kFindMosquitoNoise and its neighbours)

struct NoiseMaps {
  u32 width = 0, height = 0;     // of the picture
  u32 pitch = 0, halfPitch = 0;  // of the maps of full and of half size
};
ConstantWords DescribeNoiseSearch(const MnrParameters&, const NoiseMaps&, u32 picturePitch);
ConstantWords DescribeNoiseSpreading(const MnrParameters&, const NoiseMaps&);
ConstantWords DescribeNoiseJoining(const MnrParameters&, const NoiseMaps&);

struct NoiseSmoothing {
  u32 width = 0, height = 0;
  u32 fromPitch = 0, toPitch = 0, mapPitch = 0;
  f32 gain = 1;
  u32 fromStart = 0, toStart = 0, mapStart = 0;
  u32 left = 0, top = 0;
  u32 window = 0;
  i32 mode = 0;
};
ConstantWords DescribeNoiseSmoothing(const NoiseSmoothing&);

}  // namespace roz
