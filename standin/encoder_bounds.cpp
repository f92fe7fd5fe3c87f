/*
 * Reads the packages of words that an encoder gets and complains when a picture's surface is too
 * small for its session. Check cuts the words into packages; the first package selects the form,
 * which tells where the later ones keep sizes and addresses. CheckPicture then compares the bytes
 * that a picture needs with the room that the memory reports. Session sizes outlast a call, so a
 * size may come in one call and the pictures in another. The form doesn't: packages ahead of a
 * first one in the same call end the check.
 */
#include "standin/encoder_bounds.h"

#include <algorithm>
#include <string>

#include "core/device/engine_kind.h"
#include "standin/complaints.h"

namespace roz {

// Where a package names a picture, in words behind its size and id; 0xFF: nowhere. The chroma has
// an address, or an offset from the luma.
struct EncoderBounds::Picture {
  const char* name;
  u32 id;
  // These are indices of payload words. A zero in the word at isUsed means that the package has no
  // such picture, and it isn't checked.
  u8 isUsed, luma, chroma, chromaOffset, pitch;
  u8 width = 0xFF;  // with the height behind it, where it isn't the session's
};

struct EncoderBounds::Form {
  // Version 0 marks a form that is found by its engine; the others are found by version alone.
  u32 engine, version;
  bool hasHighFirst;
  u8 session;  // the word that names it in the first package, or the low half of an address there
  u32 sizeId;
  u8 width, padding;  // each with the height behind it
  Picture pictures[4];
};

namespace {

constexpr u8 kNo = 0xFF;
constexpr u32 kFirstPackage = 1;

}  // namespace

const EncoderBounds::Form EncoderBounds::kForms[] = {
    {kEngineXep0,
     0x10003,
     false,
     2,
     3,
     0,
     2,
     {{"input", 0x0C, kNo, 2, 4, kNo, 6}, {"target", 0x10000003, 0, 1, kNo, 3, 4}}},
    {kEngineXep0,
     0x1000C,
     false,
     1,
     3,
     1,
     3,
     {{"input", 0x0B, kNo, 2, 4, kNo, 6},
      {"target", 0x10000003, 0, 1, kNo, 3, 4},
      {"second input", 0x10000009, 0, 1, kNo, 3, 4}}},
    {kEngineXep0,
     0x1000D,
     false,
     1,
     3,
     1,
     3,
     {{"input", 0x0F, kNo, 2, 4, kNo, 6},
      {"target", 0x10000003, 0, 1, kNo, 3, 4},
      {"second input", 0x1000000A, 0, 1, 3, kNo, 5}}},
    {kEngineXep0,
     0x1000E,
     false,
     1,
     3,
     1,
     3,
     {{"input", 0x0F, kNo, 2, 4, kNo, 6},
      {"target", 0x10000003, 0, 1, kNo, 3, 4},
      {"second input", 0x1000000A, 0, 1, kNo, 3, 4}}},
    {kEngineHevcEncode0,
     0,
     true,
     1,
     3,
     1,
     3,
     {{"input", 13, kNo, 1, 3, kNo, 7}, {"target", 17, 0, 1, kNo, 3, 4}}},
    {kEngineKex,
     0,
     true,
     0,
     0x1000001,
     4,
     kNo,
     {{"input", 0x3000001, kNo, 7, 9, kNo, 12}, {"target", 0x5000006, kNo, 0, kNo, 2, 3}}},
    {kEngineEncodeCommand,
     0,
     true,
     2,
     3,
     0,
     2,
     {{"input", 4, kNo, 0, 2, kNo, 4},
      {"reference", 5, kNo, 4, kNo, 1, 2},
      {"work", 6, kNo, 4, kNo, 1, 2},
      {"output", 7, kNo, 0, kNo, 2, 5, 3}}}};

// The first package names the version, but for those engines that have only one.
const EncoderBounds::Form* EncoderBounds::FindForm(u32 engineKind, std::span<const u32> first) {
  // The version is the first word, or the second where the first is 0: both {0x10003, 5} and {0,
  // 0x10003} give 0x10003.
  const u32 version = first.size() < 2 ? 0 : first[0] != 0 ? first[0] : first[1];
  const auto* const known = std::ranges::find_if(
      kForms, [&](const Form& form) { return form.version != 0 && form.version == version; });
  if (known != std::end(kForms)) return known;
  const auto* const only = std::ranges::find_if(
      kForms, [&](const Form& form) { return form.version == 0 && form.engine == engineKind; });
  return only != std::end(kForms) ? only : nullptr;
}

void EncoderBounds::Check(u32 engineKind, std::span<const u32> words) {
  // The lock is held to the end because size points into sessions_, which calls for other engines
  // change too.
  const std::lock_guard lock(mutex_);
  const Form* form = nullptr;
  Size* size = nullptr;
  while (words.size() >= 2) {
    // The size is in bytes and counts its own word and the id: 32 bytes are 8 words, 6 of them
    // payload.
    const u32 count = words[0] / sizeof(u32), id = words[1];
    // A count of 0 would keep the loop in place, and 1 would make count - 2 wrap around.
    if (count < 2 || count > words.size()) return;
    const std::span<const u32> payload = words.subspan(2, count - 2);
    words = words.subspan(count);
    if (id == kFirstPackage) {
      form = FindForm(engineKind, payload);
      if (form == nullptr || payload.size() < form->session + 2u) return;
      const u64 address = form->hasHighFirst
                              ? u64(payload[form->session]) << 32 | payload[form->session + 1]
                              : u64(payload[form->session + 1]) << 32 | payload[form->session];
      // Where the address has a known start, that start names the session, so different addresses
      // with one start share a size. Otherwise the word itself is the key.
      const u64 start = memory_.GetStart(address);
      size = &sessions_[{engineKind, start != 0 ? start : payload[form->session]}];
    } else if (form == nullptr) {
      return;
    } else if (id == form->sizeId && payload.size() >= 6) {
      *size = {payload[form->width], payload[form->width + 1]};
      // Six words are enough for every form, as the furthest one read is word 5, a height. Padding
      // is taken off: 1920 x 1088 with a padding of 0 and 8 leaves 1920 x 1080.
      if (form->padding == kNo) continue;
      size->width -= payload[form->padding];
      size->height -= payload[form->padding + 1];
    } else if (size->width != 0) {
      const auto picture = std::ranges::find(form->pictures, id, &Picture::id);
      if (picture != std::end(form->pictures)) CheckPicture(*form, *picture, payload, *size);
    }
  }
}

void EncoderBounds::CheckPicture(const Form& form, const Picture& picture,
                                 std::span<const u32> payload, Size size) {
  // Addresses take two words, so the one behind the index must exist as well. A package that is
  // too short is passed over without a complaint.
  for (const u8 word : {picture.isUsed, picture.luma, picture.chroma, picture.chromaOffset}) {
    if (word != kNo && word + 2u > payload.size()) return;
  }
  if (picture.pitch >= payload.size()) return;
  // Size is a copy, so a picture with its own width and height leaves the session's alone.
  if (picture.width != kNo) size = {payload[picture.width], payload[picture.width + 1]};
  if (picture.isUsed != kNo && payload[picture.isUsed] == 0) return;
  // The flag serves as 0 or 1: with the high half first, the high word is at word + 0 and the low
  // one at word + 1; otherwise they swap.
  const auto getAddress = [&](u32 word) {
    return u64(payload[word + !form.hasHighFirst]) << 32 | payload[word + form.hasHighFirst];
  };
  const auto check = [&](const char* plane, u64 address, u64 offset, u32 rows) {
    // The last row needs its width but not the rest of its pitch: 1073 rows with a pitch of 2048
    // and a width of 1920 take 1072 * 2048 + 1920 = 2197376 bytes.
    const u64 bytes = u64(rows - 1) * payload[picture.pitch] + size.width;
    const u64 room = memory_.GetPlaneRoom(address + offset);
    if (bytes <= room) return;
    Complain("the encoder's " + std::string(picture.name) + " needs " + std::to_string(bytes) +
             " bytes of " + plane + " for " + std::to_string(size.width) + " x " +
             std::to_string(size.height) + ", where its surface has " + std::to_string(room));
  };
  // Sessions count whole blocks, and pictures of 1080 rows are usual in those of 1088.
  constexpr u32 kBlock = 16;
  const u64 luma = getAddress(picture.luma);
  // Up to 15 rows are forgiven, but one row remains: a height of 1088 asks for 1073 rows, and 16
  // or less for 1. Chroma has half as many, rounded up, here 537.
  const u32 rows = size.height - std::min(size.height - 1, kBlock - 1);
  const u32 chromaRows = (rows + 1) / 2;
  check("luma", luma, 0, rows);
  if (picture.chroma == kNo) {
    check("chroma", luma, payload[picture.chromaOffset], chromaRows);
  } else if (getAddress(picture.chroma) != 0) {
    // A chroma address of 0 counts as no plane, so only the luma is compared.
    check("chroma", getAddress(picture.chroma), 0, chromaRows);
  }
}

}  // namespace roz
