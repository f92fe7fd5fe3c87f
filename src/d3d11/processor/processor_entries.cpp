#include "d3d11/processor/processor_entries.h"

#include "d3d11/processor/host_video_processor.h"
#include "d3d11/processor/processor_enumerator.h"
#include "d3d11/processor/video_processor_blt.h"
#include "d3d11/processor/views.h"

namespace roz {

void FillProcessorFunctions(const VideoFunctionTables& tables) {
  FillEnumeratorFunctions(tables.video);
  FillProcessorStateFunctions(tables.video, tables.laterA, tables.laterB);
  SetEntry<VideoProcessorBlt>(tables.video, 47);
  SetEntry<CreateVideoDecoderOutputView>(tables.video, 49);
  SetEntry<DestroyView<DecoderOutputView>>(tables.video, 50);
  SetEntry<CreateVideoProcessorInputView>(tables.video, 52);
  SetEntry<DestroyView<ProcessorInputView>>(tables.video, 53);
  SetEntry<CreateVideoProcessorOutputView>(tables.video, 55);
  SetEntry<DestroyView<ProcessorOutputView>>(tables.video, 56);
  SetEntry<CheckVideoProcessorFormatConversion>(tables.laterA, 2);
}

}  // namespace roz
