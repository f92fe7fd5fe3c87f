#pragma once

#include <memory>

#include "d3d11/decoder/dx11_decoder_object.h"

namespace roz {

class EncodeInterfaceFactory;

// Private channels that applications open like a decoder. Requests come as extension calls.

// Runs one numbered operation of the GPU family on surfaces of the application.
class Dx11ShaderTestObject : public Dx11DecoderObject {
 public:
  Dx11ShaderTestObject();
  ~Dx11ShaderTestObject() override;
  HResult Create(VideoDevice* device, const DecoderCreate11& request) override;
  void Release(VideoDevice* device) override;
  HResult Extension(VideoDevice* device, const DecoderExtension11& call) override;

 private:
  std::unique_ptr<VpOperationHandler> handler_;
};

// The compute runtime, in the shape of OpenCL.
class Dx11ComputeObject : public Dx11DecoderObject {
 public:
  HResult Create(VideoDevice*, const DecoderCreate11&) override { return kHrOk; }
  void Release(VideoDevice*) override {}
  HResult BeginFrame(VideoDevice*, const DecoderBeginFrame11&) override { return kHrOk; }
  HResult SubmitBuffers(VideoDevice*, u32, const DecoderBuffer11*) override { return kHrOk; }
  HResult EndFrame(VideoDevice*) override { return kHrOk; }
  HResult Extension(VideoDevice* device, const DecoderExtension11& call) override;
};

// One of the encoder interfaces.
class Dx11EncodeObject : public Dx11DecoderObject {
 public:
  Dx11EncodeObject();
  ~Dx11EncodeObject() override;
  HResult Create(VideoDevice* device, const DecoderCreate11& request) override;
  void Release(VideoDevice* device) override;
  HResult BeginFrame(VideoDevice*, const DecoderBeginFrame11&) override { return kHrOk; }
  HResult SubmitBuffers(VideoDevice*, u32, const DecoderBuffer11*) override { return kHrOk; }
  HResult EndFrame(VideoDevice*) override { return kHrOk; }
  HResult Extension(VideoDevice* device, const DecoderExtension11& call) override;

 private:
  std::unique_ptr<EncodeInterfaceFactory> factory_;
};

}  // namespace roz
