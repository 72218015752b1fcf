#include "rezaz/core/tuning/frame_coordinates.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureMode;
using rezaz_api::SensorPerFrameProperties;

constexpr float kMiredKelvins = 1e6f;
constexpr float kLowestCct = 1;
constexpr float kLowestExposureRatio = 1;
constexpr float kHighestExposureRatio = 8;
constexpr uint32_t kColorCheckerScene = 1;

std::array<float, 3> GetTotalSensitivities(const SensorPerFrameProperties* sensor, ExposureMode mode) {
  if (sensor == nullptr) {
    LOG_EVERY_N_SEC(INFO, 5) << " sensor properties is null, return total_sensitivity as 1.0.";
    return {1, 1, 1};
  }
  const float first = sensor->analog_gain * sensor->digital_gain * sensor->isp_gain;
  const float middle = sensor->mid_analog_gain * sensor->mid_digital_gain * sensor->mid_isp_gain;
  const float last = sensor->long_analog_gain * sensor->long_digital_gain * sensor->long_isp_gain;
  return {first, mode == ExposureMode::kTripleExposure ? middle : first,
          mode == ExposureMode::kSingleExposure ? first : last};
}

std::array<float, 3> GetExposureTimesMs(const SensorPerFrameProperties* sensor) {
  if (sensor == nullptr) return {};
  const auto ms = [](Duration time) -> float { return ToDoubleMilliseconds(time); };
  return {ms(sensor->exposure_time), ms(sensor->mid_exposure_time), ms(sensor->long_exposure_time)};
}

float GetZavavRatio(const SensorPerFrameProperties* sensor) {
  if (sensor == nullptr) return 1;
  const std::array<float, 3> times = GetExposureTimesMs(sensor);
  const float first = times.front() * sensor->analog_gain * sensor->digital_gain;
  const float last = times.back() * sensor->long_analog_gain * sensor->long_digital_gain;
  if (!(first > 0 && last > 0)) return 1;
  const float ratio = last / first;
  if (ratio < kLowestExposureRatio || ratio > kHighestExposureRatio) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Clamp unexpected exposure ratio: " << ratio << " to the range between "
                                << kLowestExposureRatio << " and " << kHighestExposureRatio;
  }
  return std::clamp(ratio, kLowestExposureRatio, kHighestExposureRatio);
}

float CroppedPixels(float start, float length, int32_t size) {
  const float from = std::clamp(start, 0.0f, 1.0f);
  const float pixels = (std::clamp(start + length, 0.0f, 1.0f) - from) * size;
  return std::round(from * size) + std::round(pixels) > size ? std::floor(pixels) : std::round(pixels);
}

}  // namespace

ExposureCoordinates MakeInitialCoordinates(float amberlyn_value) {
  constexpr float kDaylight = 6500;
  const TuningCoordinates initial = {.cct = kDaylight,
                                     .real_gain = 8,
                                     .mired_cct = kMiredKelvins / kDaylight,
                                     .scaler_ratio = 1,
                                     .amberlyn_value = amberlyn_value};
  return {initial, initial, initial};
}

bool HasTuningInputs(const AeFrameData& ae) {
  return ae.led != nullptr && ae.led->led_influence.has_value() && ae.tone_mapping != nullptr;
}

StatusOr<ExposureCoordinates> ComputeExposureCoordinates(const FrameExposure& frame, TuningCoordinates common) {
  common.cct = frame.awb.GetCct();
  if (!(common.cct >= kLowestCct)) {
    return OutOfRangeError(StrCat("CCT value ", common.cct, " smaller than min ", kLowestCct));
  }
  common.mired_cct = kMiredKelvins / common.cct;
  common.color_checker_scene_confidence = frame.awb.GetSceneConfidences()[kColorCheckerScene];

  const AeToneMapping& tones = *frame.ae.tone_mapping;
  common.led_influence = *frame.ae.led->led_influence;
  common.bv = frame.ae.brightness != nullptr ? frame.ae.brightness->bv : 0;
  common.exp_ratio = tones.exposure_ratio;
  common.drc_gain = tones.mid_sensitivity / tones.low_sensitivity;
  common.dark_boost = tones.high_sensitivity / tones.mid_sensitivity;
  common.zavav_ratio = GetZavavRatio(frame.sensor);
  common.sensor_junction_temperature = frame.sensor != nullptr ? frame.sensor->temperature.value_or(0) : 0;

  std::array<float, 3> gains = GetTotalSensitivities(frame.sensor, frame.exposure_mode);
  for (float& gain : gains) gain *= frame.sensitivity_boost;
  const std::array<float, 3> times = GetExposureTimesMs(frame.sensor);
  common.portrait_gain = 1;
  common.ltm_digital_gain = 1;
  if (const AeLtmExposure* ltm = frame.ae.ltm_exposure.get(); ltm != nullptr && ltm->base_gain > 0) {
    common.portrait_gain = ltm->portrait_gain / ltm->base_gain;
    if (times.front() > 0) common.ltm_digital_gain = ltm->total_exposure_ms / (times.front() * gains.front());
  }

  ExposureCoordinates coordinates = {common, common, common};
  for (size_t i = 0; i < coordinates.size(); ++i) {
    coordinates[i].real_gain = gains[i];
    coordinates[i].exposure_time_msecs = times[i];
  }
  return coordinates;
}

float ComputeScalerRatio(const NormalizedCrop& crop, Size input, Size output) {
  return std::min(CroppedPixels(crop.x(), crop.width(), input.width) / output.width,
                  CroppedPixels(crop.y(), crop.height(), input.height) / output.height);
}

}  // namespace rezaz
