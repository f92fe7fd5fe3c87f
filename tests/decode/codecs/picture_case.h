#pragma once

#include <algorithm>
#include <cstring>
#include <random>

#include "tests/decode/codecs/dxva_buffers.h"

namespace roz {

inline void SetFields(std::vector<u8>& record, const std::vector<RecordField>& fields) {
  for (const RecordField& field : fields) {
    std::memcpy(&record[field.offset], &field.value, field.width);
  }
}

// What an application's parameters become in the decoder block's.
struct PictureCase {
  const char* name;
  std::vector<RecordField> parameters, block;
};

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
