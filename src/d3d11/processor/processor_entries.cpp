#include "d3d11/processor/processor_entries.h"

#include "d3d11/processor/host_video_processor.h"
#include "d3d11/processor/processor_enumerator.h"
#include "d3d11/processor/video_processor_blt.h"
#include "d3d11/processor/views.h"

namespace roz {

void FillProcessorFunctions(const VideoFunctionTables& tables) {
  FillEnumeratorFunctions(tables.video);
  FillProcessorStateFunctions(tables.video, tables.laterA, tables.laterB);
  SetEntry(tables.video, 47, VideoProcessorBlt);
  SetEntry(tables.video, 49, CreateVideoDecoderOutputView);
  SetEntry(tables.video, 50, DestroyView<DecoderOutputView>);
  SetEntry(tables.video, 52, CreateVideoProcessorInputView);
  SetEntry(tables.video, 53, DestroyView<ProcessorInputView>);
  SetEntry(tables.video, 55, CreateVideoProcessorOutputView);
  SetEntry(tables.video, 56, DestroyView<ProcessorOutputView>);
  SetEntry(tables.laterA, 2, CheckVideoProcessorFormatConversion);
}

}  // namespace roz
