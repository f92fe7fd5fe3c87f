#include <gtest/gtest.h>

#include <utility>

#include "platform/host/hresults.h"
#include "standin/decoder_block.h"
#include "standin/dx11_player.h"
#include "tests/d3d11/processor/processor_fixture.h"

namespace roz {
namespace {

constexpr HResult kNotHandled = 1;
constexpr HResult kNoAnswer = 2;  // the entry returns nothing

class LostObjects11 : public ProcessorTest {
 protected:
  struct Case {
    const char* name;
    void* entry;
    HResult error;
    std::vector<const void*> arguments;
  };

  void ExpectErrors(const std::vector<Case>& cases) {
    for (const Case& call : cases) {
      const void* arguments[4] = {};
      std::ranges::copy(call.arguments, arguments);
      const HResult result =
          host.Call(call.entry, arguments[0], arguments[1], arguments[2], arguments[3]);
      if (call.error != kNoAnswer) {
        EXPECT_EQ(result, call.error) << call.name;
      }
    }
  }
  void* Video(u32 index) const { return host.functions.videoFunctions[index]; }
  void* Device(u32 index) const { return host.functions.deviceFunctions[index]; }

  // Every call that takes a decoder, a processor, an enumerator or a view.
  std::vector<Case> ListCalls(HostObject11* decoder, HostObject11* view) {
    void* const* const laterA = host.functions.laterFunctionsA;
    void* const* const laterB = host.functions.laterFunctionsB;
    begin.view = view;
    static const DecoderDescription11 kSmaller = {{}, 32, 16, kDxgiNv12};
    static const void* const kOne = reinterpret_cast<void*>(1);
    return {{"release of a decoder", Video(9), kNoAnswer, {decoder}},
            {"extension", Video(10), kHrInvalidArgument, {decoder, &extension}},
            {"begin", Video(11), kHrInvalidArgument, {decoder, &begin}},
            {"end", Video(12), kNoAnswer, {decoder}},
            {"buffers", Video(13), kHrInvalidArgument, {decoder, kOne, buffers}},
            {"later buffers", laterA[0], kHrInvalidArgument, {decoder, kOne, buffers}},
            {"last buffers", laterB[3], kHrInvalidArgument, {decoder, kOne, buffers}},
            {"smaller output", laterA[3], kHrFail, {decoder, nullptr, &kSmaller}},
            {"begin with histograms", laterB[2], kHrInvalidArgument, {decoder, &begin}},
            {"Blt", Video(47), kHrInvalidArgument, {&processor, view, nullptr, kOne}},
            {"extension of a processor", Video(31), kHrFail, {&processor, &kSmaller.profile}},
            {"release of a processor", Video(24), kNoAnswer, {&processor}}};
  }

  DecoderBeginFrame11 begin = {};
  DecoderExtension11 extension = {.function = 7};
  DecoderBuffer11 buffers[1] = {};
};

TEST_F(LostObjects11, GetTheirErrorsAndAreLeftAlone) {
  DecoderBlock block(host.memory, GpuVariant::k130c);
  block.AttachTo(host.gpu);
  Dx11Player player(host);
  ASSERT_TRUE(player.Open());
  ASSERT_TRUE(player.Play(0));  // the decoder is made on a thread that needs the device
  CreateProcessor();
  HostObject11* const output = CreateOutput(CreateSurface(kDxgiBgra8, 64, 32));
  HostObject11* const input = CreateInput(player.target);
  const BltStream11 stream = {.isEnabled = 1, .input = input};

  // The device is gone; whatever belonged to it must not be touched.
  void* const device = std::exchange(host.functions.device, nullptr);
  ExpectErrors(ListCalls(&player.decoder, output));
  const DecoderCreate11 createDecoder = {.description = {kH264Decoder, 64, 32, kDxgiNv12}};
  const ProcessorCreate11 createProcessor = {&enumerator, 0};
  const ContentDescription11 content = kContent;
  const ResourceDescription11 description = {.width = 64, .height = 32, .dxgiFormat = kDxgiNv12};
  const SubresourceDescription11 slice = {.resource = player.target};
  const AllocationDescription11 allocation = {.resource = player.target};
  const LockDescription11 lock = {.resource = player.target};
  const ResourceStateNotice11 notice = {.resource = player.target};
  HostObject11 unused;
  ResourceCreated11 created;
  SubresourceOpened11 opened;
  LockAnswer11 locked;
  HostWords<36> state;
  ExpectErrors({{"a decoder", Video(8), kHrInvalidArgument, {&createDecoder, &unused}},
                {"an enumerator", Video(15), kHrFail, {&content, &unused}},
                {"a processor", Video(23), kHrInvalidArgument, {&createProcessor, &unused}},
                {"a resource", Device(1), kHrFail, {&description, &created}},
                {"release of a resource", Device(2), kNoAnswer, {player.target}},
                {"a slice", Device(3), kHrFail, {&slice, &opened}},
                {"release of a slice", Device(4), kNoAnswer, {player.target}},
                {"a place", Device(5), kHrFail, {&allocation}},
                {"a lock", Device(9), kHrFail, {&lock, &locked}},
                {"its end", Device(10), kHrFail, {&lock}},
                {"a change of state", Device(13), kHrFail, {&notice, &state}}});
  EXPECT_EQ(unused.object, nullptr);
  host.functions.device = device;
  EXPECT_TRUE(player.Play(1));

  // The device is there, but not what is asked of it.
  HostObject11 lost;
  const DecoderBeginFrame11 beginNowhere = {.view = &lost};
  const ProcessorCreate11 createFromNothing = {&lost, 0};
  const BltStream11 lostStream = {.isEnabled = 1, .input = &lost};
  const LockDescription11 lockNothing = {};
  const SubresourceDescription11 sliceOfNothing = {};
  const AllocationDescription11 placeOfNothing = {};
  const ResourceStateNotice11 noticeOfNothing = {};
  ExpectErrors(
      {{"view of a picture", Video(11), kHrInvalidArgument, {&player.decoder, &beginNowhere}},
       {"enumerator", Video(23), kHrInvalidArgument, {&createFromNothing, &unused}},
       {"a lock", Device(9), kNotHandled, {&lockNothing, &locked}},
       {"its end", Device(10), kNotHandled, {&lockNothing}},
       {"a slice", Device(3), kHrFail, {&sliceOfNothing, &opened}},
       {"a place", Device(5), kHrFail, {&placeOfNothing}},
       {"a change of state", Device(13), kNotHandled, {&noticeOfNothing, &state}}});
  EXPECT_EQ(Blt(output, {lostStream}), kHrInvalidArgument);
  EXPECT_EQ(Blt(&lost, {stream}), kHrInvalidArgument);
  EXPECT_EQ(Blt(CreateOutput(nullptr), {stream}), kHrInvalidArgument) << "a view of nothing";
  EXPECT_EQ(Blt(output, {{.isEnabled = 1, .input = CreateInput(nullptr)}}), kHrInvalidArgument);

  EXPECT_TRUE(player.Play(2));
  EXPECT_EQ(Blt(output, {stream}), kHrOk);
  host.CallVideo(24, &processor);
  player.Close();
  ExpectErrors(ListCalls(&player.decoder, output));
}

}  // namespace
}  // namespace roz
