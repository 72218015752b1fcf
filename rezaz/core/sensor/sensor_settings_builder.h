// Turns a frame's exposure, request and side inputs into what the sensor is asked for. Not thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/core/data_types/focus_payloads.h"
#include "rezaz/core/data_types/sensor_payloads.h"

namespace rezaz {

struct ZavavPdafExposureSelect;

// Null: the graph has no such input, or its frame was dropped.
struct SensorSideInputs {
  const WhiteBalanceConfig* white_balance = nullptr;
  const WhiteBalanceConfig* remosaic_white_balance = nullptr;
  const rezaz_api::SparsePdafSettings* sparse_pd = nullptr;
  const ZavavPdafExposureSelect* zavav_pd = nullptr;
  const DodudPdafSelect* dodud_pd = nullptr;
  const VavuzadPdafSelect* vavuzad_pd = nullptr;
  const SettingEffectiveFrameOverride* previous_override = nullptr;
  const FeSensorSyncInfo* fe_sensor_sync = nullptr;
  const LensSettlingDuration* lens_settling = nullptr;
  std::optional<rezaz_api::SensorLensPosition> lens_position;
  bool thermally_throttled = false;
  bool is_virtual_transition = false;
};

class SensorSettingsBuilder {
 public:
  SensorSettingsBuilder(rezaz_api::SensorSyncRole sync_role, bool remosaic_white_balance_gains_required);

  // A test pattern lasts until a request names another.
  void NoteRequest(const CameraMetadata* request);
  void Reset() { request_ = {}; }

  // For the request that was noted last.
  rezaz_api::SensorPerFrameSettings Build(const ExposureConfig& exposure, const SensorSideInputs& side) const;

 private:
  struct RequestSettings {
    int32_t test_pattern_mode = 0;
    std::array<int32_t, 4> test_pattern_data{};
    bool hot_pixel_map_enabled = false;
  };

  const rezaz_api::SensorSyncRole sync_role_;
  const std::optional<rezaz_api::SensorWhiteBalanceGains> remosaic_white_balance_gains_override_;
  RequestSettings request_;
};

}  // namespace rezaz
