#include "platform/os.h"

#include "core/first_form.h"

namespace roz {

namespace os {
struct Timer {};

u64 GetTickMs() {
  ROZ_FIRST_FORM();
  return {};
}

u64 GetCounter() {
  ROZ_FIRST_FORM();
  return {};
}

u64 GetCounterFrequency() {
  ROZ_FIRST_FORM();
  return {};
}

void Sleep(u32 milliseconds) { ROZ_FIRST_FORM(); }

u64 GetCurrentTimeMs() {
  ROZ_FIRST_FORM();
  return {};
}

u32 GetThreadId() {
  ROZ_FIRST_FORM();
  return {};
}

u32 GetProcessId() {
  ROZ_FIRST_FORM();
  return {};
}

void SetThreadPriority(i32 priority) { ROZ_FIRST_FORM(); }

std::string GetProcessImagePath() {
  ROZ_FIRST_FORM();
  return {};
}

std::string GetPackageName() {
  ROZ_FIRST_FORM();
  return {};
}

bool GetParentProcess(u32* processId, std::string* executable) {
  ROZ_FIRST_FORM();
  return {};
}

bool IsWow64() {
  ROZ_FIRST_FORM();
  return {};
}

void GetVersion(u32* major, u32* minor) { ROZ_FIRST_FORM(); }

bool IsCompositionEnabled() {
  ROZ_FIRST_FORM();
  return {};
}

std::string GetTemporaryFolder() {
  ROZ_FIRST_FORM();
  return {};
}

std::string GetSystemFolder() {
  ROZ_FIRST_FORM();
  return {};
}

std::FILE* OpenFile(const char* path, const char* mode) {
  ROZ_FIRST_FORM();
  return {};
}

void WriteToDebugger(const char* text) { ROZ_FIRST_FORM(); }

Timer* CreateTimer(TimerCallback, void* context, u32 dueMs, u32 periodMs) {
  ROZ_FIRST_FORM();
  return {};
}

bool ChangeTimer(Timer*, u32 dueMs, u32 periodMs) {
  ROZ_FIRST_FORM();
  return {};
}

void DeleteTimer(Timer*, bool wait) { ROZ_FIRST_FORM(); }

bool ReadRegistryKey(const char* path, std::vector<RegistryValue>* values) {
  ROZ_FIRST_FORM();
  return {};
}

void* LoadLibrary(const char* path, bool onlySystemFolder) {
  ROZ_FIRST_FORM();
  return {};
}

void* FindFunction(void* library, const char* name) {
  ROZ_FIRST_FORM();
  return {};
}

void FreeLibrary(void* library) { ROZ_FIRST_FORM(); }

bool GetDisplay(u32 index, Display* out) {
  ROZ_FIRST_FORM();
  return {};
}

bool GetDisplayOfWindow(const void* window, Display* out) {
  ROZ_FIRST_FORM();
  return {};
}

bool GetPowerStatus(PowerStatus* out) {
  ROZ_FIRST_FORM();
  return {};
}

void* RegisterPowerSetting(const Guid& setting, PowerCallback, void* context) {
  ROZ_FIRST_FORM();
  return {};
}

void UnregisterPowerSetting(void* registration) { ROZ_FIRST_FORM(); }

bool GetActivePowerScheme(Guid* scheme) {
  ROZ_FIRST_FORM();
  return {};
}

bool ReadPowerSetting(const Guid& scheme, const Guid& subgroup, const Guid& setting, bool onMains,
                      u32* index) {
  ROZ_FIRST_FORM();
  return {};
}

void* OpenEventLog(const char* source) {
  ROZ_FIRST_FORM();
  return {};
}

void CloseEventLog(void* log) { ROZ_FIRST_FORM(); }

bool ReportEvent(void* log, u32 type, u32 category, u32 eventId, const char* text, const void* data,
                 u32 bytes) {
  ROZ_FIRST_FORM();
  return {};
}

void* MapSharedMemory(const char* name, u32 bytes, bool* existed) {
  ROZ_FIRST_FORM();
  return {};
}

void UnmapSharedMemory(void* memory, u32 bytes) { ROZ_FIRST_FORM(); }

void* OpenNamedMutex(const char* name) {
  ROZ_FIRST_FORM();
  return {};
}

bool WaitNamedMutex(void* mutex, u32 milliseconds) {
  ROZ_FIRST_FORM();
  return {};
}

void ReleaseNamedMutex(void* mutex) { ROZ_FIRST_FORM(); }

void CloseNamedMutex(void* mutex) { ROZ_FIRST_FORM(); }

i32 OpenSocket(bool datagrams, u32 address, u16 port) {
  ROZ_FIRST_FORM();
  return {};
}

void CloseSocket(i32 socket) { ROZ_FIRST_FORM(); }

i32 SendToSocket(i32 socket, const void* data, u32 bytes) {
  ROZ_FIRST_FORM();
  return {};
}

i32 ReceiveFromSocket(i32 socket, void* data, u32 bytes, bool all) {
  ROZ_FIRST_FORM();
  return {};
}

u32 GetLargestDatagram(i32 socket) {
  ROZ_FIRST_FORM();
  return {};
}

bool ParseAddress(const char* text, u32* address) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace os

}  // namespace roz
