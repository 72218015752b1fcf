// The static metadata of camera_characteristics_utils.h: one line for each tag.

#include <algorithm>
#include <array>
#include <string>

#include "absl/algorithm/container.h"
#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/metadata/make_entry.h"

namespace rezaz {
namespace {

namespace hal = android::vorivu_camera_hal;
namespace tags = rezaz_vendor_tags;
using rezaz_api::StreamType;
using Configurations = std::vector<StreamConfiguration>;

// Writes tags, but those of the platform and a few vendor tags only when the camera lists them.
class Publisher {
 public:
  // The keys are copied into a set, so duplicates in the list do no harm. The metadata is only
  // referred to and must outlive the Publisher. BuildStaticCameraMetadata passes the camera's full
  // key list here, not the one that PublishedKeys trims for the readers.
  Publisher(const std::vector<uint32_t>& keys, CameraMetadata& metadata)
      : keys_(keys.begin(), keys.end()), metadata_(metadata) {}

  // A tag that needs a key the camera doesn't list is skipped silently. A platform tag newly added
  // to one of the functions below therefore stays absent until available_characteristics_keys
  // names it.
  void Write(uint32_t tag, const auto& value) {
    if (!NeedsKey(tag) || keys_.contains(tag)) metadata_.InsertOrUpdate(tag, MakeEntry(value), kNoMetadataType);
  }

  // The key check in Write still applies, so a filled list under an unlisted platform tag is
  // skipped too. Write itself has no test for emptiness: where an empty list should leave no tag,
  // this method is the one to call.
  void WriteUnlessEmpty(uint32_t tag, const auto& list) {
    if (!list.empty()) Write(tag, list);
  }

  // Presence decides, not the value: an optional that holds zero or false is written, while
  // WriteIfTrue would leave false out.
  void WriteIfPresent(uint32_t tag, const auto& optional) {
    if (optional.has_value()) Write(tag, *optional);
  }

  // False is told by the absence of the tag, so a reader has to take a missing tag for false.
  void WriteIfTrue(uint32_t tag, bool flag) {
    if (flag) Write(tag, flag);
  }

 private:
  // Platform tags lie below kFirstVendorTag and need a key, except ANDROID_INFO_REMOTE_CAMERA,
  // which is written for each camera whether listed or not. For vendor tags it is the other way
  // round: they need no key, except the three named here.
  static bool NeedsKey(uint32_t tag) {
    if (tag < platform::kFirstVendorTag) return tag != ANDROID_INFO_REMOTE_CAMERA;
    return tag == tags::kRaw10Sizes1 || tag == tags::kRaw10Sizes2 || tag == tags::kRaw16VerticalPdConfigurations;
  }

  const absl::flat_hash_set<uint32_t> keys_;
  CameraMetadata& metadata_;
};

// The values that stand for each item in the tag.
template <typename Item, typename ToValues>
auto Rows(const std::vector<Item>& items, ToValues to_values) {
  // The row type is whatever to_values returns for an item, such as an array of four numbers or a
  // size. Rows keep the order of the items, and no items give no rows, which lets WriteUnlessEmpty
  // test the result in place of the source list.
  std::vector<std::invoke_result_t<ToValues, const Item&>> rows;
  std::ranges::transform(items, std::back_inserter(rows), to_values);
  return rows;
}

// Returns int32_t, not the enum, because the arrays in Streams and RecommendedStreams deduce their
// element type and so need all their values to be of one type.
int32_t FormatOf(const auto& stream) { return static_cast<int32_t>(stream.format); }

// Whatever is not kOutput counts as input, so a further StreamType would be published as an input
// as well.
int32_t DirectionOf(const auto& stream) {
  return stream.direction == StreamType::kOutput ? ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_OUTPUT
                                                 : ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_INPUT;
}

// Four values for each stream, in the platform's order of format, width, height and direction. An
// output of 1920 x 1080 in format 35 becomes {35, 1920, 1080, 0}, since the platform numbers the
// output direction 0.
auto Streams(const Configurations& configurations) {
  return Rows(configurations, [](const StreamConfiguration& stream) {
    return std::array{FormatOf(stream), stream.size.width, stream.size.height, DirectionOf(stream)};
  });
}

// The member pointer chooses which duration fills the last column, so that both duration tables
// share one layout. The lambda may capture it by reference because Rows runs the lambda to the end
// before this function returns.
auto Durations(const Configurations& configurations, int64_t StreamConfiguration::* duration) {
  return Rows(configurations, [&](const StreamConfiguration& stream) {
    // The element type is spelled out because the 64-bit duration stands beside 32-bit numbers,
    // from which std::array could deduce no common type. A stream of 1920 x 1080 in format 35 at
    // 30 frames a second gives {35, 1920, 1080, 33333333}, the last in nanoseconds.
    return std::array<int64_t, 4>{FormatOf(stream), stream.size.width, stream.size.height, stream.*duration};
  });
}

auto MinFrameDurations(const Configurations& configurations) {
  return Durations(configurations, &StreamConfiguration::min_frame_duration);
}

// A stream that doesn't stall still gets its row, with a zero at the end, so this table has as
// many rows as Streams makes from the same list.
auto StallDurations(const Configurations& configurations) {
  return Durations(configurations, &StreamConfiguration::stall_duration);
}

// Format and direction are lost here, and duplicates are kept: two configurations that differ only
// in format give the same size twice.
auto Sizes(const Configurations& configurations) {
  return Rows(configurations, [](const StreamConfiguration& stream) { return stream.size; });
}

// Unlike in Streams, the size comes before the format, and a fifth value carries the use cases as
// a bit mask. The platform reads these rows by position, so the two layouts can't be exchanged.
auto RecommendedStreams(const std::vector<RecommendedStreamConfiguration>& configurations) {
  return Rows(configurations, [](const RecommendedStreamConfiguration& stream) {
    return std::array{stream.size.width, stream.size.height, FormatOf(stream), DirectionOf(stream),
                      static_cast<int32_t>(stream.use_cases)};
  });
}

// Five values for each video: a size of 1920 x 1080 at 30 to 120 frames a second in batches of up
// to 4 becomes {1920, 1080, 30, 120, 4}.
auto HighSpeedVideos(const std::vector<HighSpeedVideoConfiguration>& configurations) {
  return Rows(configurations, [](const HighSpeedVideoConfiguration& video) {
    return std::array{video.size.width, video.size.height, video.min_fps, video.max_fps, video.max_batch_size};
  });
}

// Three values for each mode. The explicit int32_t lets the mode be of another type than the width
// and height, which deduction would refuse.
auto ExtendedSceneModes(const std::vector<ExtendedSceneModeMaxSize>& modes) {
  return Rows(modes, [](const ExtendedSceneModeMaxSize& scene) {
    return std::array<int32_t, 3>{scene.mode, scene.max_size.width, scene.max_size.height};
  });
}

// Works on a copy of the camera's list. Without depth, BuildStaticCameraMetadata skips
// PublishDepth, the one place that writes ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE, so the key is taken
// out to keep the list from promising a tag that isn't there.
std::vector<uint32_t> PublishedKeys(const CameraCharacteristics& camera) {
  std::vector<uint32_t> keys = camera.request.available_characteristics_keys;
  if (!camera.depth) std::erase(keys, ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE);
  return keys;
}

// Each number in decimal, and a zero byte after it.
std::string PhysicalIds(Span<const CameraId> cameras) {
  std::string ids;
  // Cameras 2 and 3 give four bytes: '2', zero, '3', zero. The zero has to be a character:
  // appending the string literal "\0" would add nothing, since it ends at its first byte, and the
  // numbers would run together. No cameras give an empty string, for which the caller writes no
  // tag.
  for (const CameraId& camera : cameras) ids += std::to_string(camera.GetVorivuCameraHalIdDeprecated()) + '\0';
  return ids;
}

// Takes in the hardware level, the aberration modes and the edge modes besides the control
// section. Apart from the luminance range of the low light boost, the tags depend on nothing but
// the key check in Write.
void PublishControl(const CameraCharacteristics& camera, Publisher& out) {
  const auto& control = camera.control;
  out.Write(ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL, camera.info.supported_hardware_level);
  out.Write(ANDROID_COLOR_CORRECTION_AVAILABLE_ABERRATION_MODES, camera.color_correction.available_aberration_modes);
  out.Write(ANDROID_CONTROL_AE_AVAILABLE_ANTIBANDING_MODES, control.ae_available_antibanding_modes);
  // The platform tells the three counts apart by position alone: exposure, white balance, focus.
  // {1, 0, 1} means that white balance takes no regions.
  out.Write(ANDROID_CONTROL_MAX_REGIONS,
            std::array{control.max_regions_ae, control.max_regions_awb, control.max_regions_af});
  out.Write(ANDROID_CONTROL_AE_COMPENSATION_RANGE, control.ae_compensation_range);
  out.Write(ANDROID_CONTROL_AE_COMPENSATION_STEP, control.ae_compensation_step);
  out.Write(ANDROID_CONTROL_AF_AVAILABLE_MODES, control.af_available_af_modes);
  out.Write(ANDROID_CONTROL_AVAILABLE_SCENE_MODES, control.available_scene_modes);
  out.Write(ANDROID_CONTROL_AE_LOCK_AVAILABLE, control.ae_lock_available);
  out.Write(ANDROID_CONTROL_AWB_LOCK_AVAILABLE, control.awb_lock_available);
  out.Write(ANDROID_CONTROL_AVAILABLE_VIDEO_STABILIZATION_MODES, control.available_video_stabilization_modes);
  out.Write(ANDROID_CONTROL_AWB_AVAILABLE_MODES, control.awb_available_awb_modes);
  out.Write(ANDROID_CONTROL_AE_AVAILABLE_MODES, control.ae_available_ae_modes);
  out.Write(ANDROID_CONTROL_AVAILABLE_EFFECTS, control.available_effects);
  out.Write(ANDROID_CONTROL_AVAILABLE_MODES, control.available_modes);
  out.Write(ANDROID_CONTROL_AVAILABLE_SETTINGS_OVERRIDES, control.available_settings_overrides);
  out.Write(ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES, control.ae_available_target_fps_ranges);
  if (absl::c_linear_search(control.ae_available_ae_modes,
                            ANDROID_CONTROL_AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY)) {
    // The range is dereferenced below, so a camera that lists the mode without a range ends the
    // program here instead of getting an error status. This happens even if the camera doesn't
    // list the range's key, because that is looked at only in Write. A range without the mode is
    // not published.
    CHECK(control.low_light_boost_info_luminance_range.has_value())
        << "low_light_boost_info_luminance_range must present if AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY "
           "presents";
    out.Write(ANDROID_CONTROL_LOW_LIGHT_BOOST_INFO_LUMINANCE_RANGE, *control.low_light_boost_info_luminance_range);
  }
  out.Write(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST_RANGE, control.post_raw_sensitivity_boost_range);
  out.Write(ANDROID_CONTROL_ZOOM_RATIO_RANGE, control.zoom_ratio_range);
  out.Write(ANDROID_EDGE_AVAILABLE_EDGE_MODES, camera.edge.available_edge_modes);
}

void PublishFlash(const CameraCharacteristics::Flash& flash, Publisher& out) {
  out.Write(ANDROID_FLASH_INFO_AVAILABLE, flash.info.available);
  // A camera without a flash still says so through the tag above, but publishes no strength
  // levels, even if its keys list them.
  if (!flash.info.available) return;
  out.Write(ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL, flash.info.strength_maximum_level);
  out.Write(ANDROID_FLASH_INFO_STRENGTH_DEFAULT_LEVEL, flash.info.strength_default_level);
  out.Write(ANDROID_FLASH_SINGLE_STRENGTH_DEFAULT_LEVEL, flash.single_strength_default_level);
  out.Write(ANDROID_FLASH_SINGLE_STRENGTH_MAX_LEVEL, flash.single_strength_max_level);
  out.Write(ANDROID_FLASH_TORCH_STRENGTH_DEFAULT_LEVEL, flash.torch_strength_default_level);
  out.Write(ANDROID_FLASH_TORCH_STRENGTH_MAX_LEVEL, flash.torch_strength_max_level);
}

// Draws on two sources: the aperture and the focal length come from the description of one lens,
// everything else from the lens section of the characteristics.
void PublishLens(const CameraCharacteristics::Lens& lens, const LensDescription& description, Publisher& out) {
  const auto aperture = static_cast<float>(description.aperture);
  out.Write(ANDROID_LENS_DISTORTION, lens.distortion);
  out.Write(ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION, lens.info.focus_distance_calibration);
  // The tag takes a list, so a lens that names no apertures publishes its single one as a list of
  // one: aperture 1.8 gives {1.8}. The span points at the local variable, which is why the
  // converted value has a name and isn't a temporary.
  out.Write(ANDROID_LENS_INFO_AVAILABLE_APERTURES,
            description.apertures.empty() ? std::span(&aperture, 1) : description.apertures);
  out.Write(ANDROID_LENS_INFO_AVAILABLE_FOCAL_LENGTHS, static_cast<float>(description.focal_length));
  out.Write(ANDROID_LENS_INFO_AVAILABLE_FILTER_DENSITIES, lens.info.available_filter_densities);
  out.Write(ANDROID_LENS_INFO_AVAILABLE_OPTICAL_STABILIZATION, lens.info.available_optical_stabilization);
  out.Write(ANDROID_LENS_FACING, lens.facing);
  out.Write(ANDROID_LENS_INFO_HYPERFOCAL_DISTANCE, lens.info.hyperfocal_distance);
  out.Write(ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE, lens.info.minimum_focus_distance);
  out.Write(ANDROID_LENS_INFO_SHADING_MAP_SIZE, lens.info.shading_map_size);
  out.Write(ANDROID_LENS_INTRINSIC_CALIBRATION, lens.intrinsic_calibration);
  out.Write(ANDROID_LENS_POSE_REFERENCE, lens.pose_reference);
  out.Write(ANDROID_LENS_POSE_ROTATION, lens.pose_rotation);
  out.Write(ANDROID_LENS_POSE_TRANSLATION, lens.pose_translation);
}

void PublishRequest(const CameraCharacteristics& camera, Publisher& out) {
  const auto& request = camera.request;
  // These tags describe how a logical camera works with its physical ones. Without the capability
  // they are left out even if the camera's keys list them.
  if (absl::c_linear_search(request.available_capabilities,
                            ANDROID_REQUEST_AVAILABLE_CAPABILITIES_LOGICAL_MULTI_CAMERA)) {
    out.Write(ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE, camera.logical_multi_camera.sensor_sync_type);
    out.Write(ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS, request.available_physical_camera_request_keys);
    out.WriteIfTrue(ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED, camera.scaler.multi_resolution_stream_supported);
  }
  out.Write(ANDROID_NOISE_REDUCTION_AVAILABLE_NOISE_REDUCTION_MODES,
            camera.noise_reduction.available_noise_reduction_modes);
  out.Write(ANDROID_REPROCESS_MAX_CAPTURE_STALL, camera.reprocess.max_capture_stall);
  out.Write(ANDROID_REQUEST_AVAILABLE_CAPABILITIES, request.available_capabilities);
  // The trimmed list is what readers see, while `out` goes on checking against the full one. The
  // two differ only in the depth key, which is not written in the case where it is trimmed. This
  // tag is itself a platform tag and so must be among the keys.
  out.Write(ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS, PublishedKeys(camera));
  out.Write(ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS, request.available_request_keys);
  out.Write(ANDROID_REQUEST_AVAILABLE_RESULT_KEYS, request.available_result_keys);
  out.Write(ANDROID_REQUEST_AVAILABLE_SESSION_KEYS, request.available_session_keys);
  out.Write(ANDROID_REQUEST_PARTIAL_RESULT_COUNT, request.partial_result_count);
  out.Write(ANDROID_REQUEST_PIPELINE_MAX_DEPTH, request.pipeline_max_depth);
  out.Write(ANDROID_REQUEST_MAX_NUM_OUTPUT_STREAMS, request.max_num_output_streams);
  out.Write(ANDROID_REQUEST_MAX_NUM_INPUT_STREAMS, request.max_num_input_streams);
}

// Only the scaler's plain values are written here. Its stream tables are left to PublishStreams,
// PublishMaximumResolution, PublishSpecialModes and PublishVendorStreams.
void PublishScaler(const CameraCharacteristics::Scaler& scaler, Publisher& out) {
  out.Write(ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM, scaler.available_max_digital_zoom);
  out.Write(ANDROID_SCALER_CROPPING_TYPE, scaler.cropping_type);
  out.Write(ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES, scaler.available_rotate_and_crop_modes);
  out.Write(ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES, scaler.available_stream_use_cases);
  out.WriteUnlessEmpty(ANDROID_SCALER_TAG1C, scaler.tag1c);
}

// PublishSensor calls this only when the maximum resolution has an active array size, so that one
// is present here. The other two sizes are optional on their own and may still be missing.
void PublishMaximumResolution(const CameraCharacteristics& camera, Publisher& out) {
  const auto& info = camera.sensor.info;
  const Configurations& streams = camera.scaler.available_stream_configurations_maximum_resolution;
  out.WriteIfPresent(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION, info.pixel_array_size_maximum_resolution);
  out.WriteIfPresent(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION,
                     info.active_array_size_maximum_resolution);
  out.WriteIfPresent(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION,
                     info.pre_correction_active_array_size_maximum_resolution);
  out.Write(ANDROID_SENSOR_INFO_BINNING_FACTOR, info.binning_factor);
  out.Write(ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION, MinFrameDurations(streams));
  out.Write(ANDROID_SCALER_AVAILABLE_STALL_DURATIONS_MAXIMUM_RESOLUTION, StallDurations(streams));
  // The same coefficients that PublishLens writes for the default mode, so a change to them shows
  // in both tags. The intrinsic calibration, in contrast, has a field of its own for this mode.
  out.Write(ANDROID_LENS_DISTORTION_MAXIMUM_RESOLUTION, camera.lens.distortion);
  out.Write(ANDROID_LENS_INTRINSIC_CALIBRATION_MAXIMUM_RESOLUTION,
            camera.lens.intrinsic_calibration_maximum_resolution);
  out.Write(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION, Streams(streams));
}

void PublishSensor(const CameraCharacteristics& camera, Publisher& out) {
  const auto& sensor = camera.sensor;
  out.Write(ANDROID_SENSOR_AVAILABLE_TEST_PATTERN_MODES, sensor.available_test_pattern_modes);
  out.Write(ANDROID_SENSOR_BLACK_LEVEL_PATTERN, sensor.black_level_pattern);
  // In the platform's scheme the matrices numbered 1 belong to reference illuminant 1 and those
  // numbered 2 to illuminant 2, both written further down. Swapping a single pair would attach
  // matrices to the wrong light.
  out.Write(ANDROID_SENSOR_CALIBRATION_TRANSFORM1, sensor.calibration_transform1);
  out.Write(ANDROID_SENSOR_CALIBRATION_TRANSFORM2, sensor.calibration_transform2);
  out.Write(ANDROID_SENSOR_COLOR_TRANSFORM1, sensor.color_transform1);
  out.Write(ANDROID_SENSOR_COLOR_TRANSFORM2, sensor.color_transform2);
  out.Write(ANDROID_SENSOR_FORWARD_MATRIX1, sensor.forward_matrix1);
  out.Write(ANDROID_SENSOR_FORWARD_MATRIX2, sensor.forward_matrix2);
  out.Write(ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE, sensor.info.timestamp_source);
  out.Write(ANDROID_SENSOR_READOUT_TIMESTAMP, sensor.readout_timestamp);
  out.Write(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT,
            ToColorFilterArrangement(sensor.info.color_filter_arrangement));
  out.Write(ANDROID_SENSOR_INFO_LENS_SHADING_APPLIED, sensor.info.lens_shading_applied);
  out.Write(ANDROID_SENSOR_INFO_MAX_FRAME_DURATION, sensor.info.max_frame_duration);
  out.Write(ANDROID_SENSOR_INFO_EXPOSURE_TIME_RANGE, sensor.info.exposure_time_range);
  out.Write(ANDROID_SENSOR_INFO_PHYSICAL_SIZE, sensor.info.physical_size);
  out.Write(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, sensor.info.pixel_array_size);
  out.Write(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, sensor.info.active_array_size);
  // This one size decides on the whole group. Without it, stream configurations for the maximum
  // resolution go unpublished even if the camera has them.
  if (sensor.info.active_array_size_maximum_resolution) PublishMaximumResolution(camera, out);
  out.Write(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE, sensor.info.pre_correction_active_array_size);
  out.Write(ANDROID_SENSOR_INFO_WHITE_LEVEL, sensor.info.white_level);
  out.Write(ANDROID_SENSOR_ORIENTATION, sensor.orientation);
  out.Write(ANDROID_SENSOR_REFERENCE_ILLUMINANT1, sensor.reference_illuminant1);
  out.Write(ANDROID_SENSOR_REFERENCE_ILLUMINANT2, sensor.reference_illuminant2);
  out.Write(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, sensor.info.sensitivity_range);
  out.Write(ANDROID_SENSOR_MAX_ANALOG_SENSITIVITY, sensor.max_analog_sensitivity);
}

// Also carries the shading modes and the sync latency, which come from sections of their own in
// the characteristics.
void PublishStatistics(const CameraCharacteristics& camera, Publisher& out) {
  const auto& statistics = camera.statistics;
  out.Write(ANDROID_SHADING_AVAILABLE_MODES, camera.shading.available_modes);
  out.Write(ANDROID_STATISTICS_INFO_AVAILABLE_FACE_DETECT_MODES, statistics.info.available_face_detect_modes);
  out.Write(ANDROID_STATISTICS_INFO_MAX_FACE_COUNT, statistics.info.max_face_count);
  out.Write(ANDROID_STATISTICS_INFO_AVAILABLE_HOT_PIXEL_MAP_MODES, statistics.info.available_hot_pixel_map_modes);
  out.Write(ANDROID_STATISTICS_INFO_AVAILABLE_LENS_SHADING_MAP_MODES, statistics.info.available_lens_shading_map_modes);
  out.Write(ANDROID_STATISTICS_INFO_AVAILABLE_OIS_DATA_MODES, statistics.info.available_ois_data_modes);
  out.Write(ANDROID_SYNC_MAX_LATENCY, camera.sync.max_latency);
}

void PublishStreams(const CameraCharacteristics& camera, Publisher& out) {
  const auto& scaler = camera.scaler;
  // The configurations, the frame durations and the stall durations all come from the same list,
  // so that each stream has a row in each table. A filter on the list would have to apply to all
  // three.
  out.Write(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS, Streams(scaler.available_stream_configurations));
  out.Write(ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS, MinFrameDurations(scaler.available_stream_configurations));
  out.WriteUnlessEmpty(ANDROID_SCALER_PHYSICAL_CAMERA_MULTI_RESOLUTION_STREAM_CONFIGURATIONS,
                       Streams(scaler.physical_camera_multi_resolution_stream_configurations));
  out.Write(ANDROID_SCALER_AVAILABLE_STALL_DURATIONS, StallDurations(scaler.available_stream_configurations));
  out.Write(ANDROID_TONEMAP_AVAILABLE_TONE_MAP_MODES, camera.tonemap.available_tone_map_modes);
  out.Write(ANDROID_TONEMAP_MAX_CURVE_POINTS, camera.tonemap.max_curve_points);
  // A size equal to a default-constructed one stands for "not set" and leaves the tag out.
  if (scaler.default_secure_image_size != Size())
    out.Write(ANDROID_SCALER_DEFAULT_SECURE_IMAGE_SIZE, scaler.default_secure_image_size);
}

// Runs only for cameras with a depth section. The last tag is the one whose key PublishedKeys
// removes for all others, so the condition there and the one around this call have to stay the
// same.
void PublishDepth(const CameraCharacteristics::Depth& depth, Publisher& out) {
  out.Write(ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS, Streams(depth.available_depth_stream_configurations));
  out.Write(ANDROID_DEPTH_AVAILABLE_DEPTH_MIN_FRAME_DURATIONS,
            MinFrameDurations(depth.available_depth_stream_configurations));
  out.Write(ANDROID_DEPTH_AVAILABLE_DEPTH_STALL_DURATIONS, StallDurations(depth.available_depth_stream_configurations));
  out.Write(ANDROID_DEPTH_DEPTH_IS_EXCLUSIVE, depth.depth_is_exclusive);
}

// Mixes platform tags, which need a key, with vendor tags, which mostly don't. For the vendor
// lists and flags, an empty or false value is therefore what keeps the tag out.
void PublishSpecialModes(const CameraCharacteristics& camera, Publisher& out) {
  const auto& control = camera.control;
  const auto& vendor = camera.vendor;
  out.WriteUnlessEmpty(ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS,
                       HighSpeedVideos(control.available_high_speed_video_configurations));
  // Plain Write: unlike the high speed videos above, an empty list of modes is not held back here,
  // and the keys alone decide.
  out.Write(ANDROID_CONTROL_AVAILABLE_EXTENDED_SCENE_MODE_MAX_SIZES,
            ExtendedSceneModes(control.available_extended_scene_mode_max_sizes));
  out.Write(ANDROID_CONTROL_AVAILABLE_EXTENDED_SCENE_MODE_ZOOM_RATIO_RANGES,
            control.available_extended_scene_mode_zoom_ratio_ranges);
  out.WriteUnlessEmpty(tags::kAvailableFaceLandmarks, vendor.available_face_landmarks);
  out.WriteUnlessEmpty(tags::kAvailableFaceAttributes, vendor.available_face_attributes);
  out.WriteUnlessEmpty(tags::kAvailablePetKinds, vendor.available_pet_kinds);
  out.WriteUnlessEmpty(tags::kAvailableSubjectClasses, vendor.available_subject_classes);
  out.WriteUnlessEmpty(tags::kAvailableSubjectParts, vendor.available_subject_parts);
  out.WriteUnlessEmpty(tags::kAvailableLinkedClasses, vendor.available_linked_classes);
  out.WriteUnlessEmpty(tags::kAvailableZoomCurveTypes, vendor.available_zoom_curve_types);
  out.WriteIfTrue(hal::kSwDenoiseEnabled, vendor.sw_denoise_enabled);
  out.WriteIfTrue(hal::kVideoSwDenoiseEnabled, vendor.video_sw_denoise_enabled);
  out.Write(tags::kMaxVendorFlashLevel, vendor.max_vendor_flash_level);
  // The same two values for each camera, whatever its characteristics say.
  out.Write(tags::kTag028, std::array{0, 1});
  out.Write(ANDROID_DISTORTION_CORRECTION_AVAILABLE_MODES, camera.distortion_correction.available_modes);
  out.Write(ANDROID_REQUEST_AVAILABLE_DYNAMIC_RANGE_PROFILES_MAP, camera.request.available_dynamic_range_profiles_map);
  out.Write(ANDROID_REQUEST_RECOMMENDED_TEN_BIT_DYNAMIC_RANGE_PROFILE,
            camera.request.recommended_ten_bit_dynamic_range_profile);
  // Tests whether there is a list, not whether it has items: a list that is present but empty is
  // passed on as well.
  if (const auto& recommended = camera.scaler.available_recommended_stream_configurations) {
    out.Write(ANDROID_SCALER_AVAILABLE_RECOMMENDED_STREAM_CONFIGURATIONS, RecommendedStreams(*recommended));
  }
}

// Lists without values leave no tag, and the optional values need to be present. The values given
// to plain Write, such as the entry count and the base ISO, go out unconditionally, so a zero
// there is published as zero.
void PublishCalibration(const CameraCharacteristics::Vendor& vendor, Publisher& out) {
  out.WriteUnlessEmpty(tags::kCalibrationVector, vendor.calibration_vector);
  out.WriteUnlessEmpty(tags::kCalibrationOpticalCenter, vendor.calibration_optical_center);
  out.WriteUnlessEmpty(tags::kCalibrationNormalization, vendor.calibration_normalization);
  out.WriteUnlessEmpty(tags::kCalibrationActiveRectangle, vendor.calibration_active_rectangle);
  out.WriteUnlessEmpty(tags::kCalibrationValidRectangle, vendor.calibration_valid_rectangle);
  out.Write(tags::kWhiteBalanceEntryCount, vendor.white_balance_entry_count);
  out.WriteUnlessEmpty(tags::kWhiteBalanceGains1, vendor.white_balance_gains1);
  out.WriteUnlessEmpty(tags::kWhiteBalanceGains2, vendor.white_balance_gains2);
  out.Write(tags::kWhiteBalanceGain3, vendor.white_balance_gain3);
  out.Write(tags::kSensitivityLimits, vendor.sensitivity_limits);
  out.Write(tags::kSensitivityValue, vendor.sensitivity_value);
  out.WriteIfPresent(tags::kTag0b0, vendor.tag0b0);
  out.WriteIfPresent(tags::kTag149, vendor.tag149);
  out.Write(tags::kBaseIso, vendor.base_iso);
  out.WriteUnlessEmpty(tags::kTag0bb, vendor.tag0bb);
}

void PublishVendorStreams(const CameraCharacteristics& camera, bool is_logical, Publisher& out) {
  // A copy, because the characteristics are const and input streams may be erased below. With one
  // input and two outputs, a logical camera publishes three rows and a single one two. With the
  // input alone, a single camera ends up with an empty list and no tag.
  Configurations reprocessing = camera.scaler.reprocessing_stream_configurations;
  // A camera takes frames back as a member of a logical one, not alone.
  if (!is_logical)
    std::erase_if(reprocessing, [](const auto& stream) { return stream.direction == StreamType::kInput; });
  const auto& vendor = camera.vendor;
  // The two raw sizes here and the vertical configurations at the end pass two tests: the list
  // must have items, and the camera must list the key although these are vendor tags.
  out.WriteUnlessEmpty(tags::kRaw10Sizes1, Sizes(vendor.raw10_configurations1));
  out.WriteUnlessEmpty(tags::kRaw10Sizes2, Sizes(vendor.raw10_configurations2));
  out.WriteUnlessEmpty(tags::kReprocessingConfigurations, Streams(reprocessing));
  out.WriteUnlessEmpty(tags::kTag15d, Streams(vendor.tag15d));
  out.WriteUnlessEmpty(ANDROID_SCALER_AVAILABLE_INPUT_OUTPUT_FORMATS_MAP,
                       camera.scaler.available_input_output_formats_map);
  out.WriteUnlessEmpty(tags::kFrontEndYuvSizes, vendor.front_end_yuv_sizes);
  out.WriteUnlessEmpty(tags::kRaw16VerticalPdConfigurations, Streams(vendor.raw16_vertical_pd_configurations));
}

// An optional value of zero is published, whereas the flag written through WriteIfTrue appears
// only when set.
void PublishVendor3A(const CameraCharacteristics::Vendor& vendor, Publisher& out) {
  out.WriteIfPresent(tags::kAeValue0fc, vendor.ae_value);
  out.WriteIfPresent(tags::kHalTouchRoiTracking, vendor.hal_touch_roi_tracking);
  out.WriteIfTrue(tags::kTag141, vendor.tag141);
  out.WriteUnlessEmpty(tags::kNibbeValues, vendor.nibbe_values);
  out.WriteIfPresent(tags::kTag112, vendor.tag112);
  out.WriteUnlessEmpty(tags::kAeValues113, vendor.ae_values);
}

void PublishJpegr(const CameraCharacteristics::Jpegr& jpegr, Publisher& out) {
  const Configurations& streams = jpegr.available_jpeg_r_stream_configurations;
  // These lists are not tied to the sensor's maximum resolution size, unlike those in
  // PublishMaximumResolution, and may be empty. Whether their three tags are written depends on
  // the camera's keys alone.
  const Configurations& largest = jpegr.available_jpeg_r_stream_configurations_maximum_resolution;
  out.Write(ANDROID_JPEGR_AVAILABLE_JPEG_R_STREAM_CONFIGURATIONS, Streams(streams));
  out.Write(ANDROID_JPEGR_AVAILABLE_JPEG_R_MIN_FRAME_DURATIONS, MinFrameDurations(streams));
  out.Write(ANDROID_JPEGR_AVAILABLE_JPEG_R_STALL_DURATIONS, StallDurations(streams));
  out.Write(ANDROID_JPEGR_AVAILABLE_JPEG_R_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION, Streams(largest));
  out.Write(ANDROID_JPEGR_AVAILABLE_JPEG_R_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION, MinFrameDurations(largest));
  out.Write(ANDROID_JPEGR_AVAILABLE_JPEG_R_STALL_DURATIONS_MAXIMUM_RESOLUTION, StallDurations(largest));
}

}  // namespace

StatusOr<std::shared_ptr<CameraMetadata>> BuildStaticCameraMetadata(const CameraCharacteristics& camera,
                                                                    Span<const CameraId> physical_cameras) {
  // PublishLens gets the first lens below, and front() on an empty vector is undefined, so this
  // check has to stay ahead of it.
  if (camera.lens_infos.empty()) return InvalidArgumentError("The camera characteristics describe no lens");
  // Called for its effect alone, and before the first Write, so that the tags taken from `hal` are
  // known by the time PublishSpecialModes uses them.
  hal::VendorTagManager::GetInstance();  // makes the framework's own vendor tags known

  std::shared_ptr<CameraMetadata> metadata = std::make_shared<CameraMetadataImplementation>();
  // Refers to the metadata object, which the shared pointer keeps alive for as long as `out` is
  // used. Each function below adds its share through it.
  Publisher out(camera.request.available_characteristics_keys, *metadata);
  PublishControl(camera, out);
  PublishFlash(camera.flash, out);
  out.Write(ANDROID_HOT_PIXEL_AVAILABLE_HOT_PIXEL_MODES, camera.hot_pixel.available_hot_pixel_modes);
  out.Write(ANDROID_INFO_DEVICE_STATE_ORIENTATIONS, camera.info.device_state_orientations);
  out.Write(ANDROID_JPEG_MAX_SIZE, camera.jpeg.max_size);
  out.Write(ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES, camera.jpeg.available_thumbnail_sizes);
  // Only the first lens is described; further ones in the list have no part in the result.
  PublishLens(camera.lens, camera.lens_infos.front(), out);
  PublishRequest(camera, out);
  PublishScaler(camera.scaler, out);
  PublishSensor(camera, out);
  PublishStatistics(camera, out);
  PublishStreams(camera, out);
  if (camera.depth) PublishDepth(*camera.depth, out);
  // Without physical cameras the string is empty and the tag is left out.
  out.WriteUnlessEmpty(ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS, PhysicalIds(physical_cameras));
  // The platform keeps this value as a byte. The braces give MakeEntry a uint8_t where the bare
  // constant would bring its enum type, and they would refuse a constant that doesn't fit.
  out.Write(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION,
            uint8_t{ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION_NONE});
  PublishSpecialModes(camera, out);
  PublishCalibration(camera.vendor, out);
  // Here a camera counts as logical when physical cameras were passed in, while PublishRequest
  // goes by the listed capability. A caller has to keep the two in agreement.
  PublishVendorStreams(camera, !physical_cameras.empty(), out);
  PublishVendor3A(camera.vendor, out);
  if (camera.jpegr) PublishJpegr(*camera.jpegr, out);
  out.WriteUnlessEmpty(ANDROID_AUTOMOTIVE_LENS_FACING, camera.automotive.lens.facing);
  out.Write(ANDROID_AUTOMOTIVE_LOCATION, camera.automotive.location);
  // Exempt from the key check and written as false too, so a reader finds this tag on each camera.
  out.Write(ANDROID_INFO_REMOTE_CAMERA, camera.module_spec.position == CameraPosition::kRemote);
  return metadata;
}

}  // namespace rezaz
