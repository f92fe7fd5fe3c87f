/*
 * Works out from slice headers alone which earlier pictures each one can refer to. Decode settles
 * the field pairing and the frame number, fills gaps, derives the order count, builds and reorders
 * the lists, and last lets Keep mark old references and add the new one. These steps share
 * frames_, whose newest entry is at the back, and number_ and field_, against which the others are
 * measured. Pictures must come in coding order, and a failure stops midway without undoing what is
 * done.
 */
#include "tests/encode/h264_decoder.h"

#include <algorithm>

namespace roz {

bool H264Decoder::Frame::Has(Use use, u32 field) const {
  if (field == 0) return Has(use, 1) && Has(use, 2);
  return fields[field - 1].use == use;
}

i32 H264Decoder::Frame::GetOrderCount() const {
  if (!fields[0].exists) return fields[1].orderCount;
  if (!fields[1].exists) return fields[0].orderCount;
  return std::min(fields[0].orderCount, fields[1].orderCount);
}

bool H264Decoder::Fail(const std::string& what) {
  problem = "picture " + std::to_string(last_.tag) + ": " + what;
  return false;
}

bool H264Decoder::Decode(const H264CodedPicture& picture) {
  // This returns before anything is touched, so lists and orderCount still belong to the picture
  // before.
  if (picture.temporalLayer > stream_.highestLayer) return true;
  const u32 mask = u32((u64(1) << stream_.frameNumberBits) - 1);
  number_ = picture.frameNumber & mask;
  field_ = picture.field;
  // 3 - field_ is the other parity. The old isSecondField_ must be false, so a third field in a
  // row starts a new frame, and last_ has to be read here, before the picture replaces it.
  isSecondField_ = hasLast_ && !isSecondField_ && field_ != 0 && last_.field == 3 - field_ &&
                   !picture.isIdr && (last_.frameNumber & mask) == number_ &&
                   last_.isReference == picture.isReference;
  last_ = picture;
  for (u32 i = 0; i < 2; ++i) {
    lists[i].clear();
    references_[i].clear();
  }

  if (picture.isIdr) {
    frames_.clear();
    longTermPlaces_ = lastReferenceNumber_ = 0;
    if (number_ != 0) return Fail("an IDR picture has a frame number");
  } else if (!hasLast_) {
    return Fail("the stream begins without an IDR picture");
  } else if (!isSecondField_ && !FillGap(picture)) {
    return false;
  }
  hasLast_ = true;
  DecodeOrderCount(picture);

  if (picture.type != 'I') {
    MakeLists(picture);
    for (u32 i = 0; i < (picture.type == 'B' ? 2 : 1); ++i) {
      if (!Reorder(picture, &references_[i], picture.reorderings[i])) return false;
      for (const Reference& reference : references_[i]) {
        const Field& field = reference.frame->fields[reference.field == 2];
        // A field from a gap has a place but no picture, which ~0u stands for. It is refused only
        // at the head of a list.
        lists[i].push_back(field.exists ? field.tag : ~0u);
      }
      if (lists[i].empty()) return Fail("it has nothing to refer to");
      if (lists[i][0] == ~0u) return Fail("it refers to a picture that never came");
    }
  }
  // Keeping comes last, so that a picture can't find itself in its own lists, and because it may
  // move or erase the frames that references_ points to.
  return !picture.isReference || Keep(picture);
}

// Frames that are missing take places all the same.
bool H264Decoder::FillGap(const H264CodedPicture& picture) {
  const u32 mask = u32((u64(1) << stream_.frameNumberBits) - 1);
  u32 next = (lastReferenceNumber_ + 1) & mask;
  if (number_ == next) return true;
  if (number_ == lastReferenceNumber_) return Fail("its frame number is that of a reference");
  if (!stream_.allowsGaps) return Fail("a frame number is missing");
  const u32 wanted = number_;
  // With 4 bits, 14 the last reference and 1 wanted, this adds 15 and 0. number_ takes each value
  // in turn because SlideWindow judges age against it.
  for (; next != wanted; next = (next + 1) & mask) {
    number_ = next;
    if (!SlideWindow()) return false;
    Frame missing{.number = next};
    for (Field& field : missing.fields) field.use = kShortTerm;
    frames_.push_back(missing);
    lastReferenceNumber_ = next;
  }
  number_ = wanted;
  return true;
}

void H264Decoder::DecodeOrderCount(const H264CodedPicture& picture) {
  if (stream_.orderCountBits == 0) {
    orderCount = picture.isIdr ? 0 : orderCount + 1;
    return;
  }
  if (picture.isIdr) lastOrderHigh_ = lastOrderLow_ = 0;
  const i32 range = 1 << stream_.orderCountBits, low = i32(picture.orderCount) & (range - 1);
  i32 high = lastOrderHigh_;
  // With 4 bits, a fall from 14 to 2 is 12, at least half of 16, so the low bits have wrapped and
  // the count is 16 + 2 = 18. The next line goes the other way: after that 18, a low part of 14
  // gives 0 + 14.
  if (low < lastOrderLow_ && lastOrderLow_ - low >= range / 2) high += range;
  if (low > lastOrderLow_ && low - lastOrderLow_ > range / 2) high -= range;
  orderCount = high + low;
  if (!picture.isReference) return;
  lastOrderHigh_ = high;
  lastOrderLow_ = low;
}

// --- Lists

i32 H264Decoder::GetWrappedNumber(const Frame& frame) const {
  // A number above the current one is from before the wrap: with 4 bits and 1 current, 15 becomes
  // -1, so that older frames compare as smaller.
  return frame.number > number_ ? i32(frame.number) - (1 << stream_.frameNumberBits)
                                : i32(frame.number);
}

i32 H264Decoder::GetPictureNumber(const Reference& reference, Use use) const {
  const i32 number =
      use == kLongTerm ? i32(reference.frame->longTermIndex) : GetWrappedNumber(*reference.frame);
  // Of frame 5, the field of the current parity gets 11 and the other 10.
  return field_ == 0 ? number : 2 * number + (reference.field == field_);
}

void H264Decoder::MakeLists(const H264CodedPicture& picture) {
  std::vector<const Frame*> shortTerm, longTerm;
  for (const Frame& frame : frames_) {
    if (field_ == 0 ? frame.Has(kShortTerm, 0) : frame.HasAny(kShortTerm)) {
      if (picture.type == 'P' || frame.fields[0].exists || frame.fields[1].exists) {
        shortTerm.push_back(&frame);
      }
    }
    if (field_ == 0 ? frame.Has(kLongTerm, 0) : frame.HasAny(kLongTerm)) longTerm.push_back(&frame);
  }
  std::ranges::sort(longTerm, {}, &Frame::longTermIndex);

  for (u32 i = 0; i < (picture.type == 'B' ? 2 : 1); ++i) {
    if (picture.type == 'P') {
      std::ranges::sort(shortTerm, std::greater(), [&](auto* f) { return GetWrappedNumber(*f); });
    } else {
      // The nearest ones before it, then those behind it; the other way round in the second list.
      const i32 now = orderCount;
      std::ranges::sort(shortTerm, {}, [&](const Frame* frame) {
        const i32 count = frame->GetOrderCount();
        // A field may refer to the first field of its own frame, even one with the same count.
        const bool isBefore = field_ == 0 ? count < now : count <= now;
        // false sorts first. With now at 4 and counts 0, 2, 6 and 8, the first list is 2, 0, 6, 8
        // and the second 6, 8, 2, 0.
        return std::pair(isBefore == (i == 1), isBefore ? -count : count);
      });
    }
    for (const Use use : {kShortTerm, kLongTerm}) {
      const References found = Alternate(use == kShortTerm ? shortTerm : longTerm, use);
      references_[i].insert(references_[i].end(), found.begin(), found.end());
    }
  }
  // The lists come out alike when, for instance, every reference lies before the picture; the
  // second then begins with another one than the first.
  if (references_[1].size() > 1 && references_[0] == references_[1]) {
    std::swap(references_[1][0], references_[1][1]);
  }
}

// Fields come in turns, beginning with the current one's parity.
H264Decoder::References H264Decoder::Alternate(const std::vector<const Frame*>& frames,
                                               Use use) const {
  References result;
  if (field_ == 0) {
    for (const Frame* frame : frames) result.push_back({frame, 0});
    return result;
  }
  References byParity[2];
  for (const Frame* frame : frames) {
    for (const u32 field : {1, 2}) {
      if (frame->Has(use, field)) byParity[field != field_].push_back({frame, field});
    }
  }
  const size_t pairs = std::min(byParity[0].size(), byParity[1].size());
  for (size_t i = 0; i < pairs; ++i) {
    result.push_back(byParity[0][i]);
    result.push_back(byParity[1][i]);
  }
  // At most one of the two has something left. For a top field, frame A with both fields and then
  // B with its top alone give A top, A bottom, B top.
  for (const References& rest : byParity) {
    result.insert(result.end(), rest.begin() + i32(pairs), rest.end());
  }
  return result;
}

H264Decoder::Reference H264Decoder::Find(Use use, i32 number) const {
  for (const Frame& frame : frames_) {
    for (u32 field = field_ == 0 ? 0 : 1; field <= (field_ == 0 ? 0 : 2); ++field) {
      const Reference reference{&frame, field};
      if (frame.Has(use, field) && GetPictureNumber(reference, use) == number) return reference;
    }
  }
  return {};
}

bool H264Decoder::Reorder(const H264CodedPicture& picture, References* list,
                          const std::vector<H264CodedPicture::Command>& commands) {
  const i32 range = (field_ == 0 ? 1 : 2) << stream_.frameNumberBits;
  const i32 current = field_ == 0 ? i32(number_) : 2 * i32(number_) + 1;
  i32 number = current;
  size_t place = 0;
  for (const auto& [operation, value] : commands) {
    Reference reference;
    if (operation == 2) {
      reference = Find(kLongTerm, i32(value));
    } else {
      const i32 step = i32(value) + 1;
      // range is added before subtracting so that % never sees a negative number. With 4 bits, 2
      // current and a value of 3, 2 + 16 - 4 is 14, above 2 and so -2, just as GetWrappedNumber
      // has frame 14.
      number = (number + (operation == 0 ? range - step : step)) % range;
      reference = Find(kShortTerm, number > current ? number - range : number);
    }
    if (reference.frame == nullptr) {
      return Fail("its list names " + std::string(operation == 2 ? "a long-term" : "a short-term") +
                  " reference that is gone");
    }
    // With A B C and C named, the list becomes C A B C and then loses the later C. Entries ahead
    // of place stay, so a picture named twice stands twice.
    list->insert(list->begin() + i32(place++), reference);
    list->erase(std::remove(list->begin() + i32(place), list->end(), reference), list->end());
  }
  return true;
}

// --- What is kept

void H264Decoder::DropUnused() {
  std::erase_if(frames_, [](const Frame& f) { return f.Has(kUnused, 0); });
}

bool H264Decoder::SlideWindow() {
  if (frames_.size() < std::max(stream_.maxReferences, 1u)) return true;
  Frame* oldest = nullptr;
  for (Frame& frame : frames_) {
    if (!frame.HasAny(kShortTerm)) continue;
    if (oldest == nullptr || GetWrappedNumber(frame) < GetWrappedNumber(*oldest)) oldest = &frame;
  }
  if (oldest == nullptr) return Fail("there is no place beside the long-term references");
  for (Field& field : oldest->fields) field.use = kUnused;
  DropUnused();
  return true;
}

bool H264Decoder::Mark(const H264CodedPicture& picture, Use* use, u32* longTermIndex) {
  const i32 current = field_ == 0 ? i32(number_) : 2 * i32(number_) + 1;
  const auto drop = [&](Use kind, i32 number) {
    const Reference found = Find(kind, number);
    if (found.frame == nullptr) return Fail("it drops a reference that is gone");
    auto& frame = const_cast<Frame&>(*found.frame);
    for (u32 i = 0; i < 2; ++i) {
      if (found.field == 0 || found.field == i + 1) frame.fields[i].use = kUnused;
    }
    return true;
  };
  for (const auto& [operation, value] : picture.markings) {
    switch (operation) {
      case 1:
        // The value is one less than the distance. In the second field of frame 5, current is 11
        // and a value of 0 names 10, its own first field.
        if (!drop(kShortTerm, current - i32(value) - 1)) return false;
        break;
      case 2:
        if (!drop(kLongTerm, i32(value))) return false;
        break;
      case 4:
        longTermPlaces_ = value;
        for (Frame& frame : frames_) {
          for (Field& field : frame.fields) {
            // Places run from 0 to value - 1, so a value of 0 drops every long-term field.
            if (field.use == kLongTerm && frame.longTermIndex >= value) field.use = kUnused;
          }
        }
        break;
      case 6:
        // Decode has just set the places to 0 for an IDR picture, so without this even place 0
        // would be refused.
        if (picture.isIdr) longTermPlaces_ = 1;
        if (value >= longTermPlaces_) return Fail("there is no such place for it");
        for (Frame& frame : frames_) {
          const bool isOwn = isSecondField_ && &frame == &frames_.back();
          if (isOwn || frame.longTermIndex != value) continue;
          for (Field& field : frame.fields) {
            // longTermIndex is 0 also in frames that never were long-term, hence the look at each
            // field's use.
            if (field.use == kLongTerm) field.use = kUnused;
          }
        }
        *use = kLongTerm;
        *longTermIndex = value;
        break;
      default:
        return Fail("a marking is unknown");
    }
  }
  return true;
}

bool H264Decoder::Keep(const H264CodedPicture& picture) {
  lastReferenceNumber_ = number_;
  // The first field, if it is still there, is the newest frame.
  const bool joins = isSecondField_ && !frames_.empty() && frames_.back().number == number_ &&
                     !frames_.back().Has(kUnused, 3 - field_);
  Use use = kShortTerm;
  u32 longTermIndex = 0;
  if (!picture.markings.empty()) {
    if (!Mark(picture, &use, &longTermIndex)) return false;
  } else if (!picture.isIdr && !joins && !SlideWindow()) {
    return false;
  }
  // Mark erases nothing and SlideWindow runs only without joins, so the back is still the first
  // field's frame if the picture joins it.
  if (!joins) frames_.push_back({.number = number_});
  Frame& frame = frames_.back();
  if (use == kLongTerm) frame.longTermIndex = longTermIndex;
  for (u32 i = 0; i < 2; ++i) {
    if (field_ == 0 || field_ == i + 1) frame.fields[i] = {use, true, picture.tag, orderCount};
  }
  DropUnused();
  // Markings replace the sliding window, so ones that free no place show here: with a maximum of 2
  // and two frames kept, a third is refused.
  if (frames_.size() > std::max(stream_.maxReferences, 1u)) {
    return Fail("there are more references than the stream may have");
  }
  return true;
}

}  // namespace roz
