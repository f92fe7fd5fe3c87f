// What programs share: memory and mutexes by name, and connections. Names are known within the
// process, which is as far as the library's users on this system reach.

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <list>
#include <mutex>

#include "platform/os_machine.h"

namespace roz::os {
namespace {

struct SharedMemory {
  std::string name;
  std::vector<u8> bytes;
  u32 users = 0;
};

struct NamedMutex {
  std::string name;
  std::recursive_timed_mutex mutex;
  u32 users = 0;
};

std::mutex namesMutex;
std::list<SharedMemory> sharedMemory;
std::list<NamedMutex> namedMutexes;

}  // namespace

void* MapSharedMemory(const char* name, u32 bytes, bool* existed) {
  if (!GetMachine().hasSharedMemory) return nullptr;
  const std::lock_guard lock(namesMutex);
  for (SharedMemory& memory : sharedMemory) {
    if (memory.name != name) continue;
    if (bytes > memory.bytes.size()) return nullptr;
    *existed = true;
    ++memory.users;
    return memory.bytes.data();
  }
  *existed = false;
  sharedMemory.push_back({name, std::vector<u8>(bytes), 1});
  return sharedMemory.back().bytes.data();
}

void UnmapSharedMemory(void* address, u32 bytes) {
  const std::lock_guard lock(namesMutex);
  sharedMemory.remove_if(
      [&](SharedMemory& memory) { return memory.bytes.data() == address && --memory.users == 0; });
}

void* OpenNamedMutex(const char* name) {
  const std::lock_guard lock(namesMutex);
  for (NamedMutex& mutex : namedMutexes) {
    if (mutex.name != name) continue;
    ++mutex.users;
    return &mutex;
  }
  NamedMutex& mutex = namedMutexes.emplace_back();
  mutex.name = name;
  mutex.users = 1;
  return &mutex;
}

bool WaitNamedMutex(void* mutex, u32 milliseconds) {
  auto& waited = static_cast<NamedMutex*>(mutex)->mutex;
  if (milliseconds != kForever) return waited.try_lock_for(std::chrono::milliseconds(milliseconds));
  waited.lock();
  return true;
}

void ReleaseNamedMutex(void* mutex) { static_cast<NamedMutex*>(mutex)->mutex.unlock(); }

void CloseNamedMutex(void* closed) {
  const std::lock_guard lock(namesMutex);
  namedMutexes.remove_if([&](NamedMutex& mutex) { return &mutex == closed && --mutex.users == 0; });
}

i32 OpenSocket(bool datagrams, u32 address, u16 port) {
  const i32 opened = socket(AF_INET, datagrams ? SOCK_DGRAM : SOCK_STREAM, 0);
  if (opened < 0) return -1;
  sockaddr_in peer = {};
  peer.sin_family = AF_INET;
  peer.sin_addr.s_addr = htonl(address);
  peer.sin_port = htons(port);
  if (connect(opened, reinterpret_cast<const sockaddr*>(&peer), sizeof(peer)) == 0) return opened;
  close(opened);
  return -1;
}

void CloseSocket(i32 socket) {
  shutdown(socket, SHUT_RDWR);
  close(socket);
}

i32 SendToSocket(i32 socket, const void* data, u32 bytes) {
  return i32(send(socket, data, bytes, MSG_NOSIGNAL));
}

i32 ReceiveFromSocket(i32 socket, void* data, u32 bytes, bool all) {
  return i32(recv(socket, data, bytes, all ? MSG_WAITALL : 0));
}

u32 GetLargestDatagram(i32 socket) { return 65'507; }  // what IPv4 carries

bool ParseAddress(const char* text, u32* address) {
  in_addr parsed = {};
  if (inet_pton(AF_INET, text, &parsed) != 1) return false;
  *address = ntohl(parsed.s_addr);
  return true;
}

}  // namespace roz::os
