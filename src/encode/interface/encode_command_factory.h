#pragma once

#include "encode/interface/encode_command_buffer.h"
#include "encode/interface/encode_interface_factory.h"

namespace roz {

// An encoder that gets its packets from here, picture by picture, up to 1920 x 1080.
class EncodeCommandSession {
 public:
  ~EncodeCommandSession();
  Result Open(VideoDevice* device);
  Result Configure(VideoDevice* device, u32 width, u32 height);
  Result Close(VideoDevice* device);  // before it is deleted

  // `fenceValue` is for QueryCompletion.
  Result SubmitPicture(VideoDevice* device, VideoResource* input, VideoResource* reference,
                       VideoResource* output, u32* fenceValue);
  EncodeStatus QueryCompletion(u64 fenceValue) const;

 private:
  struct Surfaces {
    VideoResource *work = nullptr, *picture = nullptr;
    VideoResource* status = nullptr;  // locked: the engine writes the last fence value there
  };

  static Result CreateSurfaces(VideoDevice* device, u32 width, u32 height, Surfaces* out);
  static void ReleaseSurfaces(VideoDevice* device, const Surfaces& surfaces);

  EncodeCommandBuffer commands_;
  u32 width_ = 0, height_ = 0;
  Surfaces surfaces_;                        // none until it is configured
  const volatile u32* completed_ = nullptr;  // in the status buffer
  u32 nextFenceValue_ = 1;
};

// The interface for applications that want nothing but the engine.
class EncodeCommandFactory : public EncodeInterfaceFactory {
 public:
  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice* device) override;

 private:
  EncodeStatus CreateSession(VideoDevice* device, u32* handle);
  EncodeStatus DestroySession(VideoDevice* device, u32 handle);

  SessionTable<EncodeCommandSession> sessions_;
  AgreedVersion version_;
};

}  // namespace roz
