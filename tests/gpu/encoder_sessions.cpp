#include "tests/gpu/encoder_sessions.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "encode/xep/interface/property_commands.h"
#include "encode/xep/property/analysis_properties.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/property/hevc_properties.h"
#include "encode/xep/property/legacy_hevc_properties.h"
#include "standin/kex_firmware.h"
#include "standin/xep_encoder_block.h"

namespace roz {
namespace {

u32 At(const void* block) { return reinterpret_cast<u32>(block); }

class OlderSession : public EncoderSession {
 public:
  OlderSession(GpuMemory& memory, Send send) : firmware_(memory), send_(std::move(send)) {}

  void AttachTo(FakeGpu& gpu) override {
    for (const u32 engine : {kEngineKex, kEngineKexDual}) {
      gpu.SetHandler(engine, [this](std::span<const u32> words) {
        firmware_(words);
        firmware_.tasks.clear();
      });
    }
  }
  bool Open(VideoDevice&) override {
    u32 version[16] = {0, 0, 0x120003};
    u32 settings[23] = {0, 0, kWidth, kHeight, 30, 1, 1, 66, 30, 0, 5};
    const u32 stream[] = {0, 0, 1, At(settings), 0, 0, 0, 0};
    return Run(1, version) && Run(5, stream, &session_);
  }
  bool Submit() override {
    u32 parameters[18] = {0, keepsPictures ? 0x40u : 0, 0, 1, 0};
    parameters[15] = keepsPictures;
    const u32 items[] = {1, At(parameters), 2, 0};
    const u32 encode[16] = {0, 0, 2, At(items)};
    ++underWay_;
    return Run(13, encode);
  }
  bool Fetch() override {
    constexpr u32 kMost = 16;
    const u32 query[16] = {0, 0, 8};
    u32 records[kMost][10] = {};
    for (auto& record : records) record[0] = sizeof(record);
    output_[3] = At(records);
    if (!Run(15, query) || output_[2] > kMost) return false;
    const u32 count = output_[2];
    for (u32 i = 0; i < count; ++i, --underWay_) {
      const u32 release[16] = {0, 0, records[i][2]};
      if (!Run(16, release)) return false;
    }
    return underWay_ <= kMostUnderWay;
  }

 private:
  // A new session's number comes in place of the output.
  bool Run(u32 code, const u32* in, u32* session = nullptr) {
    u32 command[] = {code, session_, 1, At(in), session == nullptr ? At(output_) : 0};
    const bool isOk = send_(command);
    if (session != nullptr) *session = command[4];
    return isOk;
  }

  KexFirmware firmware_;
  const Send send_;
  u32 session_ = 0;
  u32 output_[80] = {};
};

// An interface of the newer encoders, and its numbers.
struct XepInterface {
  EncoderSession::Type type;
  u32 width;                         // property; the height is the next one
  u32 pictureProperty, firstOutput;  // 0: there is no output
  u32 submit, query;
};
constexpr XepInterface kInterfaces[] = {
    {EncoderSession::kHevc, HevcProperty::PictureWidth, HevcProperty::InputPictureResource, 100, 14,
     15},
    {EncoderSession::kH264, H264Property::PictureWidth, H264Property::InputPictureResource, 96, 13,
     14},
    {EncoderSession::kOlderHevc, LegacyHevcProperty::PictureWidth, LegacyHevcProperty::InputPicture,
     96, 14, 15},
    {EncoderSession::kAnalysis, AnalysisProperty::PictureWidth,
     AnalysisProperty::InputPictureResource, 0, 11, 0}};

class NewerSession : public EncoderSession {
 public:
  NewerSession(const XepInterface& numbers, GpuMemory& memory, Send send)
      : numbers_(numbers), block_(memory), send_(std::move(send)) {
    block_.isLegacy = numbers_.type == kOlderHevc;
    block_.answersAtOnce = numbers_.firstOutput != 0;
  }

  void AttachTo(FakeGpu& gpu) override {
    gpu.SetHandler(block_.isLegacy ? kEngineHevcEncode0 : kEngineXep0, std::ref(block_));
  }
  bool Open(VideoDevice& device) override {
    constexpr u32 kAnyVersion = 0x00FF0000;
    device.hevcEncodeOptions->hevcEncEnabled = true;
    return Run(2, {kAnyVersion, 0, At(&session_)}) &&
           Run(5, {numbers_.width, u32(ValueType::Unsigned), kWidth, 0, 0, 0}) &&
           Run(5, {numbers_.width + 1, u32(ValueType::Unsigned), kHeight, 0, 0, 0}) && Run(3, {1});
  }
  bool Submit() override {
    u32 id = 0;
    if (numbers_.firstOutput != 0) ++underWay_;
    return Run(5, {numbers_.pictureProperty, u32(ValueType::Resource), 0, 0, 0, 0}) &&
           Run(numbers_.submit, {At(&id)});
  }
  bool Fetch() override {
    while (numbers_.firstOutput != 0 && Run(numbers_.query)) {
      XepTypedValue isLast;
      if (!Run(4, {numbers_.firstOutput + 4, At(&isLast)})) return false;
      underWay_ -= isLast.word;
    }
    return underWay_ <= kMostUnderWay;
  }

 private:
  bool Run(u32 code, std::initializer_list<u32> parameters = {}) {
    u32 command[12] = {code, session_, ~0u};
    std::ranges::copy(parameters, command + 3);
    return send_(command);
  }

  const XepInterface& numbers_;
  XepEncoderBlock block_;
  const Send send_;
  u32 session_ = 0;
};

}  // namespace

std::unique_ptr<EncoderSession> EncoderSession::Make(Type type, GpuMemory& memory, Send send) {
  if (type == kKex) return std::make_unique<OlderSession>(memory, std::move(send));
  const auto* const numbers = std::ranges::find(kInterfaces, type, &XepInterface::type);
  return std::make_unique<NewerSession>(*numbers, memory, std::move(send));
}

}  // namespace roz
