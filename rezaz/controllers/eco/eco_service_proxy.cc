#include "rezaz/controllers/eco/eco_service_proxy.h"

#include <fmt/format.h>

#include <cstdlib>
#include <map>
#include <vector>

#include "platform/android/services/eco.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

using aidl::android::media::eco::BnECOServiceInfoListener;
using aidl::android::media::eco::ECOData;
using aidl::android::media::eco::IECOService;
using aidl::android::media::eco::IECOSession;
using ndk::ScopedAStatus;

constexpr int64_t kMaxPixels = 1920 * 1088;
constexpr int kMatchRetries = 3;                  // the encoder that fits may start a few frames after the camera
constexpr Duration kPatience = Milliseconds(20);  // less than a frame's time
constexpr int32_t kCameraListener = 3;
constexpr int32_t kListenerConfigData = 4;

constexpr std::pair<const char*, int32_t EcoStats::*> kIntegerKeys[] = {
    {"encoder-output-width", &EcoStats::output_width}, {"encoder-output-height", &EcoStats::output_height},
    {"encoder-type", &EcoStats::encoder_type},         {"encoder-profile", &EcoStats::encoder_profile},
    {"encoder-level", &EcoStats::encoder_level},       {"encoder-target-bitrate-bps", &EcoStats::target_bitrate_bps},
    {"encoder-kfi-frames", &EcoStats::kfi_frames},     {"frame-num", &EcoStats::frame_num},
    {"frame-size-bytes", &EcoStats::frame_size_bytes},
};

int64_t Pixels(Size size) { return int64_t{size.width} * size.height; }

bool HasProvider(IECOSession& session) {
  int32_t providers = 0;
  return session.getNumOfProviders(&providers).isOk() && providers > 0;
}

struct RemoteSession {
  std::shared_ptr<IECOSession> session;
  Size size;
};

// Those with an encoder.
StatusOr<std::vector<RemoteSession>> ListSessions(IECOService& service) {
  std::vector<ndk::SpAIBinder> binders;
  if (!service.getSessions(&binders).isOk()) return InternalError("getSessions failed");
  std::vector<RemoteSession> sessions;
  for (const ndk::SpAIBinder& binder : binders) {
    const std::shared_ptr<IECOSession> session = IECOSession::fromBinder(binder);
    Size size;
    if (session == nullptr || !session->getWidth(&size.width).isOk() || !session->getHeight(&size.height).isOk() ||
        !HasProvider(*session)) {
      continue;
    }
    sessions.push_back({session, size});
  }
  return sessions;
}

// Keeps what its session has reported last of each value. Called on binder threads.
class EcoServiceInfoListener : public BnECOServiceInfoListener {
 public:
  EcoServiceInfoListener(std::shared_ptr<IECOSession> session, std::string name)
      : session_(std::move(session)), name_(std::move(name)) {}

  EcoStats stats() {
    const MutexLock lock(mutex_);
    return stats_;
  }

  ScopedAStatus getType(int32_t* type) override {
    *type = kCameraListener;
    return ScopedAStatus::ok();
  }

  ScopedAStatus getName(std::string* name) override {
    *name = name_;
    return ScopedAStatus::ok();
  }

  ScopedAStatus getECOSession(ndk::SpAIBinder* session) override {
    *session = session_->asBinder();
    return ScopedAStatus::ok();
  }

  ScopedAStatus onNewInfo(const ECOData& info) override {
    const MutexLock lock(mutex_);
    stats_.received_time = GetCurrentBootTimeNanos();
    for (const auto& [key, member] : kIntegerKeys) info.findInt32(key, &(stats_.*member));
    info.findInt64("frame-pts-us", &stats_.frame_pts_us);
    info.findFloat("encoder-framerate-fps", &stats_.framerate_fps);
    info.findInt8("frame-type", &stats_.frame_type);
    if (int32_t quantiser = 0; info.findInt32("frame-avg-qp", &quantiser)) stats_.avg_qp = quantiser;
    return ScopedAStatus::ok();
  }

 private:
  const std::shared_ptr<IECOSession> session_;
  const std::string name_;
  Mutex mutex_;
  EcoStats stats_ ABSL_GUARDED_BY(mutex_);
};

// An encoder's session, listened to for as long as this lives. Made and ended on the thread that calls the service.
class Session {
 public:
  // Null when the session refuses.
  static std::shared_ptr<Session> Join(std::shared_ptr<IECOSession> remote, Size size) {
    const std::string name = fmt::format("EcoServiceProxy:ECOServiceInfoListener[{},{}]", size.width, size.height);
    ECOData config(kListenerConfigData, GetCurrentBootTimeNanos());
    config.setString("listener-name", name);
    config.setInt32("listener-type", kCameraListener);
    config.setInt32("listener-qp-blockness-threshold", 40);
    config.setInt32("listener-qp-change-threshold", 4);
    auto listener = ndk::SharedRefBase::make<EcoServiceInfoListener>(remote, name);
    bool added = false;
    if (!remote->addInfoListener(listener, config, &added).isOk() || !added) {
      LOG_EVERY_N_SEC(ERROR, 5) << "Cannot add listener to EcoSession. Failed to register EcoSession: " << size.width
                                << "x" << size.height;
      return nullptr;
    }
    ABinderProcess_startThreadPool();
    return std::make_shared<Session>(std::move(remote), size, std::move(listener));
  }

  Session(std::shared_ptr<IECOSession> remote, Size size, std::shared_ptr<EcoServiceInfoListener> listener)
      : remote_(std::move(remote)), size_(size), listener_(std::move(listener)) {}

  ~Session() {
    bool removed = false;
    if (!remote_->removeInfoListener(listener_, &removed).isOk() || !removed) {
      LOG(ERROR) << "Failed to remove listener from EcoSession.";
    }
  }

  bool HasEncoder() const { return HasProvider(*remote_); }
  const IECOSession& remote() const { return *remote_; }

  EcoStats stats() const {
    EcoStats stats = listener_->stats();
    if (stats.output_width < 1) stats.output_width = size_.width;
    if (stats.output_height < 1) stats.output_height = size_.height;
    return stats;
  }

 private:
  const std::shared_ptr<IECOSession> remote_;
  const Size size_;
  const std::shared_ptr<EcoServiceInfoListener> listener_;
};

}  // namespace

// Which camera listens to which session. What calls the service runs on the thread that does so, without a lock.
class EcoServiceProxy::Matches {
 public:
  struct Camera {
    const Size requested_size;
    std::shared_ptr<Session> session = nullptr;  // shared by the cameras that listen to it; null: none
    bool is_looking = false;                     // a Look() is under way
  };

  bool Add(uint32_t camera_id, Size size) {
    const MutexLock lock(mutex_);
    if (!Connect()) {
      LOG(ERROR) << "Subscribe: Failed to connect to EcoService.";
      return false;
    }
    match_retries_ = kMatchRetries;
    cameras_[camera_id] = std::make_shared<Camera>(size);
    return true;
  }

  // The camera's record, whose session ends with it, and so on the service's thread. Null when it is not subscribed.
  std::shared_ptr<Camera> Remove(uint32_t camera_id) {
    const MutexLock lock(mutex_);
    const auto node = cameras_.extract(camera_id);
    return node.empty() ? nullptr : std::move(node.mapped());
  }

  // The camera to look for; null while that is under way, and for one that is not subscribed.
  std::shared_ptr<Camera> BeginLook(uint32_t camera_id) {
    const MutexLock lock(mutex_);
    const auto found = cameras_.find(camera_id);
    return found != cameras_.end() && !std::exchange(found->second->is_looking, true) ? found->second : nullptr;
  }

  // Sees whether the camera's session still has its encoder, and looks for another one if not.
  void Look(Camera& camera) {
    std::shared_ptr<Session> session;
    {
      const MutexLock lock(mutex_);
      session = camera.session;
    }
    if (session == nullptr || !session->HasEncoder()) session = QueryClosestResolutionMatch(camera.requested_size);
    const MutexLock lock(mutex_);
    camera.session.swap(session);  // the old one ends without the lock
    camera.is_looking = false;
  }

  std::optional<EcoStats> GetStats(uint32_t camera_id) {
    const MutexLock lock(mutex_);
    const auto found = cameras_.find(camera_id);
    if (found == cameras_.end() || found->second->session == nullptr) return std::nullopt;
    return found->second->session->stats();
  }

 private:
  bool Connect() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    if (eco_service_ != nullptr) return true;
    eco_service_ = IECOService::fromBinder(ndk::SpAIBinder(AServiceManager_checkService("media.ecoservice")));
    if (eco_service_ == nullptr) LOG_EVERY_N_SEC(ERROR, 5) << "Failed to connect to ecoservice";
    return eco_service_ != nullptr;
  }

  std::shared_ptr<IECOService> GetService() {
    const MutexLock lock(mutex_);
    if (!Connect()) LOG_EVERY_N_SEC(ERROR, 5) << "QueryClosestResolutionMatch: No valid EcoService.";
    return eco_service_;
  }

  std::shared_ptr<Session> QueryClosestResolutionMatch(Size size) {
    const std::shared_ptr<IECOService> service = GetService();
    if (service == nullptr) return nullptr;
    const auto sessions = ListSessions(*service);
    if (!sessions.ok()) {
      LOG_EVERY_N_SEC(ERROR, 5) << "QueryClosestResolutionMatch: Failed to get session from EcoService.";
      const bool is_alive = AIBinder_isAlive(service->asBinder().get());
      const MutexLock lock(mutex_);
      if (!is_alive && eco_service_ == service) eco_service_ = nullptr;
      return nullptr;
    }

    std::shared_ptr<IECOSession> closest;
    Size closest_size;
    const auto distance = [&](Size other) { return std::abs(Pixels(other) - Pixels(size)); };
    for (const auto& [session, session_size] : *sessions) {
      if (closest == nullptr || distance(session_size) < distance(closest_size)) {
        closest = session;
        closest_size = session_size;
      }
    }
    if (closest == nullptr) return nullptr;
    {
      const MutexLock lock(mutex_);
      if (distance(closest_size) != 0 && match_retries_ > 0) {
        --match_retries_;
        return nullptr;
      }
      for (const auto& [id, camera] : cameras_) {
        if (camera->session != nullptr && &camera->session->remote() == closest.get()) return camera->session;
      }
    }
    return Session::Join(std::move(closest), closest_size);
  }

  Mutex mutex_;
  std::shared_ptr<IECOService> eco_service_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, std::shared_ptr<Camera>> cameras_ ABSL_GUARDED_BY(mutex_);
  int match_retries_ ABSL_GUARDED_BY(mutex_) = 0;  // how often a session of another size is still passed over
};

std::shared_ptr<EcoServiceProxy> EcoServiceProxy::GetInstance() {
  static Mutex mutex;
  static std::weak_ptr<EcoServiceProxy> instance;
  const MutexLock lock(mutex);
  std::shared_ptr<EcoServiceProxy> proxy = instance.lock();
  if (proxy == nullptr) instance = proxy = std::make_shared<EcoServiceProxy>();
  return proxy;
}

EcoServiceProxy::EcoServiceProxy() : matches_(std::make_shared<Matches>()) {}

bool EcoServiceProxy::Subscribe(uint32_t camera_id, Size size) {
  if (size.width <= 0 || size.height <= 0 || Pixels(size) > kMaxPixels) return false;
  return matches_->Add(camera_id, size);
}

void EcoServiceProxy::Unsubscribe(uint32_t camera_id) {
  // The call holds the record, which ends after it.
  process_.Tell([camera = matches_->Remove(camera_id)] { return OkStatus(); }, Stretched(kPatience), Peer::kLimit)
      .IgnoreError();
}

std::optional<EcoStats> EcoServiceProxy::GetLatestStats(uint32_t camera_id) {
  if (auto camera = matches_->BeginLook(camera_id)) {
    process_
        .Tell(
            [matches = matches_, camera = std::move(camera)] {
              matches->Look(*camera);
              return OkStatus();
            },
            Stretched(kPatience), Peer::kLimit)
        .IgnoreError();
  }
  return process_.Check().ok() ? matches_->GetStats(camera_id) : std::nullopt;
}

}  // namespace rezaz
