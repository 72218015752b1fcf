// Works out, request by request, what the flash is to do: from the request's own flash mode while exposure leaves the
// flash to the application, and from the exposure's decision between a precapture trigger and its still capture.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/controllers/flash/flash_controller.h"

namespace rezaz {

// What a request and its exposure say about the flash.
struct FlashRequest {
  static FlashRequest Read(const CameraMetadata& settings);

  std::optional<uint8_t> ae_mode;
  std::optional<uint8_t> flash_mode;
  std::optional<uint8_t> precapture_trigger;
  bool is_still_capture = false;
  std::optional<int32_t> strength_level;
  std::optional<int32_t> vendor_level;  // of the torch; only when the request says that it counts

  const AeFlashResult* ae_result = nullptr;  // null with an exposure algorithm that knows no flash
  bool is_long_exposure = false;             // with such a one, this asks for the flash
};

// Not thread-safe.
class FlashDecider {
 public:
  explicit FlashDecider(const rezaz_api::FlashDeviceSpec& device) : device_(device) {}

  // False when setting() is not to be applied for this request: that would cut the flash of an earlier one short.
  bool Decide(const FlashRequest& request);

  // The requests that would have ended the preflash are gone. False when it is not lit. The still capture that the
  // precapture was for may come yet.
  bool EndPreflash();

  const FlashSetting& setting() const { return setting_; }

 private:
  bool IsPrecaptureUnderWay(const FlashRequest& request) const;
  FlashSetting FollowExposure(const FlashRequest& request) const;
  FlashSetting FollowFlashMode(const FlashRequest& request) const;
  FlashSetting FireSingleFlash(const FlashRequest& request) const;
  std::vector<float> GetTorchCurrents(const FlashRequest& request) const;

  rezaz_api::FlashDeviceSpec device_;
  FlashSetting setting_;
  bool precapture_flash_pending_ = false;  // a precapture is under way that may end in a flash
  bool was_still_capture_ = false;
  std::optional<uint8_t> last_ae_mode_;
};

}  // namespace rezaz
