#pragma once

#include <algorithm>
#include <random>
#include <vector>

#include "standin/byte_record.h"
#include "tests/decode/codecs/decode_session.h"

namespace roz {

inline std::vector<u8> MakeBytes(u32 size, u8 first = 1) {
  std::vector<u8> bytes(size);
  for (u32 i = 0; i < size; ++i) bytes[i] = u8(first + i * 7);
  return bytes;
}

// One slice in the long form.
inline std::vector<u8> MakeSlice(u32 location, u32 bytes) {
  return MakeRecord(22, {{4, 4, bytes * 8}, {8, 4, location}});
}

// The codec's own part of the last message.
inline std::vector<u8> GetParameterBlock(DecodeSession& session, KdxSectionType type, u32 bytes) {
  constexpr u32 kFlatBlock = 224;
  u8* const message = session.block.message.data();
  const u8* const block =
      session.traits.usesSectionedMessages ? FindKdxSection(message, type) : message + kFlatBlock;
  return {block, block + bytes};
}

// What the last message says of any picture.
struct PictureNumbers {
  u32 feedbackNumber, width, height, alignedWidth;
  bool operator==(const PictureNumbers&) const = default;
};

inline PictureNumbers GetPictureNumbers(DecodeSession& session) {
  u8* const message = session.block.message.data();
  const auto read = [](const u8* from) {
    u32 word;
    std::memcpy(&word, from, sizeof(word));
    return word;
  };
  if (!session.traits.usesSectionedMessages) {
    return {read(message + 12), read(message + 24), read(message + 28), read(message + 52)};
  }
  const u8* const frame = FindKdxSection(message, kSectionFrame);
  return {read(message + 20), read(frame + 8), read(frame + 12), read(frame + 72)};
}

// Decodes a picture as the decoder device does: with a new session where the picture asks for it.
inline Result DecodeAnySize(DecodeSession& session,
                            const std::vector<DecodeSession::Buffer>& buffers) {
  Result result = session.decoder->BeginFrame(&session.device);
  if (result == kResultOk) result = session.SubmitBuffers(buffers);
  if (result != kResultOk) return result;
  if (session.decoder->IsRecreateRequested()) session.Recreate();
  return session.Execute();
}

// Broken variants of a good picture may fail, but do no harm: the good one decodes after each.
inline void DecodeMutations(DecodeSession& session,
                            const std::vector<DecodeSession::Buffer>& picture) {
  constexpr u32 kSeeds = 200;
  for (u32 seed = 1; seed <= kSeeds; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::vector<DecodeSession::Buffer> broken = picture;
    for (u32 i = 0; i <= seed % 4; ++i) {
      DecodeSession::Buffer& buffer = broken[random() % broken.size()];
      if (random() % 4 == 0) {
        buffer.bytes.resize(random() % (buffer.bytes.size() * 2 + 1));
      } else if (!buffer.bytes.empty()) {
        buffer.bytes[random() % buffer.bytes.size()] = u8(random());
      }
      if (random() % 8 == 0) buffer.macroblockCount = random();
    }
    DecodeAnySize(session, broken);
    ASSERT_EQ(DecodeAnySize(session, picture), kResultOk);
  }
}

}  // namespace roz
