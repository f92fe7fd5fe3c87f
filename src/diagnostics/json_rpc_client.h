#pragma once

#include <vector>

#include "core/forward.h"
#include "diagnostics/json_reader.h"
#include "diagnostics/json_writer.h"

namespace roz {

// Calls methods of a diagnostics program and never waits for its answer:
//
//   client.BeginRequest("reportPerformance").BeginObject(); ...
//   if (JsonReader* result = client.ReceiveResponse(client.SendRequest())) result->ParseValue();
//   client.EndResponse();
class JsonRpcClient : public RootObject {
 public:
  explicit JsonRpcClient(DebugMonitorConnection& connection) : connection_(connection) {}

  JsonWriter& BeginRequest(const char* method);  // the caller writes one value: the parameters
  u32 SendRequest();                             // the request's number; 0: there is none

  // At the value of "result", when that answer is there and is a good one; else null.
  JsonReader* ReceiveResponse(u32 requestId);
  void EndResponse();

 private:
  bool FindResult(u32 expectedId);

  DebugMonitorConnection& connection_;
  JsonWriter writer_;
  JsonReader reader_;
  std::vector<char> response_;
  u32 nextRequestId_ = 1;
  u32 nextResponseId_ = 1;  // answers are taken strictly in turn
};

}  // namespace roz
