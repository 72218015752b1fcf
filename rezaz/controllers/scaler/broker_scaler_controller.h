// Puts the scalers of a chip behind one controller, and gives each new context to the one that carries the fewest.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/scaler/scaler_controller.h"

namespace rezaz {

// Outlives the contexts that it hands out.
class BrokerScalerController : public ScalerController {
 public:
  // Each controller stands for one scaler.
  explicit BrokerScalerController(std::vector<std::shared_ptr<ScalerController>> controllers);

  std::string GetName() const override { return "broker scaler controller"; }
  std::vector<ScalerSpec> GetScalerSpecs() const override { return specs_; }

  // Among equally loaded scalers, and for a synchronised input whatever their load, the one with the fewest outputs
  // comes first. ResourceExhausted when all refuse.
  StatusOr<std::shared_ptr<ScalerContext>> AcquireContext(const ScalerRequirement& requirement) override;

 private:
  struct Entry {
    std::shared_ptr<ScalerController> controller;
    int32_t active_contexts = 0;
    uint32_t output_count = 0;
  };

  void OnContextReleased(const ScalerController* controller);

  std::vector<ScalerSpec> specs_;

  Mutex mutex_;  // held while a controller is asked
  std::vector<Entry> entries_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
