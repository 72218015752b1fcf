#include "platform/algorithms/z3a/color_camera_test_util.h"

#include <algorithm>

#include "rezaz/api/time/time.h"

namespace rezaz::z3a {

void Measure(std::span<const Rgb, kGridCells> cells, ParsedAwbSimpleStatistics& stats) {
  constexpr int kSaturation = 30'000;
  constexpr float kHighest = 32'767;
  constexpr int kPixels = 100;
  stats.grid_width = kGridColumns;
  stats.grid_height = kGridRows;
  stats.cell_width = stats.cell_height = 1;
  stats.num_regions = kGridCells;
  stats.saturation[0] = kSaturation;
  stats.fresh = 1;
  for (int cell = 0; cell < kGridCells; ++cell) {
    const bool is_saturated = std::ranges::max(cells[cell]) > 1;
    for (const bool of_saturated : {false, true}) {
      ParsedAwbSimpleStatistics::Block& block = of_saturated ? stats.grid.block_c : stats.grid.block_a;
      const int count = of_saturated == is_saturated ? kPixels : 0;
      const auto sum = [&](int channel) { return count * std::min(cells[cell][channel] * kSaturation, kHighest); };
      block.red[cell] = sum(0);
      block.green_red[cell] = block.green_blue[cell] = sum(1);
      block.blue[cell] = sum(2);
      block.pixel_count[cell] = count;
    }
  }
}

AwbControllerInput MakeColorRequest(ParsedAwbSimpleStatistics& stats, int64_t number_of_stats, double exposure_ms,
                                    double gain) {
  const auto parsed = std::make_shared<ParsedAwbInput>();
  parsed->bg_stats = {.frame_number = number_of_stats, .frame = {.primary_stats = &stats}};
  const auto frame = std::make_shared<AwbSynchronizedInput>();
  frame->sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
  frame->sensor_properties->exposure_time = Milliseconds(exposure_ms);
  frame->sensor_properties->analog_gain = gain;
  AwbControllerInput input;
  input.parsed_stats = {parsed};
  input.synchronized_input = {{.input = frame}};
  return input;
}

}  // namespace rezaz::z3a
