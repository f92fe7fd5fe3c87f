#pragma once

namespace roz {

// Entries 1 to 10 and 13 of the host's device functions.
void FillResourceFunctions(void** deviceFunctions);

}  // namespace roz
