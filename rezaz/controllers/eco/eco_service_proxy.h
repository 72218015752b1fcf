// The process's client of the encoder-statistics service. That knows encoders only by the size of their session, so
// each subscribed camera is matched to the session of the closest size, and listens to it. Thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "platform/android/services/eco.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

class EcoServiceProxy {
 public:
  // Lives while somebody holds it.
  static std::shared_ptr<EcoServiceProxy> GetInstance();

  // False without the service, and for an empty size or one above 1920 x 1088. The session need not exist yet, and is
  // looked for when statistics are asked for.
  bool Subscribe(uint32_t camera_id, Size size);
  void Unsubscribe(uint32_t camera_id);

  // None while the camera has no session; each call then looks for one. `received_time` is -1 until the session
  // reports.
  std::optional<EcoStats> GetLatestStats(uint32_t camera_id);

 private:
  class Session;

  struct Camera {
    Size requested_size;
    std::shared_ptr<Session> session;  // shared by the cameras that listen to it; null: none
  };

  bool Connect() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::shared_ptr<Session> QueryClosestResolutionMatch(Size size) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Peer process_{"encoder feedback service"};
  Mutex mutex_;
  std::shared_ptr<aidl::android::media::eco::IECOService> eco_service_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, Camera> cameras_ ABSL_GUARDED_BY(mutex_);
  int match_retries_ ABSL_GUARDED_BY(mutex_) = 0;  // how often a session of another size is still passed over
};

}  // namespace rezaz
