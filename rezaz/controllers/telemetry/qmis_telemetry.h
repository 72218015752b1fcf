#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/device/device_telemetry.h"

namespace rezaz {

// Watches the commands and dequeued events of one kernel device, and reports their errors at once. With a `hal_id` it
// belongs to a session: it counts, and reports each distinct error five times at most. Without one it counts nothing
// and reports every error. Thread-safe.
class QmisTelemetry : public DeviceTelemetry {
 public:
  QmisTelemetry(std::shared_ptr<TelemetryController> telemetry_controller, std::optional<int64_t> hal_id,
                TelemetryDeviceId device);

  void OnCommand(const qmis_cmd_header& command) override;
  std::vector<CommandStat> GetCommandStats() const override;  // in no order
  std::vector<EventStat> GetEventStats() const override;      // in no order

 private:
  struct Counts {
    uint32_t all = 0;
    uint32_t errors = 0;
    absl::flat_hash_map<int32_t, uint32_t> by_error;
  };
  using CountsByKey = absl::flat_hash_map<uint32_t, Counts>;

  void HandleCmd(const qmis_cmd_header& command);
  void HandleEvent(const qmis_cmd_event_dequeue& dequeue);
  // How often the session has now seen this error under this key; 0 without an error or without a session.
  uint32_t Count(CountsByKey QmisTelemetry::* counts, uint32_t key, int32_t error);

  const std::shared_ptr<TelemetryController> telemetry_controller_;
  const std::optional<int64_t> hal_id_;
  const TelemetryDeviceId device_;

  mutable Mutex mutex_;  // not held while reporting
  CountsByKey commands_ ABSL_GUARDED_BY(mutex_);
  CountsByKey events_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
