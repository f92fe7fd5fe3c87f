#pragma once

#include "core/forward.h"

namespace roz {

// How bright a stream is and what a display can show: what the application says, else what fits
// the picture's format and tones. Settings overrule both.
HdrMetadataRecord DescribeStream(VideoDevice*, const VideoResource& from,
                                 const HdrMetadataRecord* givenOrNull);
HdrMetadataRecord DescribeDisplay(VideoDevice*, const VideoResource& to,
                                  const HdrMetadataRecord* givenOrNull, bool isSdr);

}  // namespace roz
