#include "rezaz/controllers/smart_read_ahead/smart_read_ahead_controller.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <string_view>

#include "platform/android/binder.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/file.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

constexpr Property<bool> kExtendedLog{"persist.vendor.camera.debug.smart_read_ahead.extendedlog", false,
                                      "log each file that is read ahead"};
constexpr Property<int32_t> kConfig{"persist.vendor.camera.debug.smart_read_ahead.config_v2", -1,
                                    "what is read ahead: 0 whole files, 1 nothing, 2 to 5 the pinned sections"};
constexpr Property<int32_t> kRemovedConfig{"persist.vendor.camera.debug.smart_read_ahead.config", -1, "not used"};

enum class Scope { kDefaultFiles, kNothing, kPinnedSections };

struct Mode {
  Scope scope;
  int64_t megabytes;
  int32_t files;
};

// By the number of the configuration.
constexpr Mode kModes[] = {
    {Scope::kDefaultFiles, 50, 3},     {Scope::kNothing, 0, 0},           {Scope::kPinnedSections, 100, 3},
    {Scope::kPinnedSections, 25, 100}, {Scope::kPinnedSections, 50, 100}, {Scope::kPinnedSections, 100, 100},
};
constexpr int32_t kPinNothing = 1;
constexpr int64_t kMegabyte = 1 << 20;

int32_t ReadConfig() {
  if (kRemovedConfig.Get() != kRemovedConfig.default_value) {
    LOG(INFO) << "[SMRA] The '" << kRemovedConfig.name << "' property has been removed. Please use '" << kConfig.name
              << "' property";
  }
  const int32_t forced = kConfig.Get();
  const int32_t config = forced >= 0 ? forced : ExperimentFlag("smra_config_v2", 0).GetIntValue();
  if (config >= 0 && config < std::ssize(kModes)) return config;
  LOG(INFO) << "[SMRA] Unsupported config value: " << config << ". Disabling SmartReadAhead.";
  return kPinNothing;
}

FileRange FromStartOfPage(const FileRange& range) {
  const int64_t page_size = std::max<int64_t>(sysconf(_SC_PAGESIZE), 4096);
  const int64_t offset = AlignDown(range.offset, page_size);
  return {offset, range.offset + range.size - offset};
}

ndk::ScopedFileDescriptor OpenFile(const std::string& path) {
  return ndk::ScopedFileDescriptor(open(DevicePath(path).c_str(), O_RDONLY | O_CLOEXEC));
}

}  // namespace

SmartReadAheadController::SmartReadAheadController(std::vector<ReadAheadFile> files) : files_(std::move(files)) {}

SmartReadAheadController::~SmartReadAheadController() {
  std::thread thread;
  {
    const MutexLock lock(mutex_);
    stopping_ = true;
    woken_.SignalAll();
    thread.swap(thread_);
  }
  if (thread.joinable()) thread.join();
  Unpin();
}

void SmartReadAheadController::Wakeup(bool update_entries) {
  const PerfTrace trace(0, "SmartReadAhead::Wakeup");
  LOG(INFO) << "[SMRA] Waking up!";
  const MutexLock lock(mutex_);
  update_entries_ |= update_entries;
  wake_pending_ = true;
  if (!thread_.joinable()) thread_ = std::thread([this] { Run(); });
  woken_.Signal();
}

void SmartReadAheadController::Run() {
  ThreadSchedule schedule = kSchedMaxNonRealtimePriority;
  schedule.name = "smart_read_ahead_thread";
  ApplyThreadSchedule(schedule);
  LOG(INFO) << "[SMRA] Ready for applying the config";
  while (true) {
    bool update_entries = false;
    {
      const MutexLock lock(mutex_);
      while (!wake_pending_ && !stopping_) woken_.Wait(mutex_);
      if (stopping_) break;
      wake_pending_ = false;
      update_entries = std::exchange(update_entries_, false);
    }
    ApplyConfig(update_entries);
  }
  LOG(INFO) << "[SMRA] SmartReadAhead is terminating";
}

void SmartReadAheadController::ApplyConfig(bool update_entries) {
  const PerfTrace trace(0, "SmartReadAhead::Process");
  extended_log_ = kExtendedLog.Get();
  if (update_entries) ParseFiles();
  const int32_t config = ReadConfig();
  const bool should_process = update_entries || config != current_config_;
  LOG(INFO) << "[SMRA] UpdateModeAndConfig, config: from " << current_config_ << " to " << config
            << ", should_do_process=" << should_process;
  current_config_ = config;
  if (!should_process) return;
  Unpin();
  Pin();
}

void SmartReadAheadController::ParseFiles() {
  entries_.clear();
  for (const auto& [default_pin, path] : files_) {
    const ndk::ScopedFileDescriptor file = OpenFile(path);
    struct stat status{};
    if (file.get() < 0 || fstat(file.get(), &status) != 0 || status.st_size == 0) {
      LOG(DEBUG) << "[SMRA] Failed to open file for ELF parsing: " << path;
      continue;
    }
    const StatusOr<std::optional<FileRange>> section = FindElfSection(file.get(), status.st_size, ".text_pinned");
    if (!section.ok()) {
      if (extended_log_) LOG(DEBUG) << "[SMRA] " << section.status().message() << ": " << path;
      continue;
    }
    Entry& entry = entries_.emplace_back(Entry{default_pin, path, status.st_size, std::nullopt});
    if (section->has_value()) entry.pinned_section = FromStartOfPage(**section);
    if (extended_log_)
      LOG(DEBUG) << "[SMRA] ELF: " << path << ", file_size=" << entry.file_size
                 << ", pin_offset=" << entry.pinned_section.value_or(FileRange()).offset
                 << ", pin_size=" << entry.pinned_section.value_or(FileRange()).size;
  }
  LOG(INFO) << "[SMRA] " << entries_.size() << " entries updated";
}

void SmartReadAheadController::Pin() {
  const Mode& mode = kModes[current_config_];
  int64_t budget = mode.megabytes * kMegabyte;
  int32_t count = 0;
  int64_t pinned_bytes = 0;
  int64_t failed_bytes = 0;
  for (const Entry& entry : entries_) {
    if (count == mode.files) break;
    if (budget < 1) {
      LOG(INFO) << "[SMRA] Reached the max readahead size of " << mode.megabytes << " MiB.";
      break;
    }
    FileRange range = {0, entry.default_pin ? entry.file_size : 0};
    if (mode.scope == Scope::kPinnedSections) range = entry.pinned_section.value_or(FileRange());
    if (range.size < 1) {
      if (extended_log_) LOG(DEBUG) << "[SMRA] Skipping file with nothing to pin: " << entry.path;
      continue;
    }
    const ndk::ScopedFileDescriptor file = OpenFile(entry.path);
    if (file.get() < 0) {  // gone since it was parsed
      LOG(DEBUG) << "[SMRA] Failed to open file for processing: " << entry.path;
      continue;
    }
    range.size = std::min(range.size, budget);
    (PinRange(file.get(), entry.path, range) ? pinned_bytes : failed_bytes) += range.size;
    budget -= range.size;
    ++count;
  }
  SetTraceCounter("smra_pin_entry_count", count);
  SetTraceCounter("smra_pin_success_bytes", pinned_bytes);
  SetTraceCounter("smra_pin_failed_bytes", failed_bytes);
  LOG(INFO) << "[SMRA] Summary: success bytes=" << pinned_bytes << ", failed bytes=" << failed_bytes;
}

bool SmartReadAheadController::PinRange(int fd, const std::string& path, const FileRange& range) {
  const auto fail = [&](std::string_view step) {
    LOG(DEBUG) << "[SMRA] " << step << " failed: file=" << path;
    return false;
  };
  if (posix_fadvise(fd, range.offset, range.size, POSIX_FADV_WILLNEED) != 0) return fail("Read ahead");
  void* const address = mmap(nullptr, range.size, PROT_READ, MAP_SHARED, fd, range.offset);
  if (address == MAP_FAILED) return fail("mmap");
  if (mlock(address, range.size) != 0) {
    munmap(address, range.size);
    return fail("mlock");
  }
  if (extended_log_)
    LOG(DEBUG) << "[SMRA] mlock successful: " << path << ", bytes [" << range.offset << "-" << range.offset + range.size
               << "]";
  pinned_ranges_.push_back({address, static_cast<size_t>(range.size)});
  return true;
}

void SmartReadAheadController::Unpin() {
  int64_t unpinned_bytes = 0;
  int64_t failed_bytes = 0;
  for (const auto& [address, size] : std::exchange(pinned_ranges_, {})) {
    const bool done = munlock(address, size) == 0 && munmap(address, size) == 0;
    if (!done) LOG(DEBUG) << "[SMRA] unpinning failed, address=" << address;
    (done ? unpinned_bytes : failed_bytes) += size;
  }
  SetTraceCounter("smra_unpin_success_bytes", unpinned_bytes);
  SetTraceCounter("smra_unpin_failed_bytes", failed_bytes);
}

}  // namespace rezaz
