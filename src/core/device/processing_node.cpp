#include "core/device/processing_node.h"

#include <utility>

#include "core/device/device_context.h"
#include "core/first_form.h"
#include "core/root_object.h"
#include "gpu/commands/recycled_buffer_list.h"

namespace roz {

ProcessingNode::~ProcessingNode() = default;

ProcessingNode::ProcessingNode(std::unique_ptr<DeviceContext> first) : context(std::move(first)) {}

void ProcessingNode::Initialize(u32 words, bool preamble) { ROZ_FIRST_FORM(); }

void ProcessingNode::Flush() { ROZ_FIRST_FORM(); }

void ProcessingNode::Reset() { ROZ_FIRST_FORM(); }

void ProcessingNode::FinishFrame(VideoDevice*) { ROZ_FIRST_FORM(); }

Result ProcessingNode::ProcessTree(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool ProcessingNode::MakeRoom(VideoDevice*, u32 words) {
  ROZ_FIRST_FORM();
  return {};
}

void ProcessingNode::WriteWords(VideoDevice*, const u32* words, u32 count) { ROZ_FIRST_FORM(); }

void ProcessingNode::AddIdPatch(VideoDevice*, u32 value) { ROZ_FIRST_FORM(); }

Result ProcessingNode::AcquireBuffer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ProcessingNode::StoreBufferEntries(VideoDevice*, const IndexedEntry* pixel, u32 pixelCount,
                                          const IndexedEntry* vertex, u32 vertexCount) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void ProcessingNode::SetJobTagBit(u32 bit) { ROZ_FIRST_FORM(); }

}  // namespace roz
