#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <span>
#include <vector>

#include "platform/types.h"

namespace roz {

// The kernel driver behind every host: answers requests by their code. A query that travels inside
// the general request 0x03000000 goes by its own code. Whatever the table does not know succeeds
// and leaves the output as it came.
class KernelDriver {
 public:
  // Returns the status; 0 is success.
  using Answer = std::function<u32(std::span<const u32> input, std::span<u32> output)>;

  struct Request {
    u32 code = 0;
    std::vector<u32> input;
  };

  KernelDriver();

  u32 Call(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out);

  void SetAnswer(u32 code, Answer answer);
  void SetAnswer(u32 code, std::vector<u32> output);  // these words, as many as fit
  void Refuse(u32 code, u32 status = 1);

  std::vector<Request> requests;  // all that came, in order
  u32 CountRequests(u32 code) const;

 private:
  std::recursive_mutex mutex_;
  std::map<u32, Answer> answers_;
};

}  // namespace roz
