#include "encode/xep/interface/property_commands.h"

#include <algorithm>
#include <cstring>

#include "core/device/encoder_options.h"
#include "core/device/video_device.h"
#include "encode/xep/property/xep_session.h"
#include "gpu/commands/command_writer.h"

namespace roz {

namespace {

constexpr u32 kNothingToReport = 1;

struct QueryVersionCommand : EncodeCommandBlock {
  InterfaceVersion* version;
};

struct CreateCommand : EncodeCommandBlock {
  InterfaceVersion version;
  u32 instanceCode;
  u32* handle;
};

struct CreateWithCallbackCommand : EncodeCommandBlock {
  InterfaceVersion version;
  u32 instanceCode;
  const CompletionCallback* callback;
  u32* handle;
};

struct ValueCommand : EncodeCommandBlock {
  u32 value;
};

struct PropertyIdCommand : EncodeCommandBlock {
  XepPropertyId id;
};

struct GetPropertyCommand : PropertyIdCommand {
  XepTypedValue* value;
};

struct SetPropertyCommand : PropertyIdCommand {
  XepTypedValue value;
};

struct GetLimitsCommand : PropertyIdCommand {
  u32 flag;
  void* first;
  void* second;
};

struct IsSupportedCommand : PropertyIdCommand {
  u32* isSupported;
};

struct HeaderCommand : EncodeCommandBlock {
  void* buffer;
  u32* size;
};

struct SubmitCommand : EncodeCommandBlock {
  u32* pictureId;
};

struct BlockCommand : EncodeCommandBlock {
  u32 kind;
  const void* data;
  u32 mode;
};

struct LayoutCommand : EncodeCommandBlock {
  OutputRegion* regions;
  u32* count;
};

struct DeviceValueCommand : EncodeCommandBlock {
  u32* values;
};

u32 QueryDeviceValue(VideoDevice* device, u32* values) {
  if (values == nullptr) return kEncodeBadArgument;
  const XepEncodeOptions& options = *device->xepEncodeOptions;
  const bool hasThreeEngines = options.qmcFlag || options.qmc2Flag || options.qmc3Flag;
  const CommandWriter* const writer =
      device->GetWriter(hasThreeEngines ? kEngineXep0 : kEngineHevcEncode0);
  values[0] = values[1] = 0;
  if (writer != nullptr) writer->context->QueryEngineInfo(&values[0], &values[1]);
  return kEncodeOk;
}

}  // namespace

EncodeStatus PropertySessionHandle::SetConfigBlock(u32, const void*) { return kEncodeFailed; }

EncodeStatus PropertySessionHandle::SetSideBlock(u32, const void*, u32) { return kEncodeFailed; }

u32 PropertySessionHandle::WriteHeader(PropertyCommand, ByteSink&) { return 0; }

Result PropertySessionHandle::QueryOutput(VideoDevice*, u32 (&)[kMaxOutputs]) {
  return kResultBusy;
}

Result PropertySessionHandle::GetOutputLayout(OutputRegion*, u32*) { return kResultFailed; }

struct PropertyEncodeFactory::Call {
  template <typename T>
  T& Get() const {
    return static_cast<T&>(block);
  }

  VideoDevice* device;
  EncodeCommandBlock& block;
  PropertyCommand command;
  std::span<VideoResource* const> resources;
};

u32 PropertyEncodeFactory::Execute(VideoDevice* device, void* block, u32 resourceCount,
                                   VideoResource* const* resources) {
  if (device == nullptr || block == nullptr) return 0;
  auto& head = *static_cast<EncodeCommandBlock*>(block);
  const u32 index = head.command - 1;
  if (index >= interface_.commands.size()) {
    head.status = kEncodeUnknownProperty;
    return 0;
  }
  const Call call = {device,
                     head,
                     interface_.commands[index],
                     {resources, resources != nullptr ? resourceCount : 0}};
  head.status = RunWithoutSession(call);
  return 1;
}

u32 PropertyEncodeFactory::RunWithoutSession(const Call& call) {
  switch (call.command) {
    case PropertyCommand::QueryVersion: {
      InterfaceVersion* const version = call.Get<QueryVersionCommand>().version;
      if (version == nullptr) return kEncodeBadArgument;
      *version = interface_.version;
      return kEncodeOk;
    }
    case PropertyCommand::CreateSession:
      return CreateSession(call, nullptr, call.Get<CreateCommand>().handle);
    case PropertyCommand::CreateSessionWithCallback: {
      const auto& command = call.Get<CreateWithCallbackCommand>();
      return CreateSession(call, command.callback, command.handle);
    }
    case PropertyCommand::DestroySession: {
      const auto session = sessions_.Remove(call.block.session);
      if (session == nullptr) return kEncodeBadArgument;
      session->Close(call.device);
      return kEncodeOk;
    }
    case PropertyCommand::QueryDeviceValue:
      return QueryDeviceValue(call.device, call.Get<DeviceValueCommand>().values);
    default: {
      PropertySessionHandle* const session = sessions_.Find(call.block.session);
      return session != nullptr ? RunOnSession(call, *session) : u32(kEncodeBadArgument);
    }
  }
}

u32 PropertyEncodeFactory::RunOnSession(const Call& call, PropertySessionHandle& session) {
  switch (call.command) {
    case PropertyCommand::SetSessionState:
      return SetState(call, session);
    case PropertyCommand::GetProperty:
      return GetProperty(call, session);
    case PropertyCommand::SetProperty:
      return SetProperty(call, session);
    case PropertyCommand::GetPropertyRange:
    case PropertyCommand::GetPropertyValueList:
      return GetLimits(call, session);
    case PropertyCommand::IsPropertySupported: {
      const auto& command = call.Get<IsSupportedCommand>();
      if (command.isSupported == nullptr) return kEncodeBadArgument;
      *command.isSupported =
          command.id < interface_.idCount && session.GetSettings().HasProperty(command.id);
      return kEncodeOk;
    }
    case PropertyCommand::SetPreset:
      if (session.state != PropertySessionHandle::kIdle) return kEncodeWrongState;
      return session.SetPreset(call.Get<ValueCommand>().value);
    case PropertyCommand::SetConfigBlock: {
      const auto& command = call.Get<BlockCommand>();
      return session.SetConfigBlock(command.kind, command.data);
    }
    case PropertyCommand::SetSideBlock: {
      const auto& command = call.Get<BlockCommand>();
      return session.SetSideBlock(command.kind, command.data, command.mode);
    }
    case PropertyCommand::GetVps:
    case PropertyCommand::GetSps:
    case PropertyCommand::GetPps:
      return GetHeader(call, session);
    case PropertyCommand::GetOutputLayout: {
      const auto& command = call.Get<LayoutCommand>();
      if (command.regions == nullptr || command.count == nullptr) return kEncodeBadArgument;
      if (session.state != PropertySessionHandle::kRunning) return kEncodeFailed;
      return session.GetOutputLayout(command.regions, command.count) == kResultOk ? kEncodeOk
                                                                                  : kEncodeFailed;
    }
    case PropertyCommand::SubmitPicture: {
      u32* const pictureId = call.Get<SubmitCommand>().pictureId;
      if (interface_.givesPictureIds && pictureId == nullptr) return kEncodeBadArgument;
      if (session.state != PropertySessionHandle::kRunning) return kEncodeWrongState;
      if (!session.GetSettings().HasWholePictures()) return kEncodeBadArgument;
      return session.SubmitPicture(call.device, pictureId) == kResultOk ? kEncodeOk : kEncodeFailed;
    }
    case PropertyCommand::QueryOutput:
      return QueryOutput(call, session);
    default:
      return kEncodeFailed;
  }
}

u32 PropertyEncodeFactory::CreateSession(const Call& call, const CompletionCallback* callback,
                                         u32* handle) {
  const auto& command = call.Get<CreateCommand>();
  if (handle == nullptr) return kEncodeBadArgument;
  *handle = 0;
  if (!version_.Agree(interface_.version, command.version)) return kEncodeBadVersion;

  const std::span<const u8> instances = interface_.instances;
  u32 instance = 0;
  if (!instances.empty()) {
    if (command.instanceCode >= instances.size()) return kEncodeFailed;
    instance = instances[command.instanceCode];
  }
  auto session = interface_.create();
  if (session == nullptr) return kEncodeOutOfMemory;
  if (callback != nullptr && callback->function != nullptr) session->callback = *callback;
  if (session->Open(call.device, instance) != kResultOk) return kEncodeFailed;
  *handle = sessions_.Add(std::move(session));
  return kEncodeOk;
}

u32 PropertyEncodeFactory::SetState(const Call& call, PropertySessionHandle& session) {
  using Handle = PropertySessionHandle;
  const u32 wanted = call.Get<ValueCommand>().value;
  if (wanted == session.state) return kEncodeOk;
  switch (wanted) {
    case Handle::kIdle:
      session.Stop(call.device);
      session.isOutputValid = false;
      break;
    case Handle::kRunning:
      if (session.state == Handle::kIdle && session.Start(call.device) != kResultOk) {
        return kEncodeFailed;
      }
      break;
    case Handle::kPaused:
      if (session.state == Handle::kIdle) return kEncodeWrongState;
      break;
    default:
      return kEncodeBadArgument;
  }
  session.state = Handle::State(wanted);
  return kEncodeOk;
}

u32 PropertyEncodeFactory::GetProperty(const Call& call, PropertySessionHandle& session) {
  const auto& command = call.Get<GetPropertyCommand>();
  const XepSession& settings = session.GetSettings();
  if (command.value == nullptr || command.id >= interface_.idCount) return kEncodeBadArgument;
  if (settings.IsFeedbackProperty(command.id) && !session.isOutputValid) return kNothingToReport;

  const auto output = std::ranges::find(interface_.outputs, command.id, &OutputProperty::id);
  if (output == interface_.outputs.end()) {
    return settings.GetPropertyValue(command.id, command.value);
  }
  *command.value = session.outputs[output - interface_.outputs.begin()];
  return kEncodeOk;
}

u32 PropertyEncodeFactory::SetProperty(const Call& call, PropertySessionHandle& session) {
  const auto& command = call.Get<SetPropertyCommand>();
  XepSession& settings = session.GetSettings();
  if (command.id >= interface_.idCount) return kEncodeBadArgument;
  if (settings.IsFeedbackProperty(command.id)) return kEncodeWrongState;

  // A resource comes with the command; what the application wrote for it means nothing here.
  XepTypedValue value = command.value;
  if (value.type == ValueType::Resource) {
    value.word = call.resources.empty() ? 0 : reinterpret_cast<u32>(call.resources[0]);
  }
  return settings.SetPropertyValue(command.id, &value);
}

u32 PropertyEncodeFactory::GetLimits(const Call& call, PropertySessionHandle& session) {
  const auto& command = call.Get<GetLimitsCommand>();
  const XepSession& settings = session.GetSettings();
  if (command.first == nullptr || command.second == nullptr || command.id >= interface_.idCount) {
    return kEncodeBadArgument;
  }
  if (settings.IsFeedbackProperty(command.id)) return kEncodeWrongState;

  const bool isAbsolute = command.flag == 1;
  auto* const second = static_cast<XepTypedValue*>(command.second);
  if (call.command == PropertyCommand::GetPropertyRange) {
    return settings.GetPropertyRange(command.id, isAbsolute,
                                     static_cast<XepTypedValue*>(command.first), second);
  }
  return settings.GetPropertyValueList(command.id, isAbsolute, static_cast<u32*>(command.first),
                                       second);
}

u32 PropertyEncodeFactory::GetHeader(const Call& call, PropertySessionHandle& session) {
  const auto& command = call.Get<HeaderCommand>();
  if (command.size == nullptr) return kEncodeBadArgument;

  u8 header[1024];
  ByteBufferByteSink sink(header);
  const u32 size = session.WriteHeader(call.command, sink);
  if (size == 0) return kEncodeFailed;
  if (command.buffer != nullptr) {
    if (*command.size < size) return kEncodeFailed;
    std::memcpy(command.buffer, header, size);
  }
  *command.size = size;
  return kEncodeOk;
}

u32 PropertyEncodeFactory::QueryOutput(const Call& call, PropertySessionHandle& session) {
  if (session.state == PropertySessionHandle::kIdle) return kNothingToReport;
  u32 words[PropertySessionHandle::kMaxOutputs] = {};
  const Result result = session.QueryOutput(call.device, words);
  if (result == kResultBusy) return kNothingToReport;
  if (result != kResultOk) return kEncodeFailed;
  for (size_t i = 0; i < interface_.outputs.size(); ++i) {
    session.outputs[i] = {.type = interface_.outputs[i].type, .word = words[i]};
  }
  session.isOutputValid = true;
  return kEncodeOk;
}

void PropertyEncodeFactory::Release(VideoDevice* device) {
  if (device == nullptr) return;
  for (const auto& session : sessions_.RemoveAll()) session->Close(device);
}

}  // namespace roz
