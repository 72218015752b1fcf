#include "rezaz/utils/motion_sensor_reader/motion_sensor_data_streamer.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/utils/motion_sensor_reader/binder_motion_sensor_data_streamer.h"
#include "rezaz/utils/motion_sensor_reader/direct_channel_motion_sensor_data_streamer.h"

namespace rezaz {

std::string_view MotionSensorDataStreamer::GetTypeName(SensorType type) {
  switch (type) {
    case SensorType::ACCELEROMETER: return "accelerometer";
    case SensorType::GYROSCOPE: return "gyroscope";
    case SensorType::GRAVITY: return "gravity";
    default: return "unknown";
  }
}

bool MotionSensorDataStreamer::IsSlow(Duration spent) { return spent > Stretched(Milliseconds(30)); }

StatusOr<std::shared_ptr<MotionSensorDataStreamer>> CreateMotionSensorDataStreamer(
    const MotionSensorDataStreamerOptions& options, MotionSensorDataStreamer::SensorType type,
    MotionSensorDataStreamer::Callback callback) {
  constexpr Duration kShortestPeriod = Microseconds(2500);
  if (options.sampling_period < kShortestPeriod) {
    return InvalidArgumentErrorBuilder() << "Sampling period is too small, " << options.sampling_period << " < "
                                         << kShortestPeriod;
  }
  if (options.streamer_type == MotionSensorDataStreamerType::kDirectChannel) {
    return DirectChannelMotionSensorDataStreamer::Initialize(options, type, std::move(callback));
  }
  return BinderMotionSensorDataStreamer::CreateSensorConnection(options, type, std::move(callback));
}

}  // namespace rezaz
