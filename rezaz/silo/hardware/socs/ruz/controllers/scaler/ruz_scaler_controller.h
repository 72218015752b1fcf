// Puts one of the chip's scalers behind the scaler controller's interface, for the broker. A context ties one of the
// driver's contexts to the links before and behind it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "rezaz/controllers/scaler/scaler_controller.h"

namespace rezaz {

class McscDriver;
class PowerThrottleController;
class StreamInterfaceController;

class RuzScalerController : public ScalerController {
 public:
  // Without a stream-interface controller the connections of a requirement are not looked at.
  RuzScalerController(std::shared_ptr<McscDriver> driver,
                      std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                      std::shared_ptr<PowerThrottleController> power_throttle_controller);

  std::string GetName() const override;
  std::vector<ScalerSpec> GetScalerSpecs() const override;
  StatusOr<std::shared_ptr<ScalerContext>> AcquireContext(const ScalerRequirement& requirement) override;

 private:
  const std::shared_ptr<McscDriver> driver_;
  const std::shared_ptr<StreamInterfaceController> stream_interface_controller_;
  const std::shared_ptr<PowerThrottleController> power_throttle_controller_;
};

}  // namespace rezaz
