#include "rezaz/core/flash/flash_decider.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using enum FlashControlMode;

// A vendor's flash mode: a torch whose current is chosen by automatic exposure.
constexpr uint8_t kFlashModeAutoTorch = 128;

// Values of AeFlashResult::preflash_state.
constexpr uint32_t kPreflashOn = 1;
constexpr uint32_t kPreflashDone = 2;
constexpr uint32_t kPreflashCancelled = 3;

bool LeavesFlashToRequest(const FlashRequest& request) {
  return request.ae_mode == ANDROID_CONTROL_AE_MODE_OFF || request.ae_mode == ANDROID_CONTROL_AE_MODE_ON;
}

bool MayEndInFlash(const FlashRequest& request) {
  return request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH ||
         request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH ||
         (request.ae_mode == ANDROID_CONTROL_AE_MODE_ON && request.flash_mode == ANDROID_FLASH_MODE_SINGLE);
}

// A precapture, whose trigger another lens of a logical camera may have got.
bool IsUnderWay(const FlashRequest& request) {
  const AeFlashResult* const ae = request.ae_result;
  return ae != nullptr && (ae->preflash_state == kPreflashOn || ae->preflash_state == kPreflashDone);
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

void FlashDecider::OnDeviceReady() {
  if (setting_.mode == kFlash) setting_ = {};
}

bool FlashDecider::EndPreflash() {
  if (!precapture_flash_pending_ || setting_.mode != kTorch) return false;
  setting_ = {};
  return true;
}

bool FlashDecider::Decide(const FlashRequest& request) {
  skip_apply_ = false;
  fires_ = false;
  if (std::exchange(was_still_capture_, request.is_still_capture) && !request.is_still_capture) {
    precapture_flash_pending_ = false;
  }
  if (request.ae_mode && *request.ae_mode != last_ae_mode_) {
    last_ae_mode_ = *request.ae_mode;
    SwitchOffAfterFlash();
    // Whoever takes the flash over wants none of the precapture that came before.
    if (LeavesFlashToRequest(request)) precapture_flash_pending_ = false;
  }
  if (request.precapture_trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL) {
    precapture_flash_pending_ = false;
    setting_ = {};
  } else if (MayEndInFlash(request) &&
             (request.precapture_trigger == ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START || IsUnderWay(request))) {
    precapture_flash_pending_ = true;
  }

  if (precapture_flash_pending_) {
    FollowExposure(request);
  } else if (LeavesFlashToRequest(request) && request.flash_mode) {
    FollowFlashMode(request, *request.flash_mode);
  }
  return fires_ || (!skip_apply_ && setting_.mode != kFlash);
}

void FlashDecider::FollowExposure(const FlashRequest& request) {
  const AeFlashResult* const ae = request.ae_result;
  if (ae != nullptr) {
    // A lit preflash also goes off in other states: a flush may have taken the one result that ended it.
    if (ae->preflash_state == kPreflashOn) {
      setting_ = {kTorch, ae->preflash_currents};
    } else if (ae->preflash_state == kPreflashDone || ae->preflash_state == kPreflashCancelled ||
               setting_.mode == kTorch) {
      setting_ = {};
    }
  }
  if (!request.is_still_capture) return;

  if (LeavesFlashToRequest(request) && request.flash_mode == ANDROID_FLASH_MODE_SINGLE) {
    FireSingleFlash(request);
  } else if (request.ae_mode == ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH || request.is_long_exposure ||
             (ae != nullptr && ae->main_flash_required)) {
    fires_ = true;
    setting_ = {kFlash, MainFlashCurrents(request)};
  } else {
    setting_ = {setting_.mode == kTorch ? kOff : setting_.mode};
  }
}

void FlashDecider::FollowFlashMode(const FlashRequest& request, uint8_t flash_mode) {
  if (flash_mode == ANDROID_FLASH_MODE_SINGLE) {
    FireSingleFlash(request);
  } else if (flash_mode == ANDROID_FLASH_MODE_TORCH || flash_mode == kFlashModeAutoTorch) {
    setting_ = {kTorch, GetTorchCurrents(request)};
  } else {
    if (flash_mode != ANDROID_FLASH_MODE_OFF) LOG_EVERY_N_SEC(ERROR, 1) << "Unrecognized flash mode " << +flash_mode;
    SwitchOffAfterFlash();
  }
}

// Without a strength of its own the picture gets the light for which it is exposed.
void FlashDecider::FireSingleFlash(const FlashRequest& request) {
  fires_ = true;
  setting_ = {kFlash, request.strength_level ? device_.StrobeCurrentsFromFlashLevel(*request.strength_level)
                                             : MainFlashCurrents(request)};
}

std::vector<float> FlashDecider::GetTorchCurrents(const FlashRequest& request) const {
  if (request.ae_mode != ANDROID_CONTROL_AE_MODE_ON || request.flash_mode != kFlashModeAutoTorch) {
    if (request.vendor_level) return device_.TorchCurrentsFromVendorFlashLevel(*request.vendor_level);
    if (request.strength_level) return device_.TorchCurrentsFromFlashLevel(*request.strength_level);
  }
  return request.ae_result != nullptr ? request.ae_result->torch_currents : std::vector<float>();
}

void FlashDecider::SwitchOffAfterFlash() {
  skip_apply_ = skip_apply_ || setting_.mode == kFlash;
  setting_ = {};
}

}  // namespace rezaz
