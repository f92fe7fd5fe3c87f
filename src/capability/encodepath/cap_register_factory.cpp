#include "capability/encodepath/cap_register_factory.h"

#include <algorithm>
#include <cstring>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "encode/interface/encode_interface_factory.h"
#include "gpu/commands/register_job_writer.h"

namespace roz {

namespace {

enum Command : u32 {
  kAgreeVersion = 100,
  kCreateWriter = 101,
  kDestroyWriter = 102,
  kGetCapabilities = 103,
  kEmitJob = 104,
  kCheckHandle = 105
};

struct VersionCommand : EncodeCommandBlock {
  InterfaceVersion wanted;
};

struct WriterCommand : EncodeCommandBlock {
  u32 handle;
};

struct CapabilitiesCommand : EncodeCommandBlock {
  RawEncodeCapabilities* capabilities;
};

// The job's words; its eleven resources are attached.
struct JobCommand : EncodeCommandBlock {
  u32 words[18];
};
constexpr u32 kJobResources = (sizeof(RegisterJob) - sizeof(JobCommand::words)) / sizeof(u32);
static_assert(kJobResources == 11);

class CapRegisterFactory : public EncodeInterfaceFactory {
 public:
  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice*) override;

 private:
  EncodeStatus CreateWriter(VideoDevice* device, u32* handle);
  EncodeStatus EmitJob(VideoDevice* device, const JobCommand& command, u32 resourceCount,
                       VideoResource* const* resources);

  AgreedVersion version_;
  SessionTable<RegisterJobWriter> writers_;
};

EncodeStatus CapRegisterFactory::CreateWriter(VideoDevice* device, u32* handle) {
  std::unique_ptr<RegisterJobWriter> writer;
  const Result result = RegisterJobWriter::Create(device, &writer);
  if (result == kResultOk) *handle = writers_.Add(std::move(writer));
  return EncodeStatusToResult(result);
}

EncodeStatus CapRegisterFactory::EmitJob(VideoDevice* device, const JobCommand& command,
                                         u32 resourceCount, VideoResource* const* resources) {
  RegisterJobWriter* const writer = writers_.Find(command.session);
  if (writer == nullptr || resources == nullptr || resourceCount < kJobResources) {
    return kEncodeNotSupported;
  }
  RegisterJob job;
  std::memcpy(&job, command.words, sizeof(command.words));
  job.startTable = resources[0];
  std::copy_n(resources + 1, std::size(job.tables), job.tables);
  job.output = resources[8];
  job.input = resources[9];
  job.secondOutput = resources[10];
  const Result result = writer->EmitJob(device, job);
  if (result != kResultOk) ROZ_LOG(kLogEncodePath);
  return EncodeStatusToResult(result);
}

u32 CapRegisterFactory::Execute(VideoDevice* device, void* block, u32 resourceCount,
                                VideoResource* const* resources) {
  if (device == nullptr || block == nullptr) return 0;
  auto& head = *static_cast<EncodeCommandBlock*>(block);
  head.status = kEncodeNotSupported;
  switch (head.command) {
    case kAgreeVersion: {
      const InterfaceVersion wanted = static_cast<VersionCommand&>(head).wanted;
      const bool isAgreed = version_.Agree({.minor = 0, .major = 1}, wanted);
      head.status = isAgreed ? kEncodeOk : kEncodeBadRawVersion;
      return 1;
    }
    case kCreateWriter:
      head.status = CreateWriter(device, &static_cast<WriterCommand&>(head).handle);
      return 1;
    case kDestroyWriter:
      if (const auto writer = writers_.Remove(static_cast<WriterCommand&>(head).handle)) {
        writer->Close();
        head.status = kEncodeOk;
      }
      return 1;
    case kGetCapabilities: {
      RawEncodeCapabilities* const out = static_cast<CapabilitiesCommand&>(head).capabilities;
      if (head.session == 0 || out == nullptr) return 1;
      *out = {};
      head.status = kEncodeOk;
      return 1;
    }
    case kEmitJob:
      head.status = EmitJob(device, static_cast<JobCommand&>(head), resourceCount, resources);
      return 1;
    case kCheckHandle:
      if (head.session != 0) head.status = kEncodeOk;
      return 1;
    default:
      return 0;
  }
}

void CapRegisterFactory::Release(VideoDevice*) {
  for (const auto& writer : writers_.RemoveAll()) writer->Close();
}

}  // namespace

std::unique_ptr<EncodeInterfaceFactory> CreateCapRegisterFactory() {
  return Make<CapRegisterFactory>();
}

}  // namespace roz
