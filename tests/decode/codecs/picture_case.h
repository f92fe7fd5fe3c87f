#pragma once

#include <algorithm>
#include <cstring>
#include <random>

#include "decode/messages/decode_message.h"
#include "tests/decode/codecs/decode_session.h"

namespace roz {

// A value in a record, as tables of published layouts give it.
struct PictureField {
  u32 offset, bytes;
  u64 value;
};

inline void SetFields(std::vector<u8>& record, const std::vector<PictureField>& fields) {
  for (const PictureField& field : fields) {
    std::memcpy(&record[field.offset], &field.value, field.bytes);
  }
}

// What an application's parameters become in the decoder block's.
struct PictureCase {
  const char* name;
  std::vector<PictureField> parameters, block;
};

// The codec's own part of the last decode message.
inline std::vector<u8> GetCodecBlock(DecodeSession& session, KdxSectionType section, u32 bytes) {
  constexpr u32 kFlatOffset = 224;
  u8* const message = session.block.message.data();
  const u8* const block = session.traits.usesSectionedMessages ? FindKdxSection(message, section)
                                                               : message + kFlatOffset;
  return {block, block + bytes};
}

// What the create message says of the reference pictures. Only flat messages do.
inline u32 GetCreateDpbBytes(DecodeSession& session, KdxCodecDecoderBase& decoder) {
  VideoResource* message = nullptr;
  u32 bytes = 0;
  if (decoder.BuildCreateMessage(&session.device, &message) == kResultOk) {
    std::memcpy(&bytes, session.device.GetPixels(message) + 40, sizeof(bytes));
  }
  return bytes;
}

// One picture on the way of the decoder device, which makes the session anew when asked to.
inline Result DecodePicture(DecodeSession& session,
                            const std::vector<DecodeSession::Buffer>& buffers) {
  Result result = session.decoder->BeginFrame(&session.device);
  if (result == kResultOk) result = session.SubmitBuffers(buffers);
  if (result != kResultOk) return result;
  if (session.decoder->IsRecreateRequested()) session.Recreate();
  return session.Execute();
}

// Pictures with some bytes changed or missing never do harm: the good one decodes after each.
inline void DecodeBrokenPictures(DecodeSession& session,
                                 const std::vector<DecodeSession::Buffer>& good, u32 count) {
  std::mt19937 random(20);
  for (u32 i = 0; i < count; ++i) {
    std::vector<DecodeSession::Buffer> buffers = good;
    for (u32 change = random() % 4; change < 4; ++change) {
      std::vector<u8>& bytes = buffers[random() % buffers.size()].bytes;
      if (random() % 16 == 0) bytes.resize(random() % (bytes.size() + 1));
      constexpr size_t kInteresting = 232;  // the parameters' tail is a map
      if (!bytes.empty()) bytes[random() % std::min(bytes.size(), kInteresting)] = u8(random());
    }
    DecodePicture(session, buffers);
    ASSERT_EQ(DecodePicture(session, good), kResultOk) << i;
    ASSERT_FALSE(testing::Test::HasFailure()) << i;
  }
}

}  // namespace roz
