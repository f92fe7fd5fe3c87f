#pragma once

#include <span>
#include <string>
#include <string_view>

#include "platform/types.h"

namespace roz {

// Kernel containers for tests, put together from chunks:
//
//   Chunk("FILE", Chunk("PROG", Chunk("KERN", Text("KNAM", "blur") + Value("LDSS", 64))))

inline std::string Word(u32 value) { return {reinterpret_cast<const char*>(&value), 4}; }

inline std::string Chunk(std::string_view tag, std::string_view payload) {
  std::string chunk = std::string(tag) + Word(payload.size()) + std::string(payload);
  chunk.resize((chunk.size() + 3) / 4 * 4);
  return chunk;
}

inline std::string Value(std::string_view tag, u32 value) { return Chunk(tag, Word(value)); }

inline std::string Text(std::string_view tag, const std::string& text) {
  return Chunk(tag, {text.c_str(), text.size() + 1});
}

inline std::string Container(std::string_view kernels) {
  return Chunk("FILE", Chunk("PROG", kernels));
}

inline std::string Kernel(const std::string& body, const std::string& name = "k") {
  return Chunk("KERN", Text("KNAM", name) + body);
}

inline std::string Argument(const std::string& body, const std::string& name = "a") {
  return Chunk("KARG", Text("ANAM", name) + body);
}

inline std::string Sampler(const std::string& body, const std::string& name = "a") {
  return Chunk("SAAI", Text("SANA", name) + body);
}

inline std::string Repeat(u32 times, const std::string& text) {
  std::string all;
  for (; times != 0; --times) all += text;
  return all;
}

inline std::span<const u8> AsBytes(const std::string& text) {
  return {reinterpret_cast<const u8*>(text.data()), text.size()};
}

// Code that does nothing.
inline std::string AnyCode() {
  const std::string constants = Word(20) + Repeat(4, Word(0)) + Word(2);
  return Chunk("CSDA", Chunk("REGS", Repeat(5, Word(0))) + Value("UECO", 6) +
                           Chunk("UETA", constants) + Chunk("ISAB", "code"));
}

}  // namespace roz
