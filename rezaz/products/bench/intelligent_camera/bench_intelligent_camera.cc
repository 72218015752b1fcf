#include "rezaz/products/bench/intelligent_camera/bench_intelligent_camera.h"

#include <pthread.h>

#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "rezaz/api/thread/mutex.h"

namespace rezaz::bench {
namespace {

constexpr Duration kPeriod = Microseconds(33'333);

}  // namespace

class BenchIntelligentCamera::Feed {
 public:
  int32_t active_cameras() {
    const MutexLock lock(mutex_);
    return active_cameras_;
  }

  int64_t Add(std::weak_ptr<IntelligentCameraListener> listener) {
    const MutexLock lock(mutex_);
    listeners_[++last_id_] = std::move(listener);
    changed_.Signal();
    return last_id_;
  }

  bool Remove(int64_t id) {
    const MutexLock lock(mutex_);
    return listeners_.erase(id) == 1;
  }

  void ChangeActiveCameras(int32_t change) {
    const MutexLock lock(mutex_);
    active_cameras_ += change;
    if (active_cameras_ == 1 || listeners_.empty()) return;
    error_ = active_cameras_ == 0 ? IntelligentCameraError::kNoActiveCamera
                                  : IntelligentCameraError::kMultipleActiveSessions;
    changed_.Signal();
  }

  void Stop() {
    const MutexLock lock(mutex_);
    stopping_ = true;
    changed_.Signal();
  }

  void Run() {
    pthread_setname_np(pthread_self(), "IntelligentCam");
    IntelligentCameraData data;
    std::optional<IntelligentCameraError> error;
    while (const auto listeners = WaitForTurn(error)) {
      ++data.sequence;
      data.time = 1e-9 * GetCurrentBootTimeNanos();
      data.auxiliary.a3 = static_cast<int32_t>(listeners->size());
      for (const auto& weak : *listeners) {
        const auto listener = weak.lock();
        if (listener == nullptr) continue;
        if (error) {
          listener->OnError(*error);
        } else {
          listener->OnCameraData(data);
        }
      }
    }
  }

 private:
  using Listeners = std::vector<std::weak_ptr<IntelligentCameraListener>>;

  // Nothing when the feed ends.
  std::optional<Listeners> WaitForTurn(std::optional<IntelligentCameraError>& error) {
    const MutexLock lock(mutex_);
    while (listeners_.empty() && !stopping_) changed_.Wait(mutex_);
    changed_.WaitFor(mutex_, kPeriod, [this] {
      mutex_.AssertHeld();
      return stopping_ || error_.has_value();
    });
    if (stopping_) return std::nullopt;
    error = std::exchange(error_, std::nullopt);
    Listeners listeners;
    for (const auto& [id, listener] : listeners_) listeners.push_back(listener);
    return listeners;
  }

  Mutex mutex_;  // not held while a listener is called
  CondVar changed_;
  std::map<int64_t, std::weak_ptr<IntelligentCameraListener>> listeners_ ABSL_GUARDED_BY(mutex_);
  int64_t last_id_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t active_cameras_ ABSL_GUARDED_BY(mutex_) = 0;
  std::optional<IntelligentCameraError> error_ ABSL_GUARDED_BY(mutex_);
  bool stopping_ ABSL_GUARDED_BY(mutex_) = false;
};

BenchIntelligentCamera::BenchIntelligentCamera()
    : feed_(std::make_shared<Feed>()), thread_([feed = feed_] { feed->Run(); }) {}

BenchIntelligentCamera::~BenchIntelligentCamera() {
  feed_->Stop();
  if (thread_.get_id() == std::this_thread::get_id()) {
    thread_.detach();
  } else {
    thread_.join();
  }
}

int32_t BenchIntelligentCamera::GetActiveCameraSessionCount() { return feed_->active_cameras(); }

int64_t BenchIntelligentCamera::CreateSession(const IntelligentCameraSessionParams&,
                                              std::weak_ptr<IntelligentCameraListener> listener) {
  return feed_->Add(std::move(listener));
}

Status BenchIntelligentCamera::EndSession(int64_t session_id) {
  return feed_->Remove(session_id) ? OkStatus() : NotFoundError("There is no such session");
}

void BenchIntelligentCamera::NotifyCaptureSessionOpen(const CameraId&, uint64_t) { feed_->ChangeActiveCameras(1); }

void BenchIntelligentCamera::NotifyCaptureSessionClose(const CameraId&) { feed_->ChangeActiveCameras(-1); }

}  // namespace rezaz::bench
