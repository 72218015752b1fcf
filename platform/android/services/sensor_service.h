// The simulated sensor service: hands events to the queues and channels that asked for them, and makes up the
// motion of a phone that is held flat. Thread-safe.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/android/services/sensors.h"
#include "platform/android/services/simulated_services.h"

namespace platform {

class SensorService : public aidl::android::frameworks::sensorservice::BnSensorManager, public SimulatedSensors {
 public:
  using Event = aidl::android::hardware::sensors::Event;
  using SensorInfo = aidl::android::hardware::sensors::SensorInfo;
  using SensorType = aidl::android::hardware::sensors::SensorType;
  using IDirectReportChannel = aidl::android::frameworks::sensorservice::IDirectReportChannel;
  using IEventQueue = aidl::android::frameworks::sensorservice::IEventQueue;
  using IEventQueueCallback = aidl::android::frameworks::sensorservice::IEventQueueCallback;

  SensorService();
  ~SensorService() override;

  void AddSensor(SensorInfo sensor) override;
  void Push(const Event& event) override;
  bool IsEnabled(int32_t sensor_handle) const override;
  void Silence(SensorType type) override;

  ndk::ScopedAStatus getSensorList(std::vector<SensorInfo>* sensors) override;
  ndk::ScopedAStatus getDefaultSensor(SensorType type, SensorInfo* sensor) override;
  ndk::ScopedAStatus createEventQueue(const std::shared_ptr<IEventQueueCallback>& callback,
                                      std::shared_ptr<IEventQueue>* queue) override;
  ndk::ScopedAStatus createGrallocDirectChannel(const ndk::ScopedFileDescriptor& memory, int64_t size,
                                                std::shared_ptr<IDirectReportChannel>* channel) override;

 private:
  class Hub;
  class EventQueue;
  class DirectChannel;

  const std::shared_ptr<Hub> hub_;  // shared with queues and channels, which may outlive the service
};

}  // namespace platform
