/*
 * Builds one report a frame from the gathered records and sends it through the RPC client. Host
 * records are written and cleared at once, while submissions leave their list only when the GPU
 * has finished them. Times are seconds counted from an origin that the first reported value sets,
 * one for the host clock and one for the GPU clock. TakeSubmissionTimes must run before
 * WriteSubmissions, because it fills in the times and tells how many records are ready.
 */
#include <algorithm>

#include "core/adapter/engine_power_control.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/resource_manager.h"
#include "diagnostics/gpu_profiler.h"
#include "diagnostics/gpu_timestamp_buffer.h"
#include "diagnostics/json_rpc_client.h"
#include "platform/os.h"

namespace roz {

namespace {

// What the kernel driver counts; the two times are of the GPU's clock.
struct ClockSample {
  u32 total = 0, gpu = 0, kdx = 0, sclk = 0, dclk = 0, vclk = 0;
  u32 start[2] = {}, end[2] = {};
};
// The driver query fills the struct as a plain array of ten words, so the order of the fields
// matters and no padding may creep in.
static_assert(sizeof(ClockSample) == 10 * sizeof(u32));

// The low word comes first: {5, 1} gives 4294967301.
constexpr u64 ToTicks(const u32 words[2]) { return words[0] | u64(words[1]) << 32; }

void WriteNumber(JsonWriter& writer, const char* name, i64 value) {
  writer.Key(name);
  writer.Int64(value);
}

void WriteTime(JsonWriter& writer, const char* name, f64 seconds) {
  writer.Key(name);
  writer.Double(seconds);
}

}  // namespace

// Once a frame: all that was recorded since, except passes that the GPU has not finished. These
// come with a later report.
void GpuProfiler::ReportPerformance(VideoDevice* device) {
  // Host records and submissions are gathered only with a client too, so none are left lying when
  // this returns early.
  if (rpcClient_ == nullptr) return;
  JsonWriter& writer = rpcClient_->BeginRequest("reportPerformance");
  writer.BeginObject();
  WriteNumber(writer, "frame", frameNumber_);
  writer.Key("memory");
  WriteMemoryUsage(device, writer);
  writer.Key("host");
  WriteHostRecords(writer);

  // Counted before anything is erased: the number says how many to write, whether the frame is
  // complete, and how many to remove from the front.
  const u32 finished = TakeSubmissionTimes(device);
  writer.Key("compute");
  WriteSubmissions(writer, finished);
  writer.Key("completeFrame");
  writer.Bool(finished == submissions_.size());
  submissions_.erase(submissions_.begin(), submissions_.begin() + finished);

  if (device->GetSettingValue(kSetting_RealTimeCacMonitoring) != 0) {
    writer.Key("cac");
    WriteClocks(device, writer);
  }
  writer.EndObject();
  if (JsonReader* const result = rpcClient_->ReceiveResponse(rpcClient_->SendRequest())) {
    // The content of the answer is of no interest; it is read past and then let go.
    result->ParseValue();
  }
  rpcClient_->EndResponse();
}

void GpuProfiler::WriteMemoryUsage(VideoDevice* device, JsonWriter& writer) {
  constexpr const char* kNames[] = {"total", "decoder", "external", "internal", "system",
                                    "agp",   "local",   "nonLocal", "pciGart",  "localInvisible",
                                    "other"};
  writer.BeginObject();
  if (const ResourceManager* const manager = device->resourceManager.get()) {
    // This compares the counts alone. The names must also stand in the order of the usage array,
    // as the index is the only link between them.
    static_assert(std::size(kNames) == sizeof(manager->usage) / sizeof(manager->usage[0]));
    for (u32 i = 0; i < std::size(kNames); ++i) WriteNumber(writer, kNames[i], manager->usage[i]);
  }
  // Written even without a manager: the key is already there and needs a value, so the object is
  // then empty.
  writer.EndObject();
}

void GpuProfiler::WriteHostRecords(JsonWriter& writer) {
  constexpr const char* kNames[] = {"BeginFrame", "EndFrame", "Flush"};
  const f64 frequency = f64(os::GetCounterFrequency());
  // Zero means that no origin is set yet. The first record ever reported gives it, and it stays
  // for later reports, so times run on from frame to frame.
  if (hostTimeOrigin_ == 0 && !hostRecords_.empty()) hostTimeOrigin_ = hostRecords_[0].ticks;

  writer.BeginArray();
  for (const HostRecord& record : hostRecords_) {
    writer.BeginObject();
    WriteNumber(writer, "frame", record.frame);
    WriteNumber(writer, "submission", record.submission);
    WriteNumber(writer, "id", record.kind);
    // The origin is taken off while the ticks are still integers, which keeps the division
    // precise. At 10000000 ticks a second, a record 25000000 ticks after the origin is at 2.5.
    WriteTime(writer, "timestamp", f64(record.ticks - hostTimeOrigin_) / frequency);
    // The kind is the index into the names; a kind beyond them is reported by its number alone.
    if (record.kind < std::size(kNames)) {
      writer.Key("name");
      writer.String(kNames[record.kind]);
    }
    writer.EndObject();
  }
  writer.EndArray();
  hostRecords_.clear();
}

// GPU times count from the first one that was ever reported.
f64 GpuProfiler::GetGpuTime(VideoDevice* device, u64 ticks) {
  // Submissions and the clock counters share this origin, so their times can be compared within a
  // report.
  if (gpuTimeOrigin_ == 0) gpuTimeOrigin_ = ticks;
  return GpuTicksToSeconds(device, ticks - gpuTimeOrigin_);
}

// How many of the oldest submissions are done; they get their times. Those whose slot another one
// has taken since have no times any more and are dropped.
u32 GpuProfiler::TakeSubmissionTimes(VideoDevice* device) {
  if (timestampBuffer == nullptr) return 0;
  const GpuTimestampBuffer& buffer = *timestampBuffer;
  // Retired records must go first. IsFinished is also true for them, so the loop below would
  // otherwise read times that belong to another submission.
  std::erase_if(submissions_, [&](const SubmissionRecord& record) {
    return buffer.IsRetired(record.wrap, record.index);
  });
  u32 count = 0;
  for (SubmissionRecord& record : submissions_) {
    // Stops at the first pending record, so the finished ones form an unbroken front part. If the
    // third of five is pending, two are reported and three wait, even if the fourth is done.
    if (!buffer.IsFinished(record.wrap, record.index)) break;
    record.begin = GetGpuTime(device, buffer.slots[record.index].begin);
    record.end = GetGpuTime(device, buffer.slots[record.index].end);
    ++count;
  }
  return count;
}

void GpuProfiler::WriteSubmissions(JsonWriter& writer, u32 count) {
  writer.BeginArray();
  for (u32 i = 0; i < count; ++i) {
    const SubmissionRecord& record = submissions_[i];
    writer.BeginObject();
    WriteNumber(writer, "frame", record.frame);
    WriteNumber(writer, "submission", record.submission);
    WriteNumber(writer, "id", record.slot);
    WriteTime(writer, "begin", record.begin);
    WriteTime(writer, "end", record.end);
    // A slot without a name is still reported, by its number.
    if (const char* const name = GetReportSlotName(record.slot)) {
      writer.Key("name");
      writer.String(name);
    }
    writer.EndObject();
  }
  writer.EndArray();
}

// The first report only starts the counters.
void GpuProfiler::WriteClocks(VideoDevice* device, JsonWriter& writer) {
  ClockSample sample;
  bool isTaken = false;
  if (EnginePowerControl* const power = device->shell->enginePower.get()) {
    if (countsClocks_) {
      isTaken = power->QueryPowerInfo(device, kClockCountersRead,
                                      reinterpret_cast<u32*>(&sample)) == kResultOk;
    } else {
      // If the start fails the flag stays false and the next report tries again.
      countsClocks_ = power->QueryPowerInfo(device, kClockCountersStart, nullptr) == kResultOk;
    }
  }
  writer.BeginObject();
  // When nothing was read the object stays empty, so a reader can tell missing counters from
  // counters that are 0.
  if (isTaken) {
    WriteNumber(writer, "frame", frameNumber_);
    WriteNumber(writer, "total", sample.total);
    WriteNumber(writer, "gpu", sample.gpu);
    WriteNumber(writer, "kdx", sample.kdx);
    WriteNumber(writer, "sclk", sample.sclk);
    WriteNumber(writer, "dclk", sample.dclk);
    WriteNumber(writer, "vclk", sample.vclk);
    WriteTime(writer, "start", GetGpuTime(device, ToTicks(sample.start)));
    WriteTime(writer, "end", GetGpuTime(device, ToTicks(sample.end)));
  }
  writer.EndObject();
}

}  // namespace roz
