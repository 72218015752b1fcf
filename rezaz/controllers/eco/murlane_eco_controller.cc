#include "rezaz/controllers/eco/murlane_eco_controller.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/eco/eco_service_proxy.h"

namespace rezaz {
namespace {

// The front cameras count as one.
bool IsSameSide(CameraPosition a, CameraPosition b) {
  const auto is_front = [](CameraPosition position) {
    return position == CameraPosition::kFront || position == CameraPosition::kFrontInner ||
           position == CameraPosition::kFrontOuter;
  };
  return a == b || (is_front(a) && is_front(b));
}

}  // namespace

// Counts the contexts, and keeps the subscription and the latest statistics while there is one. Thread-safe.
class MurlaneEcoController::EcoProxyClient {
 public:
  struct Latest {
    EcoStats stats;  // `received_time` is -1 when there are none
    int fetches_in_a_row = 0;
  };

  static constexpr int kSteadyFetches = 2;

  // The position of the camera that is subscribed.
  StatusOr<CameraPosition> AddContext(const EcoRequirements& requirements) {
    const CameraPosition position = requirements.camera.GetModuleSpec().position;
    const MutexLock lock(mutex_);
    if (active_contexts_ == 0) {
      RETURN_IF_ERROR(
          InitializeEcoService(requirements.camera.GetVorivuCameraHalIdDeprecated(), requirements.input_size));
      position_ = position;
    } else if (!IsSameSide(position_, position)) {
      return InvalidArgumentErrorBuilder() << "Registered camera position: " << CameraPositionToString(position_)
                                           << " required camera position: " << CameraPositionToString(position);
    }
    ++active_contexts_;
    return position_;
  }

  void RemoveContext() {
    const MutexLock lock(mutex_);
    CHECK_GT(active_contexts_, 0);
    if (--active_contexts_ > 0) return;
    proxy_->Unsubscribe(camera_id_);
    latest_ = {};
  }

  Latest GetLatestStats(bool cached_only) {
    const MutexLock lock(mutex_);
    if (cached_only) return latest_;
    const std::optional<EcoStats> stats = proxy_->GetLatestStats(camera_id_);
    if (!stats) {
      latest_ = {};
    } else if (stats->received_time > latest_.stats.received_time) {
      latest_ = {*stats, std::min(latest_.fetches_in_a_row + 1, kSteadyFetches)};
    }
    return latest_;
  }

 private:
  Status InitializeEcoService(uint32_t camera_id, Size input_size) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    CHECK_LT(camera_id, 1 << 16);
    if (!proxy_->Subscribe(camera_id, input_size)) return UnavailableError("Not able to create valid eco proxy client");
    camera_id_ = camera_id;
    return OkStatus();
  }

  const std::shared_ptr<EcoServiceProxy> proxy_ = EcoServiceProxy::GetInstance();
  Mutex mutex_;
  int32_t active_contexts_ ABSL_GUARDED_BY(mutex_) = 0;
  uint32_t camera_id_ ABSL_GUARDED_BY(mutex_) = 0;
  CameraPosition position_ ABSL_GUARDED_BY(mutex_) = {};
  Latest latest_ ABSL_GUARDED_BY(mutex_);
};

class MurlaneEcoController::Context : public EcoContext {
 public:
  Context(std::shared_ptr<EcoProxyClient> client, CameraPosition registered_position, bool cached_only)
      : client_(std::move(client)), registered_position_(registered_position), cached_only_(cached_only) {}
  ~Context() override { client_->RemoveContext(); }

  StatusOr<EcoSessionData> Process(const CameraId& camera) override {
    if (const CameraPosition position = camera.GetModuleSpec().position; !IsSameSide(position, registered_position_)) {
      return FailedPreconditionErrorBuilder()
             << "Registered camera position: " << CameraPositionToString(registered_position_)
             << " queried camera position:: " << CameraPositionToString(position);
    }
    const EcoProxyClient::Latest latest = client_->GetLatestStats(cached_only_);
    EcoSessionData data = {.eco_active = latest.fetches_in_a_row == EcoProxyClient::kSteadyFetches};
    if (latest.stats.received_time > last_timestamp_) {
      last_timestamp_ = latest.stats.received_time;
      data.stats = latest.stats;
    }
    return data;
  }

 private:
  const std::shared_ptr<EcoProxyClient> client_;
  const CameraPosition registered_position_;
  const bool cached_only_;
  int64_t last_timestamp_ = -1;
};

MurlaneEcoController::MurlaneEcoController() : client_(std::make_shared<EcoProxyClient>()) {}

StatusOr<std::unique_ptr<EcoContext>> MurlaneEcoController::CreateContext(const EcoRequirements& requirements) {
  ASSIGN_OR_RETURN(const CameraPosition registered, client_->AddContext(requirements));
  return std::unique_ptr<EcoContext>(std::make_unique<Context>(client_, registered, requirements.cached_only));
}

}  // namespace rezaz
