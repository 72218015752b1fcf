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
  const bool was_flash = setting_.mode == kFlash;
  setting_ = precapture_flash_pending_ ? FollowExposure(request) : FollowFlashMode(request);
  return !was_flash || setting_.mode != kOff;  // a flash ends by itself
}

// Exposure tells. One that knows no flash has no preflash either, so that only the picture is to come.
bool FlashDecider::IsPrecaptureUnderWay(const FlashRequest& request) const {
  if (request.ae_result != nullptr) return request.ae_result->preflash_state != AeFlashResult::Preflash::kNone;
  if (!MayEndInFlash(request) || request.precapture_trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL)
    return false;
  const bool is_over = was_still_capture_ && !request.is_still_capture;
  return request.precapture_trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START ||
         (precapture_flash_pending_ && !is_over);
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
