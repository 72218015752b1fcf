// Writes the files of a data dump on a thread of its own, in the order in which they come: bytes only, nothing before
// or after them. What is to be written is kept alive, not copied.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/core/cam_data_dump/dump_schedule.h"

namespace rezaz {

// Any thread may call it. A file that cannot be written is logged and removed; the others are not concerned. What ended
// with an error, as at a flush, gets no file. The destructor returns when all files are there.
class DumpFileWriter {
 public:
  DumpFileWriter() : thread_(1, "CamDataDump") {}
  ~DumpFileWriter();

  // "<prefix>_frame_<number>_<name>"
  void WriteFrameFile(const DumpTarget& target, int64_t frame_number, std::string_view name, std::string content);

  void WriteImages(const DumpTarget& target, const CamDataDump& dump);
  void WriteBuffersAndTexts(const DumpTarget& target, const CamDataDump& dump);

 private:
  void WriteWhenDone(FencedObject& object, std::function<void()> write);
  void WriteImage(const std::string& path, const Image& image, const DumpTarget& target);

  Mutex mutex_;
  CondVar completed_;
  int incomplete_count_ ABSL_GUARDED_BY(mutex_) = 0;  // objects that are still in work

  ThreadPool thread_;
};

}  // namespace rezaz
