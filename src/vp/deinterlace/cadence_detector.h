#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// How a film was spread over the fields.
struct CadenceMatch {
  u32 id = 0;         // of the pattern, 0: none. 1 is 2:2, 2 is 3:2
  u32 phase = 0;      // from 1 on
  u32 runLength = 0;  // fields that have followed the pattern, up to 100
};

// Tells from three measures of each field whether it shows the same picture as one of its
// neighbours, and which pattern these fields make.
class CadenceDetector : public RootObject {
 public:
  // By how much the fields differ.
  struct Measures {
    i32 combs = 0, moving = 0;  // samples
    i32 greatest = 0;           // 0 to 255
  };

  // The neighbour of the field: 2 the one before, 1 the next one, 0 none.
  u32 ClassifyField(const Measures&);
  const Measures& GetMeasures() const { return last_; }  // of the last field
  CadenceMatch GetMatch() const { return match_; }

 protected:
  CadenceDetector();

  bool isLarge_ = false;  // the picture

 private:
  static constexpr u32 kSymbols = 127, kLows = 5;

  CadenceMatch MatchPattern() const;
  bool EndsWithAny(const char* const* contexts) const;
  bool ConfirmRepeat(char symbol) const;

  // A field is a repeat (o), more like the one before (p) or like the next one (n), or none (x).
  char history_[kSymbols];  // the newest last
  char expected_ = 'x';
  Measures last_;
  i32 lows_[kLows] = {};
  CadenceMatch match_;
};

}  // namespace roz
