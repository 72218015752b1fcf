#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_frame_tracker.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"

namespace rezaz {
namespace {

constexpr int kMaxIdleAttempts = 5;
constexpr Duration kFrameEndLimit = Milliseconds(66);

}  // namespace

CsiFrameTracker::CsiFrameTracker(CsiDevice* device, const CsiRouting* routing, WatchdogHandler on_hang)
    : device_(*device), routing_(*routing), on_hang_(std::move(on_hang)) {}

void CsiFrameTracker::OnFrameProgrammed(Duration frame_duration) {
  const MutexLock lock(mutex_);
  frame_durations_.Add(frame_duration);
}

Status CsiFrameTracker::HandleFrameStart(const QmisEvent& event) {
  const MutexLock lock(mutex_);
  if (device_.settings().debug_logging) LogTiming(event);
  last_start_ = {event.counter, event.timestamp_ns};
  const int64_t frames = ReadFrameCount().value_or(0);
  frames_at_start_ = {frames, GetCurrentBootTimeNanos()};  // in this order
  if (!device_.settings().hang_detection || !watching_ || !kIspFeEventWatchdog.Get()) return OkStatus();

  const Duration usual_limit = Seconds(1) / (routing_.frame_rate > 0 ? routing_.frame_rate : routing_.max_fps);
  const Duration longest = frame_durations_.GetLongest();
  const Duration limit = longest > usual_limit ? AddWatchMargin(longest, usual_limit) : usual_limit;
  const int32_t link = routing_.csis_link;
  return device_.client().WatchEventSequence(csi::FrameEndEvent(link), csi::FrameStartEvent(link), limit, limit,
                                             on_hang_);
}

void CsiFrameTracker::LogTiming(const QmisEvent& start) {
  const int64_t now = GetCurrentBootTimeNanos();
  const Duration user_interval = Nanoseconds(now - std::exchange(last_start_handled_ns_, now));
  if (start.counter <= 1) return;
  const Duration kernel_interval = Nanoseconds(start.timestamp_ns - last_start_.timestamp_ns);
  const Duration delay = user_interval - kernel_interval;
  const Duration limit = Seconds(1) / routing_.min_fps;
  const std::string prefix =
      "Camera ID(" + routing_.GetCameraText() + ") Csi Link(" + std::to_string(routing_.csis_link);
  if (delay > limit) {
    const PerfTrace trace(0, "CsiContext-csi-dequeue-event-too-long");
    LOG(INFO) << prefix << ") Dequeued SOF event(" << start.counter << ") too long, delayed: " << delay;
  }
  if (kernel_interval > limit) {
    const PerfTrace trace(0, "CsiContext-csi-sof-event-duration-too-long");
    LOG(INFO) << prefix << ") SOF event(" << start.counter << ") duration(" << kernel_interval << ") is too long";
  }
  LOG(INFO) << prefix << ") Dequeued SOF event(" << start.counter << ") delayed " << delay
            << ". SOF duration (kernel: " << kernel_interval << ", user space: " << user_interval
            << "), sensor min fps:" << routing_.min_fps;
}

bool CsiFrameTracker::HandleFrameEnd(const QmisEvent& event) {
  const MutexLock lock(mutex_);
  last_end_ = {event.counter + lost_ends_, event.timestamp_ns};
  const int64_t difference = last_end_.counter - last_start_.counter;
  const Duration span = Nanoseconds(last_end_.timestamp_ns - last_start_.timestamp_ns);
  continuous_errors_ = difference == 0 ? 0 : continuous_errors_ + 1;
  const bool is_miscount = miscounts_.IsMiscount(last_start_, last_end_);
  if (is_miscount) {
    LOG_EVERY_N_SEC(WARNING, 3) << "CSI Link(" << routing_.csis_link
                                << ") unexpected event counts! diff: " << difference
                                << ", count of continuous_errors: " << continuous_errors_
                                << ", (frame_end-frame_start): " << ToInt64Milliseconds(span)
                                << "ms, frame_end: " << last_end_ << ", frame_start: " << last_start_;
  }
  if (device_.settings().debug_logging || event.counter == 1) {
    LOG(INFO) << "Camera ID(" << routing_.GetCameraText() << ") Csi Link(" << routing_.csis_link << "), EOF "
              << event.counter << ", timestamp " << event.timestamp_ns;
  }
  const bool are_starts_miscounted = AreStartsMiscounted(is_miscount);
  frame_ended_.SignalAll();
  return are_starts_miscounted;
}

// Whether the hardware had counted more frames than starts when the latest start was handled. Nothing else tells where
// a frame has lost both its interrupts. A count that was read later than this may be the next frame's already.
bool CsiFrameTracker::IsStartMissing() const {
  return last_start_.counter < frames_at_start_.counter && !MiscountDetector::HasOvertaken(frames_at_start_, last_end_);
}

// The hardware's count tells which interrupt it was. It may be a frame ahead, when the events are handled late.
bool CsiFrameTracker::AreStartsMiscounted(bool is_miscount) {
  if (IsStartMissing()) return true;
  if (!is_miscount && lost_ends_ == 0) return false;
  const StatusOr<int64_t> frames = ReadFrameCount();
  if (!frames.ok()) return miscounts_.IsLasting();
  // A start that comes after all, when the frames have been counted anew without it, is one of no frame. When it was
  // handled late, it has passed for that of a frame whose end was lost.
  if (last_start_.counter > *frames) return true;
  if (!is_miscount) return false;
  // A frame has begun whose start has not come. That is lost, unless it is only late: then the next end agrees.
  const bool is_behind = last_end_.counter < last_start_.counter;
  if (!is_behind && last_start_.counter < *frames) return miscounts_.IsLasting();
  // The same holds for an end that has not come. Counted too early, it would pass for that of the frame that has begun.
  if (is_behind && !miscounts_.IsLasting()) return false;
  // An end was lost, or one that was has come after all.
  const int64_t ended = last_start_.counter - (MiscountDetector::HasOvertaken(last_start_, last_end_) ? 1 : 0);
  lost_ends_ += ended - last_end_.counter;
  last_end_.counter = ended;
  miscounts_.Reset();
  return false;
}

FrameEvent CsiFrameTracker::GetLatestStart() const {
  const MutexLock lock(mutex_);
  return last_start_;
}

int64_t CsiFrameTracker::GetSofCount() const { return GetLatestStart().counter; }

int64_t CsiFrameTracker::GetEofCount() const {
  const MutexLock lock(mutex_);
  return last_end_.counter;
}

StatusOr<int64_t> CsiFrameTracker::ReadFrameCount() const {
  ASSIGN_OR_RETURN(const uint64_t count, device_.client().RegisterRead(routing_.csis_link, csi::kFrameCount));
  return static_cast<int64_t>(count);
}

void CsiFrameTracker::SetWatching(bool watching) {
  const MutexLock lock(mutex_);
  watching_ = watching;
  if (watching || !device_.settings().hang_detection || !routing_.HasLink()) return;
  const int32_t link = routing_.csis_link;
  const Status status = device_.client().UnwatchEventSequence(csi::FrameEndEvent(link), csi::FrameStartEvent(link));
  if (!status.ok()) {
    LOG(INFO) << "kCsiFrameStartEvents[" << link << "] and kCsiFrameEndEvents[" << link
              << "] not being watched by Watchdog. UnwatchEventPair status: " << status;
  }
}

void CsiFrameTracker::Reset() {
  const MutexLock lock(mutex_);
  last_start_ = last_end_ = frames_at_start_ = {};
  lost_ends_ = 0;
  continuous_errors_ = 0;
  miscounts_.Reset();
}

Status CsiFrameTracker::WaitOutIdleInterval() {
  const Duration interval = routing_.csi_info.idle_wait_interval;
  if (interval == ZeroDuration()) return OkStatus();
  ASSIGN_OR_RETURN(const int64_t now, device_.client().GetCurrentTime());
  Duration since_end;
  {
    const MutexLock lock(mutex_);
    since_end = Nanoseconds(now - last_end_.timestamp_ns);
  }
  SleepFor(interval - since_end);
  return OkStatus();
}

Status CsiFrameTracker::WaitUntilCsiIdle() {
  if (!routing_.HasLink() || routing_.csi_info.bypass_idle_wait) return OkStatus();
  const std::string camera = "Camera ID(" + routing_.GetCameraText() + ") ";
  for (int attempt = 0; attempt < kMaxIdleAttempts; ++attempt) {
    RETURN_IF_ERROR(WaitOutIdleInterval());
    const MutexLock lock(mutex_);
    ASSIGN_OR_RETURN(const int64_t frame, ReadFrameCount());
    if (frame <= last_end_.counter) return OkStatus();
    if (routing_.csi_info.immediate_stream_off) {
      LOG(INFO) << camera << "skip wait for EOF " << frame << " for specific sensor";
      return OkStatus();
    }
    if (attempt > 0) LOG(WARNING) << "Csi context " << routing_.csis_link << " wait for more than one frame";
    LOG(INFO) << camera << "Csi is reading frame, wait till EOF " << frame << " signaled";
    const auto has_ended = [&] {
      mutex_.AssertHeld();
      return last_end_.counter >= frame;
    };
    if (!frame_ended_.WaitFor(mutex_, Stretched(kFrameEndLimit), has_ended)) {
      LOG(ERROR) << camera << "Failed to wait till CSI idle. Potential risk on CSI crash";
      return OkStatus();
    }
  }
  return FailedPreconditionErrorBuilder()
         << " failed to wait until csi context " << routing_.csis_link << " idle. Is sensor still streaming?";
}

}  // namespace rezaz
