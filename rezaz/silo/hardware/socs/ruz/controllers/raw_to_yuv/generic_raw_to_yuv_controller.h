// Serves raw-to-YUV nodes with the image pipe. A context ties one of the pipe's contexts to the links before and behind
// it, and gives every batch its tuning.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/raw_to_yuv/raw_to_yuv_controller.h"

namespace rezaz {

class ItpDriver;
class PowerThrottleController;
class StreamInterfaceController;
class TuningController;

class GenericRawToYuvController : public RawToYuvController {
 public:
  // Without a stream-interface controller there are no links; without a tuning controller the pipe runs on its
  // defaults.
  GenericRawToYuvController(std::shared_ptr<ItpDriver> isp_driver,
                            std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                            std::shared_ptr<TuningController> tuning_controller,
                            std::shared_ptr<PowerThrottleController> power_throttle_controller);

  std::string GetName() const override;
  std::vector<ScalerSpec> GetScalerSpecs() const override;
  StatusOr<std::shared_ptr<RawToYuvContext>> CreateContext(const RawToYuvRequirements& requirements) override;
  bool IsOutputFormatSupported(const HalImageFormat& format) const override;

 private:
  friend class GenericRawToYuvContext;

  const std::shared_ptr<ItpDriver> isp_driver_;
  const std::shared_ptr<StreamInterfaceController> stream_interface_controller_;
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<PowerThrottleController> power_throttle_controller_;

  Mutex mutex_;  // held from a batch's tuning to its submission, so that "applied" is what the pipe has
  // Not the previous frame's, or a change in many small steps would never reach the pipe.
  std::shared_ptr<const TuningPoint> applied_tuning_point_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
