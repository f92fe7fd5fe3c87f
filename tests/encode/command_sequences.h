#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <string>
#include <vector>

#include "platform/types.h"

namespace roz {

// Something that an application may do to its session at any time. The value chooses the details.
template <typename Application>
struct SessionCommand {
  const char* name;
  void (*run)(Application&, u32 value);
};

struct Step {
  u32 command = 0, value = 0;
};
using Steps = std::vector<Step>;

// Tries random sequences, each on a session of its own. `getProblem` runs one and says what is
// wrong, or nothing. The first that fails is printed without the steps that it doesn't need.
inline void TrySequences(u32 count, u32 length, const std::vector<const char*>& names,
                         const std::function<std::string(const Steps&)>& getProblem) {
  for (u32 seed = 0; seed < count; ++seed) {
    std::mt19937 random(seed);
    Steps steps(1 + random() % length);
    for (Step& step : steps) step = {u32(random() % names.size()), u32(random() % 64)};
    std::string problem = getProblem(steps);
    if (problem.empty()) continue;

    for (size_t i = steps.size(); i-- > 0;) {
      Steps shorter = steps;
      shorter.erase(shorter.begin() + i32(i));
      const std::string other = getProblem(shorter);
      if (other.empty()) continue;
      steps = shorter;
      problem = other;
    }
    std::string story;
    for (const Step& step : steps) {
      story += std::string("  ") + names[step.command] + ' ' + std::to_string(step.value) + '\n';
    }
    FAIL() << "sequence " << seed << ": " << problem << " after\n" << story;
  }
}

}  // namespace roz
