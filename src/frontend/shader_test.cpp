#include "frontend/shader_test.h"

#include <cstdio>
#include <memory>

#include "core/device/video_device.h"
#include "core/format_text.h"
#include "core/os/files.h"
#include "diagnostics/gpu_profiler.h"

namespace roz {

void LogShaderTestTime(VideoDevice* device) {
  if (device->GetSettingValue(kSetting_SubmitOnDraw) != 1) return;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
      OpenFile("c:\\log\\ShaderTestResults.txt", false, kOpenWrite | kOpenAppend), std::fclose);
  if (file == nullptr) return;
  const f32 seconds = f32(device->gpuProfiler->lastSubmissionGpuSeconds);
  char line[64];
  FormatText(line, sizeof(line), "%6f ms\n", f64(seconds * 1000.0f));
  std::fputs(line, file.get());
}

}  // namespace roz
