#include "diagnostics/gpu_profiler.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <new>

#include "core/adapter/engine_power_control.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/os/job_queues.h"
#include "core/os/socket.h"
#include "core/settings/driver_settings.h"
#include "diagnostics/counter_log.h"
#include "diagnostics/debug_monitor_connection.h"
#include "diagnostics/gpu_timestamp_buffer.h"
#include "diagnostics/json_rpc_client.h"
#include "gpu/commands/thread_trace_controller.h"
#include "gpu/family/gpu.h"

namespace roz {

namespace {

constexpr u32 kMonitorMessages = 5;
constexpr u32 kTcp = 1;
constexpr u16 kTraceHostPort = 4321;
constexpr u32 kTraceBufferBytes = 8 << 20;

// Every row of digits in the text is the number of a counter; those that the GPU has are taken, as
// many as there is room for.
void AddPerfCounters(ThreadTraceController& controller, const char* text) {
  for (u32 added = 0; *text != 0 && added < std::size(controller.perfCounters);) {
    if (std::isdigit(u8(*text)) == 0) {
      ++text;
      continue;
    }
    char* end;
    const unsigned long id = std::strtoul(text, &end, 10);
    text = end;
    if (controller.AddPerfCounter(u32(std::min(id, 0xFFFFFFFFul)), added) == kResultOk) ++added;
  }
}

}  // namespace

GpuProfiler::GpuProfiler() = default;

GpuProfiler::~GpuProfiler() {
  if (timestampBuffer != nullptr || traceController != nullptr || counterLogger != nullptr ||
      rpcClient_ != nullptr) {
    ROZ_LOG(kLogTimestamps);
  }
}

// --- Set-up

void GpuProfiler::EnsureInitialized(VideoDevice* device) {
  if (device->GetSettingValue(kSetting_EnablePerformanceTesting) == 0 &&
      device->GetSettingValue(kSetting_EnableThreadTracing) == 0) {
    return;
  }
  if (Initialize(device) != kResultOk) ROZ_LOG(kLogTimestamps);
}

// Makes what the settings ask for and is missing. A failure leaves nothing, so the next call starts
// anew.
Result GpuProfiler::Initialize(VideoDevice* device) {
  Result result = CreateCounterLogger(device);
  if (result == kResultOk) {
    ConnectMonitor(device);
    result = CreateTimestampBuffer(device);
  }
  if (result == kResultOk) result = SetUpTraces(device);
  if (result != kResultOk) Shutdown(device);
  return result;
}

Result GpuProfiler::CreateCounterLogger(VideoDevice* device) {
  if (counterLogger != nullptr || i32(device->GetSettingValue(kSetting_SoftwareCounters)) <= 0) {
    return kResultOk;
  }
  counterLogger.reset(new (std::nothrow) CounterCsvLogger);
  return counterLogger != nullptr ? counterLogger->Create(device) : Result{kResultOutOfMemory};
}

// Without the monitor program all goes on.
void GpuProfiler::ConnectMonitor(VideoDevice* device) {
  if (rpcClient_ != nullptr || device->GetSettingValue(kSetting_RealTimeMonitoring) == 0) return;
  monitor_ = DebugMonitorConnection::Create(
      device->GetSettingValue(kSetting_RealTimeMonitorIP),
      u16(device->GetSettingValue(kSetting_RealTimeMonitorPort)), kMonitorMessages);
  if (monitor_ == nullptr) {
    ROZ_LOG(kLogTimestamps);
    return;
  }
  rpcClient_ = std::make_unique<JsonRpcClient>(*monitor_);
  submissions_.reserve(kMaxRecords);
  hostRecords_.reserve(kMaxRecords);
}

Result GpuProfiler::CreateTimestampBuffer(VideoDevice* device) {
  if (timestampBuffer != nullptr ||
      device->GetSettingValue(kSetting_EnablePerformanceTesting) == 0) {
    return kResultOk;
  }
  timestampBuffer.reset(new (std::nothrow) GpuTimestampBuffer);
  return timestampBuffer != nullptr ? timestampBuffer->Create(device) : Result{kResultOutOfMemory};
}

Result GpuProfiler::SetUpTraces(VideoDevice* device) {
  if (traceController != nullptr || device->GetSettingValue(kSetting_EnableThreadTracing) == 0) {
    return kResultOk;
  }
  traceController = Make<ThreadTraceController>(*device->shell->gpu);
  if (traceController == nullptr) return kResultOutOfMemory;
  Result result = ConfigureTraces(device);
  if (result == kResultOk) result = ConnectTraceHost(device);
  if (result == kResultOk) result = CreateTraceBuffers(device);
  return result;
}

Result GpuProfiler::ConfigureTraces(VideoDevice* device) {
  const DriverSettings& settings = *device->shell->settings;
  const char* const filters = settings.GetText(kText_ThreadTracingFilters);
  const char* const shaders = settings.GetText(kText_ThreadTracingShaders);
  ThreadTraceConfig config;
  config.targetCu = settings.GetValue(kSetting_ThreadTracingTargetCu);
  config.targetSh = settings.GetValue(kSetting_ThreadTracingTargetSh);
  if (filters != nullptr || shaders != nullptr) {
    traceFilter_ = std::make_unique<ThreadTraceFilterList>();
    const Result result = filters != nullptr ? traceFilter_->ParseFilters(filters)
                                             : traceFilter_->ParseSlots(shaders);
    if (result != kResultOk) return result;
    config.mode = 1;
  }
  const Result result = traceController->Configure(device, config);
  if (result != kResultOk) return result;

  const char* const folder = settings.GetText(kText_ThreadTracingDumpPath);
  traceFolder_ = folder != nullptr ? folder : GetDumpFolder();
  const char* const counters = settings.GetText(kText_ThreadTracingPerfCounters);
  if (counters != nullptr) AddPerfCounters(*traceController, counters);
  return kResultOk;
}

// A host that can't be reached is no failure: traces then go to files.
Result GpuProfiler::ConnectTraceHost(VideoDevice* device) {
  const char* const address = device->shell->settings->GetText(kText_ThreadTracingHostAddress);
  if (address == nullptr) return kResultOk;
  traceHost_ = std::make_unique<Socket>();
  const Result result = traceHost_->Initialize(kTcp);
  if (result != kResultOk) return result;
  if (traceHost_->ConnectByName(address, kTraceHostPort) != kResultOk) {
    traceHost_->Shutdown();
    traceHost_.reset();
  }
  return kResultOk;
}

Result GpuProfiler::CreateTraceBuffers(VideoDevice* device) {
  shaderEngineCount_ = std::min(traceController->GetEngineCount(device), kMaxEngines);
  if (shaderEngineCount_ == 0) return kResultOk;
  const Result result = traceController->CreateStatusBuffer(device);
  if (result != kResultOk) return result;
  return traceBuffers_.Create(device, 2 * shaderEngineCount_, kTraceBufferBytes);
}

// --- Release

void GpuProfiler::Shutdown(VideoDevice* device) {
  if (countsClocks_ && device->shell->enginePower != nullptr) {
    device->shell->enginePower->QueryPowerInfo(device, kClockCountersStop, nullptr);
  }
  countsClocks_ = false;
  rpcClient_.reset();
  monitor_.reset();
  submissions_.clear();
  hostRecords_.clear();
  counterLogger.reset();
  if (timestampBuffer != nullptr) timestampBuffer->Release(device);
  timestampBuffer.reset();
  if (traceController != nullptr) ReleaseTraces(device);
}

// Dumps that are still running use the buffers and the connection.
void GpuProfiler::ReleaseTraces(VideoDevice* device) {
  if (RozQueues* const queues = GetDumpQueues(device)) queues->WaitDrained(kQueueTraceDumps);
  ReapTraceDumps(device);
  traceBuffers_.Release(device);
  if (traceHost_ != nullptr) {
    traceHost_->Close();
    traceHost_->Shutdown();
  }
  traceHost_.reset();
  traceFilter_.reset();
  traceController->ReleaseStatusBuffer(device);
  traceController.reset();
}

}  // namespace roz
