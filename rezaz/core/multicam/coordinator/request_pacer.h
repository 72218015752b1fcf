// Holds the caller of a logical request back: while a flush is under way, and, with two-stage processing, until the
// request is split and every camera has room for another. One caller at a time; otherwise thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/time_triggered_task_pool.h"
#include "rezaz/core/session_context.h"

namespace rezaz {

class RequestPacer {
 public:
  // `has_room` is called under the pacer's lock. With a ratio, the caller goes on that share of a frame after the
  // readout that made room, so that the next request is as fresh as it can be.
  RequestPacer(std::function<bool()> has_room, std::optional<float> defer_time_ratio);
  ~RequestPacer();

  void Start();
  void Stop();  // ends every wait; a request that is not split by then is Cancelled

  // The way of a request. Only two-stage processing waits for room.
  Status Enter();
  void OnSplit();
  Status WaitForRoom();

  void OnShutter(const ShutterInfo& shutter);

  // A flush ends when that many cameras have reported its end.
  void BeginFlush(uint32_t cameras);
  void WaitUntilSplit();
  void EndFlushOfCamera();

 private:
  enum class Stage { kIdle, kEntered, kSplit, kDeferred };

  void Release() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::function<bool()> has_room_;
  const std::optional<float> defer_time_ratio_;
  std::unique_ptr<TimeTriggeredTaskPool> deferred_pool_;
  std::shared_ptr<TimeTriggeredTaskPool::Task> deferred_release_;

  Mutex mutex_;
  CondVar changed_;
  bool running_ ABSL_GUARDED_BY(mutex_) = true;
  uint64_t stops_ ABSL_GUARDED_BY(mutex_) = 0;
  Stage stage_ ABSL_GUARDED_BY(mutex_) = Stage::kIdle;
  bool was_split_ ABSL_GUARDED_BY(mutex_) = true;  // else the latest request was lost in a stop
  int64_t entry_time_ns_ ABSL_GUARDED_BY(mutex_) = 0;
  uint32_t flush_pending_count_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
