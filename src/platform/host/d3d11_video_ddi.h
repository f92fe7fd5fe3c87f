#pragma once

#include "platform/guid.h"
#include "platform/host/d3d9_ddi.h"
#include "platform/types.h"

// Arguments of the published Direct3D 11 video device interface. Structures and lists always come
// by pointer, plain numbers by value; a flag is set when it is 1.
namespace roz {

class Dx11Resource;

// The host's memory behind a handle of its video objects; the library keeps its own object there.
struct HostObject11 {
  void* object = nullptr;

  template <typename T>
  T* Get() const {
    return static_cast<T*>(object);
  }
};
static_assert(sizeof(HostObject11) == 4);

struct HostRect11 {
  i32 left, top, right, bottom;
};
struct HostSize11 {
  u32 width, height;
};
struct HostRational11 {
  u32 numerator, denominator;
};
struct HostColor11 {
  f32 channels[4];  // Y, Cb, Cr, A or R, G, B, A
};

enum FrameFormat11 : u32 { kFrameProgressive11 = 0, kFrameTopFirst11 = 1, kFrameBottomFirst11 = 2 };

// --- Enumerators

struct ContentDescription11 {
  u32 frameFormat;
  HostRational11 inputRate;
  u32 inputWidth, inputHeight;
  HostRational11 outputRate;
  u32 outputWidth, outputHeight;
  u32 usage;  // 0 playback, 1 optimal speed, 2 optimal quality
};
static_assert(sizeof(ContentDescription11) == 40);

enum FormatSupport11 : u32 { kFormatInput11 = 1, kFormatOutput11 = 2 };

struct ProcessorCaps11 {
  u32 deviceCaps, featureCaps, filterCaps, inputFormatCaps, autoStreamCaps, stereoCaps;
  u32 rateConversionCapsCount, maxInputStreams, maxStreamStates;
};
struct RateConversionCaps11 {
  u32 pastFrames, futureFrames, processorCaps, inverseTelecineCaps, customRateCount;
};
struct CustomRate11 {
  HostRational11 rate;
  u32 outputFrames, isInputInterlaced, inputFrames;
};
struct FilterRange11 {
  i32 minimum, maximum, defaultValue;
  f32 multiplier;
};
struct FormatConversion11 {
  u32 inputFormat, inputColorSpace, outputFormat, outputColorSpace, isSupported;
};
static_assert(sizeof(ProcessorCaps11) == 36 && sizeof(RateConversionCaps11) == 20 &&
              sizeof(CustomRate11) == 20 && sizeof(FilterRange11) == 16 &&
              sizeof(FormatConversion11) == 20);

// --- Processors

struct ProcessorCreate11 {
  HostObject11* enumerator;
  u32 rateConversionIndex;
};

struct Hdr10Metadata11 {
  u16 primaries[8];  // x and y of red, green, blue, white, in 1/50,000
  u32 maxLuminance;  // cd/m2
  u32 minLuminance;  // 1/10,000 cd/m2
  u16 contentLight, frameLight;
};
static_assert(sizeof(Hdr10Metadata11) == 28);

struct BltStream11 {
  u32 isEnabled, outputIndex, inputFrame, pastCount, futureCount;
  HostObject11* const* past;  // input views
  HostObject11* input;
  HostObject11* const* future;
  HostObject11* const* rightPast;  // of separate views for each eye
  HostObject11* rightInput;
  HostObject11* const* rightFuture;
};
static_assert(sizeof(BltStream11) == 44);

// --- Decoders

struct DecoderDescription11 {
  Guid profile;
  u32 width, height, dxgiFormat;
};
struct DecoderCreate11 {
  DecoderDescription11 description;
  DxvaDecodeConfig config;  // the same in both interfaces
};
struct DecoderBufferInfo11 {
  u32 type, bytes, usage;
};
static_assert(sizeof(DecoderDescription11) == 28 && sizeof(DecoderCreate11) == 128);

struct HistogramBuffer11 {
  u32 offset;
  Dx11Resource* buffer;
};
struct DecoderBeginFrame11 {
  HostObject11* view;
  u32 words4[2];
  HistogramBuffer11 histograms[4];  // only in the later form of the call
};

struct DecoderBuffer11 {
  Dx11Resource* resource;
  u32 type, subResource, dataOffset, dataSize, firstMacroblock, macroblockCount, words28[10];
};
struct LaterDecoderBuffer11 {
  Dx11Resource* resource;
  u32 type, dataOffset, dataSize, words16[4];
};
struct LastDecoderBuffer11 {
  LaterDecoderBuffer11 buffer;
  u32 words32[2];
};
static_assert(sizeof(DecoderBuffer11) == 68 && sizeof(LaterDecoderBuffer11) == 32 &&
              sizeof(LastDecoderBuffer11) == 40);

struct DecoderExtension11 {
  u32 function;
  void* in;
  u32 inBytes;
  void* out;
  u32 outBytes;
  u32 resourceCount;
  Dx11Resource* const* resources;
};
static_assert(sizeof(DecoderExtension11) == 28);

// What GetVideoCapabilities answers, by its type.
enum VideoCapability11 : u32 {
  kCapabilityDecoderConversion = 2,
  kCapabilityDecoderRecommendation = 3,
  kCapabilityDecoderOptions = 4,
  kCapabilityDecoderFormat = 5,
  kCapabilityDecoderHistogram = 6
};
struct DecoderConversion11 {
  const DecoderDescription11* input;
  u32 inputColorSpace, words8[2];
  const DecoderDescription11* output;
  u32 outputColorSpace;
  u32 isSupported, isRealTime;  // out
};
struct DecoderRecommendation11 {
  const DecoderDescription11* input;
  u32 inputColorSpace, words8[2];
  DecoderDescription11* output;  // out, but for its profile
  u32 outputColorSpace;          // out
};
struct DecoderOptions11 {
  Guid profile;
  u32 width, height, words24[4];
  u32 bits;  // out
};
struct DecoderFormat11 {
  Guid profile;
  u32 dxgiFormat;
  u32 isSupported;  // out
};
struct DecoderHistogram11 {
  DecoderDescription11 description;
  u32 components, binCount, counterBits;  // out
};
static_assert(sizeof(DecoderConversion11) == 32 && sizeof(DecoderRecommendation11) == 24 &&
              sizeof(DecoderOptions11) == 44 && sizeof(DecoderFormat11) == 24 &&
              sizeof(DecoderHistogram11) == 40);

// --- Views

// Slices are those of a texture array. Stereo output goes into two of them.
struct InputViewCreate11 {
  Dx11Resource* resource;
  HostObject11* enumerator;
  u32 fourCc, dimension, firstSlice, sliceCount;
};
struct OutputViewCreate11 {
  Dx11Resource* resource;
  HostObject11* enumerator;
  u32 dimension, firstSlice, sliceCount, reserved;
};
struct DecoderViewCreate11 {
  Dx11Resource* resource;
  Guid profile;
  u32 dimension, arraySlice;
  u32 accessSlice;  // the host's number for the slice in notices of access
};

}  // namespace roz
