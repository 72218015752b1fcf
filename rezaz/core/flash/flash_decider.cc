#include "rezaz/core/flash/flash_decider.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using enum FlashControlMode;

// A vendor's flash mode: a torch whose current is chosen by automatic exposure.
constexpr uint8_t kFlashModeAutoTorch = 128;

bool LeavesFlashToRequest(const FlashRequest& request) {
  return request.ae_mode == ANDROID_CONTROL_AE_MODE_OFF || request.ae_mode == ANDROID_CONTROL_AE_MODE_ON;
}

bool MayEndInFlash(const FlashRequest& request) {
  return request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH ||
         request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH ||
         (request.ae_mode == ANDROID_CONTROL_AE_MODE_ON && request.flash_mode == ANDROID_FLASH_MODE_SINGLE);
}

bool WantsTorch(const FlashRequest& request) {
  return request.flash_mode == ANDROID_FLASH_MODE_TORCH || request.flash_mode == kFlashModeAutoTorch;
}

// Whatever the precapture before it was for.
bool ChoosesOwnLight(const FlashRequest& request) {
  return LeavesFlashToRequest(request) &&
         (request.ae_mode == ANDROID_CONTROL_AE_MODE_OFF || WantsTorch(request) ||
          (request.is_still_capture && request.flash_mode != ANDROID_FLASH_MODE_SINGLE));
}

std::vector<float> MainFlashCurrents(const FlashRequest& request) {
  return request.ae_result != nullptr ? request.ae_result->main_flash_currents : std::vector<float>();
}

}  // namespace

FlashRequest FlashRequest::Read(const CameraMetadata& settings) {
  const bool has_vendor_level = settings.GetFirst<uint8_t>(rezaz_vendor_tags::kVendorFlashLevelEnabled).value_or(0);
  return {
      .ae_mode = settings.GetFirst<uint8_t>(ANDROID_CONTROL_AE_MODE),
      .flash_mode = settings.GetFirst<uint8_t>(ANDROID_FLASH_MODE),
      .precapture_trigger = settings.GetFirst<uint8_t>(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER),
      .is_still_capture =
          settings.GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT) == ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE,
      .strength_level = settings.GetFirst<int32_t>(ANDROID_FLASH_STRENGTH_LEVEL),
      .vendor_level =
          has_vendor_level ? settings.GetFirst<int32_t>(rezaz_vendor_tags::kVendorFlashLevel) : std::nullopt,
  };
}

bool FlashDecider::EndPreflash() {
  if (!precapture_flash_pending_ || setting_.mode != kTorch) return false;
  setting_ = {};
  return true;
}

bool FlashDecider::Decide(const FlashRequest& request) {
  precapture_flash_pending_ = IsPrecaptureUnderWay(request);
  was_still_capture_ = request.is_still_capture;
  last_ae_mode_ = request.ae_mode;
  const bool was_flash = setting_.mode == kFlash;
  setting_ = precapture_flash_pending_ ? FollowExposure(request) : FollowFlashMode(request);
  return !was_flash || setting_.mode != kOff;  // a flash ends by itself
}

// From a trigger to the first request after its still captures. Exposure need not say so between the two.
bool FlashDecider::IsPrecaptureUnderWay(const FlashRequest& request) const {
  if (ChoosesOwnLight(request)) return false;
  if (request.precapture_trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START && MayEndInFlash(request)) return true;
  const bool is_over = request.precapture_trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL ||
                       (was_still_capture_ && !request.is_still_capture) ||
                       (request.ae_mode != last_ae_mode_ && LeavesFlashToRequest(request));
  if (precapture_flash_pending_ && !is_over) return true;

  // Another lens of a logical camera may have got the trigger.
  using enum AeFlashResult::Preflash;
  const AeFlashResult* const ae = request.ae_result;
  return ae != nullptr && (ae->preflash_state == kOn || (ae->preflash_state != kNone && ae->main_flash_required));
}

FlashSetting FlashDecider::FollowExposure(const FlashRequest& request) const {
  const AeFlashResult* const ae = request.ae_result;
  if (!request.is_still_capture) {
    const bool is_lit = ae != nullptr && ae->preflash_state == AeFlashResult::Preflash::kOn;
    return is_lit ? FlashSetting{kTorch, ae->preflash_currents} : FlashSetting();
  }
  if (LeavesFlashToRequest(request) && request.flash_mode == ANDROID_FLASH_MODE_SINGLE) return FireSingleFlash(request);
  const bool fires = request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH || request.is_long_exposure ||
                     (ae != nullptr && ae->main_flash_required);
  return fires ? FlashSetting{kFlash, MainFlashCurrents(request)} : FlashSetting();
}

FlashSetting FlashDecider::FollowFlashMode(const FlashRequest& request) const {
  if (!LeavesFlashToRequest(request) || !request.flash_mode) return {};
  switch (*request.flash_mode) {
    case ANDROID_FLASH_MODE_OFF: return {};
    case ANDROID_FLASH_MODE_SINGLE: return FireSingleFlash(request);
    case ANDROID_FLASH_MODE_TORCH:
    case kFlashModeAutoTorch: return {kTorch, GetTorchCurrents(request)};
    default: LOG_EVERY_N_SEC(ERROR, 1) << "Unrecognized flash mode " << +*request.flash_mode; return {};
  }
}

// Without a strength of its own the picture gets the light for which it is exposed.
FlashSetting FlashDecider::FireSingleFlash(const FlashRequest& request) const {
  return {kFlash, request.strength_level ? device_.StrobeCurrentsFromFlashLevel(*request.strength_level)
                                         : MainFlashCurrents(request)};
}

std::vector<float> FlashDecider::GetTorchCurrents(const FlashRequest& request) const {
  if (request.ae_mode != ANDROID_CONTROL_AE_MODE_ON || request.flash_mode != kFlashModeAutoTorch) {
    if (request.vendor_level) return device_.TorchCurrentsFromVendorFlashLevel(*request.vendor_level);
    if (request.strength_level) return device_.TorchCurrentsFromFlashLevel(*request.strength_level);
  }
  return request.ae_result != nullptr ? request.ae_result->torch_currents : std::vector<float>();
}

}  // namespace rezaz
