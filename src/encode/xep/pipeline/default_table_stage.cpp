/*
 * Finds a table by its id in a file of records and copies it into a buffer for the encoder. The
 * table is read completely before the buffer is created, so a missing or damaged file costs no
 * device memory. Release has to come before the destructor, which has no device and can only log a
 * buffer that is left.
 */
#include "encode/xep/pipeline/default_table_stage.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <new>

#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "core/os/files.h"
#include "core/resource/video_resource.h"
#include "encode/xep/session/xep_generation_factory.h"
#include "gpu/byte_buffer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

// The file: a header, then records one behind the other, each with its data.
struct FileHeader {
  u16 majorVersion;
  u16 unused;
  u16 minorVersion;
  u8 rest[122];
};
// The header is read straight into the struct, so its layout must be that of the file: 3 * 2 + 122
// = 128 bytes.
static_assert(sizeof(FileHeader) == 128);

struct RecordHeader {
  u32 kind;
  u32 tableId;
  u32 size;  // of the data
};
constexpr u32 kTableRecord = 1;

struct Table {
  std::unique_ptr<u8[]> data;
  u32 size = 0;
};

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};

template <typename T>
bool Read(std::FILE* file, T* out) {
  return std::fread(out, sizeof(T), 1, file) == 1;
}

// Bytes behind the current position.
u32 GetBytesLeft(std::FILE* file) {
  // The position is put back afterwards, for the records are read from there. A failure counts as
  // nothing left, which ends the search.
  const long position = std::ftell(file);
  if (position < 0 || std::fseek(file, 0, SEEK_END) != 0) return 0;
  const long end = std::ftell(file);
  if (std::fseek(file, position, SEEK_SET) != 0) return 0;
  return end > position ? u32(end - position) : 0;
}

// No data: the file has no such table, or is damaged.
Table ReadTable(u32 tableId) {
  const std::unique_ptr<std::FILE, FileCloser> file(OpenFile("orxefctb.dat", true, kOpenRead));
  FileHeader header;
  if (file == nullptr || !Read(file.get(), &header)) return {};
  if (header.majorVersion != 1 || header.minorVersion != 0) return {};

  u32 left = GetBytesLeft(file.get());
  RecordHeader record;
  while (left >= sizeof(record) && Read(file.get(), &record)) {
    left -= sizeof(record);
    // Seeking past the end of a file need not fail, so a size that is too large must be caught
    // here, before it is used to skip or to allocate. With 300 bytes left, a record of 100 leaves
    // 300 - 12 - 100 = 188.
    if (record.size > left) return {};
    if (record.kind != kTableRecord || record.tableId != tableId) {
      if (std::fseek(file.get(), long(record.size), SEEK_CUR) != 0) return {};
      left -= record.size;
      continue;
    }
    if (record.size == 0) return {};
    Table table = {std::unique_ptr<u8[]>(new (std::nothrow) u8[record.size]), record.size};
    if (table.data == nullptr) return {};
    if (std::fread(table.data.get(), 1, table.size, file.get()) != table.size) return {};
    return table;
  }
  return {};
}

}  // namespace

DefaultTableStage::~DefaultTableStage() {
  if (table_ != nullptr) ROZ_LOG(kLogXepEncode);
}

void DefaultTableStage::Release(VideoDevice* device) {
  EncodeStage::Release(device);
  if (table_ != nullptr) device->DestroyResource(table_);
  table_ = nullptr;
}

Result DefaultTableStage::LoadDefaultTableFile(VideoDevice* device, u32 tableId) {
  const Table table = ReadTable(tableId);
  if (table.data == nullptr) return kResultFailed;
  // If locking fails, the buffer stays in table_ for Release to destroy; tableSize_ is set only on
  // success.
  if (generation_.CreateAuxBuffer(device, table.size, &table_) != kResultOk || table_ == nullptr ||
      table_->Lock(device, 0) != kResultOk) {
    return kResultFailed;
  }
  std::copy_n(table.data.get(), table.size, GetBufferSurface(table_)->cpuAddress);
  table_->Unlock(device);
  tableSize_ = table.size;
  return kResultOk;
}

}  // namespace roz
