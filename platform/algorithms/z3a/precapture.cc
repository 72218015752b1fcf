#include "platform/algorithms/z3a/precapture.h"

#include <utility>

namespace rezaz::z3a {
namespace {

constexpr int kMostFrames = 30;

}  // namespace

Precapture::Led Precapture::Advance(const Request& request, bool has_settled) {
  const bool is_manual = request.ae_mode == ANDROID_CONTROL_AE_MODE_OFF;
  const bool flash_is_requests = is_manual || request.ae_mode == ANDROID_CONTROL_AE_MODE_ON;
  const bool wants_single_flash = flash_is_requests && request.wants_single_flash;

  if (stage_ == Stage::kCancelled) stage_ = Stage::kIdle;
  const bool pictures_are_over =
      std::exchange(was_still_capture_, request.is_still_capture) && !request.is_still_capture;
  const bool is_mode_new = std::exchange(last_ae_mode_, request.ae_mode) != request.ae_mode;
  const bool is_flushed = std::exchange(is_flushed_, false);
  if (pictures_are_over || is_manual || (is_mode_new && flash_is_requests) ||
      request.trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL) {
    ForgetPreflash();
    awaits_picture_ = false;
  } else if (is_flushed && !request.is_still_capture) {
    ForgetPreflash();
  }

  if (request.trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START && !is_manual) {
    frames_left_ = kMostFrames;
    awaits_picture_ = awaits_picture_ || !flash_is_requests || wants_single_flash;
  } else if (frames_left_ > 0) {
    frames_left_ = has_settled ? 0 : frames_left_ - 1;
  }
  if (request.is_locked && stage_ != Stage::kLit) frames_left_ = 0;

  // Not only at the trigger, which may come before the first frame has told how dark it is.
  const bool is_lit = request.needs_flash || wants_single_flash;
  if (frames_left_ > 0 && awaits_picture_ && is_lit && !request.is_still_capture) stage_ = Stage::kLit;
  if (stage_ == Stage::kLit && request.is_still_capture) frames_left_ = 0;  // the picture does not wait
  if (stage_ == Stage::kLit && frames_left_ == 0) stage_ = Stage::kReady;

  // Such a picture is lit though nothing has been metered for it.
  const bool insists = request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH || wants_single_flash;
  if (awaits_picture_ && request.is_still_capture && insists) stage_ = Stage::kReady;

  const bool is_pulse = awaits_picture_ ? request.is_still_capture && stage_ == Stage::kReady : wants_single_flash;
  led_ = is_pulse ? Led::kPulse : stage_ == Stage::kLit ? Led::kPreflash : Led::kOff;
  return led_;
}

void Precapture::ForgetPreflash() {
  stage_ = stage_ == Stage::kLit ? Stage::kCancelled : Stage::kIdle;
  frames_left_ = 0;
}

AeFlashResult Precapture::GetResult(float preflash_current, float main_current) const {
  AeFlashResult result = {.preflash_state = static_cast<uint32_t>(stage_), .main_flash_required = is_for_flash()};
  if (led_ == Led::kPreflash) result.preflash_currents = {preflash_current};
  // With an exposure of its own, the application gets the flash's usual strength.
  if (led_ == Led::kPulse && last_ae_mode_ != ANDROID_CONTROL_AE_MODE_OFF) result.main_flash_currents = {main_current};
  return result;
}

}  // namespace rezaz::z3a
