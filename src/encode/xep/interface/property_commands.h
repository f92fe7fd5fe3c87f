#pragma once

#include <memory>
#include <span>

#include "encode/interface/encode_interface_factory.h"
#include "encode/xep/header/rbsp_bit_writer.h"
#include "encode/xep/property/typed_value.h"

namespace roz {

class XepSession;

// What applications can ask of the encoders that they describe by properties. Each interface has
// numbers of its own for it.
enum class PropertyCommand : u8 {
  QueryVersion,
  CreateSession,
  CreateSessionWithCallback,
  DestroySession,
  SetSessionState,
  GetProperty,
  SetProperty,
  GetPropertyRange,
  GetPropertyValueList,
  IsPropertySupported,
  SetPreset,
  SetConfigBlock,
  SetSideBlock,
  GetVps,
  GetSps,
  GetPps,
  GetOutputLayout,
  SubmitPicture,
  QueryOutput,
  QueryDeviceValue,
  Unsupported
};

// Whom a session tells, on a thread of its own, that a picture is done.
struct CompletionCallback {
  void* context = nullptr;
  u32 (*function)(void* context) = nullptr;
};

// A part of what the third type of session writes into the application's buffer.
struct OutputRegion {
  u32 kind = 0;
  u32 offset = 0, size = 0;  // bytes
  u32 unused[29] = {};
};
static_assert(sizeof(OutputRegion) == 128);

// An encoder of an application. Open leaves it idle; Start builds what a running one needs, and
// leaves nothing behind when it fails.
class PropertySessionHandle : public RootObject {
 public:
  enum State : u32 { kIdle, kRunning, kPaused };
  static constexpr u32 kMaxOutputs = 12;

  State state = kIdle;
  CompletionCallback callback;

  virtual Result Open(VideoDevice* device, u32 instance) = 0;
  virtual Result Start(VideoDevice* device) = 0;
  virtual void Stop(VideoDevice* device) = 0;
  virtual void Close(VideoDevice* device) = 0;  // stops it first

  virtual XepSession& GetSettings() = 0;
  virtual EncodeStatus SetPreset(u32 preset) = 0;
  virtual EncodeStatus SetConfigBlock(u32 kind, const void* data);
  virtual EncodeStatus SetSideBlock(u32 kind, const void* data, u32 mode);

  // Answers its size in bytes, 0 when there is no such header.
  virtual u32 WriteHeader(PropertyCommand which, ByteSink& sink);

  virtual Result SubmitPicture(VideoDevice* device, u32* pictureId) = 0;
  // Gives the words of the interface's output properties. kResultBusy: there is no output yet.
  virtual Result QueryOutput(VideoDevice* device, u32 (&words)[kMaxOutputs]);
  virtual Result GetOutputLayout(OutputRegion* regions, u32* count);

  // Of the last output, until the session goes idle.
  bool isOutputValid = false;
  XepTypedValue outputs[kMaxOutputs];
};

// A property that QueryOutput sets.
struct OutputProperty {
  XepPropertyId id = 0;
  ValueType type = {};
};

// What an interface says of itself.
struct PropertyInterface {
  InterfaceVersion version;
  std::span<const PropertyCommand> commands;  // from number 1
  u32 idCount = 0;                            // of properties
  std::span<const OutputProperty> outputs;
  std::span<const u8> instances;  // of the encoder, by the application's code; none: it has one
  bool givesPictureIds = true;
  std::unique_ptr<PropertySessionHandle> (*create)() = nullptr;  // null: out of memory
};

// Runs the commands of one such interface.
class PropertyEncodeFactory : public EncodeInterfaceFactory {
 public:
  explicit PropertyEncodeFactory(const PropertyInterface& interface) : interface_(interface) {}

  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice* device) override;

 private:
  struct Call;  // a command with what came along

  u32 RunWithoutSession(const Call& call);
  u32 RunOnSession(const Call& call, PropertySessionHandle& session);

  u32 CreateSession(const Call& call, const CompletionCallback* callback, u32* handle);
  u32 SetState(const Call& call, PropertySessionHandle& session);
  u32 GetProperty(const Call& call, PropertySessionHandle& session);
  u32 SetProperty(const Call& call, PropertySessionHandle& session);
  u32 GetLimits(const Call& call, PropertySessionHandle& session);
  u32 GetHeader(const Call& call, PropertySessionHandle& session);
  u32 QueryOutput(const Call& call, PropertySessionHandle& session);

  const PropertyInterface& interface_;
  AgreedVersion version_;
  SessionTable<PropertySessionHandle> sessions_;
};

}  // namespace roz
