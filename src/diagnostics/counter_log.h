#pragma once

#include <cstdio>
#include <memory>
#include <mutex>
#include <string>

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/os.h"

namespace roz {

enum SoftwareCounterId : u32 { kCounterFlips, kCounterFrames, kCounterPictures, kCounterCount };

// Counts events of a device and writes the counts to text files in the temporary folder: a line
// each second and, if the setting asks for it, a line for each event.
class CounterCsvLogger : public RootObject {
 public:
  CounterCsvLogger();
  ~CounterCsvLogger() override;

  Result Create(VideoDevice* device);
  void Close();  // writes the last line

  void WriteSample(SoftwareCounterId counter);

 private:
  struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  using File = std::unique_ptr<std::FILE, FileCloser>;

  static File OpenLog(const char* name);
  void WriteElapsedRow();
  std::string FormatSeconds() const;

  const u64 startTime_;
  u32 mode_ = 0;  // 1 summary only, 2 also a file for each counter
  std::mutex mutex_;
  u32 counts_[kCounterCount] = {};  // since the last line of the summary
  File files_[kCounterCount], summary_;
  os::Timer* timer_ = nullptr;
};

}  // namespace roz
