#pragma once

#include "core/forward.h"
#include "encode/kex/reference/kex_encode_task_params.h"

namespace roz {

class KexFirmwareBase;
class KexGpuBuffer;
class KexPackageSet;

// Makes a task for the firmware of every picture that the session's reference list has decided.
class KexEncodeTaskWriter : public KexPictureVisitor {
 public:
  KexEncodeTaskWriter(VideoDevice* device, KexFirmwareBase* tasks)
      : device_(device), tasks_(tasks) {}

  bool VisitPicture(const KexEncodeTaskParams& params) override;

 private:
  bool FillTask(const KexEncodeTaskParams& params, KexPackageSet* task);
  bool FillPackage(const KexEncodeTaskParams& params, KexEncodePackage* package) const;

  VideoDevice* const device_;
  KexFirmwareBase* const tasks_;
  u32 pictureCount_ = 0;
};

}  // namespace roz
