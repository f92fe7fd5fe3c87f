#pragma once

#include "core/root_object.h"

namespace roz {

// Deferred work; deleted after Dispose.
class QueueJob : public RootObject {
 public:
  virtual bool RunInline() = 0;
  virtual bool RunAndWait() = 0;
  virtual void Dispose() = 0;                  // here; on its own thread; not at all
  virtual void* GetStartArgument() const = 0;  // the key by which a queue finds its jobs
};

}  // namespace roz
