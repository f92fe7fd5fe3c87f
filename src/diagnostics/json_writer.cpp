/*
 * Appends JSON to one string while a stack of scopes tracks what may come next. Key or an array
 * pushes a value place, a simple value pops it, and an opening bracket turns it into a container
 * that lasts until the matching close. Calls are checked against the top of the stack, so a
 * closing call is ignored while a key still lacks its value.
 */
#include "diagnostics/json_writer.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace roz {

void JsonWriter::Reset() {
  text_.clear();
  std::ranges::fill(scopes_, JsonScope::None);
  // Place 0 stays None, so after one complete outermost value nothing more is accepted until the
  // next Reset.
  depth_ = 1;
  scopes_[depth_] = JsonScope::Value;
  isFirst_ = true;
}

void JsonWriter::Push() {
  if (depth_ + 1 < kMaxJsonDepth) scopes_[++depth_] = JsonScope::Value;
}

void JsonWriter::PrepareValue() {
  // In an object Key has already pushed the place and written the comma, so there is nothing to do
  // here. For the array [1,2] the first number finds isFirst_ set, and the second writes the
  // comma.
  if (scopes_[depth_] != JsonScope::Array) return;
  Push();
  if (!isFirst_) text_ += ',';
}

bool JsonWriter::FillValue() {
  if (scopes_[depth_] != JsonScope::Value || depth_ == 0) return false;
  isFirst_ = false;
  --depth_;
  return true;
}

void JsonWriter::Open(JsonScope scope, char bracket) {
  PrepareValue();
  if (scopes_[depth_] != JsonScope::Value) return;
  scopes_[depth_] = scope;
  isFirst_ = true;
  text_ += bracket;
}

void JsonWriter::Close(JsonScope scope, char bracket) {
  if (scopes_[depth_] != scope || depth_ == 0) return;
  // The flag now speaks of the parent, which has just gained an element.
  isFirst_ = false;
  --depth_;
  text_ += bracket;
}

void JsonWriter::BeginObject() { Open(JsonScope::Object, '{'); }

void JsonWriter::EndObject() { Close(JsonScope::Object, '}'); }

void JsonWriter::BeginArray() { Open(JsonScope::Array, '['); }

void JsonWriter::EndArray() { Close(JsonScope::Array, ']'); }

void JsonWriter::Key(std::string_view name) {
  if (scopes_[depth_] != JsonScope::Object) return;
  Push();
  if (!isFirst_) text_ += ',';
  WriteEscaped(name);
  text_ += ':';
}

void JsonWriter::String(std::string_view text) {
  PrepareValue();
  if (FillValue()) WriteEscaped(text);
}

void JsonWriter::Scalar(std::string_view text) {
  PrepareValue();
  if (FillValue()) text_ += text;
}

void JsonWriter::Int64(i64 value) { Scalar(std::to_string(value)); }

void JsonWriter::Double(f64 value) {
  constexpr i32 kDigits = 17;  // tell any two numbers apart
  char text[64];
  // Seventeen digits with sign, point and exponent fit easily into 64 characters. 0.1 is written
  // as 0.10000000000000001.
  const char* const end =
      std::to_chars(text, std::end(text), value, std::chars_format::general, kDigits).ptr;
  Scalar({text, end});
}

void JsonWriter::Bool(bool value) { Scalar(value ? "true" : "false"); }

void JsonWriter::WriteEscaped(std::string_view text) {
  constexpr std::string_view kSpecial = "\b\t\n\f\r\"/\\", kNames = "btnfr\"/\\";
  text_ += '"';
  for (const char c : text) {
    const size_t special = kSpecial.find(c);
    if (special != std::string_view::npos) {
      text_ += '\\';
      text_ += kNames[special];
    } else if (u8(c) >= 0x20) {  // other control characters are dropped
      text_ += c;
    }
  }
  text_ += '"';
}

}  // namespace roz
