#include "core/os/socket.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

#include "core/os/os_event.h"
#include "core/os/os_thread.h"

namespace roz {
namespace {

// A peer on this machine, at a port that the system chose.
struct Peer {
  explicit Peer(int type) : handle(socket(AF_INET, type, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    bind(handle, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(handle, reinterpret_cast<sockaddr*>(&address), &size);
    if (type == SOCK_STREAM) listen(handle, 1);
    port = ntohs(address.sin_port);
  }
  ~Peer() { close(handle); }

  int handle;
  u16 port = 0;
};

TEST(Socket, TcpReceivesTheWholeLength) {
  Peer peer(SOCK_STREAM);
  Socket socket;
  EXPECT_EQ(socket.ConnectByName("127.0.0.1", peer.port), kResultFailed) << "not initialised";
  ASSERT_EQ(socket.Initialize(1), kResultOk);
  EXPECT_EQ(socket.ConnectByName("localhost", peer.port), kResultFailed);
  EXPECT_EQ(socket.Send("x", 1), 0u) << "not connected";
  ASSERT_EQ(socket.ConnectByName("127.0.0.1", peer.port), kResultOk);
  EXPECT_EQ(socket.Send("hello", 5), 5u);

  const int accepted = accept(peer.handle, nullptr, nullptr);
  char text[8] = {};
  EXPECT_EQ(recv(accepted, text, 5, MSG_WAITALL), 5);
  EXPECT_STREQ(text, "hello");

  OsThread sender;
  ASSERT_TRUE(sender.Start([accepted] {
    send(accepted, "abc", 3, 0);
    os::Sleep(1);
    send(accepted, "defgh", 5, 0);
    close(accepted);
  }));
  EXPECT_EQ(socket.Receive(text, 8), 8u);
  EXPECT_EQ(std::memcmp(text, "abcdefgh", 8), 0);
  EXPECT_EQ(socket.Receive(text, 8), 0u) << "the peer has closed";
  sender.WaitForExit();
  socket.Shutdown();
  EXPECT_EQ(socket.ConnectByName("127.0.0.1", peer.port), kResultFailed);
}

TEST(Socket, UdpSendsDatagramsToItsPeer) {
  Peer peer(SOCK_DGRAM);
  Socket socket;
  ASSERT_EQ(socket.Initialize(2), kResultOk);
  EXPECT_EQ(socket.GetMaxMessageSize(), 0u) << "not connected";
  ASSERT_EQ(socket.Connect(INADDR_LOOPBACK, peer.port), kResultOk);
  EXPECT_GE(socket.GetMaxMessageSize(), 512u);
  EXPECT_EQ(socket.Send("one", 3), 3u);
  EXPECT_EQ(socket.Send("three", 5), 5u);
  char text[8] = {};
  EXPECT_EQ(recv(peer.handle, text, sizeof(text), 0), 3);
  EXPECT_EQ(recv(peer.handle, text, sizeof(text), 0), 5);
  socket.Close();
}

}  // namespace
}  // namespace roz
