#pragma once

#include <string>
#include <string_view>

#include "core/root_object.h"

namespace roz {

// Where a text is written or read: at the bottom nothing may stand, at a value exactly one.
enum class JsonScope : u32 { None, Value, Array, Object };

inline constexpr u32 kMaxJsonDepth = 64;

// Writes one text, without white space, element by element. Commas and colons come by themselves; a
// call that does not fit the place writes nothing.
class JsonWriter : public RootObject {
 public:
  JsonWriter() { Reset(); }
  void Reset();  // starts a new text

  void BeginObject();
  void EndObject();
  void BeginArray();
  void EndArray();

  void Key(std::string_view name);
  void String(std::string_view text);
  void Int64(i64 value);
  void Double(f64 value);
  void Bool(bool value);

  std::string_view Text() const { return text_; }

 private:
  void PrepareValue();
  void Open(JsonScope scope, char bracket);
  void Close(JsonScope scope, char bracket);
  void Scalar(std::string_view text);
  bool FillValue();  // false: no value is expected here
  void Push();
  void WriteEscaped(std::string_view text);

  JsonScope scopes_[kMaxJsonDepth];
  u32 depth_;
  bool isFirst_;  // in the innermost container
  std::string text_;
};

}  // namespace roz
