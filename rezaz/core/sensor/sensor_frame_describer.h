// Makes the payloads that tell a graph about a sensor's frames. What is the same for all of them is worked out once.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/core/data_types/sensor_dump_metadata.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/sensor/sensor_node_config.h"
#include "rezaz/drivers/sensors/sensor_open_requirements.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class CalibrationDataController;
struct CameraCharacteristics;

// Not thread-safe.
class SensorFrameDescriber {
 public:
  // Fails for a mode whose images have no format.
  static StatusOr<ImageFormat> GetImageFormat(const rezaz_api::SensorModeInfo& mode);

  SensorFrameDescriber(const ImageFormat& format, const rezaz_api::SensorModeInfo& mode,
                       const CameraCharacteristics& characteristics, const SensorOpenRequirements& requirements,
                       const SensorNodeConfig& config);

  // What cannot be read stays as it was. `name` begins the message.
  void ReadCalibration(std::string_view name, const CalibrationDataController& calibration);

  // Adds what the driver does not know.
  void Complete(const ExposureConfig& exposure, SensorProperties& properties) const;

  // They have no memory. Their start of exposure follows the shutter, and fails without one.
  StatusOr<RawImageSet> MakeRawImages(const std::shared_ptr<ShutterNotification>& shutter) const;

  NodeDumpData MakeDump(const SensorProperties& properties) const;
  const SharedMetadataSource& mode_metadata() const { return mode_metadata_; }
  const NormalizedCrop& sensor_crop() const { return sensor_crop_; }

 private:
  const ImageFormat format_;
  const NormalizedCrop sensor_crop_;          // what the mode reads of the active array
  const SensorConfigMetadata sensor_config_;  // but for the gains
  const SharedMetadataSource mode_metadata_;
  const rezaz_api::ActivatedSensorCapabilitiesBundle capabilities_;
  const uint32_t orientation_;
  const bool is_cropped_;
  const bool publish_flash_;
  const bool publish_capabilities_;

  float green_split_ = 1;
  std::optional<LensDistortionCalibration> lens_distortion_;
};

}  // namespace rezaz
