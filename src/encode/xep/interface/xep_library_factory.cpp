#include "encode/xep/interface/xep_library_factory.h"

#include "platform/os.h"

namespace roz {

namespace {

struct LoadCommand : PlainCommandBlock {
  struct Answer {
    u32 words[2];
    void* library;
  };
  u32 unused;
  Answer* answer;
};

constexpr u32 kLoadLibrary = 1;

}  // namespace

u32 XepLibraryFactory::Execute(VideoDevice* device, void* block, u32, VideoResource* const*) {
  if (device == nullptr || block == nullptr) return 0;
  auto& command = *static_cast<LoadCommand*>(block);
  if (command.command != kLoadLibrary) {
    command.status = kEncodeUnknownCommand;
    return 0;
  }
  if (command.answer == nullptr) {
    command.status = kEncodeBadArgument;
    return 1;
  }
  command.answer->library = os::LoadLibrary("orxxep32.dll");
  command.status = command.answer->library != nullptr ? kEncodeOk : kEncodeFailed;
  return 1;
}

}  // namespace roz
