#include "encode/xep/header/hevc_picture_order.h"

#include <algorithm>
#include <utility>

#include "core/log/trace_logger.h"

namespace roz {
namespace {

// What an application asks a picture to be.
enum TypeRequest : u32 { kRequestIdr = 1, kRequestIntra = 2, kRequestType4 = 4 };

u32 GetCodingType(u32 typeRequest) {
  if (typeRequest == kRequestIntra) return 0;
  return typeRequest == kRequestType4 ? 2 : 1;
}

}  // namespace

Result HevcPictureOrder::Initialize(const HevcSequenceBlock& sequence, u32 layersInUse,
                                    const HevcReferenceStructure& structure) {
  const u32 layerCount = sequence.temporalLayerCount;
  if (layerCount < 1 || layerCount > 4) return kResultInvalid;
  *this = {};
  structure_ = &structure;
  std::ranges::fill(positionSlots_, kNone);
  std::ranges::fill(longTermSlots_, kNone);
  settings_ = {.layerCount = layerCount,
               .longTermCount = sequence.longTermRefCount,
               .longTermStays = sequence.longTermRefMode != 0,
               .isTimeBased = sequence.idrTimeBased != 0,
               .headerRepeatMode = sequence.headerRepeatMode,
               .irapsPerIdr = sequence.irapsPerIdr,
               .idrPeriodTime = sequence.idrPeriodTime,
               .width = sequence.codedWidth,
               .deblocks = !sequence.deblockingDisabled};
  refresh_.mode = sequence.intraRefreshMode;
  refresh_.period = sequence.intraRefreshPeriod;
  refresh_.idrPeriod = sequence.idrPeriod;

  if (settings_.longTermCount > kMaxSlots) return kResultInvalid;
  slotCount_ = structure_->extraPictures + settings_.longTermCount + 1;
  RequestLayers(layersInUse);
  layersInUse_ = requestedLayers_;
  return slotCount_ <= kMaxSlots ? kResultOk : kResultInvalid;
}

void HevcPictureOrder::RequestLayers(u32 count) {
  requestedLayers_ = std::clamp(count, 1u, settings_.layerCount);
}

void HevcPictureOrder::Free(i32& slot) {
  if (slot != kNone) {
    slots_[slot].isInUse = false;
    slots_[slot].freedAt = ++freeCount_;
  }
  slot = kNone;
}

void HevcPictureOrder::FreePositions() {
  for (i32& slot : positionSlots_) Free(slot);
}

void HevcPictureOrder::FreeLongTerm(u32 keptMask) {
  for (u32 i = 0; i < kMaxLongTerm; ++i) {
    if ((keptMask >> i & 1) == 0) Free(longTermSlots_[i]);
  }
}

u32 HevcPictureOrder::FindFreeSlot() const {
  const Slot* found = nullptr;
  for (const Slot& slot : std::span(slots_, slotCount_)) {
    if (slot.isInUse) continue;
    if (found == nullptr || (structure_->reusesSlots && slot.freedAt >= found->freedAt)) {
      found = &slot;
    }
  }
  if (found != nullptr) return u32(found - slots_);
  ROZ_LOG(kLogXepEncode);
  return 0;
}

Result HevcPictureOrder::Add(const HevcPictureControlBlock& request, HevcPicturePlan& plan) {
  if (GetPosition().temporalId == 0) layersInUse_ = requestedLayers_;
  if (request.markLongTerm) {
    if (request.longTermIndex >= settings_.longTermCount) return kResultInvalid;
    if (request.typeRequest == kRequestType4) return kResultFailed;
    pendingLongTermIndex_ = i32(request.longTermIndex);
  }

  if (!structure_->reusesSlots) plan.slot = FindFreeSlot();
  HevcSliceParameters& slice = plan.slice;
  slice.codingType = GetCodingType(request.typeRequest);
  if (request.typeRequest == kRequestIdr) RequestIdr();
  if (request.useLongTerm) {
    if (!settings_.longTermStays) FreeLongTerm(request.longTermMask);
    FreePositions();
  }

  const bool isFirst = refresh_.pictureCount == 0;
  plan.isRestart = IsRestartDue(request.timestamp);
  const bool isIrap = plan.isRestart && (refresh_.mode == 0 || refresh_.isIdrRequested || isFirst);
  if (isIrap) {
    const bool isIdr = refresh_.isIdrRequested || (settings_.irapsPerIdr != 0 && irapCount_ == 0);
    slice.nalKind = isIdr ? HevcNalKind::Idr : HevcNalKind::Cra;
    slice.codingType = 0;
    StartAnew(slice.nalKind);
  } else {
    const u32 temporalId = GetPosition().temporalId;
    const bool isReferenced = temporalId == 0 || temporalId + 1 < layersInUse_;
    slice.nalKind = HevcNalKind(u32(temporalId == 0 ? HevcNalKind::Trailing : HevcNalKind::Layer) +
                                isReferenced);
  }

  slice.temporalId = GetPosition().temporalId;
  if (slice.codingType != 0) FindReference(request, plan);
  slice.set = request.useLongTerm || isIrap ? kNone : ChooseSet();
  const u32 poc = pocBase_ + GetPosition().pocOffset;
  DropUnreachable(slice.set, poc);
  if (structure_->reusesSlots) plan.slot = FindFreeSlot();
  slots_[plan.slot].poc = poc;
  DescribeReferences(plan);  // before the picture may take the place of one that it refers to
  Keep(plan);
  plan.bringsHeaders = TakeHeaders(request.forceHeaders || isFirst, plan);
  plan.refresh = ComputeIntraRefreshWindow(refresh_, settings_.width, 64, settings_.deblocks);
  Advance(plan, request.timestamp);
  return kResultOk;
}

// Parameter sets belong to the lowest layer: those that are due elsewhere wait for its next
// picture.
bool HevcPictureOrder::TakeHeaders(bool areForced, const HevcPicturePlan& plan) {
  enum RepeatMode : u32 { kAtRestarts = 1, kAtIdrPictures = 2 };
  const u32 mode = settings_.headerRepeatMode;
  if (areForced || (mode == kAtRestarts && plan.isRestart) ||
      (mode == kAtIdrPictures && plan.slice.nalKind == HevcNalKind::Idr)) {
    areHeadersDue_ = true;
  }
  return plan.slice.temporalId == 0 && std::exchange(areHeadersDue_, false);
}

// Whether the stream should be decodable from the next picture on.
bool HevcPictureOrder::IsRestartDue(u32 time) {
  if (refresh_.pictureCount == 0) return true;
  if (refresh_.isIdrRequested && (GetPosition().temporalId == 0 || isIdrUrgent_)) {
    refresh_.isStopped = true;
    return true;
  }
  if (settings_.isTimeBased) return time - lastRestartTime_ >= settings_.idrPeriodTime;
  if (refresh_.idrPeriod == 0 || refresh_.position != 0) return false;
  refresh_.isStopped = false;
  return true;
}

void HevcPictureOrder::StartAnew(HevcNalKind kind) {
  FreeLongTerm(0);
  FreePositions();
  if (kind == HevcNalKind::Idr) {
    position_ = pocBase_ = 0;
  } else if (structure_->restartsAnywhere) {
    pocBase_ += GetPosition().pocOffset;
    position_ = 0;
  } else {
    position_ = u32(structure_->positions.size()) - 1;
  }
}

i32 HevcPictureOrder::FindLongTerm(u32 allowedMask) const {
  i32 newest = kNone;
  for (u32 i = 0; i < kMaxLongTerm; ++i) {
    const i32 slot = longTermSlots_[i];
    if (slot == kNone || (allowedMask >> i & 1) == 0) continue;
    if (newest == kNone || slots_[slot].poc >= slots_[longTermSlots_[newest]].poc) newest = i32(i);
  }
  return newest;
}

// The picture that the pattern names, else the newest long-term one, else none.
void HevcPictureOrder::FindReference(const HevcPictureControlBlock& request,
                                     HevcPicturePlan& plan) const {
  plan.referenceSlot = positionSlots_[GetPosition().reference];
  if (plan.referenceSlot != kNone) return;

  const bool isChosen = settings_.longTermStays && request.useLongTerm;
  const i32 index = FindLongTerm(isChosen ? request.longTermMask : ~0u);
  if (index == kNone) {
    plan.slice.codingType = 0;
    return;
  }
  plan.referenceSlot = longTermSlots_[index];
  if (request.useLongTerm) plan.usedLongTermIndex = index;
}

// For those that will refer to it.
void HevcPictureOrder::Keep(HevcPicturePlan& plan) {
  const HevcNalKind kind = plan.slice.nalKind;
  if (kind == HevcNalKind::Layer && !structure_->reusesSlots) return;

  i32* place = &positionSlots_[position_];
  if (pendingLongTermIndex_ != kNone && plan.slice.temporalId == 0) {
    plan.longTermIndex = std::exchange(pendingLongTermIndex_, kNone);
    place = &longTermSlots_[plan.longTermIndex];
  }
  Free(*place);
  *place = i32(plan.slot);
  slots_[plan.slot].isInUse = true;
}

// Of the sets in the SPS, that with the pictures which the next ones need and which are there.
i32 HevcPictureOrder::ChooseSet() const {
  const HevcPosition& position = GetPosition();
  if (positionSlots_[position.reference] == kNone) return kNone;
  return positionSlots_[0] != kNone ? position.set : position.alternativeSet;
}

// A decoder drops the pictures that a slice's set doesn't name.
void HevcPictureOrder::DropUnreachable(i32 setIndex, u32 poc) {
  const HevcReferenceSet set = setIndex >= 0 ? structure_->sets[setIndex] : HevcReferenceSet();
  for (i32& slot : std::span(positionSlots_, position_)) {
    if (slot == kNone) continue;
    bool isNamed = false;
    u32 namedPoc = poc;
    for (const auto& entry : std::span(set.entries, set.count)) {
      namedPoc -= entry.distance;
      isNamed = isNamed || slots_[slot].poc == namedPoc;
    }
    if (!isNamed) Free(slot);
  }
}

void HevcPictureOrder::DescribeReferences(HevcPicturePlan& plan) const {
  HevcSliceParameters& slice = plan.slice;
  const u32 lsbMask = (1u << structure_->pocLsbBits) - 1, poc = slots_[plan.slot].poc;
  slice.pocLsb = poc & lsbMask;
  slice.pocLsbBits = structure_->pocLsbBits;
  slice.setCount = u32(structure_->sets.size());

  // Long-term pictures from the newest to the oldest; of those of one age, the highest index first.
  slice.hasLongTerm = settings_.longTermCount != 0;
  u32 pocs[kMaxLongTerm];
  for (u32 i = kMaxLongTerm; i-- > 0;) {
    const i32 slot = longTermSlots_[i];
    if (slot == kNone || slot == i32(plan.slot)) continue;
    u32 place = slice.longTermCount++;
    for (; place > 0 && pocs[place - 1] < slots_[slot].poc; --place) {
      pocs[place] = pocs[place - 1];
      slice.longTerm[place] = slice.longTerm[place - 1];
    }
    pocs[place] = slots_[slot].poc;
    slice.longTerm[place] = {
        .pocLsb = pocs[place] & lsbMask, .hasMsbCycle = true, .isUsed = slot == plan.referenceSlot};
  }
  u32 cycle = poc >> structure_->pocLsbBits;
  for (u32 i = 0; i < slice.longTermCount; ++i) {
    const u32 entryCycle = pocs[i] >> structure_->pocLsbBits;
    slice.longTerm[i].msbCycle = cycle - entryCycle;
    cycle = entryCycle;
  }
}

void HevcPictureOrder::Advance(const HevcPicturePlan& plan, u32 time) {
  if (plan.isRestart) {
    if (settings_.isTimeBased) lastRestartTime_ = time;
    if (plan.slice.nalKind == HevcNalKind::Idr) {
      refresh_.isIdrRequested = isIdrUrgent_ = false;
      irapCount_ = refresh_.position = 0;
    }
    if (settings_.irapsPerIdr != 0) irapCount_ = (irapCount_ + 1) % settings_.irapsPerIdr;
  }
  if (!settings_.isTimeBased && refresh_.idrPeriod != 0) {
    refresh_.position = (refresh_.position + 1) % refresh_.idrPeriod;
  }
  ++refresh_.pictureCount;

  // The last picture of a pattern is the first of the next.
  const auto positions = structure_->positions;
  if (position_ + 1 == positions.size()) {
    const i32 last = std::exchange(positionSlots_[position_], kNone);
    FreePositions();
    positionSlots_[0] = last;
    pocBase_ = slots_[plan.slot].poc;
    position_ = 0;
  }
  do {
    ++position_;
  } while (positions[position_].temporalId >= layersInUse_);
}

}  // namespace roz
