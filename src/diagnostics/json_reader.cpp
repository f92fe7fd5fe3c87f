/*
 * Reads JSON in one pass with a stack of scopes that mirrors the nesting. A value place is pushed
 * when an array element or a key announces one, becomes the container when a bracket opens, and is
 * popped when the value is complete. Each read checks the top of the stack first, so a call that
 * does not fit returns an empty answer. Strings are decoded inside the caller's text, which is
 * therefore changed by reading.
 */
#include "diagnostics/json_reader.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

namespace {

// A number at the front of a text without end mark.
struct NumberText {
  char text[64] = {};

  // strtoll needs an end mark, which the text may lack. At most 63 characters are copied, so the
  // last zero of the array stays in place.
  NumberText(const char* from, u32 length) {
    std::memcpy(text, from, std::min<size_t>(length, sizeof(text) - 1));
  }
};

}  // namespace

void JsonReader::SetText(char* text, u32 length) {
  if (text == nullptr && length != 0) ROZ_LOG(kLogTimestamps);
  cursor_ = text;
  remaining_ = text != nullptr ? length : 0;
  std::ranges::fill(scopes_, JsonScope::None);
  depth_ = 1;
  // Place 0 stays None, so once the single outermost value is popped every further read finds
  // nothing expected.
  scopes_[depth_] = JsonScope::Value;
  isFirst_ = true;
}

// --- Characters

void JsonReader::Consume(u32 count) {
  cursor_ += count;
  remaining_ -= count;
}

void JsonReader::SkipWhitespace() {
  constexpr std::string_view kWhitespace = " \t\n\v\f\r";
  while (remaining_ != 0 && kWhitespace.find(*cursor_) != std::string_view::npos) Consume(1);
}

bool JsonReader::Expect(char c) {
  SkipWhitespace();
  if (!IsAt(c)) return false;
  Consume(1);
  SkipWhitespace();
  return true;
}

// --- Places

void JsonReader::Push() {
  // At the deepest place nothing is pushed. The top then remains a container, so the next read
  // sees no value place and gives up, which also bounds the recursion of ParseValue.
  if (depth_ + 1 < kMaxJsonDepth) scopes_[++depth_] = JsonScope::Value;
}

// Serves simple values and closed containers alike: the parent becomes the top again, and as it
// now has an element, a comma must come before the next.
void JsonReader::FillValue() {
  --depth_;
  isFirst_ = false;
}

// May be called repeatedly for the same element: after the first call the top is a value place and
// the comma is not asked for again. PeekType followed by a read depends on this.
void JsonReader::BeginElement() {
  SkipWhitespace();
  if (scopes_[depth_] != JsonScope::Array) return;
  if (remaining_ == 0) {
    ROZ_LOG(kLogTimestamps);
    return;
  }
  if (IsAt(']') || (!isFirst_ && !Expect(','))) return;
  Push();
}

void JsonReader::Open(JsonScope scope, char bracket) {
  BeginElement();
  if (scopes_[depth_] != JsonScope::Value || !Expect(bracket)) return;
  // The value place itself turns into the container, so Close has one place to pop.
  scopes_[depth_] = scope;
  isFirst_ = true;
}

void JsonReader::Close(JsonScope scope, char bracket) {
  if (scopes_[depth_] == scope && depth_ != 0 && Expect(bracket)) FillValue();
}

// --- Elements

JsonTokenType JsonReader::PeekType() {
  BeginElement();
  if (scopes_[depth_] != JsonScope::Value) return JsonTokenType::None;
  if (remaining_ == 0) {
    ROZ_LOG(kLogTimestamps);
    return JsonTokenType::None;
  }
  // The first character decides, and nothing is consumed. Whether the rest fits shows when the
  // value is read.
  switch (*cursor_) {
    case '"':
      return JsonTokenType::String;
    case '{':
      return JsonTokenType::Object;
    case '[':
      return JsonTokenType::Array;
    case 't':
      return JsonTokenType::True;
    case 'f':
      return JsonTokenType::False;
    case 'n':
      return JsonTokenType::Null;
    default:
      return *cursor_ == '-' || (*cursor_ >= '0' && *cursor_ <= '9') ? JsonTokenType::Number
                                                                     : JsonTokenType::None;
  }
}

void JsonReader::BeginObject() { Open(JsonScope::Object, '{'); }

void JsonReader::EndObject() { Close(JsonScope::Object, '}'); }

const char* JsonReader::NextKey() {
  SkipWhitespace();
  if (scopes_[depth_] != JsonScope::Object || remaining_ == 0) {
    ROZ_LOG(kLogTimestamps);
    return nullptr;
  }
  // Null stands for the closing brace, which is left for EndObject, and equally for a missing
  // comma.
  if (IsAt('}') || (!isFirst_ && !Expect(','))) return nullptr;
  const char* const name = ParseString();
  if (name == nullptr || !Expect(':')) return nullptr;
  // The caller must read or skip this value before it asks for the next key, since NextKey wants
  // the object on top.
  Push();
  return name;
}

const char* JsonReader::ReadString() {
  BeginElement();
  if (!IsValueExpected()) return nullptr;
  const char* const text = ParseString();
  if (text != nullptr) FillValue();
  return text;
}

i64 JsonReader::ReadInt64() {
  BeginElement();
  if (!IsValueExpected() || PeekType() != JsonTokenType::Number) return 0;
  const NumberText number(cursor_, remaining_);
  char* end;
  const i64 value = std::strtoll(number.text, &end, 10);
  Consume(u32(end - number.text));
  FillValue();
  // 3000000000 comes back as 2147483647. Numbers beyond 64 bits end at the same limits, because
  // strtoll stops at its own.
  return std::clamp<i64>(value, INT32_MIN, INT32_MAX);
}

// The decoded text is never longer than what was read.
const char* JsonReader::ParseString() {
  // The two lists run in parallel: 'n' is at position 2 of the first and the line feed at position
  // 2 of the second.
  constexpr std::string_view kNames = "bfnrt", kSpecial = "\b\f\n\r\t";
  SkipWhitespace();
  if (!IsAt('"')) return nullptr;
  Consume(1);
  char* const text = cursor_;
  char* end = text;
  for (; remaining_ != 0 && *cursor_ != '"'; Consume(1)) {
    // An escaped character without a special meaning stands for itself, which covers the quote and
    // the backslash. A backslash that is the very last character has nothing to escape and is
    // copied.
    if (*cursor_ == '\\' && remaining_ >= 2) {
      Consume(1);
      const size_t special = kNames.find(*cursor_);
      *end++ = special != std::string_view::npos ? kSpecial[special] : *cursor_;
    } else {
      *end++ = *cursor_;
    }
  }
  if (remaining_ == 0) return nullptr;
  // The quote is consumed before the end mark is stored, because without escapes the mark lands
  // exactly on it. The four characters a\nb between quotes shrink to three, and the mark then
  // falls on the old b.
  Consume(1);
  *end = 0;
  return text;
}

// --- Values that nobody wants

bool JsonReader::SkipNumber() {
  if (IsAt('+')) Consume(1);
  f64 unused;
  // Unlike strtoll this takes the end of the text, so no copy is needed. A number too large for
  // f64 still moves the pointer past its digits.
  const char* const end = std::from_chars(cursor_, cursor_ + remaining_, unused).ptr;
  if (end == cursor_) return false;  // a sign alone
  Consume(u32(end - cursor_));
  FillValue();
  return true;
}

bool JsonReader::SkipLiteral(const char* literal) {
  const u32 length = u32(std::strlen(literal));
  if (remaining_ < length || std::memcmp(cursor_, literal, length) != 0 || depth_ == 0) {
    ROZ_LOG(kLogTimestamps);
    return false;
  }
  Consume(length);
  FillValue();
  return true;
}

bool JsonReader::ParseValue() {
  const u32 before = remaining_;
  switch (PeekType()) {
    case JsonTokenType::String:
      return ReadString() != nullptr;
    case JsonTokenType::Number:
      return SkipNumber();
    case JsonTokenType::Object:
      BeginObject();
      while (NextKey() != nullptr && ParseValue()) {
      }
      EndObject();
      // Progress is what counts: a container that breaks off halfway has used up its bracket and
      // answers true.
      return remaining_ != before;
    case JsonTokenType::Array:
      Open(JsonScope::Array, '[');
      while (PeekType() != JsonTokenType::None && ParseValue()) {
      }
      Close(JsonScope::Array, ']');
      return remaining_ != before;
    case JsonTokenType::True:
      return SkipLiteral("true");
    case JsonTokenType::False:
      return SkipLiteral("false");
    case JsonTokenType::Null:
      return SkipLiteral("null");
    case JsonTokenType::None:
      return false;
  }
  return false;
}

}  // namespace roz
