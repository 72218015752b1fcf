#include "rezaz/core/sensor/sensor_frame_describer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/secure_operation/secure_operation_utils.h"
#include "rezaz/core/sensor/sensor_mode_checks.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using rezaz_api::SensorModeInfo;

constexpr uint8_t kPublishedDistortionModel = 2;

std::shared_ptr<const CameraMetadata> MakeModeMetadata(const SensorModeInfo& mode, bool is_high_resolution_mode) {
  constexpr uint8_t kBelowMaximumResolution = 1;
  constexpr uint8_t kMaximumResolution = 2;
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  const std::array attributes = {static_cast<uint8_t>(mode.binning_factor.x),
                                 static_cast<uint8_t>(mode.exposure_count)};
  UpdateMetadataOrDie(tags::kSensorModeAttributes, attributes, metadata.get());
  UpdateMetadataOrDie(tags::kSensorModeRegion,
                      CropRegionFromMargins(mode.region_size, {mode.border_offset.x, mode.border_offset.y}),
                      metadata.get());
  if (is_high_resolution_mode) {
    const bool is_maximum = mode.max_resolution_active_array_size == mode.output.image.size;
    UpdateMetadataOrDie(tags::kUltraHighModeCaptureResolution,
                        is_maximum ? kMaximumResolution : kBelowMaximumResolution, metadata.get());
  }
  return metadata;
}

SensorConfigMetadata MakeSensorConfig(const SensorModeInfo& mode, const CameraCharacteristics& characteristics,
                                      const SensorNodeConfig& config) {
  SensorConfigMetadata record;
  record.color_filter_arrangement = characteristics.sensor.info.color_filter_arrangement;
  record.size = mode.output.image.size;
  record.bit_depth = mode.bits_per_pixel;
  record.zavav_enable = config.zavav_enabled || config.secondary_postprocessing_enabled;
  record.exposure_mode = config.exposure_mode;
  record.post_process = mode.post_process;
  return record;
}

// How far the two greens differ, whichever is the larger.
float GreenSplitOf(float ratio) { return std::isnormal(ratio) && ratio > 0 ? std::max(ratio, 1 / ratio) : 1; }

std::shared_ptr<FencedOptional<int64_t>> FollowStartOfExposure(const std::shared_ptr<ShutterNotification>& shutter) {
  auto start = std::make_shared<FencedOptional<int64_t>>();
  if (shutter == nullptr) {
    start->SignalWithError(UnavailableError("ShutterNotification is nullptr"));
    return start;
  }
  // The fence belongs to the shutter, which its listener therefore must not own. One that goes unstamped fails it.
  const Status listening = shutter->GetFence()->AddListener([start, stamped = shutter.get()](const Status& status) {
    const StatusOr<int64_t> time = status.ok() ? stamped->GetStartOfExposureTimestamp() : status;
    time.ok() ? start->Set(*time) : start->SignalWithError(time.status());
  });
  CHECK(listening.ok()) << "Unable to add listener to ShutterNotification fence on request_id " << shutter->request_id()
                        << ", as required to set start_of_exposure in Image::Sideband: " << listening;
  return start;
}

template <typename Record>
void AddRecord(Record record, uint32_t exposure_type, NodeDumpData& dump) {
  dump.tuning_records.push_back(
      {std::string(Record::kName), std::make_shared<Record>(std::move(record)), exposure_type});
}

}  // namespace

StatusOr<ImageFormat> SensorFrameDescriber::GetImageFormat(const SensorModeInfo& mode) {
  ASSIGN_OR_RETURN(const HalPixelFormat pixel_format, CsiDataTypeToHalPixelFormat(mode.output.image.data_type),
                   "Error getting hal_pixel_format from mode info");
  ASSIGN_OR_RETURN(ImageFormat format, ImageFormat::Make(mode.output.image.size, pixel_format),
                   "Error creating ImageFormat");
  return format;
}

SensorFrameDescriber::SensorFrameDescriber(const ImageFormat& format, const SensorModeInfo& mode,
                                           const CameraCharacteristics& characteristics,
                                           const SensorOpenRequirements& requirements, const SensorNodeConfig& config)
    : format_(format),
      sensor_crop_(GetSensorCrop(mode)),
      sensor_config_(MakeSensorConfig(mode, characteristics, config)),
      mode_metadata_(*requirements.camera_id, MakeModeMetadata(mode, requirements.is_high_resolution_mode)),
      capabilities_{.remosaic = mode.post_process == rezaz_api::kPostProcessRemosaicWhiteBalance,
                    .dodud = requirements.is_dodud_enabled,
                    .vavuzad = requirements.is_vavuzad_enabled},
      orientation_(characteristics.sensor.orientation),
      is_cropped_(mode.region_size.width < format.GetWidth() || mode.region_size.height < format.GetHeight()),
      publish_flash_(config.publish_flash_state),
      publish_capabilities_(absl::c_linear_search(characteristics.request.available_result_keys,
                                                  uint32_t{tags::kActivatedSensorCapabilities})) {}

void SensorFrameDescriber::ReadCalibration(std::string_view name, const CalibrationDataController& calibration) {
  if (const auto entries = calibration.GetLensDistortionCalibration(); entries.ok()) {
    lens_distortion_.reset();
    for (const LensDistortionCalibration& entry : *entries) {
      if (entry.model == kPublishedDistortionModel) lens_distortion_ = entry;
    }
  }
  if (const auto entries = calibration.GetWhiteBalanceCalibration(); !entries.ok()) {
    LOG(ERROR) << name << " Failed to retrieve white balance data. " << entries.status();
  } else if (!entries->empty()) {
    green_split_ = GreenSplitOf(entries->front().gr_over_gb);
  }
}

void SensorFrameDescriber::Complete(const ExposureConfig& exposure, SensorProperties& properties) const {
  properties.characteristic = orientation_;
  properties.activated_capabilities = capabilities_;
  properties.is_cropped = is_cropped_;
  properties.aperture = exposure.aperture;
  properties.green_split = green_split_;
  properties.publish_flash = publish_flash_;
  properties.publish_capabilities = publish_capabilities_;
  if (lens_distortion_.has_value()) properties.SetCalibration(*lens_distortion_);
}

StatusOr<RawImageSet> SensorFrameDescriber::MakeRawImages(const std::shared_ptr<ShutterNotification>& shutter) const {
  const Image::Sideband sideband = {.color_filter_arrangement = sensor_config_.color_filter_arrangement,
                                    .crop_region = sensor_crop_,
                                    .start_of_exposure = FollowStartOfExposure(shutter)};
  absl::InlinedVector<std::shared_ptr<Image>, 2> images(GetExposureCount(sensor_config_.exposure_mode));
  for (std::shared_ptr<Image>& image : images) {
    ASSIGN_OR_RETURN(image, Image::Make(format_, sideband, {std::make_shared<VirtualBuffer>()}),
                     "Error creating otf_image");
  }
  return RawImageSet(ExposureSetBase<std::shared_ptr<Image>>(sensor_config_.exposure_mode, std::move(images)));
}

NodeDumpData SensorFrameDescriber::MakeDump(const SensorProperties& properties) const {
  const rezaz_api::SensorGainRequest gains_by_type[] = {{properties.analog_gain, properties.digital_gain},
                                                        {properties.mid_analog_gain, properties.mid_digital_gain},
                                                        {properties.long_analog_gain, properties.long_digital_gain}};
  NodeDumpData dump;
  const ExposureSetBase<bool> exposures(sensor_config_.exposure_mode);
  for (const auto& exposure : exposures.GetNamedExposures()) {
    const uint32_t type = exposure.exposure_type;
    const rezaz_api::SensorGainRequest& gains = gains_by_type[sensor_config_.zavav_enable ? type : 0];
    SensorConfigMetadata config = sensor_config_;
    config.analog_gain = gains.analog;
    config.digital_gain = gains.digital;
    AddRecord(std::move(config), type, dump);
    SensorOutputMetadata output;
    output.exposure_type = type;
    AddRecord(std::move(output), type, dump);
  }
  return dump;
}

}  // namespace rezaz
