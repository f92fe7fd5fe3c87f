#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "platform/guid.h"

// The only calls to the operating system. What the machine lacks answers false, 0, null, -1 or an
// empty text. Files are plain std::FILE*; threads, events and mutexes stand in core/os.
//
// All that differs from machine to machine stands in machine.cpp. In its place, tests link a
// machine that they can change (standin/machine.h).
namespace roz::os {

// --- Time

u64 GetTickMs();  // monotonic
u64 GetCounter();
u64 GetCounterFrequency();     // of GetCounter, per second
u64 GetCurrentTimeMs();        // since 1970
void Sleep(u32 milliseconds);  // 0 yields

inline constexpr u32 kForever = 0xFFFFFFFF;

// --- Process, threads, system

u32 GetThreadId();
void SetThreadPriority(i32 priority);  // of the calling thread: -1 below normal, 2 highest
u32 GetProcessId();
std::string GetProcessImagePath();
std::string GetPackageName();
bool GetParentProcess(u32* processId, std::string* executable);
bool IsWow64();
void GetVersion(u32* major, u32* minor);
bool IsCompositionEnabled();
void WriteToDebugger(const char* text);

// --- Files and libraries

// Files lie in two folders that others can't write: those of the system folder can only be read,
// and come from the administrator; all others are the user's own, whatever folder their path names.
std::string GetTemporaryFolder();  // with closing separator, like the next
std::string GetSystemFolder();
std::FILE* OpenFile(const char* path, const char* mode);

void* LoadLibrary(const char* name);  // from the system folder
void* FindFunction(void* library, const char* name);
void FreeLibrary(void* library);

// --- Timers: callbacks run one after the other on one thread of the system

struct Timer;
using TimerCallback = void (*)(void* context);

Timer* CreateTimer(TimerCallback callback, void* context, u32 dueMs, u32 periodMs);  // 0: once
bool ChangeTimer(Timer* timer, u32 dueMs, u32 periodMs);
// wait: until a running callback has returned. A callback that deletes its own timer never waits.
void DeleteTimer(Timer* timer, bool wait);

// --- Registry, below the local machine

enum RegistryType : u32 {
  kRegistryText = 1,
  kRegistryExpandText = 2,
  kRegistryBytes = 3,
  kRegistryNumber = 4
};

struct RegistryValue {
  std::string name;
  std::vector<u8> data;
  u32 type = kRegistryNumber;
};

bool ReadRegistryKey(const char* path, std::vector<RegistryValue>* values);  // false: no such key

// --- Displays

struct DisplayMode {
  u32 width = 0, height = 0, bitsPerPixel = 0, refresh = 0;
  u32 flags = 0;  // 2 interlaced
};

struct Display {
  std::string name;
  bool attached = false;
  u32 sourceId = 0;
  DisplayMode current;
  std::vector<DisplayMode> modes;
};

bool GetDisplay(u32 index, Display* out);
bool GetDisplayOfWindow(const void* window, Display* out);

// --- Power

struct PowerStatus {
  u32 acLine = 1;  // 0 battery, 1 mains, 255 unknown
  u32 batteryPercent = 255;
};

using PowerCallback = void (*)(void* context, u32 type, const Guid& setting, const void* data,
                               u32 bytes);

bool GetPowerStatus(PowerStatus* out);
void* RegisterPowerSetting(const Guid& setting, PowerCallback callback, void* context);
void UnregisterPowerSetting(void* registration);  // waits for a running callback
bool GetActivePowerScheme(Guid* scheme);
bool ReadPowerSetting(const Guid& scheme, const Guid& subgroup, const Guid& setting, bool onMains,
                      u32* index);

// --- Event log

void* OpenEventLog(const char* source);
void CloseEventLog(void* log);
bool ReportEvent(void* log, u32 type, u32 category, u32 eventId, const char* text, const void* data,
                 u32 bytes);

// --- Memory and mutexes that programs share by name

void* MapSharedMemory(const char* name, u32 bytes, bool* existed);  // zero-filled when new
void UnmapSharedMemory(void* memory, u32 bytes);
void* OpenNamedMutex(const char* name);
void WaitNamedMutex(void* mutex);
void ReleaseNamedMutex(void* mutex);
void CloseNamedMutex(void* mutex);

// --- Sockets: IPv4 clients; port and address in the host's byte order

i32 OpenSocket(bool datagrams, u32 address, u16 port);  // connected
void CloseSocket(i32 socket);
i32 SendToSocket(i32 socket, const void* data, u32 bytes);  // how many bytes, or -1
i32 ReceiveFromSocket(i32 socket, void* data, u32 bytes, bool all);
u32 GetLargestDatagram(i32 socket);
bool ParseAddress(const char* text, u32* address);

}  // namespace roz::os
