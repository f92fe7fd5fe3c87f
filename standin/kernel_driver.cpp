#include "standin/kernel_driver.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace roz {

namespace {

constexpr u32 kGeneralRequest = 0x03000000;

}  // namespace

KernelDriver::KernelDriver() {}

u32 KernelDriver::Call(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out) {
  const std::lock_guard lock(mutex_);
  Request request = {code, std::vector<u32>((inBytes + 3) / 4)};
  if (in != nullptr) std::memcpy(request.input.data(), in, inBytes);
  if (code == kGeneralRequest && request.input.size() > 2) request.code = request.input[2];
  requests.push_back(request);

  const auto found = answers_.find(request.code);
  if (found == answers_.end()) return 0;

  // Words of its own: the caller's blocks need not be aligned or whole.
  std::vector<u32> output((outBytes + 3) / 4);
  if (out != nullptr) std::memcpy(output.data(), out, outBytes);
  const Answer answer = found->second;  // it may change the table
  const u32 status = answer(request.input, output);
  if (out != nullptr) std::memcpy(out, output.data(), outBytes);
  return status;
}

void KernelDriver::SetAnswer(u32 code, Answer answer) {
  const std::lock_guard lock(mutex_);
  answers_[code] = std::move(answer);
}

void KernelDriver::SetAnswer(u32 code, std::vector<u32> output) {
  SetAnswer(code, [words = std::move(output)](std::span<const u32>, std::span<u32> out) -> u32 {
    std::copy_n(words.begin(), std::min(words.size(), out.size()), out.begin());
    return 0;
  });
}

void KernelDriver::Refuse(u32 code, u32 status) {
  SetAnswer(code, [status](std::span<const u32>, std::span<u32>) { return status; });
}

u32 KernelDriver::CountRequests(u32 code) const {
  return u32(std::ranges::count(requests, code, &Request::code));
}

}  // namespace roz
