/*
 * Times how fast a CommandWriter writes the packets of a pass: registers, shader constants, a
 * primitive type and a draw.
 */
#include <benchmark/benchmark.h>

#include "gpu/commands/command_writer.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// The packets of one pass, without its batch.
void WritePass(benchmark::State& state) {
  FakeVideoDevice device(GpuVariant(state.range(0)));
  CommandWriter* writer = device.GetWriter(kEngineMain);
  const u32 constants[16] = {};
  writer->Begin(1000, true);
  writer->Reserve(&device);
  const u32 start = writer->context->writeIndex;
  for (auto _ : state) {
    // Going back to the index after Reserve makes iterations overwrite the same words, so the
    // reserved space can't run out.
    writer->context->writeIndex = start;
    for (u32 i = 0; i < 16; ++i) writer->WriteRegister(&device, 0xA200 + i, i);
    // Steps of 16 match the 16 constants, so the groups adjoin: 0x2C0C, 0x2C1C and so on.
    for (u32 i = 0; i < 4; ++i) writer->SetShRegisters(&device, 0x2C0C + 16 * i, constants, 16);
    writer->SetPrimitiveType(&device, 4);
    writer->DrawAuto(&device, 3);
    benchmark::DoNotOptimize(writer->context->writeIndex);
  }
  writer->Reset();
}
BENCHMARK(WritePass)->Arg(int(GpuVariant::k110a))->Arg(int(GpuVariant::k143b));

}  // namespace
}  // namespace roz
