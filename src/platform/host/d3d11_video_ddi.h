#pragma once

#include "platform/guid.h"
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

// --- Views

struct InputViewCreate11 {
  Dx11Resource* resource;
  HostObject11* enumerator;
  u32 fourCc, dimension, mipSlice, arraySlice;
};
struct OutputViewCreate11 {
  Dx11Resource* resource;
  HostObject11* enumerator;
  u32 dimension, mipSlice, firstArraySlice, arraySize;
};
struct DecoderViewCreate11 {
  Dx11Resource* resource;
  Guid profile;
  u32 dimension, arraySlice, word28;
};

}  // namespace roz
