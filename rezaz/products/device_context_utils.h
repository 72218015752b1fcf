// Builders for the larger groups of a camera's characteristics. A product states in the options what its camera has;
// each builder writes its group of the record and nothing else.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/metadata/stream_configuration_tables.h"
#include "rezaz/metadata/white_balance_characteristics.h"
#include "rezaz/products/available_keys.h"

namespace rezaz {

using CalibrationControllers = absl::flat_hash_map<ModuleSpec, std::shared_ptr<CalibrationDataController>>;

// Fatal for a near-infrared sensor in a module for visible light.
const ModuleSpec& GetDescriptorModuleSpec(const SensorModuleInfo& descriptor);

struct ControlOptions {
  bool flash_modes = false;
  bool low_light_boost = false;  // needs the luminance range, from here or from the exposure algorithm
  bool af_modes = false;
  int32_t af_region_count = 0;
  std::vector<Range<int32_t>> target_fps_ranges = {};
  std::optional<Range<float>> low_light_boost_luminance_range = std::nullopt;
  Range<float> zoom_ratio_range{1.0f, 1.0f};
  std::vector<HighSpeedVideoConfiguration> high_speed_video_configurations = {};
  std::vector<ExtendedSceneModeMaxSize> extended_scene_mode_max_sizes = {};
  std::vector<Range<float>> extended_scene_mode_zoom_ratio_ranges = {};
  bool settings_override = false;
  std::optional<Range<int32_t>> post_raw_sensitivity_boost_range = std::nullopt;
};
void BuildControlCharacteristics(const ControlOptions& options, CameraCharacteristics* characteristics);

// An empty description stands for no flash unit.
void BuildFlashInfoCharacteristics(const RangeDescription& flash, CameraCharacteristics* characteristics);

struct LensOptions {
  std::array<float, 5> distortion{};
  uint8_t facing = 0;
  bool has_ois = false;
  float hyperfocal_distance = 0;     // diopters
  float minimum_focus_distance = 0;  // diopters; 0: fixed focus
  std::vector<float> intrinsic_calibration = {};
  std::vector<float> intrinsic_calibration_maximum_resolution = {};
  uint8_t pose_reference = 0;
  std::array<float, 4> pose_rotation{};
  std::array<float, 3> pose_translation{};
};
// Also writes the distortion-correction modes.
void BuildLensCharacteristics(const LensOptions& options, CameraCharacteristics* characteristics);

// Of the thumbnails in a JPEG; 0 x 0 stands for none.
std::vector<Size> GetThumbnailSizes();

struct CapabilityOptions {
  bool raw = false;
  bool high_speed = false;
  bool logical_multi_camera = false;
  bool secure_image = false;
  bool ten_bit = false;
  bool private_reprocessing = false;
  bool offline_processing = false;
};
std::vector<uint8_t> BuildAvailableCapabilities(const CapabilityOptions& options);

struct ScalerOptions {
  struct SizeAndFormat {
    Size size;
    HalPixelFormat format;
  };
  using StreamsByUseCase = absl::flat_hash_map<uint32_t, std::vector<SizeAndFormat>>;

  float maximum_digital_zoom = 1.0f;
  StreamConfigurationOptions stream_configurations;
  MaximumResolutionOptions maximum_resolution = {};
  ReprocessingOptions reprocessing_configurations = {};
  std::optional<Size> default_secure_image_size = std::nullopt;
  std::vector<MultiResolutionRequest> multi_resolution = {};
  bool rotate_and_crop = false;
  std::optional<StreamsByUseCase> recommended = std::nullopt;  // those that are not available are logged and left out
  bool reprocessing = false;
  std::array<bool, 4> stream_use_cases{};  // the first and second vendor use case, cropped raw, the third vendor one
};
void BuildScalerCharacteristics(const ScalerOptions& options, CameraCharacteristics* characteristics);

struct SensorOptions {
  std::vector<int32_t> test_pattern_modes = {};  // empty: all
  WhiteBalanceEntries white_balance = {};
  const rezaz_api::SensorStaticProperties& properties;
  const SensorModuleInfo& description;
  SensorColorData color_data = {};
  float base_iso = 100;
  bool timestamps_from_isp = false;
  bool has_maximum_resolution_mode = false;
};
void BuildSensorCharacteristics(const SensorOptions& options, CameraCharacteristics* characteristics);

struct VendorOptions {
  struct Calibration {
    std::vector<float> vector;
    std::vector<float> optical_center;
    std::vector<float> normalization;
    std::vector<int32_t> active_rectangle;
    std::vector<int32_t> valid_rectangle;
  };

  bool face_landmarks = false;
  bool face_attributes = false;
  bool sw_denoise = false;
  bool sw_denoise_default = false;  // a debug property may say otherwise
  bool video_sw_denoise = false;
  bool video_sw_denoise_default = false;
  bool hal_touch_roi_tracking = false;
  bool pet_kinds = false;
  bool subject_classes = false;
  bool subject_parts = false;
  bool linked_classes = false;
  bool zoom_curve_types = false;
  bool tag141 = false;
  RangeDescription flash = {};
  WhiteBalanceEntries white_balance = {};
  std::vector<uint8_t> tag0bb = {};
  const rezaz_api::SensorStaticProperties* properties = nullptr;  // may be null
  float base_iso = 100;
  std::optional<Calibration> calibration = std::nullopt;
  std::vector<StreamConfiguration> raw10_configurations1 = {};
  std::vector<StreamConfiguration> raw10_configurations2 = {};
  std::vector<StreamConfiguration> raw16_vertical_pd_configurations = {};
  std::vector<StreamConfiguration> tag15d = {};
};
// After the scaler's group, since the front end can serve some of the streams there.
void BuildVendorCharacteristics(const VendorOptions& options, CameraCharacteristics* characteristics);

}  // namespace rezaz
