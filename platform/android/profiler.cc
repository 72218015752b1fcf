#include "platform/android/profiler.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <limits>
#include <map>

#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "platform/android/utils.h"
#include "platform/thread/mutex.h"

namespace vorivu::camera_common {
namespace {

class IntervalProfiler final : public Profiler {
 public:
  explicit IntervalProfiler(int32_t option) : option_(option) {}
  ~IntervalProfiler() override { PrintResult(); }

  void SetProfileName(std::string name) override {
    platform::MutexLock lock(mutex_);
    name_ = std::move(name);
  }

  std::string GetProfileName() const override {
    platform::MutexLock lock(mutex_);
    return name_;
  }

  void SetDumpPrefix(const std::string& prefix) override {
    platform::MutexLock lock(mutex_);
    dump_prefix_ = prefix;
  }

  void BeginInterval(const std::string& name, int32_t id) override {
    platform::MutexLock lock(mutex_);
    intervals_[name].begun[id] = Now();
  }

  void EndInterval(const std::string& name, int32_t id) override {
    const nsecs_t end = Now();
    platform::MutexLock lock(mutex_);
    const auto found = intervals_.find(name);
    if (found == intervals_.end()) return;
    Intervals& intervals = found->second;
    const auto begun = intervals.begun.extract(id);
    if (!begun) return;

    const double ms = (end - begun.mapped()) / 1e6;
    ++intervals.count;
    intervals.total_ms += ms;
    intervals.least_ms = std::min(intervals.least_ms, ms);
    intervals.most_ms = std::max(intervals.most_ms, ms);
    if (option_ & kKeepLatencies) latencies_.emplace_back(name, static_cast<float>(ms));
  }

  void PrintResult() override {
    platform::MutexLock lock(mutex_);
    std::string summary;
    for (const auto& [name, intervals] : intervals_) {
      if (intervals.count == 0) continue;
      const std::string line =
          fmt::format("{}: {}: count {}, mean {:.3f} ms, least {:.3f} ms, most {:.3f} ms", name_, name, intervals.count,
                      intervals.total_ms / intervals.count, intervals.least_ms, intervals.most_ms);
      if (option_ & kLogSummary) LOG(INFO) << line;
      summary += line + '\n';
    }
    if ((option_ & kDumpSummary) && !summary.empty()) Dump(summary);
  }

  void TickFrameRate(const std::string& name) override {
    if (!(option_ & kLogFrameRate)) return;
    const nsecs_t now = Now();
    platform::MutexLock lock(mutex_);
    const auto [entry, is_first] = rates_.try_emplace(name, FrameRate{.since = now});
    if (is_first) return;
    FrameRate& rate = entry->second;
    ++rate.frames;
    const double seconds = (now - rate.since) / 1e9;
    if (seconds < frame_rate_interval_s_) return;
    LOG(INFO) << fmt::format("{}: {}: {:.2f} fps", name_, name, rate.frames / seconds);
    rate = {.since = now};
  }

  void SetFrameRateInterval(int32_t seconds) override {
    platform::MutexLock lock(mutex_);
    frame_rate_interval_s_ = seconds;
  }

  std::vector<std::pair<std::string, float>> GetLatencies() override {
    platform::MutexLock lock(mutex_);
    return latencies_;
  }

 private:
  struct Intervals {
    std::map<int32_t, nsecs_t> begun;  // by id
    int64_t count = 0;
    double total_ms = 0;
    double least_ms = std::numeric_limits<double>::infinity();
    double most_ms = 0;
  };

  struct FrameRate {
    nsecs_t since;
    int64_t frames = 0;
  };

  static nsecs_t Now() { return systemTime(SYSTEM_TIME_BOOTTIME); }

  void Dump(const std::string& summary) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    const std::filesystem::path path =
        android::base::GetProperty("ro.vendor.camera.root", "") + dump_prefix_ + name_ + ".txt";
    std::error_code reported_by_the_write;
    std::filesystem::create_directories(path.parent_path(), reported_by_the_write);
    if (!android::base::WriteStringToFile(summary, path)) PLOG(WARNING) << "Cannot write " << path;
  }

  const int32_t option_;
  mutable platform::Mutex mutex_;
  std::string name_ ABSL_GUARDED_BY(mutex_);
  std::string dump_prefix_ ABSL_GUARDED_BY(mutex_) = "/data/vendor/camera/profiler/";
  int32_t frame_rate_interval_s_ ABSL_GUARDED_BY(mutex_) = 1;
  std::map<std::string, Intervals> intervals_ ABSL_GUARDED_BY(mutex_);
  std::map<std::string, FrameRate> rates_ ABSL_GUARDED_BY(mutex_);
  std::vector<std::pair<std::string, float>> latencies_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace

std::shared_ptr<Profiler> Profiler::Create(int32_t option) {
  return option == 0 ? nullptr : std::make_shared<IntervalProfiler>(option);
}

}  // namespace vorivu::camera_common
