/*
 * Converts a settings record into metadata entries and writes those whose tags the caller allows.
 * ToEntries pairs each setting with its tag, and MakeEntry turns the typed value into an entry.
 * BuildDefaultRequestMetadata then filters the pairs and stores the rest with the type that the
 * entry itself holds. The filter comes after the conversion, so the list of settings needs no
 * knowledge of what a camera supports.
 */
#include "rezaz/metadata/default_request_metadata.h"

#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/metadata/make_entry.h"

namespace rezaz {
namespace {

// The C++ type of a setting decides the type and length of its entry, so changing a field's type
// changes the metadata too. A bool becomes one byte, an int32_t range such as [15, 30] becomes the
// two values 15 and 30, and a rectangle becomes left, top, width and height. Lists are flattened:
// a tone curve of the points (0, 0) and (1, 1) gives the four values 0, 0, 1, 1, and an empty
// curve gives an entry without values.
std::vector<CameraMetadata::TagEntry> ToEntries(const DefaultRequestSettings& settings) {
  // Each tag has a single row, so the order of the rows does not decide any value. A new setting
  // reaches the metadata only once it has a row here and its tag is in the allowed set.
  return {
      {ANDROID_BLACK_LEVEL_LOCK, MakeEntry(settings.black_level.lock)},
      {ANDROID_COLOR_CORRECTION_ABERRATION_MODE, MakeEntry(settings.color_correction.aberration_mode)},
      {ANDROID_CONTROL_AE_ANTIBANDING_MODE, MakeEntry(settings.control.ae_antibanding_mode)},
      {ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, MakeEntry(settings.control.ae_exposure_compensation)},
      {ANDROID_CONTROL_AE_LOCK, MakeEntry(settings.control.ae_lock)},
      {ANDROID_CONTROL_AE_MODE, MakeEntry(settings.control.ae_mode)},
      {ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, MakeEntry(settings.control.ae_precapture_trigger)},
      {ANDROID_CONTROL_AE_REGIONS, MakeEntry(settings.control.ae_regions)},
      {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, MakeEntry(settings.control.ae_target_fps_range)},
      {ANDROID_CONTROL_AF_MODE, MakeEntry(settings.control.af_mode)},
      {ANDROID_CONTROL_AF_REGIONS, MakeEntry(settings.control.af_regions)},
      {ANDROID_CONTROL_AF_TRIGGER, MakeEntry(settings.control.af_trigger)},
      {ANDROID_CONTROL_AWB_LOCK, MakeEntry(settings.control.awb_lock)},
      {ANDROID_CONTROL_AWB_MODE, MakeEntry(settings.control.awb_mode)},
      {ANDROID_CONTROL_CAPTURE_INTENT, MakeEntry(settings.control.capture_intent)},
      {ANDROID_CONTROL_EFFECT_MODE, MakeEntry(settings.control.effect_mode)},
      {ANDROID_CONTROL_MODE, MakeEntry(settings.control.mode)},
      {ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, MakeEntry(settings.control.post_raw_sensitivity_boost)},
      {ANDROID_CONTROL_SCENE_MODE, MakeEntry(settings.control.scene_mode)},
      {ANDROID_CONTROL_SETTINGS_OVERRIDE, MakeEntry(settings.control.settings_override)},
      {ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, MakeEntry(settings.control.video_stabilization_mode)},
      {ANDROID_FLASH_MODE, MakeEntry(settings.flash.mode)},
      {ANDROID_HOT_PIXEL_MODE, MakeEntry(settings.hot_pixel.mode)},
      {ANDROID_JPEG_ORIENTATION, MakeEntry(settings.jpeg.orientation)},
      {ANDROID_JPEG_QUALITY, MakeEntry(settings.jpeg.quality)},
      {ANDROID_JPEG_THUMBNAIL_QUALITY, MakeEntry(settings.jpeg.thumbnail_quality)},
      {ANDROID_JPEG_THUMBNAIL_SIZE, MakeEntry(settings.jpeg.thumbnail_size)},
      {ANDROID_LENS_APERTURE, MakeEntry(settings.lens.aperture)},
      {ANDROID_LENS_FILTER_DENSITY, MakeEntry(settings.lens.filter_density)},
      {ANDROID_LENS_FOCAL_LENGTH, MakeEntry(settings.lens.focal_length)},
      {ANDROID_LENS_FOCUS_DISTANCE, MakeEntry(settings.lens.focus_distance)},
      {ANDROID_LENS_OPTICAL_STABILIZATION_MODE, MakeEntry(settings.lens.optical_stabilization_mode)},
      {ANDROID_NOISE_REDUCTION_MODE, MakeEntry(settings.noise_reduction.mode)},
      {ANDROID_SCALER_CROP_REGION, MakeEntry(settings.scaler.crop_region)},
      {ANDROID_SCALER_ROTATE_AND_CROP, MakeEntry(settings.scaler.rotate_and_crop)},
      {ANDROID_SENSOR_EXPOSURE_TIME, MakeEntry(settings.sensor.exposure_time)},
      {ANDROID_SENSOR_FRAME_DURATION, MakeEntry(settings.sensor.frame_duration)},
      {ANDROID_SENSOR_SENSITIVITY, MakeEntry(settings.sensor.sensitivity)},
      {ANDROID_SENSOR_TEST_PATTERN_MODE, MakeEntry(settings.sensor.test_pattern_mode)},
      {ANDROID_STATISTICS_FACE_DETECT_MODE, MakeEntry(settings.statistics.face_detect_mode)},
      {ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE, MakeEntry(settings.statistics.hot_pixel_map_mode)},
      {ANDROID_COLOR_CORRECTION_MODE, MakeEntry(settings.color_correction.mode)},
      {ANDROID_EDGE_MODE, MakeEntry(settings.edge.mode)},
      {ANDROID_SHADING_MODE, MakeEntry(settings.shading.mode)},
      {ANDROID_STATISTICS_LENS_SHADING_MAP_MODE, MakeEntry(settings.statistics.lens_shading_map_mode)},
      {ANDROID_TONEMAP_CURVE_BLUE, MakeEntry(settings.tonemap.curve_blue)},
      {ANDROID_TONEMAP_CURVE_GREEN, MakeEntry(settings.tonemap.curve_green)},
      {ANDROID_TONEMAP_CURVE_RED, MakeEntry(settings.tonemap.curve_red)},
      {ANDROID_TONEMAP_MODE, MakeEntry(settings.tonemap.mode)},
      {ANDROID_DISTORTION_CORRECTION_MODE, MakeEntry(settings.distortion_correction.mode)},
      {ANDROID_CONTROL_ENABLE_ZSL, MakeEntry(settings.control.enable_zsl)},
      {ANDROID_CONTROL_EXTENDED_SCENE_MODE, MakeEntry(settings.control.extended_scene_mode)},
      {ANDROID_CONTROL_ZOOM_RATIO, MakeEntry(settings.control.zoom_ratio)},
      {ANDROID_STATISTICS_OIS_DATA_MODE, MakeEntry(settings.statistics.ois_data_mode)},
      {ANDROID_LOGICAL_MULTI_CAMERA_ADDITIONAL_RESULTS, MakeEntry(settings.logical_multi_camera.additional_results)},
  };
}

}  // namespace

Status BuildDefaultRequestMetadata(const DefaultRequestSettings& settings, const absl::flat_hash_set<uint32_t>& allowed,
                                   CameraMetadata* metadata) {
  // A null target is a programming error and stops the process here, rather than being reported
  // through the status.
  CHECK(metadata != nullptr);
  // The loop keeps the returned vector alive until it ends, so the references to tag and entry
  // stay valid. The entries own their values and do not point into settings.
  for (const auto& [tag, entry] : ToEntries(settings)) {
    // A tag that is not allowed is skipped without an error, and what the metadata already holds
    // for it is left untouched. An empty allowed set therefore writes nothing.
    if (allowed.contains(tag)) metadata->InsertOrUpdate(tag, entry, GetEntryType(entry));
  }
  return OkStatus();
}

}  // namespace rezaz
