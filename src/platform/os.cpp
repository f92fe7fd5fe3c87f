#include "platform/os.h"

#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace roz::os {

u32 GetThreadId() { return u32(syscall(SYS_gettid)); }

void SetThreadPriority(i32 priority) {
  // Without the right to go above normal the thread keeps its priority.
  setpriority(PRIO_PROCESS, GetThreadId(), -5 * priority);
}

u32 GetProcessId() { return u32(getpid()); }

void WriteToDebugger(const char* text) { std::fputs(text, stderr); }

}  // namespace roz::os
