#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <vector>

#include "core/device/encoder_options.h"
#include "core/resource/video_resource.h"
#include "encode/interface/create_encode_factory.h"
#include "encode/xep/interface/property_commands.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"
#include "standin/xep_encoder_block.h"

namespace roz {

inline constexpr u32 kHevc = 102, kH264 = 103, kLegacyHevc = 106, kThird = 108;  // type codes
inline constexpr u32 kNothing = 1;                                               // status

// Numbers that all interfaces have in common, then those that differ.
enum : u32 {
  kQueryVersion = 1,
  kCreate = 2,
  kSetState = 3,
  kGetProperty = 4,
  kSetProperty = 5,
  kGetRange = 6,
  kGetList = 7,
  kIsSupported = 8,
  kSetPreset = 9
};
struct Numbers {
  u32 submit, query, destroy;
};
inline Numbers GetNumbers(u32 type) {
  return type == kH264    ? Numbers{13, 14, 15}
         : type == kThird ? Numbers{11, 0, 12}
                          : Numbers{14, 15, 16};
}

// An application with one encoder of the given type.
struct Encoder {
  explicit Encoder(u32 type, GpuVariant variant = GpuVariant::k142b)
      : type(type), device(variant), block(device.memory) {
    device.xepEncodeOptions = std::make_unique<XepEncodeOptions>();
    device.hevcEncodeOptions = std::make_unique<LegacyHevcEncodeOptions>();
    options = device.xepEncodeOptions.get();
    options->hevcAvailable = options->h264Available = options->aswAvailable = true;
    options->qmc2Flag = true;
    device.hevcEncodeOptions->hevcEncEnabled = true;
    for (const EngineKind kind : {kEngineXep0, kEngineHevcEncode0, kEngineHevcEncode1}) {
      contexts.push_back(static_cast<FakeDeviceContext*>(device.AddWriter(kind)->context.get()));
      device.gpu.SetHandler(kind, std::ref(block));
    }
    device.CreateDefaultResource(&picture, 1920, 1088, ResourceFormat::NV12);
    for (u32 plane = 0; plane < 2; ++plane) {
      GetFramePlane(picture, plane)->swizzleMode = 0;
    }
    factory = CreateEncodeInterfaceFactory(type, false);
  }
  ~Encoder() {
    factory->Release(&device);
    device.DestroyResource(picture);
    EXPECT_EQ(device.liveResources, 0u);
    for (const FakeDeviceContext* const context : contexts) EXPECT_EQ(context->openUses, 0);
  }

  // Parameters begin behind the status word.
  u32 Run(u32 command, std::initializer_list<u32> parameters = {}) {
    words[0] = command;
    words[1] = session;
    std::ranges::copy(parameters, words + 3);
    EXPECT_EQ(factory->Execute(&device, words, resourceCount, &picture), 1u) << command;
    return words[2];
  }
  template <typename T>
  static u32 At(T* pointer) {
    return reinterpret_cast<u32>(pointer);
  }

  u32 Create(u32 version = 0x00FF0000, u32 instanceCode = 0) {
    return Run(kCreate, {version, instanceCode, At(&session)});
  }
  u32 SetState(u32 state) { return Run(kSetState, {state}); }
  u32 Set(u32 id, ValueType valueType, u32 word) {
    return Run(kSetProperty, {id, u32(valueType), word, 0, 0, 0});
  }
  u32 Get(u32 id) { return Run(kGetProperty, {id, At(&value)}); }

  const u32 type;
  FakeVideoDevice device;
  XepEncodeOptions* options = nullptr;
  XepEncoderBlock block;
  std::vector<FakeDeviceContext*> contexts;
  VideoResource* picture = nullptr;
  std::unique_ptr<EncodeInterfaceFactory> factory;
  u32 resourceCount = 1;
  u32 session = 0;
  XepTypedValue value;
  u32 words[12] = {};
};

}  // namespace roz
