// Samples the displays once a second, on a thread that runs while somebody holds the one context.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/display/display_brightness_controller.h"

namespace rezaz {

// Thread-safe. A display that cannot be opened is logged and left out; one that cannot be read keeps the last sample.
class RealDisplayBrightnessController : public DisplayBrightnessController {
 public:
  explicit RealDisplayBrightnessController(bool has_secondary_display, Duration sampling_period = Seconds(1))
      : has_secondary_display_(has_secondary_display), sampling_period_(sampling_period) {}

  std::string GetName() const override { return "RealDisplayBrightnessController"; }

  // A new context has taken its first sample.
  StatusOr<std::shared_ptr<DisplayBrightnessContext>> GetContext() override;

 private:
  const bool has_secondary_display_;
  const Duration sampling_period_;
  Mutex mutex_;
  std::weak_ptr<DisplayBrightnessContext> context_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
