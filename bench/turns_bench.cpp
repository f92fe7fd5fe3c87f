/*
 * Measures how long redrawing a window takes while 0, 1 or 3 threads decode on the same device. A
 * thread has its own player and plays until isOver is set or a call fails, while the benchmark's
 * thread draws and keeps the longest time.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "d3d11/device/device_creation.h"
#include "standin/decoder_block.h"
#include "standin/dx11_player.h"
#include "standin/dx11_window.h"

namespace roz {
namespace {

// A window that is drawn anew all the time, beside threads that decode as fast as they can. The
// longest call is what the user sees of them.
void DrawWindowBesideDecoders(benchmark::State& state) {
  Dx11Host host(RozDxxCreateDevice, GpuVariant::k130c);
  host.keepsRecords = false;
  host.CreateDevice();
  DecoderBlock block(host.memory, GpuVariant::k130c);
  block.AttachTo(host.gpu);
  std::atomic<bool> isOver = false;
  std::atomic<u32> decoded = 0;
  std::vector<std::thread> threads;
  for (u32 i = 0; i < state.range(0); ++i) {
    threads.emplace_back([&] {
      Dx11Player player(host);
      if (player.Open()) {
        for (; !isOver && player.Play(7); ++decoded) {
        }
      }
      player.Close();
    });
  }

  using Clock = std::chrono::steady_clock;
  Clock::duration longest = {};
  Dx11Resource* const video = host.CreateResource(103, Dx11Window::kWidth, Dx11Window::kHeight);
  Dx11Window window(host, video);
  // No return here: the threads must still be joined, since destroying a joinable std::thread ends
  // the program.
  if (!window.Open()) state.SkipWithError("there is no processor");
  // The threads are already running, so their earlier work is subtracted: 40 before and 100 after
  // 20 draws give 3.
  const u32 decodedBefore = decoded;
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    if (!window.Draw()) state.SkipWithError("a picture failed");
    longest = std::max(longest, Clock::now() - start);
  }
  state.counters["longest ms"] = std::chrono::duration<double, std::milli>(longest).count();
  state.counters["decoded for each"] =
      double(decoded - decodedBefore) / double(std::max<i64>(state.iterations(), 1));
  // The threads use host, isOver and decoded by reference, so they have to end before the device
  // goes.
  isOver = true;
  for (std::thread& thread : threads) thread.join();
  window.Close();
  host.DestroyDevice();
}
BENCHMARK(DrawWindowBesideDecoders)->Arg(0)->Arg(1)->Arg(3)->UseRealTime();

}  // namespace
}  // namespace roz
