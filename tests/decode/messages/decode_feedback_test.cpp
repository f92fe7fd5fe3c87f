#include "decode/messages/decode_feedback.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "gpu/family/gpu_decoder.h"

namespace roz {
namespace {

void Put(std::vector<u8>& buffer, u32 offset, u32 word) {
  std::memcpy(&buffer[offset], &word, sizeof(word));
}

u32 WordAt(std::span<const u8> buffer, u32 offset) {
  u32 word = 0;
  std::memcpy(&word, &buffer[offset], sizeof(word));
  return word;
}

std::vector<u8> MakeBuffer(const DecodeFamilyTraits& traits, u32 logMode = 0) {
  FeedbackTemplate source;
  EXPECT_EQ(source.Create(traits), kResultOk);
  source.SetLogMode(logMode);
  return {source.Get().begin(), source.Get().end()};
}

TEST(DecodeFeedback, AllFormsTellTheSame) {
  struct Case {
    const char* name;
    DecodeFamilyTraits traits;
    u32 bytes, number, status, affected, time;  // the last four: places
  };
  Case cases[] = {{"small", {}, 2048, 4, 8, 12, 0},
                  {"large", {}, 131072, 4, 8, 12, 20},
                  {"sectioned", {}, 44 + 16 + 140 + 16 + 12, 12, 16, 20, 44 + 32 + 4}};
  cases[1].traits.usesLargeFeedback = cases[1].traits.usesSectionedFeedback = true;
  cases[2].traits.usesSectionedFeedback = true;
  cases[2].traits.hasFeedbackSection[1] = cases[2].traits.hasFeedbackSection[9] = true;

  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<u8> buffer = MakeBuffer(c.traits);
    ASSERT_EQ(buffer.size(), c.bytes);
    Put(buffer, c.number, 0x12345);
    buffer[c.status] = 2;
    Put(buffer, c.affected, 0xFFFF0007);
    if (c.time != 0) {
      Put(buffer, c.time, 30);
      Put(buffer, c.time + 4, 35);
    }
    DecodeFeedback feedback;
    ASSERT_EQ(ReadFeedback(GetFeedbackForm(c.traits), buffer, &feedback), kResultOk);
    EXPECT_EQ(feedback.number, 0x12345u);
    EXPECT_EQ(feedback.status, 2);
    EXPECT_EQ(feedback.affectedBlocks, 7);
    EXPECT_EQ(feedback.hasTimes, c.time != 0);
    EXPECT_EQ(feedback.time, c.time != 0 ? 30u : 0u);
    EXPECT_EQ(feedback.timePlusOverhead, c.time != 0 ? 35u : 0u);
  }
}

TEST(DecodeFeedback, SectionsAreThoseOfTheFamily) {
  DecodeFamilyTraits traits;
  traits.usesSectionedFeedback = true;
  EXPECT_EQ(MakeBuffer(traits).size(), 44u);

  for (u32 type = 1; type <= 9; ++type) traits.hasFeedbackSection[type] = true;
  std::vector<u8> buffer = MakeBuffer(traits, 9);
  ASSERT_EQ(buffer.size(), 44u + 9 * 16 + 81324);
  EXPECT_EQ(WordAt(buffer, 28 + 16), 9u);  // stands second
  EXPECT_EQ(WordAt(buffer, 28 + 16 + 4), 44u + 9 * 16 + 140);
  EXPECT_EQ(WordAt(FindFeedbackSection(buffer, 7), 0), 4u);  // the block knows no more modes
  EXPECT_EQ(FindFeedbackSection(buffer, 3).size(), 65536u);

  // What the GPU writes is not trusted.
  Put(buffer, 28 + 4, u32(buffer.size()) - 100);
  EXPECT_TRUE(FindFeedbackSection(buffer, 1).empty());
  Put(buffer, 8, 0xFFFFFFFF);
  EXPECT_TRUE(FindFeedbackSection(buffer, 1000).empty());
  DecodeFeedback feedback;
  EXPECT_EQ(ReadFeedback(FeedbackForm::Sectioned, std::span(buffer).first(20), &feedback),
            kResultFailed);
}

TEST(DecodeFeedback, FlatTemplatesTellTheLogMode) {
  DecodeFamilyTraits traits;
  EXPECT_EQ(WordAt(MakeBuffer(traits, 2), 184), 2u);
  traits.usesLargeFeedback = true;
  EXPECT_EQ(WordAt(MakeBuffer(traits, 2), 184), 2u);
}

}  // namespace
}  // namespace roz
