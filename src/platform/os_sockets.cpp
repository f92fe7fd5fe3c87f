#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/os.h"

namespace roz::os {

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
