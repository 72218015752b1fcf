// Serves temporal-denoise merge nodes with the merge block. A context ties two of the driver's contexts to the links
// before and behind the block: one merges frames, the other only sharpens those that cannot be merged.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_controller.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_merge_online_translator.h"

namespace rezaz {

class PowerThrottleController;
class SlcDriver;
class StreamInterfaceController;
class TuningController;
class ZtnrMergeDriver;

class RuzZtnrMergeController : public ZtnrMergeController {
 public:
  RuzZtnrMergeController(std::shared_ptr<ZtnrMergeDriver> driver, std::shared_ptr<SlcDriver> slc_driver,
                         std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                         std::shared_ptr<TuningController> tuning_controller,
                         std::shared_ptr<PowerThrottleController> power_throttle_controller);

  std::string GetName() const override;
  StatusOr<std::shared_ptr<ZtnrMergeContext>> CreateContext(const ZtnrMergeRequirement& requirement) override;
  bool IsSupportedFormat(const HalImageFormat& input, const HalImageFormat& output) const override;

 private:
  friend class RuzZtnrMergeContext;
  struct CachePartitions;

  // What the driver translated last.
  struct AcceptedTuning {
    const ZtnrMergeContext* owner;
    std::shared_ptr<const TuningBundle> bundle;
    ZtnrMergeFrameInputs inputs;
  };

  // All contexts that live at one time have the same.
  StatusOr<std::shared_ptr<CachePartitions>> GetPartitions(Size input_size, bool slc_enabled);

  const std::shared_ptr<ZtnrMergeDriver> driver_;
  const std::shared_ptr<SlcDriver> slc_driver_;
  const std::shared_ptr<StreamInterfaceController> stream_interface_controller_;
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<PowerThrottleController> power_throttle_controller_;

  Mutex partition_mutex_;
  std::weak_ptr<CachePartitions> partitions_ ABSL_GUARDED_BY(partition_mutex_);

  Mutex tuning_mutex_;  // held from the comparison with the accepted tuning to the end of the driver's call
  std::optional<AcceptedTuning> accepted_ ABSL_GUARDED_BY(tuning_mutex_);
};

}  // namespace rezaz
