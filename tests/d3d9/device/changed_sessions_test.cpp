#include "tests/standin/changed_sessions.h"

#include <cstring>

#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "platform/host/hresults.h"
#include "tests/d3d9/decode/decoding9.h"
#include "vp/compose/protocol.h"

namespace roz {
namespace {

using enum ValueKind;

constexpr ValueList kConfig = {0, offsetof(D3DDDIARG_CREATEDECODEDEVICE, config), -1, 0, 0};
constexpr ValueList kBuffers = {0, offsetof(D3DDDIARG_DECODEEXECUTE, buffers), 0,
                                offsetof(D3DDDIARG_DECODEEXECUTE, bufferCount),
                                sizeof(D3DDDI_DECODEBUFFERDESC)};
constexpr ValueList kSamples = {0, offsetof(D3DDDIARG_VIDEOPROCESSBLT, samples), 0,
                                offsetof(D3DDDIARG_VIDEOPROCESSBLT, sampleCount),
                                sizeof(DxvaVideoSample)};
constexpr ValueList kExtensionIn = {0, offsetof(D3DDDIARG_DECODEEXTENSIONEXECUTE, in), -1, 0, 0};
constexpr ValueList kExtensionOut = {0, offsetof(D3DDDIARG_DECODEEXTENSIONEXECUTE, out), -1, 0, 0};

// All that an application controls on Direct3D 9. Handles of the library's objects are the host's.
constexpr ApplicationValue kValues[] = {
    {69, ROZ_FIELD(D3DDDIARG_CREATEDECODEDEVICE, guid), ProfilePointer},
    {69, ROZ_FIELD(D3DDDIARG_CREATEDECODEDEVICE, video)},
    {69, ROZ_FIELD(DxvaDecodeConfig, words), Number, 0, &kConfig},
    {71, ROZ_FIELD(D3DDDIARG_SETDECODERENDERTARGET, hostResource), Resource},
    {71, ROZ_FIELD(D3DDDIARG_SETDECODERENDERTARGET, subResource)},
    {71, "target of a picture", 0, 0, Call},
    {72, "begin", 0, 0, Call},
    {73, "end", 0, 0, Call},
    {74, "buffers", 0, 0, Call},
    {74, ROZ_FIELD(D3DDDIARG_DECODEEXECUTE, bufferCount), Count},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, hostResource), Resource, 0, &kBuffers},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, bufferType), Number, 0, &kBuffers},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, subResource), Number, 0, &kBuffers},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, dataOffset), Number, 0, &kBuffers},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, dataSize), Number, 0, &kBuffers},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, firstMacroblock), Number, 0, &kBuffers},
    {74, ROZ_FIELD(D3DDDI_DECODEBUFFERDESC, macroblockCount), Number, 0, &kBuffers},
    {75, ROZ_FIELD(D3DDDIARG_DECODEEXTENSIONEXECUTE, function)},
    {75, ROZ_FIELD(DxvaPrivateBuffer, bytes), Count, 0, &kExtensionIn},
    {75, ROZ_FIELD(DxvaPrivateBuffer, bytes), Count, 0, &kExtensionOut},
    {76, ROZ_FIELD(D3DDDIARG_CREATEVIDEOPROCESSDEVICE, video)},
    {76, ROZ_FIELD(D3DDDIARG_CREATEVIDEOPROCESSDEVICE, targetFormat)},
    {76, ROZ_FIELD(D3DDDIARG_CREATEVIDEOPROCESSDEVICE, subStreamCount)},
    {78, "begin of a frame", 0, 0, Call},
    {79, "end of a frame", 0, 0, Call},
    {80, ROZ_FIELD(D3DDDIARG_SETVIDEOPROCESSRENDERTARGET, hostResource), Resource},
    {80, ROZ_FIELD(D3DDDIARG_SETVIDEOPROCESSRENDERTARGET, subResource)},
    {81, "Blt", 0, 0, Call},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, targetFrame)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, target)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, constriction)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, streamingFlags)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, background)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, format)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, flags)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, procAmp)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, alpha)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, filters)},
    {81, ROZ_FIELD(D3DDDIARG_VIDEOPROCESSBLT, sampleCount), Count},
    {81, ROZ_FIELD(DxvaVideoSample, start), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, end), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, format), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, flags), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, hostResource), Resource, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, subResource), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, source), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, destination), Number, 0, &kSamples},
    {81, ROZ_FIELD(DxvaVideoSample, planarAlpha), Number, 0, &kSamples},
    {85, ROZ_FIELD(D3DDDIARG_CREATEOVERLAY, info.hostResource), Resource},
    {85, ROZ_FIELD(D3DDDIARG_CREATEOVERLAY, info.subResource)},
    {85, ROZ_FIELD(D3DDDIARG_CREATEOVERLAY, info.target)},
    {85, ROZ_FIELD(D3DDDIARG_CREATEOVERLAY, info.source)},
    {85, ROZ_FIELD(D3DDDIARG_CREATEOVERLAY, info.flags)},
    {86, "change of an overlay", 0, 0, Call},
    {86, ROZ_FIELD(D3DDDIARG_UPDATEOVERLAY, info.hostResource), Resource},
    {86, ROZ_FIELD(D3DDDIARG_UPDATEOVERLAY, info.subResource)},
    {86, ROZ_FIELD(D3DDDIARG_UPDATEOVERLAY, info.target)},
    {86, ROZ_FIELD(D3DDDIARG_UPDATEOVERLAY, info.source)},
    {86, ROZ_FIELD(D3DDDIARG_UPDATEOVERLAY, info.flags)},
    {87, "flip", 0, 0, Call},
    {87, ROZ_FIELD(D3DDDIARG_FLIPOVERLAY, hostResource), Resource},
    {87, ROZ_FIELD(D3DDDIARG_FLIPOVERLAY, subResource)},
    {87, ROZ_FIELD(D3DDDIARG_FLIPOVERLAY, flags)},
};

constexpr i32 kWidth = Dx9Player::kWidth, kHeight = Dx9Player::kHeight;
constexpr u32 kNv12 = MakeFourCc("NV12");
constexpr D3DDDI_VIDEODESC kVideo = {kWidth, kHeight, 2, kNv12, {30, 1}, {60, 1}};

// Asks what there is, decodes a picture, draws it on the screen, composes it with a caption and
// shows it in an overlay.
class Session9 : public ApplicationSession {
 public:
  Session9(GpuVariant variant, const SampleStream& stream) : host_(MakeHost(), variant) {
    // Overlays are as large as the screen and filled each time: a small one saves most of the time.
    host_.driver.displays[0] = {2 * kWidth, 2 * kHeight};
    EXPECT_TRUE(host_.CreateDevice());
    Guid offered[kMaxDecoderGuids];
    const std::span guids(offered, ListDecoderGuids(*host_.shell, VideoApi::Direct3D9, offered));
    changes_.guids.assign(guids.begin(), guids.end());
    const auto guid = std::ranges::find_if(guids, [&](const Guid& offer) {
      return !IsPrivateDecodeGuid(offer) &&
             FindDecoderCodec(offer, VideoApi::Direct3D9) == stream.codec;
    });
    if (guid != guids.end()) player_ = std::make_unique<Dx9Player>(host_, *guid, stream);

    const struct {
      u32 format, width, height, flags;
    } others[] = {{kNv12, 16, 16, kResourceDecodeTarget},
                  {MakeFourCc("YV12"), 64, 32, 0},
                  {MakeFourCc("P010"), 640, 8, kResourceDecodeTarget},
                  {kD3dX8R8G8B8, 64, 32, kResourceProcessorTarget},
                  {155, 4096, 1, kResourceCompressedBuffer}};
    for (const auto& other : others) {
      const u32 resource =
          host_.CreateResource(other.format, other.width, other.height, other.flags);
      if (resource != 0) changes_.resources.push_back(resource);
    }
    host_.changes = &changes_;
    changes_.replace = [this](u32 which) { Replace(which % kSurfaceCount); };
  }
  ~Session9() override {
    host_.DestroyDevice();
    EXPECT_EQ(host_.CountObjects(), 0u);
  }

  bool IsOffered() const { return player_ != nullptr; }
  ChangedCalls& GetChanges() { return changes_; }

  bool Open() override {
    bool isOk = player_->Open();
    screen_ = Make(kScreen);
    shown_ = Make(kShown);
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &kProcessorGuids[0], .video = kVideo, .targetFormat = kD3dX8R8G8B8};
    if (host_.Call(76, &create) != kHrOk) isOk = false;
    processor_ = create.processor;
    isOk = OpenComposer() && isOk;
    D3DDDIARG_CREATEOVERLAY overlay = {.info = GetOverlay()};
    hasOverlay_ = host_.Call(85, &overlay) == kHrOk;  // newer GPUs have none
    overlay_ = overlay.overlay;
    return isOk;
  }
  bool Play() override {
    const u8 content = u8(++pictures_ % 2);
    Ask();
    bool isOk = player_->Play(content);
    if (isOk && shades_[content] == 0) shades_[content] = player_->GetShade();
    isOk = isOk && player_->GetShade() == shades_[content];
    u8 status[24] = {};
    DxvaPrivateBuffer out = {status, sizeof(status)}, in = {status, sizeof(status)};
    player_->Extend(7, &in, &out);
    const bool isDrawn = Draw();
    const bool isComposed = Compose();
    return Show() && isOk && isDrawn && isComposed;
  }
  void Close() override {
    player_->Close();
    for (void** const service : {&processor_, &composer_}) {
      if (*service != nullptr) host_.Call(77, *service);
      *service = nullptr;
    }
    D3DDDIARG_DESTROYOVERLAY destroy = {overlay_};
    if (overlay_ != nullptr) host_.Call(90, &destroy);
    overlay_ = nullptr;
    host_.DestroyResource(screen_);
    host_.DestroyResource(shown_);
  }

 private:
  static Dx9Host::InitFunctions MakeHost() {
    GetMachine().registry[kAdapterRegistryPath] = {};
    return mmdllInitUMDFuncs;
  }
  D3DDDI_OVERLAYINFO GetOverlay() const {
    return {.hostResource = shown_,
            .target = {0, 0, 2 * kWidth, 2 * kHeight},
            .source = {0, 0, kWidth, kHeight}};
  }

  enum Surface { kTarget, kScreen, kShown, kSurfaceCount };

  u32& At(u32 surface) {
    return surface == kTarget ? player_->target : surface == kScreen ? screen_ : shown_;
  }
  u32 Make(u32 surface) {
    if (surface == kTarget) {
      return host_.CreateResource(kNv12, kWidth, kHeight, kResourceDecodeTarget);
    }
    return surface == kScreen
               ? host_.CreateResource(kD3dX8R8G8B8, 2 * kWidth, 2 * kHeight,
                                      kResourceProcessorTarget)
               : host_.CreateResource(kD3dX8R8G8B8, kWidth, kHeight, kResourceOverlay);
  }
  void Replace(u32 surface) {
    if (At(surface) == 0) return;
    host_.DestroyResource(At(surface));
    At(surface) = Make(surface);
  }

  // The host makes room for as much as it is told.
  void Ask() {
    const auto change = [this](const char* name, u32 value) {
      return changes_.Change(name, value);
    };
    const D3DDDI_VIDEODESC video = {change("width", kWidth),
                                    change("height", kHeight),
                                    change("sample format", 2),
                                    change("format", kNv12),
                                    {change("rate", 30), change("rate", 1)},
                                    {change("rate", 60), change("rate", 1)}};
    const DxvaDecodeInput decode = {&changes_.guids[change("decoder", 0) % changes_.guids.size()],
                                    video};
    const DxvaProcessorInput process = {
        &kProcessorGuids[0], video, change("target format", kD3dX8R8G8B8), change("control", 1)};
    const struct {
      u32 type;
      const void* in;
      u32 itemBytes;  // 0: one answer
    } questions[] = {{kCapsDecoderFormatCount, decode.guid, 4},
                     {kCapsDecoderBufferCount, &decode, sizeof(DxvaDecodeBuffer)},
                     {kCapsDecoderConfigCount, &decode, sizeof(DxvaDecodeConfig)},
                     {kCapsProcessorCount, &video, sizeof(Guid)},
                     {kCapsProcessorTargetFormatCount, &process, 4},
                     {kCapsProcessorSubStreamFormatCount, &process, 4},
                     {kCapsProcessorCaps, &process, 0},
                     {kCapsProcAmpRange, &process, 0},
                     {kCapsFilterRange, &process, 0}};
    for (const auto& question : questions) {
      u32 count = 0;
      std::vector<u8> answer(sizeof(DxvaProcessorCaps));
      VideoCapsRequest request = {question.type, question.in, &count, sizeof(count)};
      if (question.itemBytes != 0) {
        host_.library.queryShellVideoCaps(host_.shell, &request);
        answer.resize(count * question.itemBytes);
        request.type = question.type + 1;
      }
      request.out = answer.data();
      request.outBytes = u32(answer.size());
      host_.library.queryShellVideoCaps(host_.shell, &request);
    }
  }

  bool Draw() {
    constexpr i32 kOne = 0x10000;
    DxvaVideoSample samples[2] = {};
    for (DxvaVideoSample& sample : samples) {
      sample = {.start = pictures_,
                .end = pictures_ + 1,
                .format = 2,
                .hostResource = player_->target,
                .source = {0, 0, kWidth, kHeight},
                .destination = {0, 0, 2 * kWidth, 2 * kHeight},
                .planarAlpha = kOne};
    }
    D3DDDIARG_SETVIDEOPROCESSRENDERTARGET target = {processor_, screen_, 0};
    D3DDDIARG_VIDEOPROCESSBLT blt = {.targetFrame = pictures_,
                                     .processor = processor_,
                                     .target = {0, 0, 2 * kWidth, 2 * kHeight},
                                     .procAmp = {0, kOne, 0, kOne},
                                     .alpha = kOne,
                                     .samples = samples,
                                     .sampleCount = 1};
    D3DDDIARG_VIDEOPROCESSENDFRAME end = {processor_};
    if (processor_ == nullptr) return false;
    const bool hasBegun = host_.Call(78, processor_) == kHrOk && host_.Call(80, &target) == kHrOk;
    const bool isDrawn = host_.Call(81, &blt) == kHrOk;
    return host_.Call(79, &end) == kHrOk && hasBegun && isDrawn;
  }

  // Requests to the composer lie in memory of the application's, which the host hands on.
  template <typename Block>
  bool Ask(u32 command, const Block& block, std::initializer_list<u32> surfaces = {}) {
    DxvaVideoSample samples[2] = {};
    std::ranges::transform(surfaces, samples,
                           [](u32 surface) { return DxvaVideoSample{.hostResource = surface}; });
    composition_[0] = u32(4 * composition_.size());
    composition_[1] = command;
    std::memcpy(&composition_[4], &block, sizeof(block));
    D3DDDIARG_VIDEOPROCESSBLT blt = {.processor = composer_,
                                     .filters = {i32(reinterpret_cast<u32>(composition_.data()))},
                                     .samples = samples,
                                     .sampleCount = u32(surfaces.size())};
    host_.changes = nullptr;
    const HResult result = composer_ != nullptr ? host_.Call(81, &blt) : kHrFail;
    host_.changes = &changes_;
    changes_.MayReplace();
    return result == kHrOk && composition_[2] == kPcomOk;
  }
  bool OpenComposer() {
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &kCompositionGuid, .video = kVideo, .targetFormat = kD3dX8R8G8B8};
    host_.changes = nullptr;
    host_.Call(76, &create);
    host_.changes = &changes_;
    composer_ = create.processor;
    const struct {
      PcomOpenRequest request = {.flags = kPcomOpenCallerOutput};
      PcomOpenAnswer answer;
    } opening;
    return Ask(1, opening);
  }
  bool Compose() {
    PcomStreamSet set;
    set.count = 1 + changes_.Change("number of layers", 1) % 2;
    for (u32 i = 0; i < 2; ++i) {
      PcomStreamEntry& entry = set.entries[0][i];
      const auto change = [this](i32 value) { return i32(changes_.Change("layer", u32(value))); };
      entry.kind = i == 0 ? kPcomMainVideo : kPcomRgb;
      entry.surface = 1;
      entry.alpha = u32(change(255));
      entry.source = {change(0), change(0), change(kWidth), change(kHeight)};
      entry.destination = {change(0), change(0), change(2 * kWidth), change(2 * kHeight)};
    }
    const PcomOutputRequest output = {.rect = {0, 0, 2 * kWidth, 2 * kHeight}, .hasTarget = 1};
    const bool hasOutput = Ask(2, output, {screen_});
    const bool hasStreams = Ask(3, set, {player_->target, shown_});
    Ask(3, set, {player_->target, shown_});  // once more on top
    return Ask(4, PcomRenderRequest()) && hasOutput && hasStreams;
  }

  bool Show() {
    if (!hasOverlay_) return true;
    D3DDDIARG_UPDATEOVERLAY update = {overlay_, GetOverlay()};
    D3DDDIARG_FLIPOVERLAY flip = {overlay_, shown_, 0, 0};
    const bool isChanged = host_.Call(86, &update) == kHrOk;
    return host_.Call(87, &flip) == kHrOk && isChanged;
  }

  Dx9Host host_;
  ChangedCalls changes_{kValues};
  std::unique_ptr<Dx9Player> player_;
  void *processor_ = nullptr, *composer_ = nullptr;
  std::vector<u32> composition_ = std::vector<u32>(0x6218 / 4);  // a request
  Overlay9* overlay_ = nullptr;
  bool hasOverlay_ = false;
  u32 screen_ = 0, shown_ = 0;
  i64 pictures_ = 0;
  u8 shades_[2] = {};  // by content
};

TEST(ChangedSessions9, DoNoHarm) {
  PlayChangedSessionsOn<Session9>({GpuVariant::k125a, GpuVariant::k130c, GpuVariant::k146});
}

}  // namespace
}  // namespace roz
