#pragma once

#include <atomic>

#include "core/forward.h"

namespace roz {

// A resource that is remembered from one call of the application to the next. It is null as soon as
// the resource goes: some applications destroy what they are still using, on any thread.
class KeptResource {
 public:
  KeptResource() = default;
  KeptResource(VideoResource* orNull) { *this = orNull; }
  KeptResource(const KeptResource& other) { *this = other; }
  ~KeptResource() { *this = nullptr; }
  KeptResource& operator=(VideoResource* orNull);
  KeptResource& operator=(const KeptResource& other);

  VideoResource* Get() const { return resource_; }
  operator VideoResource*() const { return resource_; }
  VideoResource* operator->() const { return resource_; }
  bool IsLost() const { return isLost_; }  // there was one, and it has gone

  static void TellGone(VideoResource* resource);

 private:
  bool IsEmpty() const { return resource_ == nullptr && !isLost_; }
  void Link(VideoResource* orNull);

  // Changed under one lock for all; the list begins in the resource.
  std::atomic<VideoResource*> resource_ = nullptr;
  std::atomic<bool> isLost_ = false;
  KeptResource *next_ = nullptr, **link_ = nullptr;
};

}  // namespace roz
