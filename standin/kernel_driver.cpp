#include "standin/kernel_driver.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

namespace roz {

namespace {

constexpr u32 kGeneralRequest = 0x03000000;

constexpr u32 kReadRegister = 0x03000301;
constexpr u32 kOpenEngineUse = 0x03004D03;
constexpr u32 kDecodeAndEncodeCapabilities = 0x03004F03;
constexpr u32 kDisplayMode = 0x01002203;
constexpr u32 kOverlayFlip = 0x06001403, kOverlayFlipCount = 0x06001303;
constexpr u32 kPublishFeatures = 0x06003503, kReadFeatures = 0x06003803,
              kWriteFeatures = 0x06003703;

// Travel inside the general request. Clocks are in 10 kHz.
constexpr u32 kEngineClock = 60'000, kMemoryClock = 125'000, kVideoClock = 80'000;
constexpr u32 kHighEngineClock = 100'000, kHighMemoryClock = 85'000;  // nobody asks for more
constexpr u32 kClocks = 0x00C00003, kClockTable = 0x00C0009B, kClocksV2 = 0x00C0003F;
constexpr u32 kEngineClocks = 0x00C00066, kVideoClocks = 0x0040013F, kDisplayClocks = 0x00C0001F;
constexpr u32 kEngineState = 0x00C00028;
constexpr u32 kMemoryInformation = 0x00400132;
constexpr u32 kLevelCount = 0x00C00035, kLevels = 0x00C00036;

constexpr u32 kFeatureHeaderWords = 17;

// Most inputs begin with their size. These have a fixed one,
constexpr struct {
  u32 code, bytes;
} kFixedInputs[] = {{kOpenEngineUse, 0}, {0x03004E03, 64}, {0x0300AC03, 64},
                    {0x01000B03, 80},    {0x01001603, 8},  {0x08000103, 64}};

// and the size of these doesn't count the word that it stands in.
constexpr u32 kInputsWithoutSizeWord[] = {
    kGeneralRequest, 0x02000000,       0x01003703,     kDecodeAndEncodeCapabilities,
    0x03002903,      0x03002A03,       0x03005603,     0x03005703,
    0x06003203,      kPublishFeatures, kWriteFeatures, kReadFeatures};

}  // namespace

u32 GetInputBytes(u32 code, std::span<const u8> request) {
  u32 size = 0;
  const auto* const fixed =
      std::ranges::find(kFixedInputs, code, [](auto row) { return row.code; });
  if (fixed != std::end(kFixedInputs)) {
    size = fixed->bytes;
  } else if (request.size() >= sizeof(size)) {
    std::memcpy(&size, request.data(), sizeof(size));
    if (std::ranges::count(kInputsWithoutSizeWord, code) != 0) size += sizeof(size);
  }
  return std::min(size, u32(request.size()));
}

KernelDriver::KernelDriver() {
  FillTable();
  AddFeatureAnswers();
}

void KernelDriver::FillTable() {
  Refuse(kDecodeAndEncodeCapabilities);  // success with zeros would mean "no encoder"

  SetAnswer(kReadRegister, [this](std::span<const u32> in, std::span<u32> out) -> u32 {
    if (in.size() < 2 || out.size() < 2) return 1;
    const auto found = registers.find(in[1]);
    out[1] = found != registers.end() ? found->second : 0;
    return 0;
  });
  SetAnswer(kOpenEngineUse, [this](std::span<const u32>, std::span<u32> out) -> u32 {
    if (out.size() < 2) return 1;
    out[1] = ++lastEngineUse_;
    return 0;
  });
  SetAnswer(kDisplayMode, [this](std::span<const u32> in, std::span<u32> out) -> u32 {
    constexpr u32 kXrgb8888 = 22;
    if (in.size() < 2 || in[1] >= std::size(displays) || out.size() < 6) return 1;
    const Display& display = displays[in[1]];
    const bool isActive = display.width != 0;
    const u32 words[] = {out[0],         isActive, display.width,
                         display.height, 0,        isActive ? kXrgb8888 : 0};
    std::ranges::copy(words, out.begin());
    return 0;
  });

  SetAnswer(kOverlayFlip, [this](std::span<const u32> in, std::span<u32>) -> u32 {
    if (in.size() > 1) ++flipCounts[in[1] & 1];
    return 0;
  });
  SetAnswer(kOverlayFlipCount, [this](std::span<const u32> in, std::span<u32> out) -> u32 {
    if (in.size() < 2 || out.size() < 2) return 1;
    out[1] = flipCounts[in[1] & 1];
    return 0;
  });

  // The first two words of these are sizes, which the sender has set.
  const auto answerFrom2 = [this](u32 code, std::vector<u32> words) {
    SetAnswer(code, [words = std::move(words)](std::span<const u32>, std::span<u32> out) -> u32 {
      if (out.size() < 2) return 1;
      std::copy_n(words.begin(), std::min(words.size(), out.size() - 2), out.begin() + 2);
      return 0;
    });
  };
  answerFrom2(kClocks, {0, kEngineClock, 0, kMemoryClock});
  answerFrom2(kClocksV2, {kEngineClock, kMemoryClock});
  answerFrom2(kEngineClocks, {kEngineClock, 8, kMemoryClock});
  answerFrom2(kVideoClocks, {3, 0, kVideoClock, kVideoClock});
  answerFrom2(kDisplayClocks, {0, kEngineClock, 0, kMemoryClock});
  answerFrom2(kEngineState, {kHighEngineClock, kHighEngineClock, kHighMemoryClock, kHighMemoryClock,
                             kVideoClock, kVideoClock});
  std::vector<u32> table(12);  // in MHz
  table[1] = kEngineClock / 100;
  table[11] = kMemoryClock / 100;
  SetAnswer(kClockTable, table);

  constexpr u32 kHasMemoryType = 0x20;
  std::vector<u32> memoryWords(47);  // from word 2
  memoryWords[0] = kHasMemoryType;
  std::memcpy(&memoryWords[35], "GDDR5", 5);
  answerFrom2(kMemoryInformation, std::move(memoryWords));

  SetAnswer(kLevelCount, {4, 1});
  SetAnswer(kLevels, {48, 48, 1, 0, 0, 1, kEngineClock, kMemoryClock, kVideoClock, kVideoClock});
}

// Features are published with their defaults, then the user changes values and the library reads
// them back. What was chosen stays when the same features are published again, which may happen at
// any time. Each list has a header that holds the number of its records.
void KernelDriver::AddFeatureAnswers() {
  SetAnswer(kPublishFeatures, [this](std::span<const u32> in, std::span<u32>) -> u32 {
    constexpr u32 kRecordWords = sizeof(FeatureDescriptor) / 4;
    std::vector<FeatureValueRecord> defaults;
    for (size_t at = kFeatureHeaderWords; at + kRecordWords <= in.size(); at += kRecordWords) {
      FeatureDescriptor descriptor;
      std::memcpy(static_cast<void*>(&descriptor), &in[at], sizeof(descriptor));
      FeatureValueRecord value;
      std::memcpy(value.name, descriptor.name, sizeof(value.name));
      value.enabled = descriptor.defaultOn;
      value.intValue = descriptor.intValue;
      value.value = descriptor.value;
      value.choice = u32(descriptor.intValue);
      constexpr u32 kOwnPreset = 4;  // the default preset would switch features off
      if (std::strncmp(value.name, "Preset", sizeof(value.name)) == 0) value.choice = kOwnPreset;
      defaults.push_back(value);
    }
    const auto getName = [](const FeatureValueRecord& value) {
      return std::string_view(value.name, sizeof(value.name));
    };
    if (!std::ranges::equal(featureValues, defaults, {}, getName, getName)) {
      featureValues = std::move(defaults);
    }
    return 0;
  });
  SetAnswer(kWriteFeatures, [this](std::span<const u32> in, std::span<u32>) -> u32 {
    constexpr u32 kRecordWords = sizeof(FeatureValueRecord) / 4;
    for (size_t at = kFeatureHeaderWords; at + kRecordWords <= in.size(); at += kRecordWords) {
      FeatureValueRecord value;
      std::memcpy(static_cast<void*>(&value), &in[at], sizeof(value));
      for (FeatureValueRecord& known : featureValues) {
        if (std::memcmp(known.name, value.name, sizeof(value.name)) == 0) known = value;
      }
    }
    return 0;
  });
  SetAnswer(kReadFeatures, [this](std::span<const u32>, std::span<u32> out) -> u32 {
    constexpr u32 kRecordWords = sizeof(FeatureValueRecord) / 4;
    size_t at = kFeatureHeaderWords;
    for (const FeatureValueRecord& value : featureValues) {
      if (at + kRecordWords > out.size()) break;
      std::memcpy(&out[at], &value, sizeof(value));
      at += kRecordWords;
    }
    return 0;
  });
}

u32 KernelDriver::Call(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out) {
  const std::lock_guard lock(mutex_);
  Request request = {code, std::vector<u32>(DivideUp(inBytes, 4))};
  if (in != nullptr && inBytes != 0) std::memcpy(request.input.data(), in, inBytes);
  if (code == kGeneralRequest && request.input.size() > 2) request.code = request.input[2];
  requests.push_back(request);

  const auto found = answers_.find(request.code);
  if (found == answers_.end()) return 0;

  // Words of its own: the caller's blocks need not be aligned or whole.
  std::vector<u32> output(DivideUp(outBytes, 4));
  if (out != nullptr && outBytes != 0) std::memcpy(output.data(), out, outBytes);
  const Answer answer = found->second;  // it may change the table
  const u32 status = answer(request.input, output);
  if (out != nullptr && outBytes != 0) std::memcpy(out, output.data(), outBytes);
  return status;
}

void KernelDriver::SetAnswer(u32 code, Answer answer) {
  const std::lock_guard lock(mutex_);
  answers_[code] = std::move(answer);
}

void KernelDriver::SetAnswer(u32 code, std::vector<u32> output) {
  SetAnswer(code, [words = std::move(output)](std::span<const u32>, std::span<u32> out) -> u32 {
    std::copy_n(words.begin(), std::min(words.size(), out.size()), out.begin());
    return 0;
  });
}

void KernelDriver::Refuse(u32 code, u32 status) {
  SetAnswer(code, [status](std::span<const u32>, std::span<u32>) { return status; });
}

u32 KernelDriver::CountRequests(u32 code) const {
  return u32(std::ranges::count(requests, code, &Request::code));
}

}  // namespace roz
