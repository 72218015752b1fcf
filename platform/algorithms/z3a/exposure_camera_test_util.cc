#include "platform/algorithms/z3a/exposure_camera_test_util.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/algorithms/z3a/exposure_telemeter.h"

namespace rezaz::z3a {

MeteredFrame::MeteredFrame(const View& view, float exposure, float speck, const Colors& colors)
    : stats(std::make_unique_for_overwrite<ParsedSpatialStats>()) {  // its planes have room for 64 times more
  constexpr int kDotPixels = 25;
  constexpr float kWhite = 32767;
  constexpr uint32_t kSaturated = 30000;
  stats->valid = true;
  stats->grid_width = kColumns;
  stats->valid_region_count = kColumns * kRows;
  stats->region_pixel_width = stats->region_pixel_height = 1;
  stats->saturation.fill(kSaturated);
  auto histograms = std::make_unique<ParsedRgbyHistogram>();
  ParsedRgbyHistogram::Region& histogram = histograms->regions[0];
  std::vector<uint32_t>* const bins[] = {&histogram.red, &histogram.green, &histogram.blue};
  for (auto* each : bins) each->resize(256);
  ParsedGridStats& grid = stats->post_lsc;
  const struct {
    int color;
    Plane<int32_t>& sums;
    Plane<uint16_t>& counts;
    Plane<uint32_t>& saturated_sums;
    Plane<uint16_t>& saturated_counts;
  } channels[] = {{0, grid.red_sum, grid.red_counts, grid.saturation_sums[0], grid.red_saturation_counts},
                  {1, grid.gr_sum, grid.gr_counts, grid.saturation_sums[1], grid.gr_saturation_counts},
                  {1, grid.gb_sum, grid.gb_counts, grid.saturation_sums[2], grid.gb_saturation_counts},
                  {2, grid.blue_sum, grid.blue_counts, grid.saturation_sums[3], grid.blue_saturation_counts}};
  for (int cell = 0; cell < kColumns * kRows; ++cell) {
    struct Pixels {
      uint32_t sum = 0;
      uint16_t count = 0;
    };
    std::array<Pixels, 3> unsaturated = {}, saturated = {};  // of each colour
    for (int dot = 0; dot < 4; ++dot) {
      const float column = cell % kColumns + dot % 2 / 2.0F;
      const float row = cell / kColumns + dot / 2 / 2.0F;
      const float light = view(column, row) * (dot == 0 ? speck : 1) * exposure * 6000 / 55;
      const Color color = colors ? colors(column, row) : Color{1, 1, 1};
      for (size_t i = 0; i < color.size(); ++i) {
        const auto level = static_cast<uint32_t>(std::min(light * color[i], kWhite));
        Pixels& pixels = (level < kSaturated ? unsaturated : saturated)[i];
        pixels.sum += level * kDotPixels;
        pixels.count += kDotPixels;
        (*bins[i])[level / 128] += kDotPixels;
      }
    }
    for (const auto& channel : channels) {
      channel.sums[cell] = static_cast<int32_t>(unsaturated[channel.color].sum);
      channel.counts[cell] = unsaturated[channel.color].count;
      channel.saturated_sums[cell] = saturated[channel.color].sum;
      channel.saturated_counts[cell] = saturated[channel.color].count;
    }
  }
  input->single = stats.get();
  input->final_crop_window = RectF(0, 0, kColumns, kRows);
  input->single_histogram = std::move(histograms);
}

ExposureCamera::ExposureCamera() {
  mode_.output.image.size = {512, 384};
  mode_.analog_gain_range = {1, 16};
  mode_.digital_gain_range = {1, 8};
  characteristics_.flash.info.available = true;
  Open();
}

void ExposureCamera::Open(CameraPosition position) {
  characteristics_.module_spec.position = position;
  ASSERT_TRUE(exposure_.ConfigureForSession({.sensor_mode = &mode_, .camera_characteristics = &characteristics_}).ok());
  first_ = number_;
}

void ExposureCamera::SetFps(std::array<int32_t, 2> range) {
  CameraMetadata* const settings[] = {&settings_};
  WriteValues(settings, ANDROID_CONTROL_AE_TARGET_FPS_RANGE,
              CameraMetadata::Entry<int32_t>(range.size(), range.data()));
}

ExposureCamera::Frame ExposureCamera::Step() {
  AeControllerInput input;
  input.frame_number = number_;
  input.settings_view = &settings_;
  if (ambient_light > 0) input.ambient_light.rear = AlsSample{.channels = {ambient_light}, .gain = 1};
  if (number_ - 1 <= pulse_frame_ + pulse_outlasts) input.flash_device_state.state = ANDROID_FLASH_STATE_FIRED;
  if (measured_ && number_ - kDelay >= first_) {
    auto frame = std::make_shared<AeSynchronizedInput>();
    frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
    frame->sensor_properties->exposure_time = Nanoseconds(static_cast<int64_t>(totals_[(number_ - kDelay) % 8] * 1e6));
    frame->torch_applied_result =
        TorchAppliedResult{was_lit_ ? TorchAppliedResult::State::kOn : TorchAppliedResult::State::kOff};
    frame->white_balance_config = std::make_shared<WhiteBalanceConfig>(white_balance);
    input.synchronized_input = {{frame, number_ - kDelay}};
    input.parsed_ae = measured_->input;
  }
  const AeControllerResult result = exposure_.Process(input, {})->front();
  const Frame frame = {result.exposure_config->exposure_time_ns / 1e6 * result.exposure_config->total_gain,
                       static_cast<const ExposureTelemetry&>(*result.telemetry).state,
                       result.flash_result->main_flash_required, result.brightness->bv,
                       result.zova->viewfinder_long_tet};
  totals_[number_ % 8] = frame.total;
  ++number_;
  const bool has_torch = ReadValue<uint8_t>(&settings_, ANDROID_FLASH_MODE) == ANDROID_FLASH_MODE_TORCH;
  was_lit_ = std::exchange(is_lit_, has_torch || !result.flash_result->preflash_currents.empty()) && is_lit_;
  if (frame.fires) pulse_frame_ = number_ - 1;
  const int64_t since_pulse = number_ - kDelay - pulse_frame_;
  const bool is_lit_by_pulse = since_pulse > 0 && since_pulse <= pulse_outlasts;
  measured_ = Measure(totals_[(number_ - kDelay) % 8], is_lit_by_pulse ? 1 : was_lit_ ? led_light : 0);
  return frame;
}

ExposureCamera::Frame ExposureCamera::Run(int frames) {
  while (frames-- > 1) Step();
  return Step();
}

double ExposureCamera::FindRightTotal() const {
  double low = -10, high = 16;  // stops
  while (high - low > 0.01) {
    const double middle = std::midpoint(low, high);
    const MeteredFrame frame = Measure(std::exp2(middle), 0);
    (ExposureMeter().Read(*frame.input, {}, white_balance)->most_shortfall > 0 ? low : high) = middle;
  }
  const ExposureProgram program({.sensor_mode = &mode_, .camera_characteristics = &characteristics_});
  const auto fps = ReadValues<int32_t>(&settings_, ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  const double compensation = ReadValue<int32_t>(&settings_, ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION).value_or(0);
  return program.Clamp(std::exp2(low + compensation / AutoExposure::kCompensationStepsPerStop),
                       fps.size() == 2 ? ExposureProgram::FpsRange(fps[0], fps[1]) : program.default_fps_range());
}

MeteredFrame ExposureCamera::Measure(double total, float flash) const {
  MeteredFrame frame(view, static_cast<float>(total * (light + flash)), speck, colors);
  if (head) frame.input->heads = {.count = 1, .faces = {{{.rect = *head}}}};
  if (touched) frame.input->touch_roi = {.enabled = true, .roi = *touched};
  return frame;
}

}  // namespace rezaz::z3a
