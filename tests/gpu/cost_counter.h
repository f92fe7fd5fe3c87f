#pragma once

namespace roz {

// What this process has done so far: allocations with `new`, and mutexes locked. What hosts do
// while they answer the library doesn't count.
unsigned CountAllocations();
unsigned CountLocks();

}  // namespace roz
