#pragma once

#include "platform/types.h"

namespace roz {

// The path of a file in the dump folder. The name is formatted and goes right behind the folder.
class DumpPath {
 public:
  explicit DumpPath(const char* format, ...) __attribute__((format(printf, 2, 3)));
  const char* Get() const { return text_; }

 private:
  char text_[1200];
};

}  // namespace roz
