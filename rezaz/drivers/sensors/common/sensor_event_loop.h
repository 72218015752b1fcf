// The thread that follows a streaming sensor: its frame starts and ends, and the ends of the driver's transactions. It
// also notices when frames stop coming.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <thread>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/sensor_context.h"

namespace rezaz {

// Its operations need the driver's I/O lock.
class SensorEventLoop {
 public:
  explicit SensorEventLoop(SensorContext& context) : context_(context), name_(context.setup.name) {}
  ~SensorEventLoop() { Stop(); }

  void SetEventThreadEnabled(bool enable) { enable ? Start() : Stop(); }
  bool IsRunning() const { return event_thread_.joinable(); }

  // While it is stopped: drops what the last stream has left in the queue.
  void DrainEvents();

  // Just before the transaction that starts or resumes a stream, for the delays in the log.
  void NoteStreamOn();

 private:
  struct StreamOnTimes {
    std::optional<Time> submitted;  // until the first frame
    std::optional<Time> succeeded;
  };

  void Start();
  void Stop();
  void Run();
  Duration GetFrameTimeout() const;
  void HandleSofTimeout();
  void HandleEvent(const QmisEvent& event, Duration dequeue_delay);
  void HandleTransactionEnd(const QmisEvent& event);
  void HandleFrameStart(const QmisEvent& event, Duration dequeue_delay);
  void HandleStreamOnSuccess(const QmisEvent& event);
  void HandleStreamOnFailure(const QmisEvent& event);
  void LogFirstFrame(Duration exposure_time);
  void RecordStreamState(bool on, int64_t time) const;

  SensorContext& context_;
  const std::string& name_;
  std::atomic<bool> event_thread_enabled_ = false;
  std::thread event_thread_;

  // Of the thread.
  Time waiting_since_;  // for a frame start: no other event puts the deadline off
  Time deadline_ = InfinitePast();
  bool timed_out_ = false;  // since the last frame start

  Mutex times_mutex_;
  StreamOnTimes times_ ABSL_GUARDED_BY(times_mutex_);
};

}  // namespace rezaz
