// The process's client of the encoder-statistics service. That knows encoders only by the size of their session, so
// each subscribed camera is matched to the session of the closest size, and listens to it. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/controllers/eco/eco_controller.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

class EcoServiceProxy {
 public:
  // Lives while somebody holds it. What is known of a service that hangs ends with it, so a device holds it throughout.
  static std::shared_ptr<EcoServiceProxy> GetInstance();

  EcoServiceProxy();

  // False without the service, and for an empty size or one above 1920 x 1088. The session need not exist yet, and is
  // looked for when statistics are asked for.
  bool Subscribe(uint32_t camera_id, Size size);
  void Unsubscribe(uint32_t camera_id);

  // None while the camera has no session; each call then looks for one. `received_time` is -1 until the session
  // reports. A frame waits for this, so while the service takes longer, the answer is what was known before.
  std::optional<EcoStats> GetLatestStats(uint32_t camera_id);

 private:
  class Matches;

  const std::shared_ptr<Matches> matches_;
  Peer process_{"encoder feedback service"};
};

}  // namespace rezaz
