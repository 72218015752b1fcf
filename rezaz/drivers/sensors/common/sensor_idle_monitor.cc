#include "rezaz/drivers/sensors/common/sensor_idle_monitor.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kPollInterval = Milliseconds(5);
constexpr double kQuietShare = 0.85;  // of a frame; after it the next one may start at any moment
constexpr double kRecheckShare = 0.2;
constexpr Duration kShortestRecheck = Milliseconds(1);
constexpr Duration kLongestRecheck = Milliseconds(800);

}  // namespace

void SensorIdleMonitor::OnFrameStart() {
  MutexLock lock(mutex_);
  is_reading_frame_ = true;
  if (std::exchange(awaits_first_sof_, false)) changed_.SignalAll();
}

uint64_t SensorIdleMonitor::OnFrameEnd() {
  MutexLock lock(mutex_);
  is_reading_frame_ = false;
  changed_.SignalAll();
  return ++eof_count_;
}

void SensorIdleMonitor::ExpectFirstSof() {
  MutexLock lock(mutex_);
  awaits_first_sof_ = setup_.properties.uses_first_sof_fence;
}

void SensorIdleMonitor::WaitForFirstSof() {
  MutexLock lock(mutex_);
  if (!awaits_first_sof_) return;
  LOG(INFO) << setup_.name << " stream off waiting for first sof after stream on";
  const auto has_come = [this] {
    mutex_.AssertHeld();
    return !awaits_first_sof_;
  };
  if (!changed_.WaitFor(mutex_, Stretched(kTimeout), has_come)) {
    LOG(WARNING) << setup_.name << " waiting for first SOF time out, might be in long exposure mode";
  }
  awaits_first_sof_ = false;
}

void SensorIdleMonitor::Reset() {
  MutexLock lock(mutex_);
  awaits_first_sof_ = is_reading_frame_ = false;
  eof_count_ = 0;
}

bool SensorIdleMonitor::IsReadingFrame() {
  MutexLock lock(mutex_);
  return is_reading_frame_;
}

uint32_t SensorIdleMonitor::ExpectedFrameCount() {
  const uint32_t period = *setup_.registers.frame_count_period;
  MutexLock lock(mutex_);
  return (eof_count_ + period - 1) % period + 1;
}

Status SensorIdleMonitor::WaitUntilSensorIdle(const FrameTimeline& timeline) {
  const PerfTrace trace(0, "Sensor: WaitUntilSensorIdle");
  return setup_.options.idle_told_by_frame_end ? WaitUntilSensorIdleWithFrameCompletion(timeline)
                                               : WaitUntilSensorIdleWithoutFrameCompletion();
}

Status SensorIdleMonitor::WaitUntilSensorIdleWithoutFrameCompletion() {
  if (!setup_.registers.frame_count) {
    LOG(INFO) << "couldn't determine sensor idle state without frame count register.";
    return OkStatus();
  }
  for (const Time start = SensorNow();; SleepFor(kPollInterval)) {
    const Duration elapsed = SensorNow() - start;
    const StatusOr<uint32_t> count = bus_.ReadFrameCount();
    if (!count.ok()) {
      LOG(WARNING) << setup_.name << " Got error during frame count polling: " << count.status();
    } else if (*count == kIdleFrameCount) {
      LOG(INFO) << setup_.name << " is IDLE with 0xFF framecount. is_reading_frame: " << IsReadingFrame()
                << " delay: " << elapsed;
      return OkStatus();
    }
    if (elapsed >= Stretched(kTimeout)) break;
  }
  return DeadlineExceededErrorBuilder() << "WaitUntilSensorIdleWithoutFrameCompletion timed out for " << setup_.name;
}

Status SensorIdleMonitor::WaitUntilSensorIdleWithFrameCompletion(const FrameTimeline& timeline) {
  if (!setup_.registers.frame_count || !setup_.registers.frame_count_period) return OkStatus();
  const auto is_busy = [this](const StatusOr<uint32_t>& count) {
    return IsReadingFrame() || (count.ok() && *count != kIdleFrameCount && *count != ExpectedFrameCount());
  };
  StatusOr<uint32_t> count = bus_.ReadFrameCount();
  if (!count.ok()) LOG(WARNING) << setup_.name << " Get frame count failed!";
  if (is_busy(count)) {
    LOG(INFO) << setup_.name << " is_reading_frame:" << IsReadingFrame()
              << ", frame count:" << (count.ok() ? StrCat(*count) : "na")
              << ", eof event count:" << ExpectedFrameCount() << ", waiting for last frame EOF.";
    return WaitForLastFrameEnd();
  }
  if (!count.ok()) return OkStatus();

  const Duration frame_time = timeline.GetFrameTime(timeline.current_frame_count);
  const Duration since_sof = SensorNow() - timeline.last_sof_time.value_or(InfinitePast());
  if (since_sof > frame_time * kQuietShare) {
    LOG(INFO) << setup_.name << " Duration to last SOF is over " << frame_time * kQuietShare
              << " duration: " << since_sof << ", frame time: " << frame_time;
    const Duration longest = *count == kIdleFrameCount ? kLongestRecheck : InfiniteDuration();
    SleepFor(std::clamp(frame_time * kRecheckShare, kShortestRecheck, longest));
    count = bus_.ReadFrameCount();
    if (is_busy(count)) {
      LOG(INFO) << setup_.name << " Next SOF is about to come: frame count:" << count.value_or(0u)
                << ", eof event count:" << ExpectedFrameCount() << ", waiting for last frame EOF.";
      return WaitForLastFrameEnd();
    }
  }
  LOG(INFO) << setup_.name << " is IDLE : is_reading_frame:" << IsReadingFrame()
            << ", frame count:" << count.value_or(0u) << ", eof event count:" << ExpectedFrameCount();
  return OkStatus();
}

Status SensorIdleMonitor::WaitForLastFrameEnd() {
  const auto deadline = std::chrono::steady_clock::now() + ToChronoNanoseconds(Stretched(kTimeout));
  for (uint64_t seen = UINT64_MAX;;) {
    {
      MutexLock lock(mutex_);
      const auto has_ended = [&] {
        mutex_.AssertHeld();
        return !is_reading_frame_ && eof_count_ != seen;
      };
      if (!changed_.WaitFor(mutex_, deadline - std::chrono::steady_clock::now(), has_ended)) {
        return DeadlineExceededErrorBuilder() << setup_.name << " did not end its last frame";
      }
      seen = eof_count_;
    }
    const StatusOr<uint32_t> count = bus_.ReadFrameCount();
    if (count.ok() && (*count == kIdleFrameCount || *count == ExpectedFrameCount())) {
      LOG(INFO) << setup_.name << " Received last EOF, sensor frame count:" << *count
                << ", offset eof event count:" << ExpectedFrameCount();
      LOG(INFO) << setup_.name << " EOF received; signal fence and stream off.";
      return OkStatus();
    }
  }
}

}  // namespace rezaz
