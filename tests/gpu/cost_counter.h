#pragma once

namespace roz {

// What this process has done so far: allocations with `new`, and mutexes locked.
unsigned CountAllocations();
unsigned CountLocks();

}  // namespace roz
