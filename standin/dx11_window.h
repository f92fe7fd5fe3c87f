#pragma once

#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"

namespace roz {

// A small window that shows a surface of the same size, with a processor of its own.
//
//   Dx11Window window(host, player.target);
//   if (window.Open()) window.Draw();
//   window.Close();
class Dx11Window {
 public:
  static constexpr u32 kWidth = 64, kHeight = 32;

  Dx11Window(Dx11Host& host, Dx11Resource* from) : host_(host), from_(from) {}

  bool Open() {
    constexpr u32 kBgra8 = 87;
    const ContentDescription11 content = {.inputRate = {60, 1},
                                          .inputWidth = kWidth,
                                          .inputHeight = kHeight,
                                          .outputRate = {60, 1},
                                          .outputWidth = kWidth,
                                          .outputHeight = kHeight};
    screen = host_.CreateResource(kBgra8, kWidth, kHeight);
    const ProcessorCreate11 create = {&enumerator_, 0};
    const OutputViewCreate11 output = {.resource = screen, .enumerator = &enumerator_};
    const InputViewCreate11 input = {.resource = from_, .enumerator = &enumerator_};
    return host_.CallVideo(15, &content, &enumerator_) == 0 &&
           host_.CallVideo(23, &create, &processor_, 0u) == 0 &&
           host_.CallVideo(55, &output, &output_, 0u) == 0 &&
           host_.CallVideo(52, &input, &input_, 0u) == 0;
  }
  bool Draw() {
    const BltStream11 stream = {.isEnabled = 1, .input = &input_};
    return host_.CallVideo(47, &processor_, &output_, 0u, 1u, &stream) == 0;
  }
  void Close() {
    host_.CallVideo(24, &processor_);
    host_.CallVideo(53, &input_);
    host_.CallVideo(56, &output_);
    host_.CallVideo(16, &enumerator_);
    host_.DestroyResource(screen);
  }

  Dx11Resource* screen = nullptr;

 private:
  Dx11Host& host_;
  Dx11Resource* const from_;
  HostObject11 enumerator_, processor_, output_, input_;
};

}  // namespace roz
