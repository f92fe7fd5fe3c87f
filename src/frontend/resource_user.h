#pragma once

#include "core/forward.h"

namespace roz {

// Remembers resources of the application from one call to the next, and hears when one of them
// goes: some applications destroy what they are still using.
class ResourceUser {
 public:
  static void TellGone(const VideoResource* resource);

 protected:
  ~ResourceUser() = default;

  void StartUsing();
  void StopUsing();  // before whatever Forget needs goes
  virtual void Forget(const VideoResource* gone) = 0;

 private:
  bool isListed_ = false;
  ResourceUser* next_ = nullptr;
};

}  // namespace roz
