#pragma once

#include <memory>

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

class VideoService;

// The service behind a processor GUID, not yet created. Null with kHrNotImplemented: nobody answers
// to it.
HResult CreateVideoProcessService(std::unique_ptr<VideoService>* service, DeviceShell* shell,
                                  const Guid& guid);

}  // namespace roz
