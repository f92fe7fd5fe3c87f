#include "platform/shared_names.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <new>

#include "platform/guarded_files.h"

namespace roz::os {
namespace {

bool LockFile(i32 file, i32 kind) { return TEMP_FAILURE_RETRY(flock(file, kind)) == 0; }

// Whoever finds no other user begins anew, with zeros.
bool Prepare(i32 file, u32 bytes, bool* existed) {
  *existed = !LockFile(file, LOCK_EX | LOCK_NB);
  // Memory that a full disk only promises would end the program when it is written.
  if (!*existed && (ftruncate(file, 0) != 0 || posix_fallocate(file, 0, off_t(bytes)) != 0)) {
    return false;
  }
  // Another program may come in between and do the same: what counts is the size now.
  struct stat64 state;
  return LockFile(file, LOCK_SH) && fstat64(file, &state) == 0 && state.st_size >= off_t(bytes);
}

}  // namespace

void* MapNamedMemory(const std::string& folder, const char* name, u32 bytes, bool* existed) {
  const i32 file = OpenGuarded(folder, name, O_RDWR | O_CREAT);
  if (file < 0) return nullptr;
  void* const memory = Prepare(file, bytes, existed)
                           ? mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                           : MAP_FAILED;
  close(file);  // the mapping keeps its lock
  return memory != MAP_FAILED ? memory : nullptr;
}

void UnmapNamedMemory(void* memory, u32 bytes) { munmap(memory, bytes); }

void NamedMutex::Lock() {
  threads_.lock();
  file_ = OpenGuarded(folder_, name_.c_str(), O_RDWR | O_CREAT);
  if (file_ >= 0) LockFile(file_, LOCK_EX);
}

void NamedMutex::Unlock() {
  if (file_ >= 0) close(file_);
  threads_.unlock();
}

NamedMutex* OpenMutexFile(const std::string& folder, const char* name) {
  const i32 file = OpenGuarded(folder, name, O_RDWR | O_CREAT);
  if (file < 0) return nullptr;
  close(file);
  return new (std::nothrow) NamedMutex(folder, name);
}

}  // namespace roz::os
