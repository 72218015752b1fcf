// What a sensor did for one frame, as the payload that the sensor node sends and the result path turns into metadata.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <span>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/sensor/csi_data_type.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class QmisFence;

// One exposure as the sensor's registers take it.
struct SensorRegisterExposure {
  uint64_t analog_gain = 0;  // codes
  uint64_t digital_gain = 0;
  int64_t coarse_integration_time = 0;  // lines, shifted right
  int64_t fine_integration_time = 0;
  uint64_t coarse_integration_time_lshift = 0;

  int64_t EffectiveLines() const { return coarse_integration_time << coarse_integration_time_lshift; }
};

// The exposure of one frame as the sensor's registers take it.
struct SensorExposureSet {
  int64_t frame_length = 0;  // lines, shifted right
  uint64_t frame_length_line_lshift = 0;
  int64_t first_frame_length = 0;   // only in modes of several exposures
  int64_t second_frame_length = 0;  // only in modes of several exposures
  ExposureSetBase<SensorRegisterExposure> exposures;
  std::span<const rezaz_api::SensorRegisterSetting> strobe_settings;  // in the driver's tables
};

std::ostream& operator<<(std::ostream& os, const SensorExposureSet& set);

class SensorProperties : public rezaz_api::SensorPerFrameProperties, public MetadataSource {
 public:
  // A frame event of the sensor, and which occurrence of it belongs to this frame.
  struct FrameEvent {
    uint32_t flags = 0;
    uint32_t code = 0;
    uint32_t device_id = 0;
    int64_t sensor_frame_count = 0;
  };

  void SetCalibration(const LensDistortionCalibration& record);

  std::shared_ptr<const CameraMetadata> GetMetadata() const override;
  absl::flat_hash_set<uint32_t> GetMetadataTags() const override;

  bool is_streaming = false;  // when the frame was asked for
  // Boot clock: when the settings went to the sensor. The frame count of settings from before a recovery is void.
  int64_t settings_time_ns = 0;
  float base_iso = 80;  // the sensitivity at a total gain of 1
  std::optional<SensorExposureSet> exposure_set;
  uint8_t pixel_mode = 0;
  bool publish_flash = false;
  bool publish_capabilities = false;
  // Filled with every frame. The flash waits for the start; nothing in this program reads the end.
  std::optional<FrameEvent> frame_start_event;
  std::optional<FrameEvent> frame_end_event;
  // Of a stream's first frame, before which none starts: signalled when the sensor has taken its start. Otherwise null.
  std::shared_ptr<QmisFence> stream_start;
};

// Unimplemented for a type that no image has.
StatusOr<HalPixelFormat> CsiDataTypeToHalPixelFormat(rezaz_api::CsiDataType type);

}  // namespace rezaz
