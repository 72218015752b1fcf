// Hands out the pools on which sessions run their graphs: one for each camera, kept as long as the device so that a
// camera opens faster, or else one for each session.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_pool.h"

namespace rezaz {

// Thread-safe. While threads persist, a session id is fatal.
class ThreadPoolController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kThreadPool;

  ThreadPoolController(int32_t default_num_threads, bool persist_threads)
      : default_num_threads_(default_num_threads), persist_threads_(persist_threads) {}

  std::string GetName() const override { return "ThreadPoolController"; }
  bool persist_threads() const { return persist_threads_; }

  // Keeps a persistent pool that is there, and replaces any other.
  void CreateThreadPool(const CameraId& camera, std::optional<uint64_t> session_id);
  // Valid until the pool is replaced or released.
  StatusOr<ThreadPool*> GetThreadPool(const CameraId& camera, std::optional<uint64_t> session_id) const;
  // Waits for the tasks of the pool. Leaves a persistent one alone.
  void ReleaseThreadPool(const CameraId& camera, std::optional<uint64_t> session_id);

 private:
  using ThreadPoolKey = std::pair<CameraId, std::optional<uint64_t>>;

  ThreadPoolKey MakeKey(const CameraId& camera, std::optional<uint64_t> session_id) const;

  const int32_t default_num_threads_;
  const bool persist_threads_;
  mutable Mutex mutex_;  // not held while a pool ends
  std::map<ThreadPoolKey, std::unique_ptr<ThreadPool>> pools_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
