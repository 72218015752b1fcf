// The streamer whose samples the sensor service pushes, on a binder thread. Those that came while it was not streaming
// are delivered with the next.
#pragma once

#include <string>

#include "rezaz/utils/motion_sensor_reader/motion_sensor_data_streamer.h"
#include "rezaz/utils/sensor_listener/sensor_listener.h"

namespace rezaz {

class BinderMotionSensorDataStreamer : public SensorListener, public MotionSensorDataStreamer {
 public:
  // Connected and enabled, but not streaming.
  static StatusOr<std::shared_ptr<MotionSensorDataStreamer>> CreateSensorConnection(
      const MotionSensorDataStreamerOptions& options, SensorType type, Callback callback);

  BinderMotionSensorDataStreamer(const MotionSensorDataStreamerOptions& options, SensorType type, Callback callback);
  ~BinderMotionSensorDataStreamer() override;

  Status StartStreaming() override;
  Status StopStreaming() override { return SetEventCallback(nullptr); }
  void Poll() override {}

 private:
  StatusOr<int32_t> GetSensorHandle() override;
  void DeliverQueuedEvents();
  std::string DebugStr() const;

  const SensorType type_;
  const std::string_view name_ = GetTypeName(type_);
  const Callback sample_callback_;
  Duration get_service_manager_;  // how long these took when the sensor was found
  Duration get_default_sensor_;
};

}  // namespace rezaz
