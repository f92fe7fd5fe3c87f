#include "encode/kex/interface/kex_picture_commands.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "encode/kex/interface/kex_extension_chain.h"

namespace roz {

namespace {

// --- Input

enum ItemKind : u32 {
  kParameters = 1,
  kInputPicture = 2,
  kOldResourceA = 3,  // no session takes these two any more
  kOldResourceB = 4,
  kReconstructed = 5,
  kMacroblockMap = 6,
  kCopyTarget = 7,
  kCopySecond = 8
};

struct Item {
  u32 kind;
  u32 address;
};

struct PictureBlock {
  u32 unused, flags;
  u32 insertHeaders;
  u32 structure, pictureType;
  u32 insertHeadersAlt;                // 0; all after it are optional
  u32 insertAud;                       // 1
  u32 endOfSequence, endOfStream;      // 2, 3
  u32 replacesMask, availableMask;     // 4
  u32 requestsSlot, slot;              // 4
  u32 disableTwoPipe, disableOffload;  // 5
  u32 inputStaysUntouched;             // 6
  u32 copyInput;                       // 7
  u32 startsIntraRefresh;              // 8
};
static_assert(sizeof(PictureBlock) == 72);

bool ReadParameters(const PictureBlock& block, u32 level, KexPictureParams* out) {
  constexpr u32 kBottomField = 3, kLastType = 5;
  if (block.structure == 0 || block.structure > kBottomField || block.pictureType > kLastType) {
    return false;
  }
  // Blocks of early applications end before the optional fields.
  const auto isSet = [&](u32 leastLevel, u32 bit, u32 PictureBlock::*field) {
    return level >= leastLevel && (block.flags >> bit & 1) != 0 && block.*field == 1;
  };
  *out = {.structure = block.structure,
          .pictureType = block.pictureType,
          .inputStaysUntouched = isSet(10, 6, &PictureBlock::inputStaysUntouched),
          .copyInput = isSet(12, 7, &PictureBlock::copyInput),
          .startsIntraRefresh = isSet(0, 8, &PictureBlock::startsIntraRefresh)};
  KexPictureOptions& options = *out;
  options = {.insertHeaders = block.insertHeaders == 1,
             .insertHeadersAlt = isSet(4, 0, &PictureBlock::insertHeadersAlt),
             .insertAud = isSet(4, 1, &PictureBlock::insertAud),
             .endOfSequence = isSet(4, 2, &PictureBlock::endOfSequence),
             .endOfStream = isSet(4, 3, &PictureBlock::endOfStream),
             .replacesMask = isSet(5, 4, &PictureBlock::replacesMask),
             .requestsSlot = isSet(5, 4, &PictureBlock::requestsSlot),
             .disableTwoPipe = isSet(6, 5, &PictureBlock::disableTwoPipe),
             .disableMbOffloading = isSet(6, 5, &PictureBlock::disableOffload)};
  if (options.replacesMask) options.availableMask = u16(block.availableMask);
  if (options.requestsSlot) options.slot = block.slot;
  return true;
}

struct MapBlock {
  u32 words[2];
  u32 count, mode;
  const u8* data;
};

// A picture as an application submits it, item by item.
class PictureReader {
 public:
  explicit PictureReader(const KexCommandCall& call) : call_(call), resources_(call.resources) {}

  bool Read(const Item& item) {
    switch (item.kind) {
      case kParameters:
        items_.params = &params_;
        return item.address != 0 &&
               ReadParameters(*GetKexBlock<PictureBlock>(item.address), call_.level, &params_);
      case kInputPicture:
        return TakeResource(&items_.input);
      case kOldResourceA:
      case kOldResourceB:
        return TakeResource(&refused_);
      case kReconstructed:
        return TakeResource(&items_.reconstructed);
      case kMacroblockMap:
        return ReadMap(GetKexBlock<MapBlock>(item.address));
      case kCopyTarget:
        return TakeResource(&items_.copyTarget);
      case kCopySecond:
        return TakeResource(&items_.copySecond);
      default:
        return false;
    }
  }

  bool IsComplete() const { return resources_.empty(); }
  bool HasRefusedItem() const { return refused_ != nullptr; }

  const KexPictureItems& GetItems() {
    items_.maps = std::span(maps_, mapCount_);
    return items_;
  }

 private:
  bool TakeResource(VideoResource** out) {
    if (resources_.empty() || resources_.front() == nullptr) return false;
    *out = resources_.front();
    resources_ = resources_.subspan(1);
    return true;
  }

  bool ReadMap(const MapBlock* block) {
    if (block == nullptr || block->data == nullptr || block->mode > KexMacroblockMap::kAdd ||
        mapCount_ == std::size(maps_)) {
      return false;
    }
    maps_[mapCount_++] = {.count = block->count, .mode = block->mode, .data = block->data};
    return true;
  }

  const KexCommandCall& call_;
  std::span<VideoResource* const> resources_;  // those that no item has taken
  KexPictureParams params_;
  KexMacroblockMap maps_[16];
  u32 mapCount_ = 0;
  VideoResource* refused_ = nullptr;
  KexPictureItems items_;
};

// Early applications don't say at creation that they will submit fields.
Result TurnToFields(const KexCommandCall& call) {
  KexH264SessionRoot& session = call.GetSession();
  KexSessionConfig config;
  session.GetConfig(&config);
  KexReInitParams params = {.stream = session.GetStream()};
  params.stream.fieldMode = true;
  const Result result = session.ReInitialize(call.device, params);
  return result == kResultOk ? session.SetConfig(call.device, &config) : result;
}

}  // namespace

EncodeStatus EncodeKexPicture(const KexCommandCall& call) {
  const u32 count = call.input->values[0];
  const Item* const list = GetKexBlock<Item>(call.input->values[1]);
  if (list == nullptr) return kEncodeBadArgument;

  PictureReader reader(call);
  for (u32 i = 0; i < count; ++i) {
    if (!reader.Read(list[i])) return kEncodeBadArgument;
  }
  if (!reader.IsComplete()) return kEncodeBadArgument;
  if (reader.HasRefusedItem()) return kEncodeFailed;

  const KexPictureItems& items = reader.GetItems();
  constexpr u32 kFrameStructure = 1;
  if (call.open->mayTurnToFields && !call.GetSession().GetStream().fieldMode &&
      items.params != nullptr && items.params->structure != kFrameStructure) {
    const Result result = TurnToFields(call);
    if (result != kResultOk) return KexResultToStatus(result);
    call.open->mayTurnToFields = false;
  }
  const Result result =
      call.GetSession().EncodePicture(call.device, items, &call.output->values[0]);
  if (result != kResultOk && result != kKexResultNoTask) ROZ_LOG(kLogKexEncode);
  return KexResultToStatus(result);
}

// --- Output

namespace {

enum OutputStatus : u32 {
  kReady = 1,
  kBroken = 2,
  // Ready, and the input of the next pictures lies elsewhere.
  kReadyInputOpen = 4,
  kReadyInputProtected = 5,
  kReadyInputOpenAgain = 6
};
constexpr u32 kH264Stream = 4;

// The application's word for an output's status.
u32 TakeStatus(const KexOutputDescriptor& output, KexH264SessionRoot& session) {
  switch (output.status) {
    case kReadyInputOpen:
    case kReadyInputProtected:
    case kReadyInputOpenAgain:
      session.forcesProtectedInput = output.status == kReadyInputProtected;
      return kReady;
    case kReady:
      if (output.type != kH264Stream) ROZ_LOG(kLogKexEncode);
      return kReady;
    default:
      return output.status;
  }
}

// Modes number their picture types one after the other; applications begin with 0 in each. They
// know only one kind of P picture.
struct PictureTypes {
  KexMode mode;
  u32 first, count;
};
constexpr PictureTypes kPictureTypes[] = {
    {kKexFull, 1, 4}, {kKexSvc, 1, 3}, {kKexEntropy, 6, 6}, {kKexDisplay, 1, 4}};

bool MapPictureType(KexMode mode, u32 type, u32* out) {
  constexpr u32 kP = 3, kSecondP = 5;
  if (mode != kKexEntropy && type == kSecondP) type = kP;
  for (const PictureTypes& types : kPictureTypes) {
    if (types.mode != mode) continue;
    *out = type - types.first;
    return *out < types.count;
  }
  return false;
}

// A block for further details, if it can hold them.
u32* GetDetailBlock(u32 address, u32 leastBytes) {
  u32* const block = GetKexBlock(address);
  return block != nullptr && block[kKexBlockBytes] >= leastBytes ? block : nullptr;
}

u32 GetAddress(const u8* data) { return reinterpret_cast<u32>(data); }

u32 PackFlags(const u8* flags, u32 count) {
  u32 bits = 0;
  for (u32 i = 0; i < count; ++i) bits |= u32(flags[i] != 0) << i;
  return bits;
}

struct OutputRecord {
  u32 bytes;
  u32 details;  // that the application wants, then those it gets
  u32 number, status;
  u32 data, size;
  u32 recordBytes, record;
  u32 pictureBlock, statisticsBlock;
};
enum OutputDetail : u32 { kFirmwareRecord = 1, kPictureDetails = 2, kStatistics = 4 };

EncodeStatus DescribePicture(const KexCommandCall& call, const KexOutputDescriptor& output,
                             u32 address) {
  const KexH264SessionRoot& session = call.GetSession();
  const bool hasReferences = call.level >= 5 && session.ReservesReferences();
  u32* const block = GetDetailBlock(address, hasReferences ? 24 : 16);
  if (block == nullptr) return kEncodeBadArgument;
  if (!MapPictureType(session.mode, output.pictureType, &block[2])) return kEncodeFailed;
  block[3] = PackFlags(output.flags, 3);
  if (!hasReferences) return kEncodeOk;

  constexpr u32 kHasIndex = 8;
  if (output.hasReferenceIndex != 0) {
    block[3] |= kHasIndex;
    block[4] = output.referenceIndex;
  }
  block[5] = output.value5;
  block[kKexBlockMask] |= 1;
  return kEncodeOk;
}

EncodeStatus DescribeOutput(const KexCommandCall& call, const KexOutputDescriptor& output,
                            OutputRecord* record) {
  KexH264SessionRoot& session = call.GetSession();
  const u32 wanted = record->details;
  record->details = 0;
  record->number = output.number;
  record->status = TakeStatus(output, session);
  record->data = GetAddress(output.data);
  record->size = output.size;
  if (call.level >= 3 && session.mode == kKexFull) {
    record->recordBytes = output.recordBytes;
    record->record = GetAddress(output.record);
    record->details |= kFirmwareRecord;
  }
  if (record->status != kReady) return kEncodeOk;  // there is no picture to describe

  if (call.level >= 4 && (wanted & kPictureDetails) != 0) {
    const EncodeStatus status = DescribePicture(call, output, record->pictureBlock);
    if (status != kEncodeOk) return status;
    record->details |= kPictureDetails;
  }
  if (call.level >= 8 && (wanted & kStatistics) != 0) {
    u32* const block = GetDetailBlock(record->statisticsBlock, 16);
    if (block == nullptr) return kEncodeBadArgument;
    std::ranges::copy(output.extra, block + kKexBlockFields);
    record->details |= kStatistics;
  }
  return kEncodeOk;
}

struct DisplayOutputRecord {
  u32 bytes;
  u32 details;  // as in OutputRecord
  u32 number, status;
  u32 type;
  u32 data, size, unused;
  u32 streamWords[2];
  u32 blocks[4];  // one for each detail
};
static_assert(sizeof(DisplayOutputRecord) == 56);

// Writes one of the details into its block. The descriptor's words17 begin with word 17.
EncodeStatus DescribeDisplayDetail(const KexOutputDescriptor& output, u32 detail, u32 address) {
  constexpr u32 kLeastBytes[] = {16, 16, 0, 0};
  u32* const block = GetDetailBlock(address, kLeastBytes[detail]);
  if (block == nullptr) return kEncodeBadArgument;
  u32* const fields = block + kKexBlockFields;
  switch (detail) {
    case 0: {
      const bool hasType = output.type == 1 || output.type == 2 || output.type == kH264Stream;
      if (hasType && !MapPictureType(kKexDisplay, output.pictureType, fields)) return kEncodeFailed;
      fields[1] = PackFlags(output.flags, 4);
      return kEncodeOk;
    }
    case 1:
      fields[0] = output.words17[0];
      fields[1] = PackFlags(reinterpret_cast<const u8*>(&output.words17[1]), 2);
      return kEncodeOk;
    case 2:
      std::copy_n(&output.words17[2], 4, fields);
      return kEncodeOk;
    default:
      std::copy_n(&output.words17[6], 5, fields);
      return kEncodeOk;
  }
}

EncodeStatus DescribeDisplayOutput(u32 level, const KexOutputDescriptor& output,
                                   DisplayOutputRecord* record) {
  const u32 wanted = record->details;
  record->details = 0;
  record->number = output.number;
  record->status = output.status == kReady ? kReady : kBroken;
  if (record->status != kReady) return kEncodeOk;

  constexpr u32 kLastType = 5;
  if (output.type == 0 || output.type > kLastType) return kEncodeFailed;
  record->type = output.type;
  record->data = GetAddress(output.data);
  record->size = output.size;
  std::ranges::copy(output.streamWords, record->streamWords);

  constexpr u32 kLeastLevels[] = {3, 4, 4, 4};
  for (u32 detail = 0; detail < std::size(record->blocks); ++detail) {
    if (level < kLeastLevels[detail] || (wanted >> detail & 1) == 0) continue;
    const EncodeStatus status = DescribeDisplayDetail(output, detail, record->blocks[detail]);
    if (status != kEncodeOk) return status;
    record->details |= 1u << detail;
  }
  return kEncodeOk;
}

}  // namespace

// The application's limit may be any number. One question has to do: the firmware may take an
// unfinished task up again as soon as the session has told of it.
EncodeStatus KexOutputReader::Collect(const KexCommandCall& call, u32 limit, bool wait,
                                      Outputs* out) {
  constexpr u32 kMostAtOnce = 1024;
  u32 count = std::min(limit, kMostAtOnce);
  *out = {};
  if (outputs_ == nullptr || count > capacity_) {
    outputs_.reset(new (std::nothrow) KexOutputDescriptor[count]);
    capacity_ = outputs_ != nullptr ? count : 0;
    if (outputs_ == nullptr) return kEncodeOutOfMemory;
  }
  std::fill_n(outputs_.get(), count, KexOutputDescriptor());
  const Result result = call.GetSession().QueryOutput(call.device, &count, outputs_.get(), wait);
  *out = {outputs_.get(), result == kResultOk ? count : 0};
  return KexResultToStatus(result);
}

EncodeStatus KexOutputReader::Query(const KexCommandCall& call, bool wait) {
  Outputs outputs;
  const EncodeStatus status = Collect(call, 1, wait, &outputs);
  if (status != kEncodeOk) return status;
  const KexOutputDescriptor output = outputs.empty() ? KexOutputDescriptor() : outputs.front();
  static_assert(sizeof(output) <= sizeof(call.output->values));
  std::memcpy(call.output->values, &output, sizeof(output));
  return kEncodeOk;
}

EncodeStatus KexOutputReader::Retrieve(const KexCommandCall& call) {
  const u32 requestedCount = call.input->values[0];
  const bool wait = call.level >= 9 && (call.input->flags & 1) != 0;
  u32 address = call.output->values[1];
  call.output->values[0] = 0;
  if (address == 0) return kEncodeBadArgument;

  Outputs outputs;
  EncodeStatus status = Collect(call, requestedCount, wait, &outputs);
  if (status != kEncodeOk) return status;
  for (const KexOutputDescriptor& output : outputs) {
    auto* const record = GetKexBlock<OutputRecord>(address);
    status = DescribeOutput(call, output, record);
    if (status != kEncodeOk) return status;
    address += record->bytes;
  }
  call.output->values[0] = u32(outputs.size());
  CopyOutputs(call.input->values[1], requestedCount, outputs);
  return kEncodeOk;
}

EncodeStatus KexOutputReader::RetrieveDisplay(const KexCommandCall& call) {
  const u32 requestedCount = call.input->values[0];
  auto* record = GetKexBlock<DisplayOutputRecord>(call.output->values[1]);
  call.output->values[0] = 0;
  if (record == nullptr) return kEncodeBadArgument;

  Outputs outputs;
  EncodeStatus status = Collect(call, requestedCount, false, &outputs);
  if (status != kEncodeOk) return status;
  for (const KexOutputDescriptor& output : outputs) {
    status = DescribeDisplayOutput(call.level, output, record++);
    if (status != kEncodeOk) return status;
  }
  call.output->values[0] = u32(outputs.size());
  CopyOutputs(call.input->values[1], requestedCount, outputs);
  return kEncodeOk;
}

void KexOutputReader::CopyOutputs(u32 chainAddress, u32 requestedCount, Outputs outputs) {
  struct Request {
    u8 isReady;
    u32 expectedCount, copiedCount;
    u8* destination;
  };
  auto* const request =
      reinterpret_cast<Request*>(FindExtension(kKexOutputCopy, chainAddress, sizeof(Request)));
  if (request == nullptr) return;
  request->isReady = 0;
  if (request->expectedCount != requestedCount || request->destination == nullptr ||
      outputs.empty() || outputs.front().data == nullptr) {
    return;
  }
  u8* to = request->destination;
  for (const KexOutputDescriptor& output : outputs) {
    if (output.data == nullptr) continue;
    std::memcpy(to, output.data, output.size);
    ScrambleCopy(to, output.size);
    to += output.size;
  }
  request->copiedCount = u32(outputs.size());
  request->isReady = 1;
}

void KexOutputReader::ScrambleCopy(u8* data, u32 size) {
  if (size % sizeof(u32) != 0) return;
  for (u8* const end = data + size; data != end; data += sizeof(u32)) {
    u32 word = 0;  // the copies before it may have left it unaligned
    std::memcpy(&word, data, sizeof(word));
    word ^= scrambleKey_;
    std::memcpy(data, &word, sizeof(word));
    scrambleKey_ += kScrambleStep;
  }
}

}  // namespace roz
