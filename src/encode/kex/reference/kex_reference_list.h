#pragma once

#include "core/forward.h"
#include "encode/kex/reference/kex_encode_task_params.h"
#include "encode/kex/reference/kex_picture_type_counter.h"
#include "encode/kex/session/kex_session_config.h"

namespace roz {

struct KexReferenceListParams {
  u32 width = 0, height = 0;
  u32 lumaPitch = 0;  // of the work surface
  u32 idrPicId = 0;   // of the first IDR picture
  u32 referenceCount = 0;

  // References that the application keeps by itself. Without them layered sessions still have some.
  bool hasLongTermSlots = false;
  u32 longTermSlotCount = 0;
};

// Decides for each picture of a session its type, its references and which place of the work
// surface it is reconstructed in, and hands it to a visitor. What a kind of session chooses is in
// the classes that derive from this one; they can be copied, to look ahead.
class KexReferenceList {
 public:
  explicit KexReferenceList(const KexReferenceListParams& params);
  virtual ~KexReferenceList() = default;

  virtual bool Accepts(const KexReferenceConfig& config) const = 0;
  virtual bool Configure(const KexReferenceConfig& config) = 0;  // encodes what was held back

  // Takes the input over also when it fails: it goes to the visitor, now or later, or back to its
  // pool.
  virtual bool EncodePicture(const KexPictureDescriptor& picture) = 0;
  virtual bool Flush(bool endOfSequence, bool endOfStream) = 0;  // encodes what was held back
  virtual bool StartAnew() = 0;  // so does this; an IDR picture with headers comes next
  virtual u32 GetQueuedCount() const { return 0; }
  virtual bool IsWithinFrame() const { return false; }  // the frame's second field is to come

  virtual u32 GetBPictureCount() const { return 0; }  // between references
  virtual u32 GetPocLsbBitsMinus4(u32 bPictureCount) const { return 0; }

  virtual u32 GetKeyPicturePeriod() const { return 0; }
  virtual u32 GetLayerCount() const { return 1; }
  virtual u32 GetQualityPosition() const { return 0; }  // 0: the layers may change now
  virtual bool GetLayerFlag() const { return false; }

  u32 GetShortTermCapacity() const { return entryCount_ - slotCount_ - 1; }
  u32 GetSlotCount() const { return slotCount_; }  // for long-term references
  u16 GetIdrPicId() const { return idrPicId_; }    // of the next IDR picture

  KexPictureVisitor* visitor = nullptr;

 protected:
  static constexpr u32 kMaxEntries = 34;

  void SetEntryCount(u32 count);

  // By their places among the entries.
  struct References {
    u32 list0 = kKexNone, list1 = kKexNone;
    bool isList0Newest = false;                             // so no command has to name it
    u32 dropped = kKexNone, droppedFrameNumber = kKexNone;  // the number only where it must be told
  };

  // For the picture in record_, which Rebuild completes, hands to the visitor and keeps. When that
  // fails the entries are as before.
  virtual bool GetReferences(References* out) = 0;
  virtual bool MarkLongTerm(u32 entry);  // where it is time for it
  virtual void AfterPicture(u32 entry) = 0;
  bool Rebuild();

  // What the picture asks of the long-term references, which become so when it is encoded. False:
  // it asks for what can't be. When the receiver has none of them any more, a picture that starts
  // anew goes on without: none after it refers to those before it.
  bool SettleLongTerm(KexPictureType type, bool startsAnew, KexPictureDescriptor* picture) const;
  bool HasReceiverLostAll(const KexPictureDescriptor& picture) const {
    return picture.replacesMask && (picture.availableMask & occupiedSlots_) == 0;
  }
  u32 FindNewest(bool bottomField) const;  // of those that may be used; kKexNone
  bool IsShortTerm(u32 entry) const {
    return entry != kKexNone && entries_[entry].longTermSlot == kKexNone;
  }
  void DropShortTerm(u32* entry) const {
    if (IsShortTerm(*entry)) *entry = kKexNone;
  }

  // Always false. A picture that no visitor will see gives its input back.
  static bool Refuse(const KexPictureDescriptor& picture);

  u32 entryCount_ = 0, slotCount_ = 0;
  const bool hasLongTermSlots_;
  KexReferenceEntry entries_[kMaxEntries];
  KexEncodeTaskParams record_;

  u16 idrPicId_ = 0;
  u16 activeSlots_ = 0;           // that may be referred to
  u32 requestedSlot_ = kKexNone;  // by a picture; the next one that can takes it

  // Pictures that are still to come until the next plan, for the rate control.
  KexPictureCounts budgets_[kKexTemporalLayers];
  bool plansBudgets_ = false, isRestartPending_ = true;

 private:
  bool TryRebuild();
  void SelectLongTerm();
  bool AddCommand(u32 operation, u32 a, u32 b);
  u32 GetPictureNumberDifference(u32 frameNumber) const;

  // What decoders still have of the short-term references, by frame number and oldest first. They
  // keep as many as there is room for, also those that no picture refers to any more.
  struct Window {
    u32 frameNumbers[kMaxEntries] = {};
    u32 count = 0;

    void DropOldest();
  };
  bool IsWindowFull() const;
  bool TakeSlot(u32 slot);

  Window window_;  // only where there are slots
  u16 occupiedSlots_ = 0;
  u32 commandCount_ = 0;
};

}  // namespace roz
