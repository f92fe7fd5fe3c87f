#include "core/os/os_thread.h"

#include "core/first_form.h"

namespace roz {

OsThread::OsThread(ThreadStartRecord) { ROZ_FIRST_FORM(); }

OsThread::~OsThread() { ROZ_FIRST_FORM(); }

bool OsThread::Start(std::function<void()> body) {
  ROZ_FIRST_FORM();
  return {};
}

bool OsThread::IsRunning() const {
  ROZ_FIRST_FORM();
  return {};
}

void OsThread::RequestStop() { ROZ_FIRST_FORM(); }

bool OsThread::IsStopRequested() const {
  ROZ_FIRST_FORM();
  return {};
}

bool OsThread::WaitForExit(u32 milliseconds) {
  ROZ_FIRST_FORM();
  return {};
}

bool OsThread::RunInline() {
  ROZ_FIRST_FORM();
  return {};
}

bool OsThread::RunAndWait() {
  ROZ_FIRST_FORM();
  return {};
}

void OsThread::Dispose() { ROZ_FIRST_FORM(); }

void* OsThread::GetStartArgument() const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
