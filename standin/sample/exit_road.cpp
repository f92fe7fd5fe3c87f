#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "standin/dx11_player.h"
#include "standin/dx9_player.h"
#include "standin/sample/roads.h"
#include "standin/sample/session_library.h"

namespace roz {
namespace {

// A program's global objects may hold a device and a decoder. Made before the library was loaded,
// they end after everything that the library itself clears away when a program ends.
struct Player9 {
  std::unique_ptr<Dx9Host> host;
  std::unique_ptr<Dx9Player> player;

  ~Player9() {
    if (host == nullptr) return;
    player->Close();
    host->DestroyDevice();
    if (host->CountObjects() != 0) _exit(2);
  }
} player9;

struct Player11 {
  std::unique_ptr<Dx11Host> host;
  std::unique_ptr<DecoderBlock> block;
  std::unique_ptr<Dx11Player> player;

  ~Player11() {
    if (host == nullptr) return;
    player->Close();
    host->DestroyDevice();
    if (host->CountObjects() != 0) _exit(2);
  }
} player11;

constexpr GpuVariant kVariant = GpuVariant::k142a;

bool Play9(void* library) {
  player9.host = std::make_unique<Dx9Host>(FindInitFunctions(library), kVariant);
  if (!player9.host->CreateDevice()) return false;
  player9.player = std::make_unique<Dx9Player>(*player9.host);
  return player9.player->Open() && player9.player->Play(7);
}

bool Play11(void* library) {
  player11.host = std::make_unique<Dx11Host>(FindCreateFunction11(library), kVariant);
  Dx11Host& host = *player11.host;
  if (!host.CreateDevice()) return false;
  player11.block = std::make_unique<DecoderBlock>(host.memory, kVariant);
  player11.block->AttachTo(host.gpu);
  player11.player = std::make_unique<Dx11Player>(host);
  return player11.player->Open() && player11.player->Play(7);
}

// Whether a forked program ends well that calls the function.
template <typename Function>
bool RunProgram(Function function) {
  std::fflush(stdout);
  const pid_t program = fork();
  if (program == 0) {
    alarm(60);
    std::exit(function() ? 0 : 1);
  }
  int status = -1;
  waitpid(program, &status, 0);
  return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

// From now on no thread finds room for its stack.
void RefuseThreads() {
  pthread_attr_t huge;
  pthread_attr_init(&huge);
  pthread_attr_setstacksize(&huge, 0xF0000000);
  pthread_setattr_default_np(&huge);
}

}  // namespace

bool RunExitRoad(void* library) {
  bool isOk = true;
  for (const auto play : {Play9, Play11}) {
    // A forked program has the same objects, but none of the threads.
    const auto playAndFork = [=] { return play(library) && RunProgram([] { return true; }); };
    const auto playAlone = [=] {
      RefuseThreads();
      return play(library);
    };
    isOk = RunProgram(playAndFork) && RunProgram(playAlone) && isOk;
  }
  return isOk;
}

}  // namespace roz
