// Keeps the code that the launch of a camera needs in memory: reads the device's list of library files ahead, or only
// their section ".text_pinned", and locks what fits into a budget.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/smart_read_ahead/elf_section.h"

namespace rezaz {

// Thread-safe. Its thread starts with the first wake-up; callers never wait for the disk.
class SmartReadAheadController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSmartReadAhead;

  explicit SmartReadAheadController(std::vector<ReadAheadFile> files);
  ~SmartReadAheadController() override;  // ends what it has locked

  std::string GetName() const override { return "SmartReadAheadController"; }

  // Starts a pass in the background, which applies the configuration of now. With `update_entries` the files are parsed
  // anew.
  void Wakeup(bool update_entries);

 private:
  struct Entry {
    bool default_pin;
    std::string path;
    int64_t file_size;
    std::optional<FileRange> pinned_section;  // from the start of a page on
  };
  struct PinnedRange {
    void* address;
    size_t size;
  };

  void Run();
  void ApplyConfig(bool update_entries);
  void ParseFiles();
  void Pin();
  bool PinRange(int fd, const std::string& path, const FileRange& range);
  void Unpin();

  const std::vector<ReadAheadFile> files_;

  // Only touched by the thread.
  std::vector<Entry> entries_;
  std::vector<PinnedRange> pinned_ranges_;
  int32_t current_config_ = 0;
  bool extended_log_ = false;

  Mutex mutex_;
  CondVar woken_;
  bool wake_pending_ ABSL_GUARDED_BY(mutex_) = false;
  bool update_entries_ ABSL_GUARDED_BY(mutex_) = true;
  bool stopping_ ABSL_GUARDED_BY(mutex_) = false;
  std::thread thread_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
