/*
 * Waits on a thread of its own for the kernel's events about one sensor and passes them on. Run
 * sets a deadline for the next frame start and gives what arrives to HandleEvent, which tells
 * frame events, in-band interrupts and transaction results apart; a missed deadline goes to
 * HandleSofTimeout. Frame starts feed the timeline, the shutters and the pending transitions.
 * deadline_, waiting_since_ and timed_out_ are set before the thread begins and are then its own,
 * while times_ is shared with NoteStreamOn under times_mutex_.
 */
#include "rezaz/drivers/sensors/common/sensor_event_loop.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/drivers/sensors/common/realtime_thread.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kStreamingTimeout = Seconds(1);
constexpr Duration kIdleTimeout = Seconds(5);
constexpr Duration kToleratedEventDelay = Milliseconds(10);
constexpr Duration kPauseAfterError = Milliseconds(5);  // a device that is gone fails at once, again and again
constexpr EventId kInBandInterrupt = {0, QMIS_CODE_IN_BAND_INTERRUPT};

// An unset source matches nothing, so the event goes on to the later checks of HandleEvent.
bool Is(const QmisEvent& event, const std::optional<SensorFrameEvents::Source>& source) {
  return source && source->event == event.id;
}

}  // namespace

void SensorEventLoop::Start() {
  if (IsRunning()) return;
  event_thread_enabled_ = true;
  deadline_ = InfinitePast();
  waiting_since_ = SensorNow();
  timed_out_ = false;
  event_thread_ = std::thread([this] { Run(); });
  LOG(INFO) << name_ << " event thread started.";
}

void SensorEventLoop::Stop() {
  if (!IsRunning()) return;
  // Cleared before Abort: a loop woken with the flag still set would begin another wait. If Abort
  // fails, join lasts until the current wait ends by itself. The event thread must not call Stop,
  // as it cannot join itself.
  event_thread_enabled_ = false;
  if (!context_.bus.client().Abort().ok()) {
    LOG(WARNING) << "failed to abort qmis event waiting, extra delay expected before stop";
  }
  event_thread_.join();
  LOG(INFO) << name_ << " event thread stopped.";
}

void SensorEventLoop::DrainEvents() {
  // While the thread runs, pending events are its to handle; taking them here would lose frame
  // starts and results.
  if (!IsRunning()) DrainPendingEvents(&context_.bus.client());
}

void SensorEventLoop::NoteStreamOn() {
  MutexLock lock(times_mutex_);
  // Replaces the whole struct, so the success time of an earlier start cannot enter the delays of
  // this one.
  times_ = {.submitted = SensorNow()};
}

Duration SensorEventLoop::GetFrameTimeout() const {
  const FrameTimeline timeline = context_.timeline.Get();
  // The longer of the two frame times covers a change of frame length: with 50 ms before and 33 ms
  // now, a streaming sensor gets the stretched second plus 50 ms.
  return (context_.IsStreaming() ? Stretched(kStreamingTimeout) : kIdleTimeout) +
         std::max(timeline.current_frame_time, timeline.previous_frame_time);
}

void SensorEventLoop::Run() {
  if (!SetRealtimeThread("QmisEvent:Sensor")) {
    LOG(INFO) << name_ << ": SetRealtimeThread failed on sensor event thread";
  }
  while (event_thread_enabled_) {
    const Time start = SensorNow();
    // This step never moves the deadline back: with waiting_since_ at 10 s and a timeout of 1.05 s
    // it is 11.05 s, and stays there if the frame time then shrinks. Frame starts, timeouts and
    // stream-on results renew waiting_since_; other events do not start the wait anew.
    deadline_ = std::max(deadline_, waiting_since_ + GetFrameTimeout());
    const StatusOr<QmisEvent> event = context_.bus.client().WaitForEvent(deadline_ - start);
    if (event.ok()) {
      HandleEvent(*event, SensorNow() - start);
    } else if (IsDeadlineExceeded(event.status())) {
      HandleSofTimeout();
    } else if (event.status().code() != StatusCode::kAborted) {
      LOG_EVERY_N_SEC(WARNING, 1) << "Event dequeue error: " << event.status();
      SleepFor(kPauseAfterError);
    }
  }
  // Frames that did start keep their true timestamps, and the end of the stream is recorded.
  for (StatusOr<QmisEvent> event; (event = TakePendingEvent(&context_.bus.client())).ok();)
    HandleEvent(*event, ZeroDuration());
}

void SensorEventLoop::HandleSofTimeout() {
  const FrameTimeline timeline = context_.timeline.Get();
  LOG(WARNING) << name_ << " sof timeout, last frame count " << timeline.current_frame_count << " last frame times "
               << timeline.previous_frame_time << " " << timeline.current_frame_time << " "
               << timeline.GetFrameTime(timeline.current_frame_count);
  // Starts a full new wait; otherwise the deadline would stay in the past and timeouts would
  // follow without pause.
  waiting_since_ = SensorNow();
  const bool again = std::exchange(timed_out_, true);
  if (!context_.setup.registers.frame_count) return;
  const StatusOr<uint32_t> count = context_.bus.ReadFrameCount();
  if (!count.ok()) {
    LOG(ERROR) << name_ << " sof timeout, read frame count failed " << count.status();
    return;
  }
  // The product hears only of repeated timeouts with no frame start between them, and after the
  // register was read, so that the log shows the sensor as the timeout found it.
  if (again) context_.setup.product->OnSofTimeout();
  if (*count != kIdleFrameCount) {
    LOG(WARNING) << name_ << " sof timeout, frame count register: " << *count;
    return;
  }
  MutexLock lock(times_mutex_);
  LOG(WARNING) << name_ << " sof timeout, sensor is not streaming"
               << (times_.succeeded ? " although stream-on transaction took place."
                                    : " because stream on transaction didn't take place.");
}

void SensorEventLoop::HandleEvent(const QmisEvent& event, Duration dequeue_delay) {
  if (Is(event, context_.frame_events.frame_start())) return HandleFrameStart(event, dequeue_delay);
  if (Is(event, context_.frame_events.frame_end())) {
    const uint64_t count = context_.idle_monitor.OnFrameEnd();
    if (context_.setup.debug.event_log) {
      LOG(INFO) << name_ << ": Received EOF event: Counter: " << count << " Time: " << event.timestamp_ns;
    }
  } else if (event.id == kInBandInterrupt) {
    const Status status = context_.setup.product->HandleInBandInterrupt(event);
    if (!status.ok()) LOG(ERROR) << name_ << " Error handling In-Band-Interrupt : " << status;
  } else {
    HandleTransactionEnd(event);
  }
}

void SensorEventLoop::HandleTransactionEnd(const QmisEvent& event) {
  const bool ok = !event.id.Has(QMIS_EVENT_ERROR);
  // Compares with the one id that fits the outcome, so where a kind is tested twice, first with
  // ok, the second test is left with its errors.
  const auto ends = [&](SensorTransaction kind) { return event.id == (ok ? SuccessEvent(kind) : ErrorEvent(kind)); };
  if (ends(SensorTransaction::kTemperature)) {
    context_.temperature.OnEvent(event);
  } else if (ends(SensorTransaction::kStreamOn)) {
    // Run only moves the deadline later, so the one from the idle time, with its 5 s, must go
    // before the shorter streaming timeout can count.
    deadline_ = InfinitePast();
    waiting_since_ = SensorNow();
    ok ? HandleStreamOnSuccess(event) : HandleStreamOnFailure(event);
  } else if (ends(SensorTransaction::kStreamOff) && ok) {
    LOG(INFO) << name_ << " stream off success.";
    RecordStreamState(/*on=*/false, event.timestamp_ns);
  } else if (ends(SensorTransaction::kStreamOff)) {
    LOG(ERROR) << name_ << " stream off error.";
  } else if (ends(SensorTransaction::kResume) && ok) {
    LOG(INFO) << name_ << " resume succeed.";
    MutexLock lock(times_mutex_);
    times_.succeeded = SensorNow();
  } else if (ends(SensorTransaction::kResume)) {
    LOG(ERROR) << name_ << " failed to resume. Will attempt to stream on upon next frame";
    context_.stream_on_failed = true;
  } else if (ends(SensorTransaction::kTransition)) {
    // The list is in order, so the failed transition is taken to be its first. A successful one
    // stays until OnFrameStart reaches its last frame.
    if (!ok) context_.pending_transitions.RemoveFirst();
    const FrameTimeline timeline = context_.timeline.Get();
    const std::string when =
        StrCat(" last request id ", timeline.current_request_id, " frame count ", timeline.current_frame_count);
    if (ok) LOG(INFO) << name_ << " virtual transition success." << when;
    if (!ok) LOG(ERROR) << name_ << " virtual transition error." << when;
  } else {
    LOG_EVERY_N_SEC(WARNING, 5) << "Unexpected events dequeued: " << event.id;
  }
}

void SensorEventLoop::HandleFrameStart(const QmisEvent& event, Duration dequeue_delay) {
  const SensorSetup& setup = context_.setup;
  timed_out_ = false;
  waiting_since_ = SensorNow();
  context_.idle_monitor.OnFrameStart();
  // Takes the kernel's own count, not the frame_count worked out below, which differs in batches.
  context_.pending_transitions.OnFrameStart(event.counter);
  if (setup.options.use_isp_timestamp) {
    if (QmisClient::ParseTransactionResponse(event).ok()) {
      LOG_EVERY_N_SEC(INFO, 60) << name_ << " GetSofTimestamp failed. ISPFE SoF timestamp is not available.";
    } else {
      LOG_EVERY_N_SEC(WARNING, 60) << name_ << " No event payload from SOF events.";
    }
  }

  const Time time = FromUnixNanos(event.timestamp_ns);
  int32_t frames = 1;  // that this event stands for
  int64_t frame_count = 0;
  const FrameTimeline before = context_.timeline.Update([&](FrameTimeline& timeline) {
    const FrameTimeline copy = timeline;
    if (setup.options.one_frame_event_per_batch) frames = std::max(timeline.batch_size, 1);
    // The number of the batch's first frame: with batches of 4, event 3 gives (3 - 1) * 4 + 1 = 9.
    // Without batches it is the counter itself.
    frame_count = timeline.current_frame_count = std::max<int64_t>((event.counter - 1) * frames + 1, 0);
    timeline.last_sof_time = time;
    return copy;
  });
  // Counter 1 begins a stream, and a last_sof_time from before it would measure the pause, so the
  // timeline's frame time is used instead. Later, events 40 ms apart with batches of 4 give 10 ms
  // a frame.
  const bool is_first = event.counter == 1 || !before.last_sof_time;
  const Duration frame_duration = is_first ? before.current_frame_time : (time - *before.last_sof_time) / frames;
  if (SensorDriver* const twin = context_.modes.virtual_driver()) twin->SetCurrentFrameCount(frame_count);
  for (int32_t i = 0; i < frames; ++i) {
    // Frames without an event of their own get reckoned times: 9 to 12 of that batch at 0, 10, 20
    // and 30 ms after the event's timestamp.
    context_.shutter_notification_manager.OnStartOfFrame(frame_count + i, ToUnixNanos(time + frame_duration * i));
  }

  if (is_first) LogFirstFrame(before.exposure_time);
  if (setup.debug.event_log) {
    LOG(INFO) << name_ << ": Received SOF event: Counter: " << event.counter << " Time: " << event.timestamp_ns
              << " frame duration: " << frame_duration << " event dequeue delay: " << dequeue_delay;
  }
  // The wait for the first frame includes the start and a whole exposure.
  if (!is_first && dequeue_delay > frame_duration * frames + Stretched(kToleratedEventDelay)) {
    // dequeue_delay counts from the start of the wait, so even a punctual event can take a whole
    // interval: here the batch's 40 ms, to which the stretched tolerance is added.
    LOG(WARNING) << name_ << " SOF event is delayed in kernel. optimal event deque delay: " << frame_duration
                 << " event dequeue delay: " << dequeue_delay;
  }
}

void SensorEventLoop::LogFirstFrame(Duration exposure_time) {
  const Time now = SensorNow();
  MutexLock lock(times_mutex_);
  if (!times_.submitted) return;
  const PerfTrace trace = context_.setup.Step("Sensor: 1st SOF received ");
  std::string transaction = " Delay from stream on transaction is not timed.";
  if (const std::optional<Time> succeeded = times_.succeeded) {
    transaction = StrCat(" Delay from stream on transaction: ", FormatDuration(now - *succeeded),
                         " (Delay - exposure time): ", FormatDuration(now - *succeeded - exposure_time));
  }
  LOG(INFO) << name_ << " 1st SOF arrived. Delay from stream on: " << now - *times_.submitted << transaction;
  // Limits the report to one for each NoteStreamOn.
  times_.submitted.reset();
}

void SensorEventLoop::RecordStreamState(bool on, int64_t time) const {
  const CpaHandle analyzer = context_.setup.performance_analyzer;
  if (const std::optional<uint32_t> camera = context_.modes.GetCameraIdentity()) {
    analyzer.RecordSensorStreamState(*camera, on ? 0 : 1, time);
  } else {
    LOG(WARNING) << name_ << (on ? " stream on" : " stream off") << " success without valid camera id configured";
  }
}

void SensorEventLoop::HandleStreamOnSuccess(const QmisEvent& event) {
  context_.stream_start.Signal(OkStatus());
  const PerfTrace trace = context_.setup.Step("Sensor: stream on done");
  RecordStreamState(/*on=*/true, event.timestamp_ns);
  {
    MutexLock lock(times_mutex_);
    times_.succeeded = SensorNow();
    LOG(INFO) << name_ << " stream on success. Transaction delay"
              << (times_.submitted ? ": " + FormatDuration(*times_.succeeded - *times_.submitted) : " is not timed.");
  }
  // Called after the block above has released times_mutex_, so the callback may itself lead to
  // NoteStreamOn.
  if (context_.setup.setmode_callback) context_.setup.setmode_callback();
  context_.bus.TrackStreamOnTransactionResponse(event, /*may_try_again=*/false);
}

void SensorEventLoop::HandleStreamOnFailure(const QmisEvent& event) {
  // Once Stop has cleared the flag, no new try is allowed, since this thread is about to end and
  // would not handle its result.
  const auto [transaction_id, request_id, withdrawn, tried_again] =
      context_.bus.TrackStreamOnTransactionResponse(event, /*may_try_again=*/event_thread_enabled_);
  // A start that was withdrawn or is being tried again leaves the flag, the fence and the shutters
  // as they are; a new try settles them with its own result.
  if (withdrawn || tried_again) return;
  if (context_.setup.options.sensor_ispfe_sync_in_kernel_without_barrier) {
    LOG(WARNING) << name_ << " stream on failed, fence might be aborted by ISP-FE.";
  } else {
    LOG(ERROR) << name_ << " stream on error.";
  }
  // First the flag: whoever learns of the failure from a shutter finds the sensor stopped.
  context_.stream_on_failed = true;
  context_.stream_start.Signal(AbortedError("The sensor has not started"));
  // Without a request id nothing tells which shutters wait for this start, so they are left
  // pending.
  if (request_id) {
    context_.shutter_notification_manager.CleanupPendingShutters(request_id);
  } else {
    LOG(ERROR) << name_
               << " Shutter notification is not cleared upon stream-on failure because the corresponding "
                  "request id of "
               << transaction_id << " is not found";
  }
}

}  // namespace rezaz
