#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {

inline constexpr u32 kSearchParameter = 32;  // the standard one

// Where the blocks of a picture were in the one before, for pictures of one size.
class BlockMatchPass : public RootObject {
 public:
  BlockMatchPass();

  struct Search {
    const PyramidLevel& level;
    VideoResource* results = nullptr;  // a BlockMatchRecord for each block
    VideoResource* places = nullptr;   // and where to look for it, a SearchEntry
    u32 parameter = kSearchParameter;
    bool isReset = false;      // the picture has nothing to do with the one before
    bool keepsPicture = true;  // for the next search; else the caller does
    u32 filter = 42;           // for traces
  };
  Result Execute(VideoDevice*, VideoResource* picture, const Search&);

  // Makes a picture the one before.
  Result KeepPrevious(VideoDevice*, VideoResource* picture);
  VideoResource* GetPrevious() const { return previous_.Get(); }

  void Release();

 private:
  Result SetUp(VideoDevice*, const VideoResource& picture);

  ShaderPass pass_, smallBlockPass_;
  WorkSurface previous_;
  bool hasPrevious_ = false;
};

}  // namespace roz
