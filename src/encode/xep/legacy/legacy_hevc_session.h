#pragma once

#include "encode/xep/property/xep_session.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class LegacyHevcTask;
struct PropertyReader;

// The settings of the older HEVC encoder. It puts into each task what has changed since the one
// before.
class LegacyHevcSession : public XepSession {
 public:
  LegacyHevcSession();

  Result Initialize();

  // All that is derived from the settings. The other stages begin with it.
  void GetConfigSnapshot(HevcHeaderParameters* parameters);

  // It runs, and static properties stay as they are, until Release.
  void CloseConfiguration();
  Result Process(VideoDevice* device, LegacyHevcTask& task);
  void Release();

 private:
  enum Topic : u32 {  // packagesKnown
    kPictureSize = 0x1,
    kLayers = 0x2,
    kSlices = 0x4,
    kCodingTools = 0x8,
    kEncodeConfig = 0x10,
    kLoopFilter = 0x20
  };

  void WriteTopic(Topic topic, bool chromaWorkaround, LegacyHevcTask& task);
  void WriteEncodeConfig(const PropertyReader& read, bool chromaWorkaround, LegacyHevcTask& task);
  template <typename Target>
  void ReadLayers(u32 blocks, Target& target);
  void ReadPictureControl(LegacyHevcTask& task);
};

}  // namespace roz
