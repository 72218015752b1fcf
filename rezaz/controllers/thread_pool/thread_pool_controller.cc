#include "rezaz/controllers/thread_pool/thread_pool_controller.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kThreadPoolSize{
    "vendor.camera.debug.thread_pool_size", 0,
    "threads with which a session begins, up to 50, until its graph takes what it needs; "
    "0: as many as the product has"};
constexpr int32_t kMostThreads = 50;  // a mistyped number must not use up the threads of the whole device

}  // namespace

void ThreadPoolController::CreateThreadPool(const CameraId& camera, std::optional<uint64_t> session_id) {
  std::unique_ptr<ThreadPool> replaced;
  MutexLock lock(mutex_);
  std::unique_ptr<ThreadPool>& pool = pools_[MakeKey(camera, session_id)];
  if (persist_threads_ && pool != nullptr) return;

  // A pool without a thread would never open the session.
  const int32_t requested = kThreadPoolSize.Get();
  const int32_t size = requested > 0 ? std::min(requested, kMostThreads) : default_num_threads_;
  replaced = std::exchange(pool, std::make_unique<ThreadPool>(size, persist_threads_ ? "DevicePool" : "SessionPool"));
}

StatusOr<ThreadPool*> ThreadPoolController::GetThreadPool(const CameraId& camera,
                                                          std::optional<uint64_t> session_id) const {
  MutexLock lock(mutex_);
  if (const auto pool = pools_.find(MakeKey(camera, session_id)); pool != pools_.end()) return pool->second.get();
  StatusBuilder error = NotFoundErrorBuilder();
  error << "ThreadPool not found for logical_camera_id: " << camera.GetVorivuCameraHalIdDeprecated();
  if (session_id.has_value()) error << ", session_id: " << *session_id;
  return Status(error);
}

void ThreadPoolController::ReleaseThreadPool(const CameraId& camera, std::optional<uint64_t> session_id) {
  const ThreadPoolKey key = MakeKey(camera, session_id);
  if (persist_threads_) return;
  decltype(pools_)::node_type released;
  MutexLock lock(mutex_);
  released = pools_.extract(key);
}

ThreadPoolController::ThreadPoolKey ThreadPoolController::MakeKey(const CameraId& camera,
                                                                  std::optional<uint64_t> session_id) const {
  if (persist_threads_) CHECK(!session_id.has_value()) << "session_id should not be provided when persisting threads.";
  return {camera, session_id};
}

}  // namespace rezaz
