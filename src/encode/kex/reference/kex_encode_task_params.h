#pragma once

#include "core/forward.h"
#include "core/resource/kept_resource.h"
#include "core/root_object.h"
#include "encode/kex/task/kex_packages.h"

namespace roz {

class KexGpuBuffer;

// The kind of a picture, as applications ask for it and as the lists decide it.
enum KexPictureType : u32 {
  kKexPictureAuto = 0,
  kKexPictureIdr = 1,
  kKexPictureI = 2,
  kKexPictureP = 3,
  kKexPictureB = 4,
  kKexPictureSecondP = 5
};

inline constexpr u32 kKexNone = 0xFFFFFFFF;  // no offset, slot or index

// What applications can ask for with a picture, on its whole way to the firmware.
struct KexPictureOptions {
  bool insertHeaders = false, insertHeadersAlt = false, insertAud = false;
  bool endOfSequence = false, endOfStream = false;

  // Long-term references: which may be used, and which place the picture takes.
  bool replacesMask = false;
  u16 availableMask = 0;
  bool requestsSlot = false;
  u32 slot = 0;

  bool disableTwoPipe = false, disableMbOffloading = false;
};

// A picture as the session submits it to its reference list.
struct KexPictureDescriptor : KexPictureOptions {
  u32 taskTag = 0;  // finds its output
  KexGpuBuffer* input = nullptr;
  KeptResource reconstructed;  // a copy for the caller, or null
  bool bottomField = false;
  KexPictureType requestedType = kKexPictureAuto;
  bool protectedInput = false;
  bool copyInput = false;
  KeptResource copyTarget, copySecond;
  bool startsIntraRefresh = false;
};

// A reconstructed picture that others may refer to.
struct KexReferenceEntry {
  bool inUse = false;
  u32 taskTag = 0;
  bool bottomField = false;
  u32 lumaOffset = kKexNone, chromaOffset = kKexNone;  // in the work surface
  KexPictureType pictureType = kKexPictureAuto;
  u32 frameNumber = 0, pictureOrderCount = 0;
  u32 longTermSlot = kKexNone;
};

// The same picture once its type and references are decided.
struct KexEncodeTaskParams {
  KexPictureDescriptor picture;
  bool fieldPicture = false;
  KexPictureType pictureType = kKexPictureAuto;
  u16 idrPicId = 0;
  bool mgsKeyPicture = false, referenceFlag = false;
  u32 temporalLayer = 0;

  KexEncodePackage::Command list0Commands[4];
  KexEncodePackage::Marking markings[4];
  KexEncodePackage::Command list1Commands[4];
  KexReferenceEntry references[3];  // list 0, its base layer, list 1

  u32 reconstructedBaseLuma = kKexNone, reconstructedBaseChroma = kKexNone;
  u32 referenceBaseLuma = kKexNone, referenceBaseChroma = kKexNone;
  u32 reconstructedLuma = kKexNone, reconstructedChroma = kKexNone;
  u32 colocated = kKexNone;

  u32 entryIndices[4] = {kKexNone, kKexNone, kKexNone, kKexNone};  // three references, its own
  u32 frameNumber = 0, pictureOrderCount = 0;
  u32 picturesLeftI = 0, picturesLeftP = 0, picturesLeftB = 0, picturesLeftRefresh = 0;
  i32 intraRefresh = 0;
  u32 sideWords[2] = {};
};

// Receives every picture that a reference list decides: to encode it, or only to count it. Takes
// the input over, also when it fails.
class KexPictureVisitor {
 public:
  virtual ~KexPictureVisitor() = default;
  virtual bool VisitPicture(const KexEncodeTaskParams& params) = 0;
};

}  // namespace roz
