#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "platform/guid.h"

namespace roz {

// The only calls to the operating system. What it lacks answers false, 0, null, -1 or an empty
// text.
namespace os {
inline constexpr u32 kForever = 0xFFFFFFFF;
u64 GetTickMs();
u64 GetCounter();
u64 GetCounterFrequency();
void Sleep(u32 milliseconds);  // tests move the clock; 0 yields
u64 GetCurrentTimeMs();        // since 1970
u32 GetThreadId();
u32 GetProcessId();
void SetThreadPriority(i32 priority);  // of the calling thread: -1 below normal, 2 highest
std::string GetProcessImagePath();
std::string GetPackageName();
bool GetParentProcess(u32* processId, std::string* executable);
bool IsWow64();
void GetVersion(u32* major, u32* minor);
bool IsCompositionEnabled();
std::string GetTemporaryFolder();
std::string GetSystemFolder();  // with closing separator
std::FILE* OpenFile(
    const char* path,
    const char* mode);  // the host's paths ("C:\...") lie below the temporary folder
void WriteToDebugger(const char* text);

struct Timer;
using TimerCallback = void (*)(void* context);  // on one thread of the system
Timer* CreateTimer(TimerCallback, void* context, u32 dueMs, u32 periodMs);  // period 0: once
bool ChangeTimer(Timer*, u32 dueMs, u32 periodMs);
void DeleteTimer(Timer*, bool wait);  // wait: until a running callback has returned

struct RegistryValue {
  std::string name;
  std::vector<u8> data;
  u32 type = 4;
};  // 1, 2 text, 3 bytes, 4 number
bool ReadRegistryKey(
    const char* path,
    std::vector<RegistryValue>* values);  // below the local machine; false: no such key
void* LoadLibrary(const char* path, bool onlySystemFolder);
void* FindFunction(void* library, const char* name);
void FreeLibrary(void* library);

struct DisplayMode {
  u32 width = 0, height = 0, bitsPerPixel = 0, refresh = 0, flags = 0;
};  // flag 2 interlaced
struct Display {
  std::string name;
  bool attached = false;
  u32 sourceId = 0;
  DisplayMode current;
  std::vector<DisplayMode> modes;
};
bool GetDisplay(u32 index, Display* out);
bool GetDisplayOfWindow(const void* window, Display* out);

struct PowerStatus {
  u32 acLine = 1, batteryPercent = 255;
};  // acLine: 0 battery, 1 mains, 255 unknown
bool GetPowerStatus(PowerStatus* out);
using PowerCallback = void (*)(void* context, u32 type, const Guid& setting, const void* data,
                               u32 bytes);
void* RegisterPowerSetting(const Guid& setting, PowerCallback, void* context);
void UnregisterPowerSetting(void* registration);
bool GetActivePowerScheme(Guid* scheme);
bool ReadPowerSetting(const Guid& scheme, const Guid& subgroup, const Guid& setting, bool onMains,
                      u32* index);

void* OpenEventLog(const char* source);
void CloseEventLog(void* log);
bool ReportEvent(void* log, u32 type, u32 category, u32 eventId, const char* text, const void* data,
                 u32 bytes);
void* MapSharedMemory(const char* name, u32 bytes, bool* existed);
void UnmapSharedMemory(void* memory, u32 bytes);
void* OpenNamedMutex(const char* name);
bool WaitNamedMutex(void* mutex, u32 milliseconds);
void ReleaseNamedMutex(void* mutex);
void CloseNamedMutex(void* mutex);

i32 OpenSocket(bool datagrams, u32 address, u16 port);
void CloseSocket(i32 socket);  // connected; port and address in the host's byte order
i32 SendToSocket(i32 socket, const void* data, u32 bytes);
i32 ReceiveFromSocket(i32 socket, void* data, u32 bytes, bool all);  // how many bytes, or -1
u32 GetLargestDatagram(i32 socket);
bool ParseAddress(const char* text, u32* address);
}  // namespace os

}  // namespace roz
