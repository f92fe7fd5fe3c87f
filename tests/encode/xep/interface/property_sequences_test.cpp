#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "encode/xep/firmware/firmware_versions.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/property/hevc_properties.h"
#include "encode/xep/property/legacy_hevc_properties.h"
#include "tests/encode/command_sequences.h"
#include "tests/encode/xep/interface/property_application.h"

namespace roz {
namespace {

using Words = std::vector<u32>;
using H264 = H264Property;
using Hevc = HevcProperty;
using Legacy = LegacyHevcProperty;

constexpr u32 kLayers = 4, kNo = ~0u;

// Packages of the firmware that an interface talks to.
struct Packages {
  std::vector<u32> configuration;  // what holds until it is said anew
  u32 selectLayer = 5, rate = 0;   // of the selected one
  u32 start = 0, header = 0, sliceHeader = 0, input = 0, qpMap = 0;
};

Packages GetPackages(u32 type) {
  if (type == kLegacyHevc) return {.configuration = {3, 4, 6, 7, 8, 9, 11, 14, 15}, .rate = 9};
  const FirmwareVersion& version =
      GetFirmwareVersion(type == kHevc ? XepCodec::Hevc : XepCodec::H264, FirmwareInterface::V13);
  const auto getId = [&](FirmwarePackage package) { return version.packages[package].id; };
  Packages packages = {.selectLayer = getId(kPackageSelectLayer),
                       .rate = getId(kPackageLayerParams),
                       .start = getId(kPackageStart),
                       .header = getId(kPackageHeaderData),
                       .sliceHeader = getId(kPackageSliceHeader),
                       .input = getId(kPackageInputPicture),
                       .qpMap = getId(kPackageQpMap)};
  for (const FirmwarePackage package :
       {kPackageSessionInit, kPackageLayerConfig, kPackageSliceConfig, kPackageConfig,
        kPackageLoopFilter, kPackageModeParams, kPackageLayerParams, kPackageOptionParams,
        kPackagePictureFlag, kPackageEncodeConfig, kPackageControlWord}) {
    packages.configuration.push_back(getId(package));
  }
  return packages;
}

// Reads what the firmware gets as those do who see all temporal layers, or only the lower ones.
class PropertyStream {
 public:
  explicit PropertyStream(u32 type) : isHevc_(type == kHevc), packages_(GetPackages(type)) {}

  void Read(const XepEncoderBlock::Task& task) {
    Words sps, pps;
    bool hasMap = false;
    for (const auto& [id, payload] : task.packages) {
      constexpr u32 kSps = 2, kPps = 3;
      if (id == packages_.selectLayer) {
        layer_ = payload[0];
      } else if (id == packages_.header) {
        if (payload[0] == kSps) sps = payload;
        if (payload[0] == kPps) pps = payload;
      } else if (id == packages_.qpMap) {
        hasMap = payload[0] != 0;
      } else if (id == packages_.start) {
        configuration.clear();
        pictures_.clear();
        std::ranges::fill(pps_, Words());
        awaitsKey = false;
      } else if (std::ranges::count(packages_.configuration, id) != 0) {
        configuration[{id, id == packages_.rate ? layer_ : 0}] = payload;
      }
    }
    if (!task.isPicture || packages_.header == 0 || !problem.empty()) return;

    // The last layer that was selected is the picture's.
    const std::string name = "picture " + std::to_string(task.id) + ' ';
    const u32 unit = task.Find(packages_.sliceHeader)->payload[0];
    constexpr u32 kH264Idr = 5, kHevcIdr = 20;
    const bool isIdr = isHevc_ ? unit >> 25 == kHevcIdr : (unit >> 24 & 31) == kH264Idr;
    const bool hasHeaders = !sps.empty() && !pps.empty();
    if (isIdr) pictures_.clear();
    if (isIdr && std::exchange(awaitsKey, false) && !hasHeaders) {
      problem = name + "should have brought headers";
    }
    for (u32 highest = layer_; highest < kLayers; ++highest) {
      if (hasHeaders) pps_[highest] = pps;
      const Words& known = pps_[highest];
      constexpr u32 kChangesQp = 2;  // within a picture
      if (known.empty()) problem = name + "comes before the parameter sets";
      if (isHevc_ && hasMap && !known.empty() && (known[3] & kChangesQp) == 0) {
        problem = name + "has a map that the PPS doesn't announce";
      }
    }
    const Words& input = task.Find(packages_.input)->payload;
    const u32 reference = input[9], place = input[10];
    if (reference != kNo) {
      const auto found = pictures_.find(reference);
      if (found == pictures_.end()) problem = name + "refers to what isn't there";
      if (found != pictures_.end() && found->second > layer_)
        problem = name + "needs a higher layer";
    }
    pictures_[place] = layer_;
  }

  // What the firmware has heard, the last of each kind and layer.
  std::map<std::pair<u32, u32>, Words> configuration;
  bool awaitsKey = false;  // with headers
  std::string problem;

 private:
  const bool isHevc_;
  const Packages packages_;
  u32 layer_ = 0;
  Words pps_[kLayers];           // that decoders have, by the highest layer that they see
  std::map<u32, u32> pictures_;  // layers of those that are kept, by their place
};

// --- The application

// A property by its number in each interface. It gets one of `count` values.
struct Choice {
  const char* name;
  u32 h264, hevc, legacy;
  u32 least, count;
  enum Kind { kOfLayer, kPlain, kStatic } kind = kPlain;  // static: the stream begins anew
};

constexpr Choice kChoices[] = {
    {"rate", H264::TargetBitrate, Hevc::TargetBitrate, Legacy::TargetBitrate, 500'000, 64,
     Choice::kOfLayer},
    {"peak rate", H264::PeakBitrate, Hevc::PeakBitrate, Legacy::PeakBitrate, 900'000, 64,
     Choice::kOfLayer},
    {"frame rate", H264::FrameRateNumerator, Hevc::FrameRateNumerator, Legacy::FrameRateNumerator,
     15, 46, Choice::kOfLayer},
    {"buffer", H264::LayerBufferSize, Hevc::LayerBufferSize, Legacy::LayerBufferSize, 0, 64,
     Choice::kOfLayer},
    {"QP", H264::LayerQpIntra, Hevc::LayerQpIntra, Legacy::LayerQp1, 10, 40, Choice::kOfLayer},
    {"layers in use", H264::ActiveTemporalLayerCount, Hevc::ActiveTemporalLayerCount,
     Legacy::ActiveTemporalLayerCount, 1, kLayers},
    {"slices", H264::SliceSizeInMbs, Hevc::SliceSizeInCtbs, Legacy::SliceSizeInCtbs, 100, 64},
    {"delimiters", H264::InsertAud, Hevc::InsertAud, kNo, 0, 2},
    {"maps", H264::PitchedBufferMode, Hevc::QpMapMode, kNo, 0, 3},
    {"layers", H264::TemporalLayerCount, Hevc::TemporalLayerCount, Legacy::TemporalLayerCount, 1,
     kLayers, Choice::kStatic},
    {"IDR period", H264::IdrPeriod, Hevc::IdrPeriod, Legacy::IdrPeriod, 0, 9, Choice::kStatic},
    {"repeated headers", H264::HeaderRepeatMode, Hevc::HeaderRepeatMode, Legacy::HeaderRepeatMode,
     0, 3, Choice::kStatic},
    {"rate control", H264::RateControlMethod, Hevc::RateControlMethod, Legacy::RateControlMethod, 0,
     4, Choice::kStatic},
    {"refresh", H264::IntraRefreshMode, Hevc::IntraRefreshMode, Legacy::IntraRefreshMode, 0, 3,
     Choice::kStatic},
    {"constrained intra", H264::ConstrainedIntraPred, Hevc::ConstrainedIntraPred,
     Legacy::ConstrainedIntraPred, 0, 2, Choice::kStatic},
};

constexpr u32 kLayersInUse = 5, kLayerCount = 9;
static_assert(kChoices[kLayersInUse].hevc == Hevc::ActiveTemporalLayerCount &&
              kChoices[kLayerCount].hevc == Hevc::TemporalLayerCount);

class PropertyApplication {
 public:
  explicit PropertyApplication(Encoder& encoder)
      : stream(encoder.type), encoder_(encoder), readCount_(encoder.block.tasks.size()) {
    if (encoder_.Create(Pick(0x00110000, 0x00100000, 0x00040007)) != kEncodeOk)
      problem_ = "there is none";
    session_ = encoder_.session;
    SetState(1);
  }
  ~PropertyApplication() {
    encoder_.session = session_;
    encoder_.Run(GetNumbers(encoder_.type).destroy);
  }

  void Choose(const Choice& choice, u32 value) {
    const u32 id = Pick(choice.h264, choice.hevc, choice.legacy);
    if (id == kNo) return;
    if (choice.kind == Choice::kStatic) SetState(0);
    if (choice.kind == Choice::kOfLayer) SelectLayer(value % kLayers);
    if (encoder_.Get(id) == kEncodeOk) {
      encoder_.Set(id, encoder_.value.type, choice.least + value % choice.count);
    }
    SelectLayer(0);
    if (choice.kind == Choice::kStatic) SetState(1);
  }

  // `request`: 1 an IDR picture, 2 an intra one.
  void Encode(u32 request = 0, bool withHeaders = false) {
    const u32 type =
        Pick(H264::PictureTypeRequest, Hevc::PictureTypeRequest, Legacy::PictureTypeRequest);
    const u32 headers = Pick(H264::ForceHeaders, Hevc::ForceHeaders, Legacy::ForceHeaders);
    encoder_.Get(headers);
    const ValueType headersType = encoder_.value.type;
    encoder_.Set(type, ValueType::Unsigned, request);
    encoder_.Set(headers, headersType, withHeaders);
    const u32 picture =
        Pick(H264::InputPictureResource, Hevc::InputPictureResource, Legacy::InputPicture);
    encoder_.Set(picture, ValueType::Resource, 0);
    encoder_.Set(Pick(H264::QpMap, Hevc::QpMap, picture), ValueType::Resource, 0);
    Submit();
    stream.awaitsKey |= request == 1 && withHeaders && !encoder_.device.commandSpaceIsFull;
    Read();
    encoder_.Set(type, ValueType::Unsigned, 0);
    encoder_.Set(headers, headersType, false);
  }

  // The picture is refused, and comes again.
  void EncodeLate() {
    encoder_.device.commandSpaceIsFull = true;
    Encode(1);
    encoder_.device.commandSpaceIsFull = false;
  }

  void SetState(u32 state) {
    if (encoder_.SetState(state) != kEncodeOk) problem_ = "it doesn't change its state";
    if (state != 0) Read();
  }

  const std::string& GetProblem() {
    if (problem_.empty()) problem_ = stream.problem;
    return problem_;
  }

  // All that can be set.
  std::map<std::pair<u32, u32>, XepTypedValue> GetProperties() {
    constexpr u32 kIdCount = 133;
    std::map<std::pair<u32, u32>, XepTypedValue> values;
    for (u32 layer = 0; layer < kLayers; ++layer) {
      SelectLayer(layer);
      for (u32 id = 0; id < kIdCount; ++id) {
        if (encoder_.Get(id) == kEncodeOk) values[{layer, id}] = encoder_.value;
      }
    }
    SelectLayer(0);
    return values;
  }
  void SetProperties(const std::map<std::pair<u32, u32>, XepTypedValue>& wanted) {
    SetState(0);
    const auto own = GetProperties();
    for (const auto& [key, value] : wanted) {
      const auto found = own.find(key);
      if (found == own.end() || found->second.word == value.word) continue;
      SelectLayer(key.first);
      encoder_.Set(key.second, value.type, value.word);
    }
    SelectLayer(0);
    SetState(1);
  }

  PropertyStream stream;

 private:
  u32 Pick(u32 h264, u32 hevc, u32 legacy) const {
    return encoder_.type == kH264 ? h264 : encoder_.type == kHevc ? hevc : legacy;
  }
  void SelectLayer(u32 layer) {
    encoder_.Set(Pick(H264::LayerIndex, Hevc::LayerIndex, Legacy::LayerIndex), ValueType::Unsigned,
                 layer);
  }
  void Submit() {
    const Numbers numbers = GetNumbers(encoder_.type);
    u32 id = 0;
    const u32 status = encoder_.Run(numbers.submit, {Encoder::At(&id)});
    if (status != (encoder_.device.commandSpaceIsFull ? kEncodeFailed : kEncodeOk)) {
      problem_ = "a picture is refused";
    }
    while (encoder_.Run(numbers.query) == kEncodeOk) {
    }
  }
  void Read() {
    const auto& tasks = encoder_.block.tasks;
    while (readCount_ < tasks.size()) stream.Read(tasks[readCount_++]);
  }

  Encoder& encoder_;
  u32 session_ = 0;
  size_t readCount_;
  std::string problem_;
};

constexpr SessionCommand<PropertyApplication> kCommands[] = {
    {"pictures",
     [](PropertyApplication& a, u32 v) {
       for (u32 i = 0; i <= v % 6; ++i) a.Encode();
     }},
    {"IDR picture", [](PropertyApplication& a, u32 v) { a.Encode(1, v % 2 != 0); }},
    {"picture with headers", [](PropertyApplication& a, u32 v) { a.Encode(v % 3, true); }},
    {"picture that is refused at first", [](PropertyApplication& a, u32) { a.EncodeLate(); }},
    {"pause",
     [](PropertyApplication& a, u32) {
       a.SetState(2);
       a.SetState(1);
     }},
};

struct Start {
  u32 type, layers;
};

std::string FindProblem(const Start& start, const Steps& steps) {
  const u32 type = start.type;
  Encoder encoder(type);
  encoder.options->qpMap = true;
  encoder.block.isLegacy = type == kLegacyHevc;
  PropertyApplication application(encoder);
  for (const u32 choice : {kLayerCount, kLayersInUse}) {
    application.Choose(kChoices[choice], start.layers - 1);
  }
  for (const Step& step : steps) {
    if (!application.GetProblem().empty()) break;
    if (step.command < std::size(kChoices)) {
      application.Choose(kChoices[step.command], step.value);
    } else {
      kCommands[step.command - std::size(kChoices)].run(application, step.value);
    }
  }
  constexpr u32 kWholePattern = 9;
  for (u32 i = 0; i < kWholePattern; ++i) application.Encode();
  if (!application.GetProblem().empty()) return application.GetProblem();

  const auto properties = application.GetProperties();
  PropertyApplication fresh(encoder);
  fresh.SetProperties(properties);
  fresh.Encode();
  if (!fresh.GetProblem().empty()) return "a fresh session: " + fresh.GetProblem();
  for (const auto& [key, words] : fresh.stream.configuration) {
    if (application.stream.configuration[key] == words) continue;
    return "package " + std::to_string(key.first) + " of layer " + std::to_string(key.second) +
           " isn't that of a fresh session";
  }
  return "";
}

TEST(PropertySequences, SessionsGoOnLikeFreshOnes) {
  std::vector<const char*> names;
  for (const Choice& choice : kChoices) names.push_back(choice.name);
  for (const auto& command : kCommands) names.push_back(command.name);
  for (const Start& start :
       {Start{kHevc, 1}, {kHevc, 3}, {kH264, 1}, {kH264, 2}, {kLegacyHevc, 1}, {kLegacyHevc, 3}}) {
    SCOPED_TRACE(testing::Message() << "type " << start.type << ", layers " << start.layers);
    TrySequences(100, 20, names, [&](const Steps& steps) { return FindProblem(start, steps); });
  }
}

}  // namespace
}  // namespace roz
