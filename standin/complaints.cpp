#include "standin/complaints.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace roz {
namespace {

std::mutex mutex;
std::vector<std::string>& GetComplaints() {
  static auto& complaints = *new std::vector<std::string>;
  return complaints;
}

}  // namespace

void Complain(std::string text) {
  const std::lock_guard lock(mutex);
  std::vector<std::string>& complaints = GetComplaints();
  if (std::ranges::find(complaints, text) == complaints.end()) {
    complaints.push_back(std::move(text));
  }
}

std::vector<std::string> TakeComplaints() {
  const std::lock_guard lock(mutex);
  return std::exchange(GetComplaints(), {});
}

}  // namespace roz
