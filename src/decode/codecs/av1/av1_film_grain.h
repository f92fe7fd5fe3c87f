#pragma once

#include <span>

#include "decode/codecs/av1/av1_records.h"

namespace roz {

// Goes with every picture. 128 bytes of nothing follow every 640 bytes of grain.
struct Av1PictureData {
  template <u32 kColumns>
  struct Grain {
    static constexpr u32 kRows = 320 / kColumns;
    i16 samples[kRows][kColumns] = {};
    i16 pad640[64] = {};
  };

  i16 featureData[8][8] = {};
  u8 featureMask[8] = {}, pad136[120] = {};
  Grain<80> luma[16];
  Grain<40> cb[4], cr[4];
  u16 lumaScaling[256] = {}, cbScaling[256] = {}, crScaling[256] = {};
  u8 pad20224[512] = {};
};
static_assert(offsetof(Av1PictureData, luma) == 256 && offsetof(Av1PictureData, cb) == 12544 &&
              offsetof(Av1PictureData, lumaScaling) == 18688 && sizeof(Av1PictureData) == 20736);

// Film grain as the AV1 standard makes it, for pictures with half as many chroma samples in each
// direction. The decoder block only adds it to the picture.
class Av1FilmGrain {
 public:
  // Both grain and scaling tables. The parameters were checked: up to 12 bits, x of points rises.
  void Generate(const Av1GrainParameters& in, Av1PictureData* out);

  void GenerateGrain(const Av1GrainParameters& in, Av1PictureData* out);
  // Points {x, y}. Without any the table stays.
  static void BuildScalingTable(std::span<const u8[2]> points, u16 (&table)[256]);

 private:
  u32 NextGrainRandom(u32 bits);
  template <u32 kRows, u32 kColumns>
  void MakeNoise(i16 (&grain)[kRows][kColumns], u32 seed, u32 shift);

  u32 random_ = 0;  // 16 bits
};

}  // namespace roz
