#pragma once

#include <cstdint>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/algo/data_types/three_a_types.h"

namespace rezaz::z3a {

// Decides what the LED gives to each request's frame; the flash node obeys. After a precapture trigger that wants the
// flash it burns as a preflash, until exposure has settled by its light. Then it is off up to the still captures, each
// of which gets a pulse. The first request after them that is none ends it all, and so does one that wants another
// light.
//
// Plain data, with which another lens can go on.
class Precapture {
 public:
  enum class Led { kOff, kPreflash, kPulse };

  struct Request {
    uint8_t ae_mode;
    uint8_t trigger;  // of android.control.aePrecaptureTrigger
    bool needs_flash;
    bool wants_single_flash;  // by its own flash mode, which counts where exposure leaves the flash to it
    bool wants_torch;         // likewise
    bool is_locked;           // what is locked is not to be metered anew by another light
    bool is_still_capture;
  };

  // Then the request's own flash mode counts.
  static bool LeavesFlashToRequest(uint8_t ae_mode) {
    return ae_mode == ANDROID_CONTROL_AE_MODE_OFF || ae_mode == ANDROID_CONTROL_AE_MODE_ON;
  }

  // Once for each request, in their order. `has_settled`: the last measured frame had a good exposure. Once a preflash
  // has begun, that is for a frame with its light to say.
  void Advance(const Request& request, bool has_settled);

  // The LED is off now. The picture may come yet, since applications also flush the preview to make room for it; and
  // some of the preview's requests may come before it.
  void Flush();

  // For the latest request's frame.
  Led led() const { return led_; }

  // Exposure is still to settle.
  bool is_running() const { return frames_left_ > 0; }

  // The preflash has shown how to expose the picture.
  bool is_metered() const { return is_metered_; }

  // The picture is to be lit.
  bool is_for_flash() const { return preflash_ != Preflash::kNone; }

  // Of the latest request. Currents in mA.
  AeFlashResult GetResult(float preflash_current, float main_current) const;

 private:
  using Preflash = AeFlashResult::Preflash;

  bool IsEndedBy(const Request& request);

  Preflash preflash_ = Preflash::kNone;
  int frames_left_ = 0;          // in which exposure is to settle
  bool awaits_picture_ = false;  // from a trigger on that may end in a flash
  bool is_metered_ = false;
  bool was_still_capture_ = false;
  uint8_t last_ae_mode_ = ANDROID_CONTROL_AE_MODE_ON;
  Led led_ = Led::kOff;
};

}  // namespace rezaz::z3a
