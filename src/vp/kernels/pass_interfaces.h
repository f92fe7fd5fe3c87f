/*
 * Declares the types by which passes are held. YuvConverter is abstract, and a class derived from
 * it must supply both calls; the others add nothing to RootObject.
 */
#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class YuvConverter : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*) = 0;
  virtual Result Execute(VideoDevice*, VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect) = 0;
};

class AnaglyphPass : public RootObject {};
class ComposeViewsPass : public RootObject {};
class ProcAmpPass : public RootObject {};
class SubstreamBlendCscPass : public RootObject {};
class SubstreamBlendPass : public RootObject {};

}  // namespace roz
