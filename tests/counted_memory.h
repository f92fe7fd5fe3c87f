#pragma once

namespace roz {

// Every `new` of this process, except for what hosts do while they answer the library.
extern unsigned allocationCount;

// Of the allocations whose callers can do without; the one with this number fails, 0: none.
extern unsigned failedAllocation, optionalAllocationCount;

}  // namespace roz
