// Keeps the simulated sensors from outrunning the program on a slow or busy workstation, so that load changes how long
// a run takes and not what it gives.
//
// With patient pacing the starts and ends of frames are held until the process is idle. Whatever must keep its distance
// to frames (other sensors, a flash pulse) counts in paced time: the boot clock less all holds.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "platform/imaging_driver/job_thread.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

enum class Pacing { kPatient, kReal };

// Waits until no other thread of the process runs, waits for a processor or is in a pacer's hold, and no answer of the
// simulated hardware to a submission is under way. False when that did not happen within `limit`. For tests that go on
// when all consequences of an event are over.
bool WaitUntilIdle(std::chrono::nanoseconds limit = std::chrono::seconds(60));

// An answer is under way for as long as somebody holds this, also while every thread sleeps.
std::shared_ptr<const void> AnnounceAnswer();

// Thread-safe. Holds block their caller, who must hold no lock meanwhile.
class Pacer {
 public:
  using Nanoseconds = std::chrono::nanoseconds;

  // "vendor.camera.sim.pacing" wins over `pacing`, and is read at each hold.
  Pacer(JobThread& timeline, Pacing pacing) : timeline_(timeline), pacing_(pacing) {}

  Nanoseconds Now() const;  // paced
  // Now, for a stream that begins. A stall that is noticed later takes less than a frame back from it.
  Nanoseconds BeginStream();
  Nanoseconds ToBootTime(Nanoseconds paced_time) const;
  void RunAt(Nanoseconds paced_time, std::function<void()> job);  // on the timeline

  // Before a frame's ends are raised, from any thread. Gives up after a second; returns at once with real pacing.
  void Hold();

  // Before `source` starts the frame that is due at the paced time `due`; returns the paced time at which it does
  // start. Starts of different sources less than half a frame apart share one hold. From the timeline.
  Nanoseconds HoldFrameStart(const void* source, Nanoseconds due, Nanoseconds frame_time);

 private:
  bool IsPatient() const;
  void HoldUntilIdle();
  Nanoseconds NowLocked() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  JobThread& timeline_;
  const Pacing pacing_;

  mutable platform::Mutex mutex_;
  Nanoseconds held_ ABSL_GUARDED_BY(mutex_){};  // by the holds that are over
  int holds_ ABSL_GUARDED_BY(mutex_) = 0;       // paced time stands still while there is one
  Nanoseconds held_since_ ABSL_GUARDED_BY(mutex_){};
  Nanoseconds latest_stream_ ABSL_GUARDED_BY(mutex_){};  // when it began
  // Wait for the holds to end.
  std::vector<std::pair<Nanoseconds, std::function<void()>>> overtaken_jobs_ ABSL_GUARDED_BY(mutex_);

  // Of the timeline: the latest start that was held.
  const void* held_source_ = nullptr;
  Nanoseconds held_due_{};
  Nanoseconds left_out_{};  // the time of the frames that were due before it, and did not come
};

}  // namespace imaging_driver
