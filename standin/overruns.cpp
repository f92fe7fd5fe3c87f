#include "standin/overruns.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace roz {
namespace {

std::mutex mutex;
std::vector<std::string>& GetOverruns() {
  static auto& overruns = *new std::vector<std::string>;
  return overruns;
}

}  // namespace

void NoteOverrun(std::string text) {
  const std::lock_guard lock(mutex);
  std::vector<std::string>& overruns = GetOverruns();
  if (std::ranges::find(overruns, text) == overruns.end()) overruns.push_back(std::move(text));
}

std::vector<std::string> TakeOverruns() {
  const std::lock_guard lock(mutex);
  return std::exchange(GetOverruns(), {});
}

}  // namespace roz
