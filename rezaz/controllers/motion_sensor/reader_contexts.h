// The contexts of the motion-sensor controller, each over one sensor's reader. A context is handed out before
// `AcquireReader` has run; until then, and for good when that fails, it answers nothing. Thread-safe.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller_options.h"
#include "rezaz/utils/motion_sensor_reader/motion_sensor_reader.h"
#include "rezaz/utils/sensor_listener/environment_sensor_reader.h"

namespace rezaz {

// Where a reader is put once.
template <typename Reader>
class ReaderSlot {
 public:
  void Fill(std::string_view sensor, StatusOr<std::shared_ptr<Reader>> made);
  std::shared_ptr<Reader> Get() const;
  // Logs when there is none.
  std::shared_ptr<Reader> GetForQuery(std::string_view sensor) const;

 private:
  bool IsReady() const { return Get() != nullptr; }

  mutable Mutex mutex_;
  std::shared_ptr<Reader> reader_ ABSL_GUARDED_BY(mutex_);
};

template <typename Packet>
class MotionReaderContext : public MotionSensorContext<Packet> {
 public:
  explicit MotionReaderContext(MotionSensorReader::SensorType type) : type_(type) {}

  void AcquireReader(const MotionSensorDataStreamerOptions& options);

  std::shared_ptr<Packet> GetSamplePacket(int64_t start_ns, int64_t end_ns) override;
  std::shared_ptr<Packet> GetLastSamplePacket(size_t count) override;
  std::shared_ptr<FencedSamplePacket<Packet>> QuerySamplePacket(int64_t start_ns, int64_t end_ns) override;
  void SetAsyncQueryTimeout(std::optional<Duration> timeout) override;
  StatusOr<Duration> GetSamplingPeriod() override;

 private:
  std::shared_ptr<MotionSensorReader> ReaderForInterval(int64_t start_ns, int64_t end_ns) const;

  const MotionSensorReader::SensorType type_;
  const std::string_view name_ = MotionSensorDataStreamer::GetTypeName(type_);
  ReaderSlot<MotionSensorReader> reader_;
};

class OrientationReaderContext : public DeviceOrientationContext {
 public:
  void AcquireReader(Duration sampling_period, std::optional<SchedulerPolicy> scheduling);

  std::shared_ptr<std::vector<DeviceOrientationSample>> GetDeviceOrientations(size_t count) override;

 private:
  ReaderSlot<EnvironmentSensorReader> reader_;
};

class FreefallReaderContext : public FreefallContext {
 public:
  // The callbacks run as tasks of `tasks`.
  void AcquireReader(const FreefallReaderFactory& factory, std::weak_ptr<TaskSubmitter> tasks);

  void RegisterCallback(std::function<void(OneShotSensorEvent)> callback) override;

 private:
  // Events that are on their way when the context goes find it no more.
  struct Callbacks {
    void Call(const OneShotSensorEvent& event);

    Mutex mutex;
    std::vector<std::function<void(OneShotSensorEvent)>> list ABSL_GUARDED_BY(mutex);
  };

  const std::shared_ptr<Callbacks> callbacks_ = std::make_shared<Callbacks>();
  std::shared_ptr<OneShotSensorReader> reader_;  // only kept
};

}  // namespace rezaz
