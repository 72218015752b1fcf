// The latest positions of a stabiliser, a lens or an aperture. The driver stamps them with the kernel's clock, and
// users ask by the clock of the sensor's vsync: a sample is held back until a pair of times tells how the two relate.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/actuator_base/sampling_source.h"
#include "rezaz/utils/duration_statistics/duration_statistics.h"

namespace rezaz {

// One moment on both clocks, ns.
struct TimestampPair {
  int64_t kernel_time = 0;
  int64_t vsync_time = 0;
};

// `Sample` has `kernel_timestamp_ns` and an optional `vsync_aligned_timestamp_ns`. Thread-safe.
template <typename Sample>
class SampledHistory {
 public:
  using Samples = std::vector<Sample>;

  // A pair of times serves the samples up to `alignment_interval` after it. `name` begins the messages.
  SampledHistory(std::string name, Duration alignment_interval)
      : name_(std::move(name)), alignment_interval_ns_(ToInt64Nanoseconds(alignment_interval)) {}
  ~SampledHistory() { CancelQueries(); }

  // For the driver, which must be gone before this.
  SamplingCallbacks<Sample> callbacks() {
    return {[this](Samples samples) { Append(std::move(samples)); }, [this](bool on) { SetSamplingEnabled(on); }};
  }

  // Ignored while the driver does not sample.
  void AddTimestampPair(TimestampPair pair) {
    if (!enabled_) return;
    MutexLock lock(mutex_);
    pairs_.push_back(pair);
    Align({});
  }

  // What there is now. Intervals include both ends.
  StatusOr<Samples> Fetch(int64_t start_ns, int64_t end_ns) const {
    if (start_ns > end_ns) return FailedPreconditionError("Invalid temporal interval");
    return buffer_.RetrieveInterval(start_ns, end_ns);
  }

  // Calls `done` once, unless it fails: as soon as no further sample is due within the interval, which may be now. It
  // must not call this history.
  Status Query(int64_t start_ns, int64_t end_ns, std::function<void(Samples)> done) {
    ASSIGN_OR_RETURN(const auto ready,
                     buffer_.RetrieveAsync(start_ns, end_ns, [done](auto samples) { done(std::move(*samples)); }));
    if (ready != nullptr) {
      done(std::move(*ready));
    } else if (!enabled_) {
      CancelQueries();
    }
    return OkStatus();
  }

  // Answers those that wait with what there is.
  void CancelQueries() { buffer_.FlushAllRetrievals(); }

  bool sampling_enabled() const { return enabled_; }

 private:
  static constexpr uint32_t kCapacity = 60;
  static constexpr uint32_t kUnalignedCapacity = 100;
  static constexpr int64_t kSampleIntervalNs = 5'000'000;

  void Append(Samples samples) {
    MutexLock lock(mutex_);
    Samples aligned;
    for (Sample& sample : samples) {
      CHECK(sample.kernel_timestamp_ns >= 0) << "*last_periodic_timestamp_ns_ >= 0";
      if (last_periodic_timestamp_ns_) {
        intervals_.Add(Nanoseconds(sample.kernel_timestamp_ns - *last_periodic_timestamp_ns_));
      }
      last_periodic_timestamp_ns_ = sample.kernel_timestamp_ns;
      if (unaligned_.Full()) {
        LOG_EVERY_N_SEC(VERBOSE, 1) << "Unaligned data buffer is full.";
        aligned.push_back(TakeOldest(0));
      }
      unaligned_.Push(std::move(sample));
    }
    Align(std::move(aligned));
  }

  void SetSamplingEnabled(bool enabled) {
    if (enabled_.exchange(enabled) == enabled || enabled) return;
    MutexLock lock(mutex_);
    pairs_.clear();
    Align({});
    CancelQueries();
    last_periodic_timestamp_ns_.reset();
    LOG(INFO) << name_ << " sampling intervals: " << intervals_;
    intervals_.Reset();
  }

  // Without any pair the last offset holds; samples beyond the last pair wait for the next pair or sample.
  void Align(Samples aligned) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    while (pairs_.empty() && !unaligned_.Empty()) aligned.push_back(TakeOldest(last_offset_ns_));
    while (!pairs_.empty() && !unaligned_.Empty()) {
      const auto [kernel_time, vsync_time] = pairs_.front();
      if (unaligned_.Front().kernel_timestamp_ns <= kernel_time + alignment_interval_ns_) {
        aligned.push_back(TakeOldest(vsync_time - kernel_time));
      } else {
        last_offset_ns_ = vsync_time - kernel_time;
        pairs_.pop_front();
      }
    }
    if (!aligned.empty()) buffer_.PushBack(aligned);
  }

  Sample TakeOldest(int64_t offset_ns) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    Sample sample = unaligned_.PopFront();
    sample.vsync_aligned_timestamp_ns = sample.kernel_timestamp_ns + offset_ns;
    return sample;
  }

  const std::string name_;
  const int64_t alignment_interval_ns_;
  std::atomic<bool> enabled_ = false;

  Mutex mutex_;  // taken before the buffer's locks
  FixedRingBuffer<Sample, kUnalignedCapacity> unaligned_ ABSL_GUARDED_BY(mutex_);
  std::deque<TimestampPair> pairs_ ABSL_GUARDED_BY(mutex_);
  int64_t last_offset_ns_ ABSL_GUARDED_BY(mutex_) = 0;
  std::optional<int64_t> last_periodic_timestamp_ns_ ABSL_GUARDED_BY(mutex_);
  DurationStatistics intervals_ ABSL_GUARDED_BY(mutex_);

  SampleRingBuffer<Sample, kCapacity> buffer_{[](const Sample& sample) { return *sample.vsync_aligned_timestamp_ns; },
                                              nullptr, kSampleIntervalNs};
};

}  // namespace rezaz
