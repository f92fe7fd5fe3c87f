#include "capability/afs/debug_print.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "core/format_text.h"
#include "platform/os.h"

namespace roz {
namespace {

std::atomic<u32> debugPrintOutputs = kDebugPrintNowhere;

void AppendToThreadFile(const char* line, u32 threadId, u32 processId) {
  char name[64];
  std::snprintf(name, sizeof(name), "AFSDebugPrintT%04xP%04x.txt", threadId, processId);
  std::string folder = os::GetTemporaryFolder();
  if (folder.empty()) folder = "C:\\";

  std::FILE* const file = os::OpenFile((folder + name).c_str(), "a+");
  if (file == nullptr) return;
  std::fputs(line, file);
  std::fclose(file);
}

}  // namespace

void SetDebugPrintOutputs(u32 outputs) { debugPrintOutputs = outputs; }

void AFSDebugPrint(const char* format, ...) {
  const u32 outputs = debugPrintOutputs.load(std::memory_order_relaxed);
  if (outputs == kDebugPrintNowhere) return;

  const u32 threadId = os::GetThreadId();
  const u32 processId = os::GetProcessId();
  char line[2048];  // what does not fit is cut off
  const int prefixLength =
      FormatText(line, sizeof(line), "<<[TIME] %.3fs [THREAD] %04x [PID] %04x>>    ",
                 f64(f32(u32(os::GetTickMs())) / 1000.0f), threadId, processId);

  va_list arguments;
  va_start(arguments, format);
  FormatTextList(line + prefixLength, sizeof(line) - prefixLength, format, arguments);
  va_end(arguments);

  if (outputs & kDebugPrintToDebugger) os::WriteToDebugger(line);
  if (outputs & kDebugPrintToFile) AppendToThreadFile(line, threadId, processId);
}

}  // namespace roz
