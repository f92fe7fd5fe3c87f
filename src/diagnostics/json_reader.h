#pragma once

#include "diagnostics/json_writer.h"

namespace roz {

enum class JsonTokenType : u32 { None, String, Number, Object, Array, True, False, Null };

// Walks a text element by element; the caller says what it expects. What is not there answers null,
// 0 or None, and the caller then stops. Texts that it returns are decoded in place, so the caller's
// text must stay.
class JsonReader : public RootObject {
 public:
  JsonReader() { SetText(nullptr, 0); }
  void SetText(char* text, u32 length);

  JsonTokenType PeekType();
  void BeginObject();
  const char* NextKey();  // null at the object's end
  void EndObject();
  const char* ReadString();
  i64 ReadInt64();    // as far as 32 bits reach
  bool ParseValue();  // skips one value; false: there was nothing to skip

 private:
  bool IsAt(char c) const { return remaining_ != 0 && *cursor_ == c; }
  void Consume(u32 count);
  void SkipWhitespace();
  bool Expect(char c);
  void BeginElement();
  void Open(JsonScope scope, char bracket);
  void Close(JsonScope scope, char bracket);
  void Push();
  void FillValue();
  bool IsValueExpected() const { return scopes_[depth_] == JsonScope::Value && depth_ != 0; }
  const char* ParseString();
  bool SkipNumber();
  bool SkipLiteral(const char* literal);

  JsonScope scopes_[kMaxJsonDepth];
  u32 depth_;
  bool isFirst_;  // in the innermost container
  char* cursor_;
  u32 remaining_;
};

}  // namespace roz
