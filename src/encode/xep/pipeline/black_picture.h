#pragma once

#include "encode/xep/pipeline/encode_resource_list.h"

namespace roz {

// What an encoder takes in place of a picture that the application has destroyed before its turn
// came: the pictures behind it refer to it.
class BlackPicture {
 public:
  void Resemble(const VideoResource& picture);  // in size and format, from its first use on
  VideoResource* Get(VideoDevice* device);      // null: there can't be one
  void Release(VideoDevice* device);

 private:
  EncoderPicture form_;
  VideoResource* picture_ = nullptr;
};

}  // namespace roz
