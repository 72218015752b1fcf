// A simulated machine on which the test plays the front end of the rear sensor, and sees the frames that arrive.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {

class SensorRig : public SimulatedMachine {
 public:
  static constexpr char kSensor[] = "sensor-gorlan-rear";

  struct Frame {
    uint32_t number = 0;  // as the sensor counts, from its last start
    Size size;
    int64_t start_ns = 0;
    double signal = 0;  // mean, above black
  };

  // A request as the sensor controller makes it.
  struct Request {
    SensorProperties properties;
    std::shared_ptr<ShutterNotification> shutter;
  };

  SensorRig();

  static SensorDriverOptions Options();  // with the frame events of link 0

  // Makes the kernel count frames from 1 again, and forgets those seen.
  void RestartFrontEnd();
  // From now on frames are computed and kept, which costs time.
  void WatchFrames();
  // The n-th since the restart, from 1; fatal when it does not come.
  Frame WaitForFrame(size_t n);

  // Fatal when the driver refuses.
  Request Apply(SensorDriver& sensor, rezaz_api::SensorPerFrameSettings settings);
  // For one frame of a request that the driver has taken.
  static Request AddShutter(SensorDriver& sensor, uint32_t id, const SensorProperties& properties,
                            int index_in_batch = 0);
  uint32_t SensorWord(uint32_t address) const;

 private:
  std::unique_ptr<QmisClient> csi_ = OpenEnabledClient("csi");
  uint32_t next_request_id_ = 0;

  // Shared with the receiver's thread, which may outlast the rig.
  struct Seen {
    Mutex mutex;
    CondVar arrived;
    std::vector<Frame> frames ABSL_GUARDED_BY(mutex);
    int64_t restart_ns ABSL_GUARDED_BY(mutex) = 0;
  };
  const std::shared_ptr<Seen> seen_ = std::make_shared<Seen>();
};

}  // namespace rezaz
