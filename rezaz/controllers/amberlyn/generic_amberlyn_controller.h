// The controller of a variable aperture. To the bare driver it adds counted power, settling times, a history of the
// measured positions and, on a phone that senses a fall, the parking of the blades.
#pragma once

#include <memory>

#include "rezaz/api/thread/power_count.h"
#include "rezaz/controllers/amberlyn/amberlyn_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/drivers/amberlyn/emergency_protected_amberlyn_driver.h"
#include "rezaz/utils/actuator_base/sampled_history.h"
#include "rezaz/utils/actuator_base/transition_settling_model.h"

namespace rezaz {

struct AmberlynControllerOptions {
  float default_value = 0;
  std::optional<TransitionSettlingModel> settling_model = {};             // none: moves take no time
  std::shared_ptr<MotionSensorController> motion_sensor_controller = {};  // may be null
  Duration alignment_interval = Milliseconds(33) / 2;
  Duration protection_time = Seconds(2);
};

class GenericAmberlynController : public AmberlynController {
 public:
  GenericAmberlynController(std::unique_ptr<AmberlynDriver> driver, AmberlynControllerOptions options);

  std::string GetName() const override { return name_; }
  StatusOr<std::unique_ptr<AmberlynContext>> CreateContext() override;
  void AddTimestampPair(const TimestampPair& pair) override { samples_.AddTimestampPair(pair); }

 private:
  class GenericAmberlynContext;

  Status PowerUp();
  Status PowerDown();
  void WatchForFalls();
  Status UpdatePowerMode(PowerMode mode);
  Status SetSampling(bool on);
  void Complete(AmberlynSample& sample) const;

  const std::string name_;
  const AmberlynControllerOptions options_;
  const bool periodic_sampling_enabled_;

  PowerCount power_{name_, [this] { return PowerUp(); }, [this] { return PowerDown(); }};
  std::shared_ptr<FreefallContext> freefall_;  // under the lock of power_

  Mutex sampling_mutex_;
  bool sampling_started_ ABSL_GUARDED_BY(sampling_mutex_) = false;

  SampledHistory<AmberlynSample> samples_;
  const std::shared_ptr<EmergencyProtectedAmberlynDriver> driver_;  // feeds the history
};

}  // namespace rezaz
