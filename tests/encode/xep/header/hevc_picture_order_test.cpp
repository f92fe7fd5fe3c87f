/*
 * Feeds pictures to HevcPictureOrder and plays the decoder's part, to check that what each plan
 * refers to is still there. Stream::Add asks for a plan, has WriteHevcSliceHeader turn it into
 * bits, and reads the type, layer, order count and named references back from those bits. It then
 * works out the full count, empties the slots whose pictures the header does not name, and
 * compares the plan with what is left. The steps must keep this order, as each builds on members
 * that the one before it has set. Tests compare the returned texts with expected patterns, or rely
 * on the checks inside Add.
 */
#include "encode/xep/header/hevc_picture_order.h"
#include "platform/rounding.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <random>
#include <string>
#include <vector>

namespace roz {
namespace {

// Indexed by the number of the HevcNalKind, so the order must match that enumeration. Small
// letters mark pictures that no other refers to, such as tsa1.
constexpr const char* kNalNames[] = {"IDR", "CRA", "tsa", "TSA", "trail", "TRAIL"};

using Request = HevcPictureControlBlock;

// Encodes pictures, and checks for each that a decoder still has what it refers to.
class Stream {
 public:
  explicit Stream(const HevcSequenceBlock& sequence, u32 layersInUse = 4)
      : Stream(sequence, layersInUse, GetHevcReferenceStructure(sequence.temporalLayerCount)) {}
  // Only a reference to the structure is kept, so it must outlive the Stream.
  Stream(const HevcSequenceBlock& sequence, u32 layersInUse,
         const HevcReferenceStructure& structure)
      : structure_(structure), hasLongTerm_(sequence.longTermRefCount != 0) {
    EXPECT_EQ(order.Initialize(sequence, layersInUse, structure_), kResultOk);
  }

  // "IDR0" or "TSA5<4": the kind, the order count, and that of the reference.
  std::string Add(const Request& request = {}) {
    plan = {};
    // A refusal returns before the decoder's members change, so the next picture finds them as
    // they were. The text carries the number of the Result.
    if (const Result result = order.Add(request, plan); result != kResultOk) {
      return "refused" + std::to_string(result);
    }
    const HevcSliceParameters& slice = plan.slice;
    ReadHeader();
    DecodePoc();

    // Decoders apply the reference set before they decode the picture. So the reference must
    // survive the dropping, and the slot that the picture goes into must be empty after it.
    DropPictures();
    std::string text = kNalNames[u32(slice.nalKind)] + std::to_string(poc_);
    if (plan.referenceSlot >= 0) {
      const i64 reference = decoded_[plan.referenceSlot];
      EXPECT_GE(reference, 0) << text << " refers to a picture that is gone";
      // A receiver may leave out the higher layers, so a picture of layer 1 may refer to layers 0
      // and 1 but not to 2.
      EXPECT_LE(layers_[plan.referenceSlot], slice.temporalId) << text << " needs a higher layer";
      text += "<" + std::to_string(reference);
    }
    EXPECT_EQ(plan.referenceSlot >= 0, slice.codingType != 0);
    EXPECT_EQ(decoded_[plan.slot], -1) << text << " overwrites a picture that is still needed";
    decoded_[plan.slot] = poc_;
    layers_[plan.slot] = slice.temporalId;
    return text;
  }

  std::string Run(u32 count, const Request& request = {}) {
    std::string text;
    while (count-- > 0) text += Add(request) + " ";
    return text;
  }

  HevcPictureOrder order;
  HevcPicturePlan plan;

 private:
  i64 Mask() const { return (1 << structure_.pocLsbBits) - 1; }

  // What a decoder learns of the picture: all below comes from the bits of its slice header.
  void ReadHeader() {
    HevcSliceHeaderTemplate header;
    ASSERT_EQ(WriteHevcSliceHeader(plan.slice, header), kResultOk);
    // The third run of bits begins with the slice's type. Each run begins a word.
    u32 position = 0, runCount = 0;
    // Runs are padded to whole words. With runs of 16 and 2 bits before it, the third one begins
    // at bit 64, in the third word.
    for (const auto& instruction : header.instructions) {
      if (instruction.bitCount == 0) continue;
      if (++runCount == 3) break;
      position += RoundUp(instruction.bitCount, 32);
    }
    const auto read = [&](u32 count) {
      u32 value = 0;
      for (; count > 0; --count, ++position) {
        value = value << 1 | (header.bits[position / 32] >> (31 - position % 32) & 1);
      }
      return value;
    };
    // Exp-Golomb: after n zeros and a one, n more bits are added to 2^n - 1. So 011 is 1 + 1 = 2,
    // the type of an intra slice.
    const auto readUe = [&] {
      u32 zeros = 0;
      while (zeros < 32 && read(1) == 0) ++zeros;
      return (1u << zeros) - 1 + read(zeros);
    };

    constexpr u32 kIdr = 20;
    // By default no reference set and no long-term picture is named. The header of an IDR picture
    // has neither, nor an order count, so it stays at these defaults and DropPictures empties
    // every slot.
    slice_ = {};
    isIdr_ = (header.bits[0] >> 25) == kIdr;
    slice_.temporalId = (header.bits[0] >> 16 & 7) - 1;
    slice_.codingType = readUe() == 2 ? 0 : 1;
    if (isIdr_) return;
    const u32 setCount = u32(structure_.sets.size());
    slice_.pocLsb = read(structure_.pocLsbBits);
    if (read(1) != 0) {
      // The index has just the bits that the number of sets needs: 3 for 8 sets, and none for a
      // single set, where reading 0 bits gives 0.
      slice_.set = i32(read(std::bit_width(setCount - 1)));
    } else {
      EXPECT_EQ(read(3), 3u) << "it has a set of its own, which is empty";
    }
    if (!hasLongTerm_) return;
    slice_.longTermCount = readUe();
    for (auto& entry : std::span(slice_.longTerm, slice_.longTermCount)) {
      entry.pocLsb = read(structure_.pocLsbBits);
      entry.isUsed = read(1);
      entry.hasMsbCycle = read(1);
      if (entry.hasMsbCycle) entry.msbCycle = readUe();
    }
  }

  // The one with these low bits that is nearest to the last picture of the lowest layer.
  void DecodePoc() {
    // With 5 bits, a last count of 31 and low bits of 2: the first guess is 0 + 2, and as 31 - 2 =
    // 29 is at least 16, adding 32 gives 34. Exactly half the range counts as ahead, hence >=
    // below but > in the line after it.
    const i64 range = Mask() + 1, low = slice_.pocLsb, lastLow = lastPoc_ & Mask();
    poc_ = (lastPoc_ & ~Mask()) + low;
    if (low < lastLow && lastLow - low >= range / 2) poc_ += range;
    if (low > lastLow && low - lastLow > range / 2) poc_ -= range;
    if (isIdr_) poc_ = 0;
    // Pictures of higher layers do not move this anchor, as a decoder that skips them must arrive
    // at the same counts.
    if (slice_.temporalId == 0) lastPoc_ = poc_;
  }

  // Keeps only what the slice header names, as decoders do.
  void DropPictures() {
    std::vector<i64> named;
    i64 poc = poc_;
    if (slice_.set >= 0) {
      const HevcReferenceSet& set = structure_.sets[slice_.set];
      // Each distance is a step from the entry before. For picture 3, steps of 1 and 2 name the
      // pictures 2 and 0.
      for (u32 i = 0; i < set.count; ++i) {
        named.push_back(poc -= set.entries[i].distance);
        // A picture that is only kept for later ones may be absent; one that is used may not.
        const bool isThere = std::ranges::find(decoded_, poc) != std::end(decoded_);
        EXPECT_TRUE(isThere || !set.entries[i].isUsed) << poc_ << " names " << poc;
      }
    }
    // Cycles add up from entry to entry, starting at the picture's own. With 4 bits, picture 18
    // starts at 16; a cycle of 1 leads to 0, and low bits of 15 make it picture 15.
    i64 cycle = poc_ & ~Mask();
    for (u32 i = 0; i < slice_.longTermCount; ++i) {
      cycle -= i64(slice_.longTerm[i].msbCycle) * (Mask() + 1);
      named.push_back(cycle | slice_.longTerm[i].pocLsb);
    }
    for (i64& picture : decoded_) {
      if (std::ranges::find(named, picture) == named.end()) picture = -1;
    }
  }

  const HevcReferenceStructure& structure_;
  const bool hasLongTerm_;
  HevcSliceParameters slice_;  // as its header says
  bool isIdr_ = false;
  i64 poc_ = 0, lastPoc_ = 0;
  u32 layers_[HevcPictureOrder::kMaxSlots] = {};
  // The order count of the picture in each slot, or -1 for none. A slot without its -1 here would
  // start as 0, the count of an IDR picture.
  i64 decoded_[HevcPictureOrder::kMaxSlots] = {-1, -1, -1, -1, -1, -1, -1, -1,
                                               -1, -1, -1, -1, -1, -1, -1, -1};
};

HevcSequenceBlock Layers(u32 count) {
  HevcSequenceBlock sequence;
  sequence.temporalLayerCount = count;
  sequence.irapsPerIdr = 1;
  sequence.codedWidth = 640;
  return sequence;
}

TEST(HevcPictureOrder, FollowsThePatternOfTheLayers) {
  EXPECT_EQ(Stream(Layers(1)).Run(4), "IDR0 TRAIL1<0 TRAIL2<1 TRAIL3<2 ");
  EXPECT_EQ(Stream(Layers(2)).Run(5), "IDR0 tsa1<0 TRAIL2<0 tsa3<2 TRAIL4<2 ");
  EXPECT_EQ(Stream(Layers(3)).Run(6), "IDR0 tsa1<0 TSA2<0 tsa3<2 TRAIL4<0 tsa5<4 ");
  EXPECT_EQ(Stream(Layers(4)).Run(11),
            "IDR0 tsa1<0 TSA2<0 tsa3<2 TSA4<0 tsa5<4 TSA6<4 tsa7<6 TRAIL8<0 tsa9<8 TSA10<8 ");
  // With two of the four layers in use, the pictures of the other two are left out and the count
  // goes up by 4.
  EXPECT_EQ(Stream(Layers(4), 2).Run(5), "IDR0 tsa4<0 TRAIL8<0 tsa12<8 TRAIL16<8 ");
}

// A request waits for the next picture of the lowest layer. Made after picture 1, it leaves 2 and
// 3 as they were, and the count goes up by 4 from picture 4 on. The 9 is limited to the three
// layers there are.
TEST(HevcPictureOrder, ChangesLayersAtThePicturesOfTheLowest) {
  Stream stream(Layers(3), 3);
  stream.Run(2);
  stream.order.RequestLayers(1);
  EXPECT_EQ(stream.Run(4), "TSA2<0 tsa3<2 TRAIL4<0 TRAIL8<4 ");
  stream.order.RequestLayers(9);
  EXPECT_EQ(stream.Run(3), "TRAIL12<8 tsa13<12 TSA14<12 ");
}

TEST(HevcPictureOrder, RestartsTheStream) {
  struct Case {
    const char* name;
    std::function<void(HevcSequenceBlock&)> change;
    // One for each picture. A 1 asks for an IDR picture, which waits for the lowest layer: asked
    // for at picture 1, it comes one later. A 2 makes the picture itself intra, and the count goes
    // on.
    std::vector<u32> typeRequests;
    const char* expected;
  };
  for (const Case& c :
       {Case{"Period",
             [](auto& s) { s.idrPeriod = 3; },
             {0, 0, 0, 0, 0},
             "IDR0 tsa1<0 TRAIL2<0 IDR0 tsa1<0 "},
        Case{"EveryOtherIsCra",
             [](auto& s) { s.idrPeriod = 2, s.irapsPerIdr = 2; },
             {0, 0, 0, 0, 0, 0},
             "IDR0 tsa1<0 CRA2 tsa3<2 IDR0 tsa1<0 "},
        Case{"Time",
             [](auto& s) { s.idrTimeBased = 1, s.idrPeriodTime = 20; },
             {0, 0, 0, 0},
             "IDR0 tsa1<0 IDR0 tsa1<0 "},
        Case{"Request", [](auto&) {}, {0, 1, 0, 0, 1, 0}, "IDR0 tsa1<0 IDR0 tsa1<0 IDR0 tsa1<0 "},
        Case{"Intra", [](auto&) {}, {0, 2, 2, 0}, "IDR0 tsa1 TRAIL2 tsa3<2 "},
        // Refreshed part by part, the stream needs no other IDR picture.
        Case{"Refresh",
             [](auto& s) { s.idrPeriod = 2, s.intraRefreshMode = 1, s.intraRefreshPeriod = 2; },
             {0, 0, 0, 0},
             "IDR0 tsa1<0 TRAIL2<0 tsa3<2 "}}) {
    HevcSequenceBlock sequence = Layers(2);
    c.change(sequence);
    Stream stream(sequence);
    std::string text;
    u32 time = 0;
    for (const u32 type : c.typeRequests) {
      text += stream.Add({.timestamp = time += 10, .typeRequest = type}) + " ";
    }
    EXPECT_EQ(text, c.expected) << c.name;
  }
}

// The period ends in the middle of the pattern; what follows must have something to refer to.
TEST(HevcPictureOrder, RestartsAnywhereInThePattern) {
  // A period of 4 cuts the pattern of 8 in half. Without IDR pictures the count moves on to the
  // next multiple of 8, so CRA16 and not CRA12 follows picture 11.
  HevcSequenceBlock sequence = Layers(4);
  sequence.idrPeriod = 4;
  EXPECT_EQ(Stream(sequence).Run(6), "IDR0 tsa1<0 TSA2<0 tsa3<2 IDR0 tsa1<0 ");
  sequence.irapsPerIdr = 0;
  EXPECT_EQ(Stream(sequence).Run(6), "CRA8 tsa9<8 TSA10<8 tsa11<10 CRA16 tsa17<16 ");
}

std::vector<u32> GetSlots(Stream& stream, u32 pictureCount) {
  std::vector<u32> slots;
  while (pictureCount-- > 0) {
    stream.Add();
    slots.push_back(stream.plan.slot);
  }
  return slots;
}

// The older encoder takes what was freed last; else what a picture frees is for those after it.
TEST(HevcPictureOrder, TakesSlotsInTheFirmwaresOrder) {
  Stream older(Layers(4), 4, GetLegacyHevcReferenceStructure(4));
  EXPECT_EQ(GetSlots(older, 10), (std::vector<u32>{2, 1, 1, 0, 0, 1, 1, 0, 0, 2}));

  Stream stream(Layers(3));
  EXPECT_EQ(GetSlots(stream, 6), (std::vector<u32>{0, 1, 1, 2, 2, 0}));
  stream.Add({.typeRequest = 1});
  stream.Run(1);
  stream.Add();  // the IDR picture
  EXPECT_EQ(stream.plan.slice.nalKind, HevcNalKind::Idr);
  EXPECT_EQ(stream.plan.slot, 1u);
}

// The older encoder has one slot less for four layers, and goes on counting at CRA pictures.
TEST(HevcPictureOrder, OfTheOlderEncoder) {
  HevcSequenceBlock sequence = Layers(4);
  const HevcReferenceStructure& structure = GetLegacyHevcReferenceStructure(4);
  Stream stream(sequence, 4, structure);
  EXPECT_EQ(stream.Run(11),
            "IDR0 tsa1<0 TSA2<0 tsa3<2 TSA4<0 tsa5<4 TSA6<4 tsa7<6 TRAIL8<0 tsa9<8 TSA10<8 ");
  EXPECT_EQ(stream.order.GetSlotCount(), 3u);
  EXPECT_EQ(Stream(sequence, 1, structure).Run(3), "IDR0 TRAIL8<0 TRAIL16<8 ");

  sequence.idrPeriod = 3;
  sequence.irapsPerIdr = ~0u;
  EXPECT_EQ(Stream(sequence, 4, structure).Run(8),
            "IDR0 tsa1<0 TSA2<0 CRA3 tsa4<3 TSA5<3 CRA6 tsa7<6 ");
}

TEST(HevcPictureOrder, KeepsLongTermPictures) {
  HevcSequenceBlock sequence = Layers(1);
  sequence.longTermRefCount = 2;
  Stream stream(sequence);
  EXPECT_EQ(stream.Run(2), "IDR0 TRAIL1<0 ");

  EXPECT_EQ(stream.Add({.markLongTerm = true, .longTermIndex = 1}), "TRAIL2<1");
  EXPECT_EQ(stream.plan.longTermIndex, 1);
  EXPECT_EQ(stream.Run(2), "TRAIL3<2 TRAIL4<3 ");
  EXPECT_EQ(stream.Add({.markLongTerm = true, .longTermIndex = 0}), "TRAIL5<4");
  stream.Run(30);

  // Only what the application names stays.
  EXPECT_EQ(stream.Add({.longTermMask = 0b10, .useLongTerm = true}), "TRAIL36<2");
  // Bit 1 of the mask names index 1, which holds picture 2. Picture 5, at index 0, is given up
  // along with the short-term references.
  EXPECT_EQ(stream.plan.usedLongTermIndex, 1);
  EXPECT_EQ(stream.plan.slice.longTermCount, 1u);
  EXPECT_EQ(stream.plan.slice.set, -1);
  EXPECT_EQ(stream.Run(1), "TRAIL37<36 ");
  EXPECT_EQ(stream.Add({.useLongTerm = true}), "TRAIL38") << "nothing is left to refer to";
}

TEST(HevcPictureOrder, MayKeepLongTermPicturesThatAreNotUsed) {
  HevcSequenceBlock sequence = Layers(2);
  sequence.longTermRefCount = 2;
  // In this mode pictures outside the mask stay, so picture 6 names both but refers to picture 0.
  // Otherwise picture 2 would be gone when picture 8 needs it.
  sequence.longTermRefMode = 1;
  Stream stream(sequence);
  stream.Add({.markLongTerm = true, .longTermIndex = 0});
  stream.Add();
  stream.Add({.markLongTerm = true, .longTermIndex = 1});
  stream.Run(3);
  EXPECT_EQ(stream.Add({.longTermMask = 0b01, .useLongTerm = true}), "TRAIL6<0");
  EXPECT_EQ(stream.plan.slice.longTermCount, 2u);
  EXPECT_EQ(stream.Run(1), "tsa7<6 ");
  EXPECT_EQ(stream.Add({.longTermMask = 0b11, .useLongTerm = true}), "TRAIL8<2");
}

// Wherever in the pattern long-term pictures take over, the next pictures find their references.
TEST(HevcPictureOrder, GoesOnAfterLongTermReferences) {
  for (u32 layers = 1; layers <= 4; ++layers) {
    HevcSequenceBlock sequence = Layers(layers);
    sequence.longTermRefCount = 1;
    // The picture that takes over has the order count 1 to 9, which covers each place in the
    // longest pattern, of 8 pictures. Add checks the 12 that follow.
    for (u32 count = 0; count < 9; ++count) {
      Stream stream(sequence);
      stream.Add({.markLongTerm = true});
      stream.Run(count);
      stream.Add({.longTermMask = 1, .useLongTerm = true});
      EXPECT_EQ(stream.plan.usedLongTermIndex, 0);
      stream.Run(12);
    }
  }
}

// After a loss: "refer to the long-term picture, and be the new one".
TEST(HevcPictureOrder, APictureMayReplaceTheLongTermPictureThatItNeeds) {
  HevcSequenceBlock sequence = Layers(1);
  sequence.longTermRefCount = 1;
  Stream stream(sequence);
  stream.Add({.markLongTerm = true});
  stream.Run(2);
  // Picture 3 must still name picture 0 in its header, or a decoder would drop it before decoding.
  // Picture 3 then takes over index 0 for those after it.
  EXPECT_EQ(stream.Add({.markLongTerm = true, .longTermMask = 1, .useLongTerm = true}), "TRAIL3<0");
  EXPECT_EQ(stream.plan.slice.longTermCount, 1u);
  EXPECT_EQ(stream.Run(1), "TRAIL4<3 ");
}

// Parameter sets that are due in a higher layer come with the next picture of the lowest.
TEST(HevcPictureOrder, HeadersBelongToTheLowestLayer) {
  Stream stream(Layers(3));
  std::string headers;
  for (const u32 picture : {0, 1, 2, 3, 4, 5}) {
    stream.Add({.forceHeaders = picture == 1});
    headers += stream.plan.bringsHeaders ? "H" : "-";
  }
  EXPECT_EQ(headers, "H---H-");
}

TEST(HevcPictureOrder, DecodersHaveWhateverPicturesReferTo) {
  std::mt19937 random(15);
  const auto below = [&](u32 limit) { return u32(random() % limit); };
  const auto isRare = [&] { return below(8) == 0; };
  for (u32 i = 0; i < 3000 && !testing::Test::HasFailure(); ++i) {
    HevcSequenceBlock sequence = Layers(1 + below(4));
    sequence.longTermRefCount = below(4);
    sequence.longTermRefMode = below(2);
    sequence.idrPeriod = below(2) * below(12);
    sequence.irapsPerIdr = std::array{0u, 1u, 2u, ~0u}[below(4)];
    sequence.intraRefreshMode = below(3);
    sequence.intraRefreshPeriod = 1 + below(6);
    const bool isOlder = below(2) == 0;
    const u32 layers = sequence.temporalLayerCount;
    SCOPED_TRACE(testing::Message()
                 << "stream " << i << ", layers " << layers << ", older " << isOlder);
    Stream stream(
        sequence, 1 + below(4),
        isOlder ? GetLegacyHevcReferenceStructure(layers) : GetHevcReferenceStructure(layers));
    for (u32 picture = 0; picture < 30; ++picture) {
      if (isRare()) stream.order.RequestLayers(1 + below(4));
      // The checks are in Add, so its text is not looked at. Some requests are refused, such as an
      // index beyond longTermRefCount, and later pictures must still find their references.
      stream.Add({.typeRequest = isRare() ? below(5) : 0,
                  .markLongTerm = isRare(),
                  .longTermIndex = below(4),
                  .longTermMask = below(16),
                  .useLongTerm = isRare()});
    }
  }
}

TEST(HevcPictureOrder, RefusesWhatItHasNoRoomFor) {
  HevcSequenceBlock sequence = Layers(4);
  HevcPictureOrder order;
  sequence.longTermRefCount = 12;
  EXPECT_EQ(order.Initialize(sequence, 1, GetHevcReferenceStructure(4)), kResultOk);
  EXPECT_EQ(order.GetSlotCount(), 16u);
  // Four layers need 4 slots, so 12 + 4 = 16 just fits. ~0u is there because a sum in 32 bits
  // would wrap to 3 and seem to fit.
  for (const u32 count : {13u, 16u, ~0u}) {
    sequence.longTermRefCount = count;
    EXPECT_EQ(order.Initialize(sequence, 1, GetHevcReferenceStructure(4)), kResultInvalid);
  }

  sequence.longTermRefCount = 1;
  Stream stream(sequence);
  // With a longTermRefCount of 1 the only index is 0.
  EXPECT_EQ(stream.Add({.markLongTerm = true, .longTermIndex = 1}), "refused7");
  EXPECT_EQ(stream.Add({.typeRequest = 4, .markLongTerm = true}), "refused0");
}

}  // namespace
}  // namespace roz
