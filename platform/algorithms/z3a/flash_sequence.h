#pragma once

#include "rezaz/api/algo/data_types/three_a_types.h"

namespace rezaz::z3a {

// The flash of one still picture. From the precapture trigger on the LED is lit, so that exposure can meter by its
// light; then it is off and the exposure is held, until the still capture fires it again with the same current.
class FlashSequence {
 public:
  static constexpr float kCurrent = 200;  // mA

  void Start() { stage_ = Stage::kMetering; }
  void EndMetering() {
    if (is_metering()) stage_ = Stage::kReady;
  }
  void Cancel() {
    if (is_active()) stage_ = Stage::kCancelled;
  }
  // After the result of each request.
  void Advance(bool was_still_capture) {
    if (was_still_capture || stage_ == Stage::kCancelled) stage_ = Stage::kIdle;
  }

  bool is_metering() const { return stage_ == Stage::kMetering; }
  bool holds_exposure() const { return stage_ == Stage::kReady; }
  bool is_active() const { return is_metering() || holds_exposure(); }

  // `needed`: a picture would want the flash, with or without a sequence.
  AeFlashResult GetResult(bool needed) const {
    AeFlashResult result = {.preflash_state = static_cast<uint32_t>(stage_),
                            .main_flash_required = needed || is_active()};
    if (is_metering()) result.preflash_currents = {kCurrent};
    if (result.main_flash_required) result.main_flash_currents = {kCurrent};
    return result;
  }

 private:
  // The values of AeFlashResult::preflash_state. A cancelled sequence lasts for one result, which switches the LED off.
  enum class Stage : uint32_t { kIdle = 0, kMetering = 1, kReady = 2, kCancelled = 3 };

  Stage stage_ = Stage::kIdle;
};

}  // namespace rezaz::z3a
