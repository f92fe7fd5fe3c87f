#include "encode/xep/pipeline/encode_object_array.h"

#include "encode/xep/pipeline/picture_request.h"

namespace roz {

PictureRequestPool::PictureRequestPool(XepGenerationFactory& generation)
    : generation_(generation) {}

PictureRequestPool::~PictureRequestPool() = default;

PictureRequest* PictureRequestPool::Get(VideoDevice* device, RequestKind kind) {
  std::unique_ptr<PictureRequest> request = idle_.IsEmpty() ? CreateObject() : idle_.Take();
  if (request == nullptr) return nullptr;
  if (request->Prepare(nextId_, kind) != kResultOk) {
    request.release()->Recycle(device);
    return nullptr;
  }
  ++nextId_;
  return request.release();
}

void PictureRequestPool::Put(PictureRequest* request) {
  idle_.Park(std::unique_ptr<PictureRequest>(request));
}

}  // namespace roz
