#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace roz {

// A coded picture as its slice header describes it, with the numbers that the standard gives the
// commands.
struct H264CodedPicture {
  struct Command {
    u32 operation = 0;
    u32 value = 0;
  };

  u32 tag = 0;      // how the test knows it again
  char type = 'P';  // 'I', 'P' or 'B'
  u32 field = 0;    // 0 frame, 1 top, 2 bottom
  bool isIdr = false, isReference = true;
  u32 temporalLayer = 0;
  u32 frameNumber = 0, orderCount = 0;  // only the low bits count, as many as the header has

  // 0 so many pictures back (less 1), 1 ahead, 2 to a long-term one: in the order of the header.
  std::vector<Command> reorderings[2];

  // What becomes of the references: 1 drops the short-term one so far back (less 1), 2 drops a
  // long-term one, 4 sets how many long-term places there are, 6 keeps the picture in one. An IDR
  // picture that is to be a long-term reference has 6 with place 0.
  std::vector<Command> markings;
};

// The reference pictures that an H.264 decoder has, by the standard's rules alone: numbers, order,
// lists, sliding window and marking. It decodes no pixels, but tells which pictures each one refers
// to, and what in its header can't be.
class H264Decoder {
 public:
  struct Stream {
    u32 maxReferences = 1;
    u32 frameNumberBits = 16;
    u32 orderCountBits = 0;   // 0: pictures are shown as they come
    u32 highestLayer = 7;     // pictures above it don't reach this decoder
    bool allowsGaps = false;  // among the frame numbers
  };

  explicit H264Decoder(const Stream& stream) : stream_(stream) {}

  // False: it is broken, and `problem` says why.
  bool Decode(const H264CodedPicture& picture);

  std::vector<u32> lists[2];  // the tags of what the last picture may refer to, in order
  i32 orderCount = 0;         // of the last picture, since the last IDR picture
  std::string problem;

 private:
  enum Use : u8 { kUnused, kShortTerm, kLongTerm };
  struct Field {
    Use use = kUnused;
    bool exists = false;
    u32 tag = 0;
    i32 orderCount = 0;
  };
  struct Frame {
    u32 number = 0, longTermIndex = 0;
    Field fields[2];

    bool Has(Use use, u32 field) const;  // field 0: the whole frame
    bool HasAny(Use use) const { return Has(use, 1) || Has(use, 2); }
    i32 GetOrderCount() const;
  };
  struct Reference {
    const Frame* frame = nullptr;
    u32 field = 0;
    bool operator==(const Reference&) const = default;
  };
  using References = std::vector<Reference>;

  bool Fail(const std::string& what);
  bool FillGap(const H264CodedPicture& picture);
  void DecodeOrderCount(const H264CodedPicture& picture);

  i32 GetWrappedNumber(const Frame& frame) const;
  i32 GetPictureNumber(const Reference& reference, Use use) const;
  void MakeLists(const H264CodedPicture& picture);
  References Alternate(const std::vector<const Frame*>& frames, Use use) const;
  bool Reorder(const H264CodedPicture& picture, References* list,
               const std::vector<H264CodedPicture::Command>& commands);
  Reference Find(Use use, i32 number) const;

  bool SlideWindow();
  bool Mark(const H264CodedPicture& picture, Use* use, u32* longTermIndex);
  bool Keep(const H264CodedPicture& picture);
  void DropUnused();

  const Stream stream_;
  std::vector<Frame> frames_;
  References references_[2];
  u32 longTermPlaces_ = 0;

  u32 number_ = 0, field_ = 0;  // of the current picture
  bool isSecondField_ = false;
  H264CodedPicture last_;
  bool hasLast_ = false;
  u32 lastReferenceNumber_ = 0;
  i32 lastOrderHigh_ = 0, lastOrderLow_ = 0;  // of the last reference
};

}  // namespace roz
