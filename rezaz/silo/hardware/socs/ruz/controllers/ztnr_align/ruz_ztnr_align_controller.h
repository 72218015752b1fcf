// Serves temporal-denoise align nodes with the align block: a context gives every batch its tuning and what the noise
// map depends on, and hands it to the driver.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"

namespace rezaz {

class DebugInterceptController;
class RuzZtnrAlignDriver;
class TuningController;

class RuzZtnrAlignController : public ZtnrAlignController {
 public:
  // The last may be null.
  RuzZtnrAlignController(std::unique_ptr<RuzZtnrAlignDriver> driver,
                         std::shared_ptr<TuningController> tuning_controller,
                         std::shared_ptr<DebugInterceptController> debug_intercept_controller);
  ~RuzZtnrAlignController() override;

  std::string GetName() const override;
  StatusOr<std::shared_ptr<ZtnrAlignContext>> CreateContext(
      const ZtnrAlignProcessingRequirements& requirements) override;

 private:
  friend class RuzZtnrAlignContext;

  // What the driver translated last.
  struct AcceptedTuning {
    const ZtnrAlignContext* owner;
    std::shared_ptr<const TuningBundle> bundle;
    ZtnrAlignFrameInputs inputs;
  };
  void Forget(const ZtnrAlignContext* owner);

  const std::unique_ptr<RuzZtnrAlignDriver> ztnr_align_driver_;
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<DebugInterceptController> debug_intercept_controller_;

  Mutex mutex_;  // held from the comparison with the accepted tuning to the end of the driver's call
  std::optional<AcceptedTuning> accepted_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
