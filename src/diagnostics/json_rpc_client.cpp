/*
 * Builds requests with the writer, sends them over the connection and hands out the reader placed
 * at the result of an answer. Requests and answers have separate counters, and an answer is looked
 * for only when the caller names the request whose turn it is. The caller completes the parameters
 * between BeginRequest and SendRequest, and calls EndResponse when it is done with the reader.
 */
#include "diagnostics/json_rpc_client.h"

#include <string_view>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "diagnostics/debug_monitor_connection.h"

namespace roz {

namespace {

constexpr std::string_view kVersion = "2.0";

}  // namespace

JsonWriter& JsonRpcClient::BeginRequest(const char* method) {
  writer_.Reset();
  writer_.BeginObject();
  writer_.Key("jsonrpc");
  writer_.String(kVersion);
  writer_.Key("method");
  writer_.String(method);
  writer_.Key("id");
  writer_.Int64(nextRequestId_);
  writer_.Key("params");
  return writer_;
}

u32 JsonRpcClient::SendRequest() {
  if (writer_.Text().empty()) return 0;
  // Closes the request only if the caller wrote its one value; otherwise the writer still expects
  // that value and ignores the call.
  writer_.EndObject();
  const std::string_view text = writer_.Text();
  if (connection_.SendScrambled(text.data(), u32(text.size())) != kResultOk) {
    ROZ_LOG(kLogTimestamps);
  }
  return nextRequestId_++;
}

JsonReader* JsonRpcClient::ReceiveResponse(u32 requestId) {
  if (requestId == 0 || requestId >= nextRequestId_ || requestId != nextResponseId_) return nullptr;
  const char* text = nullptr;
  u32 length = 0;
  if (connection_.Receive(&text, &length) == kResultNotHandled) return nullptr;
  if (text == nullptr || length == 0) {
    ROZ_LOG(kLogTimestamps);
    return nullptr;
  }
  // The reader decodes strings in place, so it needs a copy that it may write to and that lasts
  // until the next answer.
  response_.assign(text, text + length);
  reader_.SetText(response_.data(), length);

  // Counted on as soon as a text has arrived, even if it proves unusable, so that the next request
  // gets its turn.
  const u32 expectedId = nextResponseId_++;
  if (reader_.PeekType() != JsonTokenType::Object) return nullptr;
  reader_.BeginObject();
  return FindResult(expectedId) ? &reader_ : nullptr;
}

bool JsonRpcClient::FindResult(u32 expectedId) {
  while (const char* key = reader_.NextKey()) {
    const std::string_view name = key;
    // Stops with the reader in front of the value, so members that follow the result are not
    // checked. An answer with an error in place of a result is skipped to its end and gives false.
    if (name == "result") return true;
    if (name == "jsonrpc") {
      const char* const version = reader_.ReadString();
      if (version == nullptr || version != kVersion) return false;
    } else if (name == "id") {
      if (reader_.ReadInt64() != i64(expectedId)) return false;
    } else if (!reader_.ParseValue()) {
      return false;
    }
  }
  return false;
}

void JsonRpcClient::EndResponse() { reader_.SetText(nullptr, 0); }

}  // namespace roz
