#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "core/resource/allocation_handles.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/family_surface.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "standin/fake_device.h"

namespace roz {

using Words = std::vector<u32>;

struct TestHandles : AllocationHandles {
  u32 GetHandleCount() const override { return 1; }
  u32 GetHandle(u32) const override { return 7; }
};
inline const TestHandles kHandles;

// A picture of 1920 x 1080 four-byte elements on a device of one kind, with writers for all engines
// that surfaces write to.
struct SurfaceScene {
  explicit SurfaceScene(GpuVariant variant) : device(variant), surface(GetGpu(variant)) {
    device.shaderEngine = CreateShaderEngine(GetGpu(variant));
    EXPECT_EQ(device.shaderEngine->Initialize(&device), kResultOk);
    for (EngineKind kind : {kEngineDecoder, kEngineMjpeg, kEngineDecoderNew, kEngineMjpegNew}) {
      device.AddWriter(kind);
    }
    surface.width = 1920;
    surface.height = 1080;
    surface.allocatedHeight = 1088;
    surface.pitch = 2048;
    surface.bytesPerElement = 4;
    surface.format = SurfaceFormat::RGBA8;
    surface.allocation = &kHandles;
    surface.baseAddress = 0x12'3456'7800;
    surface.tileIndex = 13;
    surface.tileModeIndex = 4;
    surface.swizzleMode = 9;
    surface.swizzleModeWord = 0x29;
  }
  ~SurfaceScene() { device.shaderEngine->ReleaseResources(&device); }

  RegisterProgrammer& registers() { return *device.shaderEngine->registers; }

  // What the action writes to an engine, with room for so many words.
  template <typename Action>
  Submission Submit(EngineKind kind, Action action, u32 words = 400) {
    CommandWriter* const writer = device.GetWriter(kind);
    writer->Begin(words, false);
    writer->Reserve(&device);
    writer->context->capacityWords = words;
    action();
    writer->Flush();
    return device.submissions.back();
  }

  // A descriptor as a program gets it.
  Words GetDescriptor(DescriptorList list, u32 slot) {
    const bool isLong = list == DescriptorList::Textures || list == DescriptorList::Writable;
    const Submission bound = Submit(
        kEngineMain, [&] { registers().BindInline(&device, list, 0x2E40, isLong ? 8 : 4, slot); });
    return {bound.words.begin() + 2, bound.words.end()};
  }

  FakeVideoDevice device;
  FamilySurface surface;
};

}  // namespace roz
