#pragma once

#include <cstring>

#include "encode/xep/pipeline/encode_resource_list.h"
#include "encode/xep/pipeline/encode_stage.h"
#include "encode/xep/property/xep_session.h"

namespace roz {

class PictureRequest;
class XepFirmwareInterface;

// An H.264 or HEVC session: its settings, and the first stage of its encoder, which puts into each
// request what has changed since the one before.
class XepCodecSession : public XepSession, public EncodeStage {
 public:
  explicit XepCodecSession(const PropertyTable& table);

  void ReleasePropertyTable(VideoDevice* device) override;

  // The firmware's own choice of all that the encode configuration would say: 0 to 2. It holds
  // until one of these properties changes.
  void SetPreset(u32 preset);

  // A part of the stream's VUI, in the words of the interface; without data it goes. False: there
  // is no such part.
  virtual bool SetVuiPart(u32 kind, const void* data) = 0;

  // From CloseConfiguration to Release the session runs, and static properties stay as they are.
  void CloseConfiguration() { configurationOpen = false; }
  void SetNext(EncodeStage* next) override;
  Result Process(VideoDevice* device, PictureRequest* request) override;
  void Release(VideoDevice* device) override;

 protected:
  // Bits of packagesKnown.
  enum Topic : u32 {
    kPictureSize = 0x1,
    kLayers = 0x2,
    kSlices = 0x4,
    kCodingTools = 0x8,
    kEncodeConfig = 0x10,
    kLoopFilter = 0x20,
    kPreset = 0x40,
    kControlWord = 0x200
  };

  virtual Result WriteTopic(Topic topic, XepFirmwareInterface& packages) = 0;
  virtual Result FillBlocks(PictureRequest& request) = 0;  // those whose bits are set

  // False: out of memory.
  bool TakeInputPicture(VideoResource* picture, EncodeResourceEntry** entry);

  // A part begins with whether it is there; the data is all that follows.
  template <typename Part>
  static bool SetPart(Part& part, const void* data) {
    part.isPresent = data != nullptr;
    if (data != nullptr) std::memcpy(reinterpret_cast<u32*>(&part) + 1, data, sizeof(part) - 4);
    return true;
  }

  u32 preset_ = 1;

 private:
  EncodeResourceList inputs_;
};

}  // namespace roz
