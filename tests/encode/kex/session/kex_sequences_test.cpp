/*
 * Runs sequences of settings, pictures and stream changes on encoding sessions and checks that
 * decoders could read what comes out. Application drives a session and retries when it has no free
 * task; the fake firmware records the tasks. KexStream reads them in order, keeps the last package
 * of each kind, and hands each picture to model decoders that compare its references with their
 * own. At the end Run opens a fresh session with the settings still in force and expects its
 * firmware to hear the same configuration. Tasks must be read before another session opens, since
 * opening clears the firmware's record.
 */
#include <cstring>
#include <map>

#include "core/adapter/platform_info.h"
#include "encode/kex/session/kex_full_session.h"
#include "encode/kex/session/kex_svc_session.h"
#include "tests/encode/command_sequences.h"
#include "tests/encode/h264_decoder.h"
#include "tests/encode/kex/session/kex_session_fixture.h"

namespace roz {
namespace {

using Words = std::vector<u32>;

// Copies as much as both sides have, so a short payload isn't read past its end, and fields beyond
// it keep what their declaration gives them. Copying also avoids reading the words through a
// pointer to another type.
template <typename T>
T ReadAs(const Words& words) {
  T value;
  std::memcpy(static_cast<void*>(&value), words.data(),
              std::min(sizeof(value), words.size() * sizeof(u32)));
  return value;
}

// Takes what the firmware gets, and decodes what it would write: for those who see all temporal
// layers, and for those who see only the lower ones.
class KexStream {
 public:
  static constexpr u32 kLayers = 4;

  // Packages are read in the order in which the firmware gets them, because a picture is coded by
  // what came before it. Kinds that aren't kept here are passed over.
  void Read(const KexFirmware::Task& task) {
    for (const KexFirmware::Package& package : task.packages) {
      switch (package.id) {
        case kKexIdSessionParameters:
          // Session parameters begin anew, so nothing heard earlier may count, or a group that the
          // session forgot to send again would go unnoticed. The decoders stay as they are, since
          // viewers go on with the same stream.
          configuration.clear();
          [[fallthrough]];
        case kKexIdSvcExtension:
        case kKexIdGroup19:
          configuration[package.id] = package.payload;
          break;
        case kKexIdLayerSelector:
          // A layer's rate comes first and its selector after it, so the rate has already replaced
          // that of layer 0. The swap puts the old one back and files the new one under its layer.
          // If A comes, then B and a selector of 2, A stays under the plain id and B goes to id +
          // 0x200. For layer 0 the new rate ends up under the plain id again.
          std::swap(configuration[kKexIdRateControl], lastRate_);
          configuration[kKexIdRateControl + (package.payload[0] << 8)] = std::move(lastRate_);
          break;
        case kKexIdEncode:
          ReadPicture(package.payload, task.pictures);
          break;
        default:
          // Packages of configuration share the top byte of their id with the picture control;
          // others change nothing here.
          if (package.id >> 24 != kKexIdPictureControl >> 24) break;
          // Kept in case a selector follows and shows that this rate belongs to another layer.
          if (package.id == kKexIdRateControl) lastRate_ = configuration[package.id];
          configuration[package.id] = package.payload;
      }
    }
  }

  // What the firmware has heard since the session began, the last of each kind.
  std::map<u32, Words> configuration;
  // Empty while all is well. The first problem stays, as those after it would mostly follow from
  // it.
  std::string problem;
  u32 pictureCount = 0;

 private:
  // One viewer: the parameter sets that reached it last, and a decoder that exists once the first
  // of them have come.
  struct Decoder {
    Words parameterSets;
    std::optional<H264Decoder> decoder;
  };

  // What the firmware writes into the SPS and the PPS now: of the session its profile, level, kind
  // and size, then all that pictures share.
  Words GetParameterSets() {
    Words sets;
    // A word that a package lacks counts as 0. Looking up a package that never came leaves an
    // empty entry in the configuration.
    const auto take = [&](u32 id, std::initializer_list<u32> places) {
      const Words& words = configuration[id];
      for (const u32 place : places) sets.push_back(place < words.size() ? words[place] : 0);
    };
    // Decode picks the order count type, its bits and the number of references as words 0, 1 and 2
    // of the result, so these three have to stay in front.
    take(kKexIdPictureControl,
         {kOrderType, kOrderBits, kMaxReferences, 0, 1, 6, 7, 8, 9, 16, 17, 18, 20, 21, 23, 24});
    take(kKexIdSessionParameters, {1, 2, 3, 4, 5});
    take(kKexIdVui, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 20});
    return sets;
  }
  enum ControlWord : u32 { kOrderType = 14, kOrderBits = 15, kMaxReferences = 22 };

  void ReadPicture(const Words& payload, u64 surface) {
    const auto coded = ReadAs<KexEncodePackage>(payload);
    const u32 tag = pictureCount++;
    // Places of kept pictures are offsets within one surface, so with another surface the old ones
    // mean nothing.
    if (surface != surface_) tags_.clear();
    surface_ = surface;

    // Indexed by picType, which has to be below 5. Types 2 and 3 both read as I; whether a picture
    // is an IDR comes from its flag instead.
    constexpr char kTypes[] = {'P', 'B', 'I', 'I', 'P'};
    H264CodedPicture picture = {.tag = tag,
                                .type = kTypes[coded.picType],
                                .field = coded.pictureStructure,
                                .isIdr = coded.idrFlag != 0,
                                .isReference = coded.referenceFlag != 0,
                                .temporalLayer = coded.temporalLayerIndex,
                                .frameNumber = coded.frameNumber,
                                .orderCount = coded.pictureOrderCount};
    for (const auto& command : coded.list0Commands) {
      if (command.kind == 0) continue;
      // Kind 0 is an unused place. In H.264 the command 2 names a long-term picture, and 0 counts
      // back from the current picture number.
      picture.reorderings[0].push_back({command.kind == 2 ? 2u : 0u, command.value});
    }
    for (const auto& marking : coded.markings) {
      if (marking.operation == 0) continue;
      picture.markings.push_back(
          {marking.operation, marking.operation == 1 ? marking.a : marking.b});
    }
    // A viewer gets the pictures of its own layer and of those below. A picture of layer 2 goes to
    // viewers 2 and 3, so if one of layer 1 referred to it, viewer 1 would find it missing.
    for (u32 layer = picture.temporalLayer; layer < kLayers && problem.empty(); ++layer) {
      problem = Decode(decoders_[layer], picture, coded);
    }
    // Noted after decoding, because the picture may be written over one that is kept at the same
    // place, and its references have to be looked up among the older ones.
    tags_[coded.reconstructedLumaOffset] = tag;
  }

  // Returns an empty string if the viewer can decode the picture with the references that the
  // session meant.
  std::string Decode(Decoder& reader, const H264CodedPicture& picture,
                     const KexEncodePackage& coded) {
    const std::string name = "picture " + std::to_string(picture.tag) + ' ';
    const Words sets = GetParameterSets();
    constexpr u32 kBothHeaders = 0x11;
    // Headers may be repeated before any picture if they say the same. New ones may come with an
    // IDR picture alone, as the decoder starts over with them.
    if (coded.insertHeaders == kBothHeaders && reader.parameterSets != sets) {
      if (!picture.isIdr) return name + "brings others than the pictures before it";
      reader.parameterSets = sets;
      // Order count type 0 carries the low bits of the count, whose number is stored less 4. Gaps
      // in the frame numbers are allowed with layers, since a viewer of the lower ones misses the
      // pictures between.
      reader.decoder.emplace(
          H264Decoder::Stream{.maxReferences = sets[2],
                              .orderCountBits = sets[0] == 0 ? sets[1] + 4 : 0,
                              .allowsGaps = configuration.contains(kKexIdSvcExtension)});
    }
    // Catches a change of the configuration that reached the firmware without headers, and a first
    // picture without any, when the viewer's sets are still empty.
    if (reader.parameterSets != sets) return name + "is coded by parameter sets that never came";
    if (!reader.decoder->Decode(picture)) return reader.decoder->problem;
    for (const u32 list : {0, 1}) {
      if (picture.type == 'I' || (list == 1 && picture.type != 'B')) continue;
      const auto meant = tags_.find(coded.references[2 * list].lumaOffset);
      if (meant == tags_.end()) return name + "refers to what isn't there";
      if (reader.decoder->lists[list][0] != meant->second) {
        return name + "refers to " + std::to_string(meant->second) + ", for decoders to " +
               std::to_string(reader.decoder->lists[list][0]);
      }
    }
    return {};
  }

  Decoder decoders_[kLayers];  // by the highest layer that they see
  // The rate that stood under the plain id before the latest one came, for a selector to put back.
  Words lastRate_;
  u64 surface_ = 0;
  std::map<u32, u32> tags_;  // of the pictures that are kept, by their place
};

// A part of the configuration that an application changes.
struct Setting {
  const char* name;
  // Takes the place of the configuration's groups in Set, so bits that were there before don't
  // remain.
  u32 groups;
  void (*change)(KexSessionConfig&, u32 value);
};

// The order matters: Encode picks the second picture when the stream has the second width.
constexpr u32 kWidths[] = {128, 64}, kHeight = 96;  // of the pictures that it has
constexpr u32 kBaseline = 66, kMain = 77;

// An application with one session.
class Application {
 public:
  Application(VideoDevice& device, KexFirmware& firmware, VideoResource* (&pictures)[2])
      : device_(device), firmware_(firmware), pictures_(pictures) {}
  // The session is handed over together with the device, so the device has to outlive the
  // application.
  ~Application() { DestroyKexSession(&device_, std::move(session_)); }

  struct Stream : KexStreamParams {
    u32 references = 0;  // 0: as many as it takes
    u32 layers = 0;      // 0: a session without them
  };

  void Open(const Stream& stream, bool usesBothPipes) {
    stream_ = stream;
    // Drops what other sessions sent, so that this stream begins with its own first task.
    firmware_.tasks.clear();
    if (stream.layers != 0) {
      session_ = std::make_unique<KexH264SessionB>(
          KexSvcParams{.stream = stream, .temporalLayerCount = stream.layers});
    } else {
      session_ = std::make_unique<KexH264SessionA>(KexFullParams{
          .stream = stream, .maxReferences = stream.references, .usesBothPipes = usesBothPipes});
    }
    // Failures are kept rather than returned; GetProblem reports them after the step.
    if (StartKexSession(&device_, &session_) != kResultOk) problem_ = "it doesn't start";
  }

  void Change(const Stream& stream) {
    stream_ = stream;
    // The changed stream begins with a top field, even if the last one stopped between two fields.
    isBottom_ = false;
    const KexReInitParams params = {.mode = stream.layers != 0 ? kKexSvc : kKexFull,
                                    .stream = stream,
                                    .maxReferences = stream.references,
                                    .temporalLayerCount = std::max(stream.layers, 1u)};
    if (session_->ReInitialize(&device_, params) != kResultOk) problem_ = "it doesn't go on";
  }

  // Changes the session's present configuration and offers one group or more of it. A refusal is a
  // valid answer, left to the caller to judge. If there is no free task, finished outputs are
  // released and the same configuration is offered once more.
  Result Set(const Setting& setting, u32 value) {
    KexSessionConfig config;
    session_->GetConfig(&config);
    config.groups = setting.groups;
    setting.change(config, value);
    Result result = session_->SetConfig(&device_, &config);
    if (result == kKexResultNoTask) {
      Collect();
      result = session_->SetConfig(&device_, &config);
    }
    return result;
  }

  void Encode(const KexPictureParams& wanted) {
    KexPictureParams params = wanted;
    // In field mode the calls alternate between structure 2 and 3, whatever the caller asked for,
    // so that two calls make one frame.
    if (stream_.fieldMode) params.structure = isBottom_ ? 3 : 2;
    const KexPictureItems items = {.params = &params,
                                   .input = pictures_[stream_.width == kWidths[1]]};
    u32 id = 0;
    Result result = session_->EncodePicture(&device_, items, &id);
    if (result == kKexResultNoTask) {
      Collect();
      result = session_->EncodePicture(&device_, items, &id);
    }
    // Unlike a setting, a picture may not be refused: after one retry any failure is a problem.
    if (result != kResultOk && problem_.empty()) problem_ = "a picture is refused";
    if (stream_.fieldMode) isBottom_ = !isBottom_;
  }

  void Collect() {
    KexOutputDescriptor outputs[16];
    u32 count = std::size(outputs);
    // The count goes in as the room of the array and comes back as the number of outputs. With
    // none there is no last one to release.
    if (session_->QueryOutput(&device_, &count, outputs, false) != kResultOk || count == 0) return;
    session_->ReleaseOutput(&device_, outputs[count - 1].number);
  }

  // Decodes what has come since the last time.
  const std::string& GetProblem() {
    // Reads each task once and then drops it. A problem of the application itself comes before one
    // that the decoders find, and either stays.
    for (const KexFirmware::Task& task : firmware_.tasks) decoded.Read(task);
    firmware_.tasks.clear();
    if (problem_.empty()) problem_ = decoded.problem;
    return problem_;
  }

  KexH264SessionRoot& GetSession() { return *session_; }
  const Stream& GetStream() const { return stream_; }

  KexStream decoded;

 private:
  VideoDevice& device_;
  KexFirmware& firmware_;
  VideoResource* (&pictures_)[2];
  std::unique_ptr<KexH264SessionRoot> session_;
  Stream stream_;
  bool isBottom_ = false;
  std::string problem_;
};

// --- What it may do

void SetRate(KexSessionConfig& config, u32 value) {
  KexRateControlConfig& rate = config.rateControl[0];
  // Method and rate vary apart, as 2 and 5 share no factor: 7 gives method 3 at 3,000,000. Equal
  // rates leave the check no peak to raise, and FindRateProblem relies on them.
  rate.method = value % 2 != 0 ? 3 : 4;
  rate.targetBitRate = rate.peakBitRate = 1'000'000 * (1 + value % 5);
}
void SetAspect(KexSessionConfig& config, u32 value) {
  config.vui.aspectRatioInfoPresent = value % 2;
  config.vui.aspectRatioIdc = 1 + value % 3;
}

// The place in this table is the number of the command, with kCommands counted on after it. The
// values are folded into small ranges so that any number serves. Cropping takes 7 as the fourth
// offset with a value of 1, and needs the four offsets to lie side by side. Slices begin at 40
// macroblocks and pass the 48 of a whole 128 x 96 picture from 9 on.
constexpr Setting kSettings[] = {
    {"constrained intra", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.useConstrainedIntraPred = v % 2; }},
    {"CABAC", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.cabacEnable = v % 2; }},
    {"loop filter", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.loopFilterDisable = v % 2; }},
    {"IDR period", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.idrPeriod = v % 9; }},
    {"I period", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.intraPeriod = v % 7; }},
    {"header period", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.headerPeriod = v % 5; }},
    {"cropping", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { (&c.pictureControl.cropLeftOffset)[v % 4] = v / 4 % 3; }},
    {"order counts", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.picOrderCntType = v % 2 * 2; }},
    {"SPS id", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.spsId = v % 3; }},
    {"PPS id", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.ppsId = v % 3; }},
    {"constraints", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.constraintSetFlags = v % 3 * 4; }},
    {"B pictures", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.bPicPattern = v % 4; }},
    {"referenced B pictures", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.bPicturesUnreferenced = v % 2; }},
    {"weights", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.weightPredModeBPicture = v % 3; }},
    {"slices", kKexPictureControl,
     [](KexSessionConfig& c, u32 v) { c.pictureControl.numMbsPerSlice = 40 + v; }},
    {"rates", kKexRateControl, SetRate},
    {"rates without a restart", kKexRateControl,
     [](KexSessionConfig& c, u32 v) {
       SetRate(c, v);
       c.rateControl[0].reInitDisable = 1;
     }},
    {"frame rate", kKexRateControl,
     [](KexSessionConfig& c, u32 v) { c.rateControl[0].frameRateNum = 15 * (1 + v % 4); }},
    {"aspect ratio", kKexVui, SetAspect},
    {"rates and aspect ratio", kKexRateControl | kKexVui,
     [](KexSessionConfig& c, u32 v) {
       SetRate(c, v);
       SetAspect(c, v);
     }},
    {"temporal layers", kKexLayers,
     [](KexSessionConfig& c, u32 v) { c.layers.numTemporalEnhancementLayers = v % 4; }},
    {"what can't be", kKexPictureControl | kKexRateControl,
     [](KexSessionConfig& c, u32 v) {
       // These two could be taken by themselves, but each comes with something wrong; SPS ids end
       // at 31, for one. If a refusing session kept a part of them, it would differ from the fresh
       // session at the end.
       c.pictureControl.cabacEnable ^= 1;
       c.pictureControl.cropTopOffset += 1;
       if (v % 3 == 0) c.pictureControl.spsId = 32;
       if (v % 3 == 1) c.pictureControl.picOrderCntType = 1;
       if (v % 3 == 2) c.rateControl[0].method = 9;
     }},
};

// Run at compile time: a name that isn't in the table would lead past its end, which the compiler
// refuses in a constant.
constexpr u32 Find(std::string_view name) {
  u32 place = 0;
  while (kSettings[place].name != name) ++place;
  return place;
}
constexpr u32 kRates = Find("rates"), kRatesWithoutRestart = Find("rates without a restart"),
              kBPictures = Find("B pictures");

// Run tells the two commands that encode by their places 0 and 1, so they have to stay first.
constexpr SessionCommand<Application> kCommands[] = {
    {"pictures",
     [](Application& a, u32 v) {
       for (u32 i = 0; i <= v % 6; ++i) a.Encode({});
     }},
    {"picture",
     [](Application& a, u32 v) {
       // With layers B pictures, type 1, are left out.
       constexpr u32 kTypesWithLayers[] = {0, 2, 3, 4};
       KexPictureParams params;
       params.pictureType = a.GetStream().layers != 0 ? kTypesWithLayers[v % 4] : v % 6;
       // Uses another part of the value than the type, so without layers each type comes with and
       // without headers: 2 is type 2 without, 8 is type 2 with them.
       params.insertHeaders = params.insertHeadersAlt = v / 6 % 2 != 0;
       a.Encode(params);
     }},
    {"outputs", [](Application& a, u32) { a.Collect(); }},
    {"stream",
     [](Application& a, u32 v) {
       // Each property takes its own part of the value. For 13 without layers the width changes,
       // the profile is Main, 13 / 4 % 3 = 0 turns field mode on, and 13 / 12 = 1 asks for 1 + 1
       // references.
       Application::Stream stream = a.GetStream();
       if (v % 2 != 0) stream.width = kWidths[stream.width == kWidths[0]];
       stream.profile = v / 2 % 2 != 0 ? kBaseline : kMain;
       if (stream.layers == 0) {
         stream.fieldMode = v / 4 % 3 == 0;
         stream.references = v / 12 % 2 != 0 ? 1 + stream.fieldMode : 0;
       }
       a.Change(stream);
     }},
    {"protection", [](Application& a, u32 v) { a.GetSession().forcesProtectedInput = v % 2 != 0; }},
};

struct KexSequencesTest : KexFirmwareTest {
  KexSequencesTest() {
    // Chosen before the limits are made, as they are built from this entry.
    device.shell->gpu = &GetGpu(GpuVariant::k130b);  // with B pictures and both pipes
    device.kexLimits = std::make_unique<KexFamilyLimits>(*device.shell->gpu);
    EXPECT_EQ(device.kexLimits->Initialize(&device), kResultOk);
    device.shell->platform->adapter.hasProtectedMemory = 1;
  }

  // Returns an empty string if the stream could be read to its end and the firmware has heard the
  // same as from a fresh session. Settings that were accepted are collected on the way, to be
  // given to that session later.
  std::string Run(const Steps& steps, u32 layers, bool usesBothPipes) {
    Application application(device, firmware, pictures);
    Application::Stream stream = {{kStream}, 0, layers};
    stream.width = kWidths[0];
    stream.height = kHeight;
    stream.profile = kMain;
    application.Open(stream, usesBothPipes);
    Steps settings;  // that the stream has now
    // Whether a setting was accepted or a picture asked for since the session opened or its stream
    // last changed.
    bool hasSettings = false;
    for (const Step& step : steps) {
      if (!application.GetProblem().empty()) break;
      if (step.command < std::size(kSettings)) {
        const Setting& setting = kSettings[step.command];
        // A refused setting isn't noted, so the session has to go on as if it had never been
        // offered.
        if (application.Set(setting, step.value) != kResultOk) continue;
        // The first rate starts the firmware's control whatever it says.
        const bool starts = step.command == kRatesWithoutRestart && !hasSettings;
        // Noted as plain rates if it came first, so that the fresh session isn't told to keep a
        // control that it hasn't started.
        settings.push_back({starts ? u32(kRates) : step.command, step.value});
        hasSettings = true;
        continue;
      }
      const SessionCommand<Application>& command = kCommands[step.command - std::size(kSettings)];
      command.run(application, step.value);
      hasSettings |= command.run == kCommands[0].run || command.run == kCommands[1].run;
      if (std::string_view(command.name) != "stream") continue;
      // Asked for after the change, since the new stream decides what remains. Baseline has no B
      // pictures in H.264, so a pattern left over there would be an error.
      KexSessionConfig config;
      application.GetSession().GetConfig(&config);
      const u32 bPictures = config.pictureControl.bPicPattern;
      if (bPictures != 0 && application.GetStream().profile == kBaseline) {
        return "B pictures go on in the Baseline profile";
      }
      // Of the earlier settings just the B pictures are expected to survive a change of the
      // stream. The pattern can serve as the value again because it is below 4, where the
      // setting's remainder leaves it as it is.
      settings = {{kBPictures, bPictures}};
      hasSettings = false;
    }
    constexpr u32 kWholeGroup = 8;
    // Nine pictures, so that a group of eight ends and the next one begins, and the last settings
    // are surely used by some picture.
    for (u32 i = 0; i <= kWholeGroup; ++i) application.Encode({});
    if (!application.GetProblem().empty()) return application.GetProblem();

    // The first application is still open, but its tasks have been read by now, so clearing them
    // in Open loses nothing.
    Application fresh(device, firmware, pictures);
    fresh.Open(application.GetStream(), usesBothPipes);
    fresh.Set({"nothing", 0, [](KexSessionConfig&, u32) {}}, 0);  // but what it begins with
    for (const Step& step : settings) fresh.Set(kSettings[step.command], step.value);
    // One picture makes sure that the settings have gone to the firmware before the two are
    // compared.
    fresh.Encode({});
    if (!fresh.GetProblem().empty()) return "a fresh session: " + fresh.GetProblem();
    // Goes by the packages of the fresh session. One that the older session never sent is looked
    // up as empty and so counts as different.
    for (const auto& [id, words] : fresh.decoded.configuration) {
      const Words& heard = application.decoded.configuration[id];
      if (heard == words) continue;
      const auto place = std::ranges::mismatch(heard, words).in1 - heard.begin();
      // The mask takes off the top byte, which the kinds have in common, but leaves the layer, so
      // a rate of layer 2 still shows its 0x200.
      return "package " + std::to_string(id & 0xFFFFFF) + " has another word " +
             std::to_string(place) + " than in a fresh session";
    }
    return FindRateProblem(application.decoded.configuration);
  }

  // The decoder's buffer follows the rates, which are those of each picture.
  static std::string FindRateProblem(std::map<u32, Words>& configuration) {
    const auto rate = ReadAs<KexRateControlConfig>(configuration[kKexIdRateControl]);
    const auto vui = ReadAs<KexVuiConfig>(configuration[kKexIdVui]);
    if (rate.method == 0) return "";
    if (rate.targetBitsPerFrame == 0) return "pictures have no bits";
    // A rate that keeps the control running leaves the decoder's buffer as it was, so the two may
    // differ then. Otherwise 2,000,000 bits per second have to show as 2,000,000 / 1024 - 1 =
    // 1952.
    const bool follows = rate.reInitDisable == 0;
    return follows && vui.bitRateValueMinus1[0] != rate.targetBitRate / 1024 - 1
               ? "the decoder's buffer is filled at another rate"
               : "";
  }

  // The order has to be that of the numbers in Run: the settings first, then the commands.
  static std::vector<const char*> GetAllNames() {
    std::vector<const char*> names;
    for (const Setting& setting : kSettings) names.push_back(setting.name);
    for (const auto& command : kCommands) names.push_back(command.name);
    return names;
  }

  VideoResource* pictures[2] = {CreateBuffer(ResourceFormat::NV12, kWidths[0], kHeight),
                                CreateBuffer(ResourceFormat::NV12, kWidths[1], kHeight)};
};

TEST_F(KexSequencesTest, StreamsCanBeReadAfterAnyCommands) {
  for (const bool usesBothPipes : {false, true}) {
    SCOPED_TRACE(usesBothPipes ? "with both pipes" : "with one pipe");
    // A sequence passes if Run returns an empty string; otherwise the text says what went wrong.
    TrySequences(200, 20, GetAllNames(),
                 [&](const Steps& steps) { return Run(steps, 0, usesBothPipes); });
  }
}

TEST_F(KexSequencesTest, LayersCanBeReadAfterAnyCommands) {
  // Four layers give each of the model decoders a layer of its own. The choice of pipes has no
  // effect here, as Open uses it for sessions without layers.
  TrySequences(200, 20, GetAllNames(), [&](const Steps& steps) { return Run(steps, 4, false); });
}

}  // namespace
}  // namespace roz
