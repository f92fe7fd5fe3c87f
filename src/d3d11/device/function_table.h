#pragma once

#include "core/device/device_turn.h"
#include "platform/types.h"

namespace roz {

// Tables of functions that the host calls by their published places.
struct VideoFunctionTables {
  void **video, **laterA, **laterB;
};

template <auto kFunction>
struct InTurn;

template <typename Result, typename Device, typename... Arguments,
          Result (*kFunction)(Device*, Arguments...)>
struct InTurn<kFunction> {
  static Result Call(Device* device, Arguments... arguments) {
    const DeviceTurn turn(device);
    return kFunction(device, arguments...);
  }
};

template <auto kFunction>
void SetEntry(void** table, u32 index) {
  table[index] = reinterpret_cast<void*>(&InTurn<kFunction>::Call);
}

// Only for functions that
// - touch nothing of the device's;
// - make, place or destroy resources or views: the host calls them from any thread and may hold a
//   lock that its answers to a call in progress need;
// - hand over events, which have locks of their own: a call may wait for their queue;
// - destroy the device, and with it the turns.
template <typename Function>
void SetEntryWithoutTurn(void** table, u32 index, Function* function) {
  table[index] = reinterpret_cast<void*>(function);
}

}  // namespace roz
