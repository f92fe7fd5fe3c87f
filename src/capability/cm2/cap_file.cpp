#include "capability/cm2/cap_file.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "capability/cm2/rolling_scramble.h"
#include "core/os/files.h"

namespace roz {
namespace {

struct FileHeader {
  u32 word0 = 0, magic = 0, entryBytes = 0, recordBytes = 0;
  u32 entryCount = 0, defaultRecordCount = 0, words24[2] = {};
};
struct IndexEntry {
  u32 capClass = 0, firstRecord = 0, word8 = 0, lastRecord = 0;  // both included
};
static_assert(sizeof(FileHeader) == 32 && sizeof(IndexEntry) == 16);

std::vector<u8> ReadWholeFile() {
  std::vector<u8> bytes;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
      OpenFile("zorvacea.cap", true, kOpenRead), std::fclose);
  if (file == nullptr) return bytes;
  u8 part[4096];
  for (size_t size; (size = std::fread(part, 1, sizeof(part), file.get())) != 0;) {
    bytes.insert(bytes.end(), part, part + size);
  }
  return bytes;
}

}  // namespace

bool ReadCapFile(u32 subsystemVendorId, u32 capClass, std::vector<CapFeatureRecord> (&groups)[2]) {
  constexpr u32 kMagic = 0x02010F01;
  const std::vector<u8> bytes = ReadWholeFile();
  FileHeader header;
  if (bytes.size() < sizeof(header)) return false;
  std::memcpy(&header, bytes.data(), sizeof(header));
  const size_t body = bytes.size() - sizeof(header);
  if (header.magic != kMagic || header.entryBytes != sizeof(IndexEntry) ||
      header.recordBytes != sizeof(CapFeatureRecord) ||
      header.entryCount > body / sizeof(IndexEntry)) {
    return false;
  }

  RollingScramble scramble(kScrambleCapabilityFile);
  std::vector<IndexEntry> index(header.entryCount);
  const size_t indexBytes = index.size() * sizeof(IndexEntry);
  if (!index.empty()) {
    std::memcpy(index.data(), bytes.data() + sizeof(header), indexBytes);
    scramble.Apply(&index[0].capClass, u32(indexBytes / sizeof(u32)));
  }
  u32 first = 0, count = header.defaultRecordCount;
  if (capClass != kDefaultCapClass) {
    count = 0;
    for (const IndexEntry& entry : index) {
      if (entry.capClass != capClass) continue;
      if (entry.lastRecord < entry.firstRecord) return false;
      first = entry.firstRecord;
      count = entry.lastRecord - entry.firstRecord + 1;
      break;
    }
  }
  const u64 available = (body - indexBytes) / sizeof(CapFeatureRecord);
  if (count == 0) return true;
  if (u64(first) + count > available) return false;

  scramble.Skip(u32(first * sizeof(CapFeatureRecord) / sizeof(u32)));
  const u8* source = bytes.data() + sizeof(header) + indexBytes + first * sizeof(CapFeatureRecord);
  for (; count > 0; --count, source += sizeof(CapFeatureRecord)) {
    u32 words[sizeof(CapFeatureRecord) / sizeof(u32)];
    std::memcpy(words, source, sizeof(words));
    scramble.Apply(words, u32(std::size(words)));
    CapFeatureRecord record;
    std::memcpy(static_cast<void*>(&record), words, sizeof(words));
    const u32 vendor = record.limits.subsystemVendorId;
    if (vendor != kNoRequirement && vendor != subsystemVendorId) continue;
    groups[record.limits.recordGroup != 0].push_back(record);
  }
  return true;
}

}  // namespace roz
