#pragma once

#include <string_view>
#include <vector>

#include "platform/os.h"

namespace roz::os {

// Settings as text, in the form in which registries are exported:
//
//   [HKEY_LOCAL_MACHINE\SYSTEM\CurrentControlSet\Video\0000\DXVA]
//   "Denoise"=dword:0000001f
//   "DebugLogLevels"="0102"
//   "KEXFWStatsDumpPath"=hex:43,3a,5c,00
//   "Denoise"=-
//
// The last line takes the first back. Adds the values that stand under the key (below the local
// machine, in any case). False when the key doesn't stand there. Lines of it that are nothing of
// the above are skipped and listed.
bool ReadSettingsKey(std::string_view text, std::string_view key,
                     std::vector<RegistryValue>* values, std::vector<u32>* malformedLines);

}  // namespace roz::os
