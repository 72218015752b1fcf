#include "rezaz/controllers/eco/eco_service_proxy.h"

#include <fmt/format.h>

#include <cstdlib>
#include <vector>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using aidl::android::media::eco::BnECOServiceInfoListener;
using aidl::android::media::eco::ECOData;
using aidl::android::media::eco::IECOService;
using aidl::android::media::eco::IECOSession;
using ndk::ScopedAStatus;

constexpr int64_t kMaxPixels = 1920 * 1088;
constexpr int kMatchRetries = 3;  // the encoder that fits may start a few frames after the camera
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

}  // namespace

// An encoder's session, listened to for as long as this lives.
class EcoServiceProxy::Session {
 public:
  // Null when the session refuses.
  static std::shared_ptr<Session> Join(Peer& process, std::shared_ptr<IECOSession> remote, Size size) {
    const std::string name = fmt::format("EcoServiceProxy:ECOServiceInfoListener[{},{}]", size.width, size.height);
    ECOData config(kListenerConfigData, GetCurrentBootTimeNanos());
    config.setString("listener-name", name);
    config.setInt32("listener-type", kCameraListener);
    config.setInt32("listener-qp-blockness-threshold", 40);
    config.setInt32("listener-qp-change-threshold", 4);
    auto listener = ndk::SharedRefBase::make<EcoServiceInfoListener>(remote, name);
    const Status joined = process.Ask([=] {
      bool added = false;
      return remote->addInfoListener(listener, config, &added).isOk() && added ? OkStatus() : InternalError("refused");
    });
    if (!joined.ok()) {
      LOG_EVERY_N_SEC(ERROR, 5) << "Cannot add listener to EcoSession. Failed to register EcoSession: " << size.width
                                << "x" << size.height;
      return nullptr;
    }
    ABinderProcess_startThreadPool();
    return std::make_shared<Session>(process, std::move(remote), size, std::move(listener));
  }

  Session(Peer& process, std::shared_ptr<IECOSession> remote, Size size,
          std::shared_ptr<EcoServiceInfoListener> listener)
      : process_(process), remote_(std::move(remote)), size_(size), listener_(std::move(listener)) {}

  ~Session() {
    const auto leave = [remote = remote_, listener = listener_] {
      bool removed = false;
      return remote->removeInfoListener(listener, &removed).isOk() && removed ? OkStatus() : InternalError("refused");
    };
    if (!process_.Tell(leave, Peer::kLimit, Peer::kLimit).ok()) {
      LOG(ERROR) << "Failed to remove listener from EcoSession.";
    }
  }

  bool HasEncoder() const {
    return process_.Ask([remote = remote_] { return HasProvider(*remote) ? OkStatus() : NotFoundError("none"); }).ok();
  }
  const IECOSession& remote() const { return *remote_; }

  EcoStats stats() const {
    EcoStats stats = listener_->stats();
    if (stats.output_width < 1) stats.output_width = size_.width;
    if (stats.output_height < 1) stats.output_height = size_.height;
    return stats;
  }

 private:
  Peer& process_;
  const std::shared_ptr<IECOSession> remote_;
  const Size size_;
  const std::shared_ptr<EcoServiceInfoListener> listener_;
};

std::shared_ptr<EcoServiceProxy> EcoServiceProxy::GetInstance() {
  static Mutex mutex;
  static std::weak_ptr<EcoServiceProxy> instance;
  const MutexLock lock(mutex);
  std::shared_ptr<EcoServiceProxy> proxy = instance.lock();
  if (proxy == nullptr) instance = proxy = std::make_shared<EcoServiceProxy>();
  return proxy;
}

bool EcoServiceProxy::Subscribe(uint32_t camera_id, Size size) {
  if (size.width <= 0 || size.height <= 0 || Pixels(size) > kMaxPixels) return false;
  const MutexLock lock(mutex_);
  if (!Connect()) {
    LOG(ERROR) << "Subscribe: Failed to connect to EcoService.";
    return false;
  }
  match_retries_ = kMatchRetries;
  cameras_[camera_id] = {.requested_size = size};
  return true;
}

void EcoServiceProxy::Unsubscribe(uint32_t camera_id) {
  const MutexLock lock(mutex_);
  cameras_.erase(camera_id);
}

std::optional<EcoStats> EcoServiceProxy::GetLatestStats(uint32_t camera_id) {
  const MutexLock lock(mutex_);
  const auto found = cameras_.find(camera_id);
  if (found == cameras_.end()) return std::nullopt;
  Camera& camera = found->second;
  if (camera.session != nullptr && !camera.session->HasEncoder()) camera.session = nullptr;
  if (camera.session == nullptr) camera.session = QueryClosestResolutionMatch(camera.requested_size);
  return camera.session != nullptr ? std::optional(camera.session->stats()) : std::nullopt;
}

bool EcoServiceProxy::Connect() {
  if (eco_service_ != nullptr) return true;
  eco_service_ = IECOService::fromBinder(ndk::SpAIBinder(AServiceManager_checkService("media.ecoservice")));
  if (eco_service_ == nullptr) LOG_EVERY_N_SEC(ERROR, 5) << "Failed to connect to ecoservice";
  return eco_service_ != nullptr;
}

std::shared_ptr<EcoServiceProxy::Session> EcoServiceProxy::QueryClosestResolutionMatch(Size size) {
  if (!Connect()) {
    LOG_EVERY_N_SEC(ERROR, 5) << "QueryClosestResolutionMatch: No valid EcoService.";
    return nullptr;
  }
  const auto sessions = process_.Ask([service = eco_service_] { return ListSessions(*service); });
  if (!sessions.ok()) {
    LOG_EVERY_N_SEC(ERROR, 5) << "QueryClosestResolutionMatch: Failed to get session from EcoService.";
    if (!AIBinder_isAlive(eco_service_->asBinder().get())) eco_service_ = nullptr;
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
  if (distance(closest_size) != 0 && match_retries_ > 0) {
    --match_retries_;
    return nullptr;
  }
  for (const auto& [id, camera] : cameras_) {
    if (camera.session != nullptr && &camera.session->remote() == closest.get()) return camera.session;
  }
  return Session::Join(process_, std::move(closest), closest_size);
}

}  // namespace rezaz
