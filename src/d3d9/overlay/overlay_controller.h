#pragma once

#include <memory>

#include "core/forward.h"
#include "gpu/surfaces/overlay_plane.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

struct OverlayColorKey {
  u32 enabled = 0, high = 0, low = 0;
};

// All that the display side needs to know of an overlay; it gets the record as it stands.
struct OverlayStateRecord {
  u32 size = sizeof(OverlayStateRecord);
  u32 dirty = 0;  // OverlayDirty bits
  u32 presentSource = 0, lastFence = 0, reserved = 0;
  OverlayColorKey sourceKey, targetKey;
  u32 formatCode = 0, width = 0, height = 0, pitch = 0, requestFlags = 0, surfaceFlags = 0;
  HostRect target;
  u32 words84[19] = {};
};
static_assert(sizeof(OverlayStateRecord) == 160);

// What most escapes about overlays send and answer.
struct OverlayEscapeBlock {
  u32 size = sizeof(OverlayEscapeBlock), words[7] = {};
};
static_assert(sizeof(OverlayEscapeBlock) == 32);

enum OverlayDirty : u32 {
  kDirtySourceKey = 1,
  kDirtyTargetKey = 2,
  kDirtyShown = 0x1C,
  kDirtyTargetRect = 0x20
};

// What an overlay operation reports; anything but Done is a failure.
enum class OverlayStatus : u32 { Done = 0, Failed = 1, Busy = 5, Lost = 6 };

struct OverlayFlipOptions {
  const u32* rectangle = nullptr;  // five words
  u32 tag = 0;
};

// Owns an overlay plane and drives what the display shows of it: through the host, through
// commands that the display side picks up, or through escapes to the kernel driver.
class OverlayController : public RootObject {
 public:
  explicit OverlayController(std::unique_ptr<OverlayPlane>);
  void Close(VideoDevice*);  // whatever is still registered

  Result Register(VideoDevice*, const OverlayRequest&);
  void Release(VideoDevice*);

  void SetPresentSource(u32 display) { state_.presentSource = display; }
  void SetDestinationRect(const FloatRect&);
  void SetDestinationColorKey(bool enable, u32 low, u32 high);
  void SetSourceColorKey(bool enable, u32 low, u32 high);

  OverlayStatus Show(VideoDevice*, u32 index);
  bool IsShown() const { return isShown_; }
  OverlayStatus Disable(VideoDevice*);
  OverlayStatus UpdateSurface(VideoDevice*, u32 index);  // after writing it
  OverlayStatus SendUpdate(VideoDevice*, u32 index);
  OverlayStatus Flip(VideoDevice*, u32 index, const OverlayFlipOptions& = {});

  u32 GetSurfaceCount() const { return plane_->GetSurfaceCount(); }
  VideoResource* GetSurface(u32 index, bool second = false) const;

  u32 GetLastFlipAnswer() const { return lastFlip_[3]; }  // of the kernel driver

  u32 overlayCount = 0;  // overlays that the host's entries made on this controller

 private:
  static constexpr u32 kMaxSurfaces = OverlayPlane::kMaxSurfaces;

  // A copy of the state that the display side reads when it meets the command that names it.
  struct InlineRecord {
    u32 words[3] = {12, 1, 0};
    OverlayStateRecord state;
  };
  static_assert(sizeof(InlineRecord) == 172);

  struct FenceCommand;

  bool TravelsInCommands() const { return mode_ == kOverlayHost && (caps_ & 3) != 0; }
  OverlayPrivateBlock MakePrivateBlock(u32 requestFlags) const;
  void DescribeSurface(VideoDevice*, const VideoResource&, const SurfaceBase&);
  void WriteFences(VideoDevice*, SurfaceBase&, u32 index);
  void SetColorKey(OverlayColorKey&, u32 dirtyBit, bool enable, u32 low, u32 high);
  OverlayStatus FlipByEscape(VideoDevice*, u32 index, const OverlayFlipOptions&, OverlayStatus);
  FenceCommand GetFenceCommand() const;

  std::unique_ptr<OverlayPlane> plane_;
  u32 mode_ = kOverlayModeNone;
  bool isShown_ = false, isDeep_ = false;
  u32 registrations_ = 0;
  u32 caps_ = 0;  // of the kernel driver: 1 the state in a packet, 2 in a record that it names
  u32 hostOverlay_ = 0;
  u32 fenceCounter_ = 0, surfaceFences_[kMaxSurfaces] = {};
  u32 lastFlip_[4] = {};
  OverlayStateRecord state_;
  InlineRecord inlineRecords_[kMaxSurfaces];
};

u32 HostFormatCode(ResourceFormat);

}  // namespace roz
