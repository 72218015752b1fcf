#include "platform/algorithms/z3a/precapture.h"

#include <utility>

namespace rezaz::z3a {
namespace {

constexpr int kMostFrames = 30;

bool IsManual(uint8_t ae_mode) { return ae_mode == ANDROID_CONTROL_AE_MODE_OFF; }

}  // namespace

void Precapture::Advance(const Request& request, bool has_settled) {
  if (IsEndedBy(request)) {
    preflash_ = Preflash::kNone;
    frames_left_ = 0;
    awaits_picture_ = is_metered_ = false;
  }

  const bool leaves_flash = LeavesFlashToRequest(request.ae_mode);
  const bool is_always = request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH;
  const bool wants_single_flash = leaves_flash && request.wants_single_flash;
  if (request.trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START && !IsManual(request.ae_mode)) {
    frames_left_ = kMostFrames;
    is_metered_ = false;
    awaits_picture_ = awaits_picture_ || !leaves_flash || wants_single_flash;
  } else if (frames_left_ > 0) {
    frames_left_ = has_settled ? 0 : frames_left_ - 1;
    is_metered_ = has_settled && preflash_ == Preflash::kOn;
  }
  if (request.is_locked && preflash_ != Preflash::kOn) frames_left_ = 0;
  if (is_always && request.is_still_capture) awaits_picture_ = true;  // which need not be announced

  const bool is_picture = awaits_picture_ && request.is_still_capture;
  const bool insists = is_always || wants_single_flash;
  const bool is_lit = preflash_ == Preflash::kOn;
  // The flash may turn out to be needed after the trigger, which may come before the first frame has told how dark it
  // is.
  if (awaits_picture_ && !is_picture && is_running() && (is_lit || insists || request.needs_flash)) {
    preflash_ = Preflash::kOn;
  } else if (is_lit || (awaits_picture_ && insists)) {
    preflash_ = Preflash::kOver;  // a picture does not wait, and may be lit though nothing has been metered for it
    frames_left_ = 0;
  }

  const bool is_pulse = awaits_picture_ ? is_picture && preflash_ == Preflash::kOver : wants_single_flash;
  led_ = is_pulse ? Led::kPulse : preflash_ == Preflash::kOn ? Led::kPreflash : Led::kOff;
}

bool Precapture::IsEndedBy(const Request& request) {
  const bool is_mode_new = std::exchange(last_ae_mode_, request.ae_mode) != request.ae_mode;
  const bool was_still_capture = std::exchange(was_still_capture_, request.is_still_capture);
  const bool wants_other_light = awaits_picture_ && LeavesFlashToRequest(request.ae_mode) &&
                                 (request.wants_torch || (request.is_still_capture && !request.wants_single_flash));
  return IsManual(request.ae_mode) || (is_mode_new && LeavesFlashToRequest(request.ae_mode)) || wants_other_light ||
         (was_still_capture && !request.is_still_capture) ||
         request.trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL;
}

void Precapture::Flush() {
  frames_left_ = 0;
  if (preflash_ == Preflash::kOn) preflash_ = Preflash::kOver;
}

AeFlashResult Precapture::GetResult(float preflash_current, float main_current) const {
  AeFlashResult result = {.preflash_state = preflash_, .main_flash_required = is_for_flash()};
  if (led_ == Led::kPreflash) result.preflash_currents = {preflash_current};
  // With an exposure of its own, the application gets the flash's usual strength.
  if (led_ == Led::kPulse && !IsManual(last_ae_mode_)) result.main_flash_currents = {main_current};
  return result;
}

}  // namespace rezaz::z3a
