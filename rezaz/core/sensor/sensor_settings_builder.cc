/*
 * Merges what is known of one frame into a single SensorPerFrameSettings. NoteRequest keeps the
 * part that comes from the request's metadata in request_, and Build later combines it with an
 * exposure and the side inputs. Build is const and changes none of that state, so NoteRequest has
 * to come before the Build of the same frame. The sync role and the override of the remosaic gains
 * are fixed at construction.
 */
#include "rezaz/core/sensor/sensor_settings_builder.h"

#include <algorithm>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

using rezaz_api::SensorGainRequest;
using rezaz_api::SensorPerFrameSettings;
using rezaz_api::SensorWhiteBalanceGains;

// Read through ReadRemosaicOverride when a builder is constructed, so a change to these four
// properties reaches the next builder and not one that exists.
constexpr Property<bool> kOverwriteRemosaicGains{"vendor.camera.debug.overwrite_sensor_remosaic_wb_gains", false,
                                                 "the sensor's remosaic takes the next three, not those of the AWB"};
constexpr Property<float> kRemosaicRed{"vendor.camera.debug.overwrite_sensor_remosaic_wb_gains_r", 1, "red gain"};
constexpr Property<float> kRemosaicGreen{"vendor.camera.debug.overwrite_sensor_remosaic_wb_gains_g", 1, "green gain"};
constexpr Property<float> kRemosaicBlue{"vendor.camera.debug.overwrite_sensor_remosaic_wb_gains_b", 1, "blue gain"};

// Nothing unless the switch is on. With the switch alone set, the gains are 1, 1, 1 from the
// defaults below it, which still replace those of the AWB.
std::optional<SensorWhiteBalanceGains> ReadRemosaicOverride() {
  if (!kOverwriteRemosaicGains.Get()) return std::nullopt;
  return SensorWhiteBalanceGains{kRemosaicRed.Get(), kRemosaicGreen.Get(), kRemosaicBlue.Get()};
}

// The sensor takes one green gain, and it comes from g_even. Null turns into an empty optional, so
// callers can pass a side input without checking it.
std::optional<SensorWhiteBalanceGains> ToSensorGains(const WhiteBalanceConfig* gains) {
  if (gains == nullptr) return std::nullopt;
  return SensorWhiteBalanceGains{gains->r, gains->g_even, gains->b};
}

// A gain that the exposure leaves out becomes 0, not 1.
SensorGainRequest ToGainRequest(const ExposureConfig::GainPair& gains) {
  return {gains.analog.value_or(0), gains.digital.value_or(0)};
}

// Without a frame time the driver takes its shortest.
SensorPerFrameSettings ToExposureSettings(const ExposureConfig& exposure) {
  // Stands in for the long and mid gains when the exposure has no second or third total gain.
  constexpr SensorGainRequest kUnity = {1, 1};
  // The second exposure fills the long fields and the third the mid ones. With total_gain 4 and
  // nothing set for the second, long_gains is {1, 1}, long_exposure_time is 0 and long_total_gain
  // is 4, since the total falls back to that of the first exposure.
  return {
      .gains = ToGainRequest(exposure.gains),
      .frame_duration = Nanoseconds(exposure.frame_time_ns.value_or(0)),
      .exposure_time = Nanoseconds(exposure.exposure_time_ns),
      .long_gains = exposure.second_total_gain ? ToGainRequest(exposure.second_gains) : kUnity,
      .long_exposure_time = Nanoseconds(exposure.second_exposure_time_ns.value_or(0)),
      .mid_gains = exposure.third_total_gain ? ToGainRequest(exposure.third_gains) : kUnity,
      .mid_exposure_time = Nanoseconds(exposure.third_exposure_time_ns.value_or(0)),
      .preserve_total_exposure = exposure.preserve_total_exposure,
      .exposure_control_mode = exposure.exposure_control_mode,
      .strobe_mode = exposure.strobe_mode,
      .total_gain = exposure.total_gain,
      .long_total_gain = exposure.second_total_gain.value_or(exposure.total_gain),
      .mid_total_gain = exposure.third_total_gain.value_or(exposure.total_gain),
      .isp_gain = exposure.isp_gain,
      .long_isp_gain = exposure.second_isp_gain,
      .mid_isp_gain = exposure.third_isp_gain,
  };
}

}  // namespace

SensorSettingsBuilder::SensorSettingsBuilder(rezaz_api::SensorSyncRole sync_role,
                                             bool remosaic_white_balance_gains_required)
    : sync_role_(sync_role),
      remosaic_white_balance_gains_override_(remosaic_white_balance_gains_required ? ReadRemosaicOverride()
                                                                                   : std::nullopt) {}

// The hot pixel map holds for one request: a null request, or one without the tag, turns it off.
// The test pattern is kept in both cases.
void SensorSettingsBuilder::NoteRequest(const CameraMetadata* request) {
  request_.hot_pixel_map_enabled =
      request != nullptr &&
      request->GetFirst<uint8_t>(ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE) == ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE_ON;
  if (request == nullptr) return;
  // Without the tag the mode of an earlier request stays in force.
  request_.test_pattern_mode =
      request->GetFirst<int32_t>(ANDROID_SENSOR_TEST_PATTERN_MODE).value_or(request_.test_pattern_mode);
  // The data is the colour of the solid pattern, so other modes leave the stored values alone.
  if (request_.test_pattern_mode != ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR) return;
  const auto data = request->GetEntryData<int32_t>(ANDROID_SENSOR_TEST_PATTERN_DATA);
  // Fewer than four values would make the copy read past the end, so the stored colour stays as it
  // was.
  if (data.size() < request_.test_pattern_data.size()) return;
  std::copy_n(data.begin(), request_.test_pattern_data.size(), request_.test_pattern_data.begin());
}

// Starts from the exposure and lays the request and the side inputs over it. The fields set here
// are ones that ToExposureSettings leaves at their defaults.
SensorPerFrameSettings SensorSettingsBuilder::Build(const ExposureConfig& exposure,
                                                    const SensorSideInputs& side) const {
  SensorPerFrameSettings settings = ToExposureSettings(exposure);
  settings.sync_role = sync_role_;
  settings.test_pattern_mode = request_.test_pattern_mode;
  settings.test_pattern_data = request_.test_pattern_data;
  settings.hot_pixel_map_enabled = request_.hot_pixel_map_enabled;
  settings.thermally_throttled = side.thermally_throttled;
  settings.restart_virtual_driver = side.is_virtual_transition;
  settings.lens_position = side.lens_position;
  settings.white_balance_gains = ToSensorGains(side.white_balance);
  // The override wins even when the AWB has sent gains for the remosaic. It is empty for a sensor
  // that does not require such gains, whatever the properties say.
  settings.remosaic_white_balance_gains = remosaic_white_balance_gains_override_.has_value()
                                              ? remosaic_white_balance_gains_override_
                                              : ToSensorGains(side.remosaic_white_balance);
  // From here a null input leaves its field at the default of SensorPerFrameSettings, so nothing
  // carries over from the frame before.
  if (side.sparse_pd != nullptr) settings.pd_rois = side.sparse_pd->rois;
  if (side.zavav_pd != nullptr) settings.zavav_pd_select = side.zavav_pd->exposure;
  if (side.dodud_pd != nullptr) settings.dodud_pd_type = static_cast<rezaz_api::PdafDodudType>(side.dodud_pd->value);
  if (side.vavuzad_pd != nullptr) settings.vavuzad_pd_type = side.vavuzad_pd->value;
  if (side.previous_override != nullptr) {
    settings.last_setting_effective_count_override = side.previous_override->sensor_frame_count;
  }
  if (side.fe_sensor_sync != nullptr) settings.fe_sensor_sync = side.fe_sensor_sync->fe_sensor_sync;
  if (side.lens_settling != nullptr) settings.lens_settling_time = side.lens_settling->value;
  return settings;
}

}  // namespace rezaz
