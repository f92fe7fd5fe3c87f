#include "encode/kex/interface/kex_extension_chain.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {
namespace {

struct ChainHeader {
  u32 bytes, magic;
};
struct RecordHeader {
  u32 bytes, id;
};

constexpr u32 kMagic = 0xD7BC85E9;

}  // namespace

u32* FindExtension(KexExtension id, u32 chainAddress, u32 bytes) {
  const auto* const chain = reinterpret_cast<const ChainHeader*>(chainAddress);
  if (chain == nullptr || chain->magic != kMagic || chain->bytes < sizeof(ChainHeader)) {
    return nullptr;
  }
  u32 left = chain->bytes - sizeof(ChainHeader);
  u32 address = chainAddress + sizeof(ChainHeader);
  while (left >= sizeof(RecordHeader)) {
    const auto& record = *reinterpret_cast<const RecordHeader*>(address);
    if (record.bytes < sizeof(RecordHeader) || record.bytes > left) break;
    if (record.id == id) {
      const bool isWhole = record.bytes - sizeof(RecordHeader) >= bytes;
      return isWhole ? reinterpret_cast<u32*>(address + sizeof(RecordHeader)) : nullptr;
    }
    address += record.bytes;
    left -= record.bytes;
  }
  if (left != 0) ROZ_LOG(kLogKexEncode);
  return nullptr;
}

}  // namespace roz
