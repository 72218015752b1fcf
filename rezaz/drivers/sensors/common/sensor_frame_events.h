// Which of the front end's events are the starts and ends of this sensor's frames, and whether its driver receives
// them.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"

namespace rezaz {

class SensorFrameEvents {
 public:
  struct Source {
    EventId event;
    uint32_t device_id = 0;
  };

  SensorFrameEvents(const SensorSetup& setup, SensorBus& bus);

  // From any thread.
  std::optional<Source> frame_start() const;
  std::optional<Source> frame_end() const;

  // These need the driver's I/O lock. Events are changed only while they are not enabled.
  void Register(EventId frame_start, EventId frame_end, std::optional<uint32_t> device_id);
  void Unregister();
  // Some sensors' frames count as ended when the front-end core that serves them says so.
  void ChooseAlternativeFrameEnd(bool has_large_sensor);
  // With them the temperature's. A failure leaves them disabled.
  Status EnableFrameEvents(bool enable);
  bool enabled() const { return per_frame_event_enabled_; }

 private:
  const SensorSetup& setup_;
  SensorBus& bus_;
  bool per_frame_event_enabled_ = false;

  mutable Mutex mutex_;
  std::optional<Source> frame_start_event_ ABSL_GUARDED_BY(mutex_);
  std::optional<Source> frame_end_event_ ABSL_GUARDED_BY(mutex_);
  std::optional<Source> alternative_frame_end_event_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
