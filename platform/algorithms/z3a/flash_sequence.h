#pragma once

#include <algorithm>
#include <utility>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/algo/data_types/three_a_types.h"

namespace rezaz::z3a {

// The flash of still pictures. From the precapture trigger on the LED is lit, so that exposure can meter by its light;
// then it is off and the exposure is held, until the still captures fire it again. It ends with the first request after
// them that is none.
class FlashSequence {
 public:
  // Before the result of each request.
  void Begin(bool is_still_capture) {
    if (stage_ == Stage::kCancelled) stage_ = Stage::kIdle;
    if (std::exchange(only_for_stills_, is_still_capture) && !is_still_capture) Cancel();
  }
  void Start() { stage_ = Stage::kMetering; }
  void EndMetering() { stage_ = Stage::kReady; }
  void Cancel() {
    if (is_active()) stage_ = is_metering() ? Stage::kCancelled : Stage::kIdle;
  }
  // Applications also flush the preview to make room for the picture.
  void Flush() { only_for_stills_ = true; }

  bool is_metering() const { return stage_ == Stage::kMetering; }
  bool holds_exposure() const { return stage_ == Stage::kReady; }
  bool is_active() const { return is_metering() || holds_exposure(); }
  // Now, with the last request, or with the one before.
  bool may_light() const { return is_metering() || (holds_exposure() && only_for_stills_); }

  // A picture is to have the light by which it was metered, as far as the LED can do both. Held with the exposure.
  void SetLimits(const FlashDeviceState& led) {
    if (holds_exposure()) return;
    const auto at_most = [](float current, float limit) { return limit > 0 ? std::min(current, limit) : current; };
    preflash_current_ = at_most(kCurrent, led.max_torch_current);
    main_current_ = at_most(std::max(preflash_current_, led.min_flash_current), led.max_flash_current);
  }
  // Times the preflash.
  double main_strength() const { return main_current_ / preflash_current_; }

  AeFlashResult GetResult() const {
    AeFlashResult result = {.preflash_state = static_cast<uint32_t>(stage_), .main_flash_required = is_active()};
    if (is_metering()) result.preflash_currents = {preflash_current_};
    if (is_active()) result.main_flash_currents = {main_current_};
    return result;
  }

 private:
  static constexpr float kCurrent = 200;  // mA, where the LED can do that

  // The values of AeFlashResult::preflash_state. A cancelled sequence lasts for one result, which switches the LED off.
  enum class Stage : uint32_t { kIdle = 0, kMetering = 1, kReady = 2, kCancelled = 3 };

  Stage stage_ = Stage::kIdle;
  bool only_for_stills_ = false;
  float preflash_current_ = kCurrent;
  float main_current_ = kCurrent;
};

}  // namespace rezaz::z3a
