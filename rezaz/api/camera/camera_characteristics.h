// All that is known of a camera before it is opened. The product builds one record for each camera, the framework gets
// it as static metadata, and nodes and algorithms reach it through their CameraId.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/android/metadata/camera_metadata.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/image/color_filter_arrangement.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

using Rational = camera_metadata_rational;
using ColorMatrix = std::array<Rational, 9>;  // row by row
using rezaz_api::Range;

struct LensDescription {                  // plain data: copied into every frame's tuning state
  double focal_length = 0;                // mm
  double aperture = 0;                    // f-number
  double near_focus_distance = 0;         // m; what is sharp lies between the two distances
  double far_focus_distance = 0;          // m
  bool fixed_focus = false;               // no focus actuator
  // Copying the record copies just the pointer and length, so the table has to outlive the copies.
  std::span<const float> apertures = {};  // f-numbers to choose from, in a static table; empty: one fixed aperture
};

// The suffix ties a matrix to its gains: matrix1 belongs with gains1 and matrix2 with gains2.
struct SensorColorData {  // colour correction and white-balance gains under the two reference illuminants
  std::vector<float> matrix1;
  std::vector<float> gains1;
  std::vector<float> matrix2;
  std::vector<float> gains2;
};

// Gathers for one format and size what the platform publishes under separate tags for
// configurations, minimum frame durations and stall durations.
struct StreamConfiguration {
  HalPixelFormat format{};
  Size size;
  rezaz_api::StreamType direction = rezaz_api::StreamType::kOutput;
  // The shortest frame time bounds the rate: 33333333 ns allows 30 frames per second.
  int64_t min_frame_duration = 0;  // ns
  int64_t stall_duration = 0;      // ns
};
struct RecommendedStreamConfiguration {
  Size size;
  HalPixelFormat format{};
  rezaz_api::StreamType direction = rezaz_api::StreamType::kOutput;
  // One bit for each use case: the value 5, binary 101, marks the use cases numbered 0 and 2.
  uint32_t use_cases = 0;  // bit map
};
struct HighSpeedVideoConfiguration {
  Size size;
  int32_t min_fps = 0;
  int32_t max_fps = 0;
  // Frames are handled in groups at high speed: 240 frames per second in batches of 8 make 30
  // batches per second.
  int32_t max_batch_size = 0;
};
struct ExtendedSceneModeMaxSize {
  uint8_t mode = 0;
  Size max_size;
};

enum class CameraUsage : uint32_t { kDefault = 0, kLowPowerCameraUsage = 1 };

// Members bear the names of the metadata tags that they feed; byte lists hold the platform's enumeration values.
struct CameraCharacteristics {
  ModuleSpec module_spec;
  // ThinLens::Of takes the focal length from the first entry, and falls back to its default lens
  // when the list is empty.
  std::vector<LensDescription> lens_infos;  // at least one, except in a record that is still being filled

  struct {
    std::vector<uint8_t> available_aberration_modes;
  } color_correction;

  struct Control {
    std::vector<uint8_t> ae_available_antibanding_modes;
    std::vector<uint8_t> ae_available_ae_modes;
    std::vector<Range<int32_t>> ae_available_target_fps_ranges;
    Range<int32_t> ae_compensation_range;
    // Compensation is requested as a whole number of these steps: with a step of 1/6, an index of
    // 6 means one stop. The default is a valid fraction of value zero, which offers no
    // compensation.
    Rational ae_compensation_step{0, 1};
    bool ae_lock_available = false;
    std::vector<uint8_t> af_available_af_modes;
    std::vector<uint8_t> available_effects;
    std::vector<uint8_t> available_modes;
    std::vector<uint8_t> available_scene_modes;
    std::vector<int32_t> available_settings_overrides;
    std::vector<uint8_t> available_video_stabilization_modes;
    std::vector<uint8_t> awb_available_awb_modes;
    bool awb_lock_available = false;
    // Zero in one of these three means that the algorithm takes no metering regions.
    int32_t max_regions_ae = 0;
    int32_t max_regions_af = 0;
    int32_t max_regions_awb = 0;
    // In hundredths of a gain: 100 leaves the image as it is and 200 doubles it, so the default
    // range offers no boost.
    Range<int32_t> post_raw_sensitivity_boost_range{100, 100};
    Range<float> zoom_ratio_range{1.0f, 1.0f};
    std::vector<HighSpeedVideoConfiguration> available_high_speed_video_configurations;
    std::vector<ExtendedSceneModeMaxSize> available_extended_scene_mode_max_sizes;
    // The platform matches these ranges by order to the modes above that are not the disabled one,
    // so both lists must be kept in step.
    std::vector<Range<float>> available_extended_scene_mode_zoom_ratio_ranges;
    std::optional<Range<float>> low_light_boost_info_luminance_range;
  } control;

  struct Depth {
    std::vector<StreamConfiguration> available_depth_stream_configurations;
    bool depth_is_exclusive = false;
  };
  // Absent for a camera without depth output, which is different from a depth record whose list is
  // empty.
  std::optional<Depth> depth;

  struct {
    std::vector<uint8_t> available_edge_modes;
  } edge;

  struct Flash {
    struct {
      bool available = false;
      // The platform reads a maximum of 1 as a light that can only be switched on and off, and a
      // larger one as adjustable brightness.
      int32_t strength_maximum_level = 0;
      int32_t strength_default_level = 0;
    } info;
    int32_t single_strength_default_level = 0;
    int32_t single_strength_max_level = 0;
    int32_t torch_strength_default_level = 0;
    int32_t torch_strength_max_level = 0;
  } flash;

  struct {
    std::vector<uint8_t> available_hot_pixel_modes;
  } hot_pixel;
  struct {
    // The platform's numbers do not rise with capability: 0 is limited, 1 full and 2 legacy.
    // Compare for equality, not with less-than; the default claims a limited device.
    uint8_t supported_hardware_level = 0;
    // Flattened pairs of a device state and the sensor orientation in degrees that holds in it, so
    // the length must be even.
    std::vector<int64_t> device_state_orientations;
  } info;
  struct {
    // The platform expects 0 x 0 among these sizes, with which an application asks for no
    // thumbnail.
    std::vector<Size> available_thumbnail_sizes;
    int32_t max_size = 0;
  } jpeg;

  struct Jpegr {
    std::vector<StreamConfiguration> available_jpeg_r_stream_configurations;
    std::vector<StreamConfiguration> available_jpeg_r_stream_configurations_maximum_resolution;
  };
  std::optional<Jpegr> jpegr;

  struct Lens {
    // Five coefficients in the platform's order: three radial ones, then two tangential ones.
    std::vector<float> distortion;
    // Zero is the platform's value for front, so a record in which this was not filled in passes
    // for a front camera.
    uint8_t facing = 0;
    struct {
      std::vector<float> available_filter_densities;
      std::vector<uint8_t> available_optical_stabilization;
      uint8_t focus_distance_calibration = 0;
      float hyperfocal_distance = 0;
      // In dioptres, so a larger number is a closer focus: 10 means 0.1 m. Zero means fixed focus,
      // and ThinLens::Of then returns no lens.
      float minimum_focus_distance = 0;
      Size shading_map_size;
    } info;
    // Focal lengths in x and y, optical centre in x and y, then skew, in pixels. The variant for
    // maximum resolution needs its own values because its pixel grid differs.
    std::vector<float> intrinsic_calibration;
    std::vector<float> intrinsic_calibration_maximum_resolution;
    uint8_t pose_reference = 0;
    // A quaternion with its scalar part last; the translation below is in metres.
    std::vector<float> pose_rotation;
    std::vector<float> pose_translation;
  } lens;

  struct {
    std::vector<uint8_t> available_modes;
  } distortion_correction;
  struct {
    uint8_t sensor_sync_type = 0;
    ModuleSpec default_sensor_module_spec;
  } logical_multi_camera;
  struct {
    std::vector<uint8_t> available_noise_reduction_modes;
  } noise_reduction;
  struct {
    // Counted in frames, not in nanoseconds as the stall durations of streams are.
    int32_t max_capture_stall = 0;
  } reprocess;

  struct Request {
    std::vector<uint8_t> available_capabilities;
    std::vector<uint32_t> available_characteristics_keys;
    std::vector<uint32_t> available_request_keys;
    std::vector<uint32_t> available_result_keys;
    std::vector<uint32_t> available_session_keys;
    std::vector<uint32_t> available_physical_camera_request_keys;
    // Flattened triples: a profile, the bit map of profiles that may share a request with it, and
    // a flag for extra latency. An entry added without all three values shifts those after it.
    std::vector<int64_t> available_dynamic_range_profiles_map;
    int64_t recommended_ten_bit_dynamic_range_profile = 0;
    int32_t max_num_input_streams = 0;
    std::array<int32_t, 3> max_num_output_streams{};  // raw, processed, stalling
    // One means that a result arrives whole; a larger number is the most pieces it may be split
    // into.
    int32_t partial_result_count = 1;
    uint8_t pipeline_max_depth = 0;
  } request;

  struct Scaler {
    float available_max_digital_zoom = 1.0f;
    std::vector<StreamConfiguration> available_stream_configurations;
    std::vector<StreamConfiguration> available_stream_configurations_maximum_resolution;
    // Optional around a list, so that having no recommendations to publish stays distinct from
    // publishing an empty list.
    std::optional<std::vector<RecommendedStreamConfiguration>> available_recommended_stream_configurations;
    uint8_t cropping_type = 0;
    std::vector<uint8_t> available_rotate_and_crop_modes;
    std::vector<int64_t> available_stream_use_cases;
    std::vector<int32_t> tag1c;
    Size default_secure_image_size;  // 0 x 0: none
    bool multi_resolution_stream_supported = false;
    std::vector<StreamConfiguration> reprocessing_stream_configurations;
    std::vector<StreamConfiguration> physical_camera_multi_resolution_stream_configurations;
    // Runs of varying length: an input format, the number of outputs, then the outputs. Format 34
    // convertible to 33 and 35 is written 34, 2, 33, 35, so a reader must walk the list from its
    // start.
    std::vector<int32_t> available_input_output_formats_map;
  } scaler;

  struct Sensor {
    std::vector<int32_t> available_test_pattern_modes;
    std::vector<int32_t> black_level_pattern;
    // Value initialisation makes each element 0/0, not zero, so a matrix has to be filled before
    // its fractions are evaluated. The suffixes 1 and 2 refer to the reference illuminants below.
    ColorMatrix calibration_transform1{};
    ColorMatrix calibration_transform2{};
    ColorMatrix color_transform1{};
    ColorMatrix color_transform2{};
    ColorMatrix forward_matrix1{};
    ColorMatrix forward_matrix2{};
    // Sensitivity above this value is reached with digital gain.
    int32_t max_analog_sensitivity = 100;
    int32_t orientation = 0;  // degrees
    uint8_t readout_timestamp = 0;
    uint8_t reference_illuminant1 = 0;
    uint8_t reference_illuminant2 = 0;
    struct {
      // Zero is the platform's value for an unknown time base; timestamps can be compared with
      // other sensors' only when the source is declared as real time.
      uint8_t timestamp_source = 0;
      ColorFilterArrangement color_filter_arrangement{};
      bool lens_shading_applied = false;
      int64_t max_frame_duration = 0;      // ns
      Range<int64_t> exposure_time_range;  // ns
      SizeF physical_size;                 // mm
      Size pixel_array_size;
      std::optional<Size> pixel_array_size_maximum_resolution;  // with the other two of that resolution
      // Coordinates after distortion correction; the pre-correction rectangle below describes the
      // same sensor before it.
      Rect active_array_size;
      std::optional<Rect> active_array_size_maximum_resolution;
      Rect pre_correction_active_array_size;
      std::optional<Rect> pre_correction_active_array_size_maximum_resolution;
      Size binning_factor;
      int32_t white_level = 0;
      Range<int32_t> sensitivity_range;
    } info;
  } sensor;

  struct {
    std::vector<uint8_t> available_modes;
  } shading;
  struct {
    struct {
      std::vector<uint8_t> available_face_detect_modes;
      std::vector<uint8_t> available_hot_pixel_map_modes;
      std::vector<uint8_t> available_lens_shading_map_modes;
      std::vector<uint8_t> available_ois_data_modes;
      int32_t max_face_count = 0;
    } info;
  } statistics;
  struct {
    // In frames. Zero promises that settings take effect on the very frame that asked for them,
    // and -1 stands for unknown, so the default makes the strongest claim.
    int32_t max_latency = 0;
  } sync;
  struct {
    std::vector<uint8_t> available_tone_map_modes;
    int32_t max_curve_points = 0;
  } tonemap;

  struct Vendor {  // members bear the names of the vendor tags
    std::vector<uint8_t> available_face_landmarks;
    std::vector<uint8_t> available_face_attributes;
    std::vector<uint8_t> available_pet_kinds;
    std::vector<uint8_t> available_subject_classes;
    std::vector<uint8_t> available_subject_parts;
    std::vector<uint8_t> available_linked_classes;
    std::vector<uint8_t> available_zoom_curve_types;
    bool sw_denoise_enabled = false;
    bool video_sw_denoise_enabled = false;
    int32_t max_vendor_flash_level = 0;
    std::vector<float> calibration_vector;
    std::vector<float> calibration_optical_center;
    std::vector<float> calibration_normalization;
    std::vector<int32_t> calibration_active_rectangle;
    std::vector<int32_t> calibration_valid_rectangle;
    int32_t white_balance_entry_count = 0;
    std::vector<float> white_balance_gains1;
    std::vector<float> white_balance_gains2;
    float white_balance_gain3 = 1.0f;
    Range<float> sensitivity_limits;
    float sensitivity_value = 0;
    // An optional among these members tells a tag that has no value from one whose value is zero,
    // false or an empty list.
    std::optional<Range<float>> tag0b0;
    std::optional<std::vector<uint8_t>> tag149;
    float base_iso = 100.0f;
    std::vector<uint8_t> tag0bb;
    std::vector<StreamConfiguration> raw10_configurations1;
    std::vector<StreamConfiguration> raw10_configurations2;
    std::vector<StreamConfiguration> tag15d;
    std::vector<Size> front_end_yuv_sizes;
    std::vector<StreamConfiguration> raw16_vertical_pd_configurations;
    std::optional<float> ae_value;
    std::optional<bool> hal_touch_roi_tracking;
    bool tag141 = false;
    std::vector<int32_t> nibbe_values;
    std::optional<std::vector<uint8_t>> tag112;
    std::vector<float> ae_values;
  } vendor;

  struct {
    struct {
      std::vector<uint8_t> facing;
    } lens;
    uint8_t location = 0;
  } automotive;

  struct {  // never published
    CameraUsage usage = CameraUsage::kDefault;
    std::array<bool, 2> high_power_allowed{};  // either one lets a low-power camera use high-power sensor modes
    bool flash_strobe_capable = false;         // the sensor can fire the flash
    uint8_t rectiface_size_class = 0;          // largest stream that is rectified: 0, 1 or 2
    uint32_t ois_unit = 0;                     // 0 pixels, 1 degrees
  } device;
};

}  // namespace rezaz
