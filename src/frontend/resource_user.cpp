#include "frontend/resource_user.h"

#include <utility>

#include "core/os/os_mutex.h"

namespace roz {
namespace {

struct Users {
  OsMutex mutex;
  ResourceUser* first = nullptr;
};

Users& GetUsers() {
  static Users& users = *new Users;
  return users;
}

}  // namespace

void ResourceUser::TellGone(const VideoResource* resource) {
  Users& users = GetUsers();
  const ScopedLock lock(users.mutex);
  for (ResourceUser* user = users.first; user != nullptr; user = user->next_) {
    user->Forget(resource);
  }
}

void ResourceUser::StartUsing() {
  Users& users = GetUsers();
  const ScopedLock lock(users.mutex);
  if (std::exchange(isListed_, true)) return;
  next_ = std::exchange(users.first, this);
}

void ResourceUser::StopUsing() {
  Users& users = GetUsers();
  const ScopedLock lock(users.mutex);
  if (!std::exchange(isListed_, false)) return;
  ResourceUser** link = &users.first;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
}

}  // namespace roz
