#pragma once

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// What an application reads in the status word of its command. Each interface has its own words for
// some cases.
enum EncodeStatus : u32 {
  kEncodeOk = 0,
  kEncodeUnknownProperty = 0x40000000,
  kEncodeFailed = 0x80000000,
  kEncodeOutOfMemory = 0x80000001,
  kEncodeInternalFailure = 0x80000001,
  kEncodeBadArgument = 0x80000002,
  kEncodeNotSupported = 0x80000003,
  kEncodeUnknownCommand = 0x80000004,  // of the library and KEX interfaces
  kEncodeNotReady = 0x80000005,        // ask again
  kEncodeBadVersion = 0x80000006,
  kEncodeBadKexVersion = 0x80000007,
  kEncodeListTooSmall = 0x80000008,
  kEncodeWrongState = 0x80000009,
  kEncodeBadRawVersion = 0x8000000A
};

EncodeStatus EncodeStatusToResult(Result result);

// How a command begins. What follows depends on the command.
struct EncodeCommandBlock {
  u32 command = 0;
  u32 session = 0;  // handle
  u32 status = 0;   // the answer
};

// The same where commands name their session among their parameters, if they need one.
struct PlainCommandBlock {
  u32 command = 0;
  u32 status = 0;
};

// What the interfaces without an encoder model of their own say they can do.
struct RawEncodeCapabilities {
  u32 flags = 0;
  u32 width = 1920, height = 1080, frameRate = 30;  // at most
};

// A version as applications pass it in a word.
struct InterfaceVersion {
  u16 minor = 0, major = 0;
};
static_assert(sizeof(InterfaceVersion) == 4);

// The version that an application asked for, and what came of it.
struct AgreedVersion {
  InterfaceVersion requested;
  u32 level = 0;  // major version; one more than the newest where both parts were named exactly

  // False: there is no such version. `newest` is what the interface offers.
  bool Agree(InterfaceVersion newest, InterfaceVersion wanted);
};

// One encoder interface of an application. Its commands come one after the other.
class EncodeInterfaceFactory : public RootObject {
 public:
  // 1 when the command is known; what came of it stands in the block. The resources are those that
  // the application attached, in its order.
  virtual u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
                      VideoResource* const* resources) = 0;
  virtual void Release(VideoDevice* device) = 0;  // ends all sessions; before it is deleted
};

// The open sessions of an interface. Applications know them by their address; any other handle
// finds nothing.
template <typename Session>
class SessionTable {
 public:
  u32 Add(std::unique_ptr<Session> session) {
    sessions_.push_back(std::move(session));
    return GetHandle(*sessions_.back());
  }

  Session* Find(u32 handle) const {
    const auto found = FindPlace(handle);
    return found != sessions_.end() ? found->get() : nullptr;
  }

  // Null: there is none.
  std::unique_ptr<Session> Remove(u32 handle) {
    const auto found = FindPlace(handle);
    if (found == sessions_.end()) return nullptr;
    std::unique_ptr<Session> session = std::move(*found);
    sessions_.erase(found);
    return session;
  }

  // All of them, oldest first; the table is empty then.
  std::vector<std::unique_ptr<Session>> RemoveAll() { return std::exchange(sessions_, {}); }

 private:
  using Sessions = std::vector<std::unique_ptr<Session>>;

  static u32 GetHandle(const Session& session) { return reinterpret_cast<u32>(&session); }

  typename Sessions::iterator FindPlace(u32 handle) {
    return std::ranges::find_if(sessions_,
                                [=](const auto& item) { return GetHandle(*item) == handle; });
  }
  typename Sessions::const_iterator FindPlace(u32 handle) const {
    return std::ranges::find_if(sessions_,
                                [=](const auto& item) { return GetHandle(*item) == handle; });
  }

  Sessions sessions_;
};

}  // namespace roz
