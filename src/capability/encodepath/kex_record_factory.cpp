#include "capability/encodepath/kex_record_factory.h"

#include <algorithm>
#include <new>
#include <span>

#include "core/device/video_device.h"
#include "core/make.h"
#include "encode/engine/kex_command_record.h"
#include "encode/interface/encode_interface_factory.h"

namespace roz {

namespace {

enum Command : u32 {
  kAgreeVersion = 1,
  kDriverRequestA = 2,
  kDriverRequestB = 3,
  kCreateRecord = 4,
  kDestroyRecord = 5,
  kAppendCommands = 6
};

struct VersionCommand : EncodeCommandBlock {
  const InterfaceVersion* wanted;
  InterfaceVersion* offered;
};

struct DriverCommandA : EncodeCommandBlock {
  struct Input {
    u32 a, b;
    const u32* c;
    u32 unused, e;
  };
  const Input* input;
};

struct DriverCommandB : EncodeCommandBlock {
  struct Input {
    u32 a, b;
  };
  const Input* input;
  u32* const* answer;  // to two words
};

struct RecordCommand : EncodeCommandBlock {
  u32 handle;
};

struct AppendCommand : EncodeCommandBlock {
  struct Parameters {
    u32 unused;
    u32 words[3];
  };
  struct Item {
    u32 kind;
    const Parameters* parameters;  // pictures come from the attached resources
  };
  u32 itemCount;
  const Item* items;
};

struct DriverBlock {
  u32 bytes = 32;  // of what follows
  u32 words[8] = {};
};
static_assert(sizeof(DriverBlock) == 36);

bool SendRequest(VideoDevice* device, u32 code, const DriverBlock& in, DriverBlock* out) {
  *out = {};
  return device->SendEscape(code, sizeof(in), &in, sizeof(*out), out, 0) == 0;
}

class KexRecordFactory : public EncodeInterfaceFactory {
 public:
  u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
              VideoResource* const* resources) override;
  void Release(VideoDevice* device) override;

 private:
  EncodeStatus AgreeVersion(const VersionCommand& command);
  EncodeStatus AppendCommands(VideoDevice* device, const AppendCommand& command,
                              std::span<VideoResource* const> resources);

  AgreedVersion version_;
  SessionTable<KexCommandRecord> records_;
};

EncodeStatus KexRecordFactory::AgreeVersion(const VersionCommand& command) {
  constexpr InterfaceVersion kOffered = {.minor = 0, .major = 1};
  if (command.wanted == nullptr || command.offered == nullptr) return kEncodeBadArgument;
  const InterfaceVersion wanted = *command.wanted;
  if (wanted.major == 0) return kEncodeBadVersion;
  *command.offered = kOffered;
  return version_.Agree(kOffered, wanted) ? kEncodeOk : kEncodeBadVersion;
}

EncodeStatus SendRequestA(VideoDevice* device, const DriverCommandA& command) {
  constexpr u32 kCode = 0x3005603;
  const DriverCommandA::Input* const input = command.input;
  if (input == nullptr || input->c == nullptr) return kEncodeBadArgument;
  DriverBlock answer;
  const DriverBlock request = {.words = {input->a, input->b, *input->c, input->e}};
  return SendRequest(device, kCode, request, &answer) ? kEncodeOk : kEncodeFailed;
}

EncodeStatus SendRequestB(VideoDevice* device, const DriverCommandB& command) {
  constexpr u32 kCode = 0x3005703;
  if (command.input == nullptr || command.answer == nullptr) return kEncodeBadArgument;
  DriverBlock answer;
  const DriverBlock request = {.words = {command.input->a, command.input->b}};
  u32* const out = *command.answer;
  if (out == nullptr || !SendRequest(device, kCode, request, &answer)) return kEncodeFailed;
  // The answer's first word is its size, as the request's.
  out[0] = answer.bytes;
  out[1] = answer.words[0];
  return kEncodeOk;
}

EncodeStatus KexRecordFactory::AppendCommands(VideoDevice* device, const AppendCommand& command,
                                              std::span<VideoResource* const> resources) {
  using Entry = KexCommandEntry;
  KexCommandRecord* const record = records_.Find(command.session);
  if (record == nullptr || command.itemCount == 0 || command.items == nullptr) {
    return kEncodeBadArgument;
  }

  // Of each kind the last one counts, so one of each is enough to keep.
  Entry entries[5];
  size_t pictures = 0;
  for (u32 i = 0; i < command.itemCount; ++i) {
    const AppendCommand::Item& item = command.items[i];
    if (item.kind < Entry::kParameters || item.kind > Entry::kSecondInput) {
      return kEncodeBadArgument;
    }
    Entry& entry = entries[item.kind];
    entry.kind = item.kind;
    if (item.kind == Entry::kParameters) {
      if (item.parameters == nullptr) return kEncodeBadArgument;
      std::ranges::copy(item.parameters->words, entry.parameters);
    } else {
      if (pictures == resources.size()) return kEncodeBadArgument;
      entry.picture = resources[pictures++];
    }
  }
  if (pictures != resources.size()) return kEncodeBadArgument;
  return record->AppendCommands(device, std::span(entries).subspan(1)) == kResultOk ? kEncodeOk
                                                                                    : kEncodeFailed;
}

u32 KexRecordFactory::Execute(VideoDevice* device, void* block, u32 resourceCount,
                              VideoResource* const* resources) {
  if (device == nullptr || block == nullptr || (resources == nullptr && resourceCount != 0)) {
    return 0;
  }
  auto& head = *static_cast<EncodeCommandBlock*>(block);
  switch (head.command) {
    case kAgreeVersion:
      head.status = AgreeVersion(static_cast<VersionCommand&>(head));
      return 1;
    case kDriverRequestA:
      head.status = SendRequestA(device, static_cast<DriverCommandA&>(head));
      return 1;
    case kDriverRequestB:
      head.status = SendRequestB(device, static_cast<DriverCommandB&>(head));
      return 1;
    case kCreateRecord: {
      std::unique_ptr<KexCommandRecord> record;
      const bool isMade = KexCommandRecord::Create(device, &record) == kResultOk;
      if (isMade) static_cast<RecordCommand&>(head).handle = records_.Add(std::move(record));
      head.status = isMade ? kEncodeOk : kEncodeFailed;
      return 1;
    }
    case kDestroyRecord: {
      const auto record = records_.Remove(static_cast<RecordCommand&>(head).handle);
      head.status = record == nullptr                      ? kEncodeBadArgument
                    : record->Destroy(device) == kResultOk ? kEncodeOk
                                                           : kEncodeFailed;
      return 1;
    }
    case kAppendCommands:
      head.status =
          AppendCommands(device, static_cast<AppendCommand&>(head), {resources, resourceCount});
      return 1;
    default:
      head.status = kEncodeUnknownCommand;
      return 0;
  }
}

void KexRecordFactory::Release(VideoDevice* device) {
  if (device == nullptr) return;
  for (const auto& record : records_.RemoveAll()) record->Destroy(device);
}

}  // namespace

std::unique_ptr<EncodeInterfaceFactory> CreateKexRecordFactory() {
  return Make<KexRecordFactory>();
}

}  // namespace roz
