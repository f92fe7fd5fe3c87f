#pragma once

#include <cstdio>
#include <memory>

#include "decode/codecs/codec_decoder_base.h"

namespace roz {

// What is known of one picture. The feedback words are the decoder block's own.
struct DecodeStatistics {
  u32 frameNumber = 0, bitstreamBytes = 0, sessionId = 0;
  u32 firstWord = 0, words[32] = {};
  u32 extraWords[2] = {};  // only of sectioned feedback
};
static_assert(sizeof(DecodeStatistics) == 152);

// Writes statistics of a session's pictures to "KDXStats.<session>.bin" in the dump folder. Each
// picture has an entry from its submission until its feedback has come.
class DecodeStatsRecorder : public DecodeFeedbackListener {
 public:
  ~DecodeStatsRecorder() { Close(); }

  // 0: no memory. Without its file the recorder works, but keeps nothing.
  Result Open(u32 sessionId);
  void Close();  // writes what is left

  void OpenEntry(VideoResource* target, u32 frameNumber, u32 bitstreamBytes);
  void OnFeedback(VideoResource* target, FeedbackForm form, std::span<const u8> feedback) override;

  void Flush();

 private:
  struct Entry {
    const VideoResource* target = nullptr;  // null: free
    DecodeStatistics statistics;
  };
  static constexpr u32 kEntryCount = 64, kRecordCount = 21600;

  Entry* FindEntry(const VideoResource* target);
  void CloseEntry(Entry* entry);

  u32 sessionId_ = 0;
  std::FILE* file_ = nullptr;
  std::unique_ptr<Entry[]> entries_;
  std::unique_ptr<DecodeStatistics[]> records_;  // not yet in the file
  u32 pendingCount_ = 0, writtenCount_ = 0;
};

}  // namespace roz
