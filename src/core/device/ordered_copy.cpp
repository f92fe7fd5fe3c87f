#include "core/device/ordered_copy.h"

#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"

namespace roz {

OrderedCopy::OrderedCopy(VideoDevice* device, VideoResource* to, VideoResource* fromOrNull)
    : device_(device), writer_(*device->GetWriter(kEngineMain)), to_(to), from_(fromOrNull) {
  writer_.context->WaitToRead(from_);
  writer_.context->WaitToWrite(to_);
}

OrderedCopy::~OrderedCopy() {
  writer_.FinishFrame(device_);
  writer_.context->NoteRead(from_);
  writer_.context->NoteWritten(to_);
}

}  // namespace roz
