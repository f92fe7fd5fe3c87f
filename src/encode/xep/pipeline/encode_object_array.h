#pragma once

#include <memory>
#include <utility>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class PictureRequest;
enum class RequestKind : u32;
class XepGenerationFactory;

// Idle objects that wait for their next use. The last one to come is the first to go.
template <typename T>
class EncodeObjectArray {
 public:
  static constexpr u32 kCapacity = 16;

  bool IsEmpty() const { return count_ == 0; }
  std::unique_ptr<T> Take() { return IsEmpty() ? nullptr : std::move(objects_[--count_]); }

  // Answers the object again when there is no room for it.
  std::unique_ptr<T> Park(std::unique_ptr<T> object) {
    if (count_ == kCapacity) return object;
    objects_[count_++] = std::move(object);
    return nullptr;
  }

 private:
  std::unique_ptr<T> objects_[kCapacity];
  u32 count_ = 0;
};

// Where a running session has its requests from, and where they go when they are done. Each codec
// has requests of its own.
class PictureRequestPool : public RootObject {
 public:
  explicit PictureRequestPool(XepGenerationFactory& generation);
  ~PictureRequestPool() override;

  // Ready for its way through the stages; PictureRequest::Recycle brings it back. Null: out of
  // memory.
  PictureRequest* Get(VideoDevice* device, RequestKind kind);
  void Put(PictureRequest* request);

 protected:
  virtual std::unique_ptr<PictureRequest> CreateObject() = 0;

  XepGenerationFactory& generation_;

 private:
  EncodeObjectArray<PictureRequest> idle_;
  u32 nextId_ = 1;
};

}  // namespace roz
