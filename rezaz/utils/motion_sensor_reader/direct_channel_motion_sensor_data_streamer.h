// The streamer whose samples the sensor service writes into a shared buffer: no call crosses between the processes for
// an event, and nothing is read until somebody polls.
#pragma once

#include <optional>

#include "platform/android/native_handle.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/motion_sensor_reader/direct_channel_event_parser.h"
#include "rezaz/utils/motion_sensor_reader/motion_sensor_data_streamer.h"

namespace rezaz {

class DirectChannelMotionSensorDataStreamer : public MotionSensorDataStreamer {
 public:
  // The sensor writes from then on. Unavailable for one that cannot, or without memory.
  static StatusOr<std::shared_ptr<MotionSensorDataStreamer>> Initialize(const MotionSensorDataStreamerOptions& options,
                                                                        SensorType type, Callback callback);

  DirectChannelMotionSensorDataStreamer(SensorType type, Callback callback)
      : type_(type), callback_(std::move(callback)) {}
  ~DirectChannelMotionSensorDataStreamer() override;

  Status StartStreaming() override { return OkStatus(); }
  Status StopStreaming() override { return OkStatus(); }
  void Poll() override;

 private:
  using ISensorManager = aidl::android::frameworks::sensorservice::ISensorManager;

  Status AcquireResources(const MotionSensorDataStreamerOptions& options);
  Status FindSensor(const std::shared_ptr<ISensorManager>& manager);
  Status AllocateBuffer(size_t bytes);
  Status CreateChannel(const std::shared_ptr<ISensorManager>& manager, size_t bytes);
  Status ConfigureChannel(Duration sampling_period);
  Status LockBuffer(size_t events);
  Status StopChannel();
  Status FreeBuffer();

  const SensorType type_;
  const std::string_view name_ = GetTypeName(type_);
  const Callback callback_;

  // Set before anybody else knows the streamer.
  int32_t sensor_handle_ = -1;
  buffer_handle_t buffer_ = nullptr;
  std::shared_ptr<aidl::android::frameworks::sensorservice::IDirectReportChannel> channel_;

  Mutex mutex_;                                                             // also held for the callback
  std::optional<DirectChannelEventParser> parser_ ABSL_GUARDED_BY(mutex_);  // while the buffer is locked
};

}  // namespace rezaz
