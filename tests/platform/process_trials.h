#pragma once

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

namespace roz {

// While it lives, the system refuses every thread: none finds room for its stack.
class NoMoreThreads {
 public:
  NoMoreThreads() {
    pthread_getattr_default_np(&usual_);
    pthread_attr_t huge = usual_;
    pthread_attr_setstacksize(&huge, 0xF0000000);
    pthread_setattr_default_np(&huge);
  }
  ~NoMoreThreads() { pthread_setattr_default_np(&usual_); }
  NoMoreThreads(const NoMoreThreads&) = delete;

 private:
  pthread_attr_t usual_;
};

// How a forked process ends that calls the function, then exit with its answer; -1: not well.
template <typename Function>
int RunForked(Function function) {
  const pid_t process = fork();
  if (process == 0) {
    alarm(60);
    std::exit(function());
  }
  int status = -1;
  waitpid(process, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace roz
