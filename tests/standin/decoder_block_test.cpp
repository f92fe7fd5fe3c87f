#include "standin/decoder_block.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "decode/messages/decode_message.h"

namespace roz {
namespace {

class DecoderBlockTest : public testing::Test {
 protected:
  DecoderBlockTest() {
    message.Create(true, BuildMessageLayout({{kSectionFrame, 188}, {kSectionMpeg4, 216}}));
    message.SetSession(5);
  }

  void Run(bool starts) {
    const u32 high = u32(memoryStart >> 32), low = u32(memoryStart);
    std::vector<u32> words = {0x3BC4, low,        0x3BC5, high, 0x3BC3, 0,       // message
                              0x3BC4, low + 4096, 0x3BC5, high, 0x3BC3, 3 * 2};  // feedback
    if (starts) words.insert(words.end(), {0x3BC6, 1});
    block(words);
  }
  void Create() {
    message.WriteCreateMessage(Memory(0), {KdxCodecType::Mpeg4, 0, 64, 32}, 0);
    Run(false);
  }
  void Decode(const std::function<void(u32* words)>& change = {}) {
    message.feedbackNumber = 9;
    message.frame.codecType = KdxCodecType::Mpeg4;
    const std::span<const u8> bytes = message.Assemble();
    std::memcpy(Memory(0), bytes.data(), bytes.size());
    if (change) change(reinterpret_cast<u32*>(Memory(0)));
    Run(true);
  }
  u8* Memory(u32 offset) { return memory.At(memoryStart + offset, 4096); }
  u32 Feedback(u32 word) { return reinterpret_cast<u32*>(Memory(4096))[word]; }

  GpuMemory memory;
  const u64 memoryStart = memory.Allocate(8192);
  DecoderBlock block{memory, GpuVariant::k130a};
  DecodeMessage message;
};

TEST_F(DecoderBlockTest, AnswersInTheFormOfTheFeedbackBuffer) {
  Create();
  Decode();
  EXPECT_EQ(Feedback(1), 9u);
  *reinterpret_cast<u32*>(Memory(4096)) = 44;
  Decode();
  EXPECT_EQ(Feedback(3), 9u);
  EXPECT_TRUE(block.mistakes.empty());
  EXPECT_EQ(block.pictureCount, 2u);
}

TEST_F(DecoderBlockTest, WrongMessagesGetNoAnswer) {
  Decode();  // before its session
  EXPECT_EQ(block.mistakes.size(), 1u);
  Create();
  const std::function<void(u32*)> changes[] = {
      [](u32* words) { words[0] = 41; },       // neither kind
      [](u32* words) { words[1] = 1 << 20; },  // longer than its buffer
      [](u32* words) { words[2] = 1 << 28; },  // sections
      [](u32* words) { words[4] = 6; },        // session
      [](u32* words) { words[7] += 4; },       // place of the first section
      [](u32* words) { words[8] = 4; },        // its size
  };
  u32 count = 1;
  for (const auto& change : changes) {
    Decode(change);
    EXPECT_EQ(block.mistakes.size(), ++count);
  }
  EXPECT_EQ(block.pictureCount, 0u);
  EXPECT_EQ(Feedback(1), 0u);
}

}  // namespace
}  // namespace roz
