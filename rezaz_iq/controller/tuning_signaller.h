// Signals tuning points in the order in which they come, on a thread of its own, so that whatever listens to their
// fences does not run on the tuning node's. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <thread>

#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/tuning_point.h"

namespace rezaz {

class TuningSignaller {
 public:
  // The thread runs from the first start to the last stop, which waits until all points are signalled.
  void Start();
  void Stop();

  // Does nothing while the thread is stopped.
  void Enqueue(std::shared_ptr<TuningPoint> point);

 private:
  class Worker {
   public:
    ~Worker();
    void Push(std::shared_ptr<TuningPoint> point) { queue_.Push(std::move(point)); }

   private:
    void SignallingThreadLoop();

    BlockingQueue<std::shared_ptr<TuningPoint>> queue_;
    std::thread thread_{&Worker::SignallingThreadLoop, this};
  };

  Mutex mutex_;
  uint32_t users_ ABSL_GUARDED_BY(mutex_) = 0;
  std::unique_ptr<Worker> worker_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
