#pragma once

#include "core/root_object.h"

namespace roz {

// Deferred work. Whoever runs it once, or not at all, then disposes of it and deletes it.
class QueueJob : public RootObject {
 public:
  virtual bool RunInline() = 0;   // here
  virtual bool RunAndWait() = 0;  // on a thread of its own; false: it could not start
  virtual void Dispose() = 0;     // releases what the work holds; a second time it does nothing

  virtual void* GetStartArgument() const = 0;  // the key by which a queue finds its jobs
};

}  // namespace roz
