#pragma once

#include <memory>
#include <span>

#include "core/root_object.h"
#include "platform/types.h"

namespace roz {

struct DecodeFamilyTraits;

enum class FeedbackForm { Small, Large, Sectioned };

FeedbackForm GetFeedbackForm(const DecodeFamilyTraits& traits);

// What the decoder block says of one picture. Times are 0 when it told none.
struct DecodeFeedback {
  u32 number = 0;
  u8 status = 0;
  u16 affectedBlocks = 0;
  bool hasTimes = false;
  u32 time = 0, timePlusOverhead = 0;
};

// Reads a buffer that the block has written; 0 when it is too short.
Result ReadFeedback(FeedbackForm form, std::span<const u8> buffer, DecodeFeedback* out);

// The last section of the type in a sectioned buffer, or an empty span.
std::span<const u8> FindFeedbackSection(std::span<const u8> buffer, u32 type);

// What a feedback buffer holds before the block writes to it.
class FeedbackTemplate {
 public:
  Result Create(const DecodeFamilyTraits& traits);
  void Release() { bytes_.reset(); }

  FeedbackForm GetForm() const { return form_; }
  std::span<const u8> Get() const { return {bytes_.get(), bytes_ != nullptr ? byteCount_ : 0}; }

  // What must be written before each picture. Behind it the large form only has room for what the
  // block logs.
  std::span<const u8> GetStart() const;

  void SetLogMode(u32 mode);  // what the block notes besides; 0: nothing

 private:
  FeedbackForm form_ = FeedbackForm::Small;
  std::unique_ptr<u8[]> bytes_;
  u32 byteCount_ = 0;
};

}  // namespace roz
