#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <span>
#include <vector>

#include "capability/featurestate/feature_state.h"
#include "platform/types.h"

namespace roz {

// How much of a request is its input, where input and output lie one behind the other.
u32 GetInputBytes(u32 code, std::span<const u8> request);

// The kernel driver behind every host: answers requests by their code. A query that travels inside
// the general request 0x03000000 goes by its own code. Whatever the table does not know succeeds
// and leaves the output as it came. At first it describes a machine on which everything may run:
// 600 MHz engine clock, 1,250 MHz memory clock, one display of 1920 x 1080.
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

  // Changes of the table.
  void SetAnswer(u32 code, Answer answer);
  void SetAnswer(u32 code, std::vector<u32> output);  // these words, as many as fit
  void Refuse(u32 code, u32 status = 1);

  // All that came, in order. Look at them when no other thread sends any.
  std::vector<Request> requests;
  u32 CountRequests(u32 code) const;

  // What the first table answers from.
  struct Display {
    u32 width = 0, height = 0;
  };
  Display displays[6] = {{1920, 1080}};
  std::map<u32, u32> registers;                   // of the GPU; others read as 0
  std::vector<FeatureValueRecord> featureValues;  // the user's choices; defaults once published
  u32 flipCounts[2] = {};                         // by plane

 private:
  void FillTable();
  void AddFeatureAnswers();

  std::recursive_mutex mutex_;
  std::map<u32, Answer> answers_;
  u32 lastEngineUse_ = 0;
};

}  // namespace roz
