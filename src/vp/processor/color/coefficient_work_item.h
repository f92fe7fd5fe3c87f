#pragma once

#include <atomic>
#include <optional>

#include "core/os/os_thread.h"
#include "core/resource/work_surface.h"

namespace roz {

// What becomes of each chroma pair: {Cb, Cr} by the old Cb and the old Cr.
struct ChromaTable {
  u8 pairs[256][256][2];
};

struct ChromaTableSettings {
  bool operator==(const ChromaTableSettings&) const = default;

  // Colours of middling saturation become more vivid, by 0 to 1 for each half of the plane.
  bool isVivid = false;
  f32 redGain = 0, blueGain = 0, greenGain = 0, yellowGain = 0;
  f32 innerRadius = 0.1f;  // where it does most
  f32 outerRadius = 0;     // where it ends, 0 to 1

  // Hues near that of skin are drawn to it.
  bool changesSkin = false;
  f32 skinCb = 20, skinCr = 20;  // 20 is the usual tone
  f32 hueWidth = 0.67f;
  f32 skinStrength = 0;                         // 0 to 1
  f32 radiusCenter = 0.2f, radiusScale = 8.8f;  // the saturation of skin
  f32 markAbove = 4, markBelow = 6;             // hues that show which colours are meant,
  f32 marks = 0;                                // above 0
};

// False when the thread was asked to stop before the end; without one nothing stops it.
bool ComputeChromaTable(const ChromaTableSettings&, const OsThread*, ChromaTable*);

// Keeps a chroma table on the GPU that follows the user's settings. A thread of its own computes a
// new one; until that is there, the last one counts.
class CoefficientWorkItem : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*);

  bool isAsynchronous = true;  // else Submit computes the table itself

 protected:
  Result Create(VideoDevice*);  // a table that changes nothing
  Result Submit(VideoDevice*, bool vibrance, bool fleshTone);
  Result CopyResults(VideoDevice*);  // if there are new ones

  SurfaceBase* GetTable() const { return surface_.GetPlane(); }

 private:
  Result CopyTable(VideoDevice*);

  WorkSurface surface_;
  std::optional<ChromaTableSettings> settings_;  // of the table; constant while the worker runs
  ChromaTable table_;
  std::atomic<bool> isDone_ = false;  // and not copied yet
  OsThread worker_;
};

}  // namespace roz
