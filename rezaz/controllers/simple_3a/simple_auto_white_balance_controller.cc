/*
 * Computes white balance for each frame from that frame's grid statistics alone: Process() takes
 * the first parsed entry, sums its cells into channel totals, turns those into gains and writes
 * them to each response. The gains also go into the returned result, with a fixed colour transform
 * and the statistics configuration built at session start. Nothing is smoothed or carried over, so
 * a frame without usable statistics gets neutral gains, not those of the frame before.
 */
#include "rezaz/controllers/simple_3a/simple_auto_white_balance_controller.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "rezaz/api/algo/three_a/default_stats_configs.h"
#include "rezaz/api/algo/three_a/white_balance_metadata.h"
#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr float kMaxRedOrGreenGain = 1.5F;

class SimpleAwbFrameData : public AwbFrameData {
 public:
  float GetCct() const override { return 2; }  // not estimated; below every tuned temperature
  const rezaz_api::ColorCorrectionTransformParams& GetColorCorrectionTransform() const override {
    return kDefaultColorTransform;
  }
};

// Neutral without statistics.
WhiteBalanceConfig EstimateGains(const AwbControllerInput& input) {
  if (input.parsed_stats.empty()) {
    LOG_EVERY_N_SEC(WARNING, 2) << "Did not receive parsed input.";
    return {};
  }
  const ParsedAwbInput* parsed = input.parsed_stats.front().get();
  // Each pointer on the way to the statistics can be empty and has to be tested before the next is
  // followed.
  if (parsed == nullptr || !parsed->bg_stats || parsed->bg_stats->frame.primary_stats == nullptr) {
    LOG_EVERY_N_SEC(INFO, 2) << "Parsed stats not available.";  // as in the first frames of a session
    return {};
  }
  const ParsedAwbSimpleStatistics& stats = *parsed->bg_stats->frame.primary_stats;
  if (!stats.fresh) {
    LOG_EVERY_N_SEC(WARNING, 2) << "Parsed stats does not contain awb grid.";
    return {};
  }
  return AnalyzeGridStatsGrayWorld(stats.grid, stats.num_regions);
}

class SimpleAutoWhiteBalanceContext : public AutoWhiteBalanceContext {
 public:
  explicit SimpleAutoWhiteBalanceContext(AwbStatsConfig stats_config) : stats_config_(std::move(stats_config)) {}

  StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input, ResultMetadata metadata_list,
                                                     const NodePerformanceAnalyzer&) override {
    const WhiteBalanceConfig gains = EstimateGains(input);
    for (CameraMetadata* metadata : metadata_list) {
      CHECK(metadata != nullptr);
      // Converged from the first frame on, even with neutral gains, since no search is ever in
      // progress.
      WriteWhiteBalanceMetadata(gains, kDefaultColorTransform, ANDROID_CONTROL_AWB_STATE_CONVERGED, *metadata);
    }
    // One result, however many responses there are. Its parts are fresh copies, so it stays valid
    // after the context is gone.
    return std::vector<AwbControllerResult>{{
        .white_balance_config = std::make_shared<WhiteBalanceConfig>(gains),
        .stats_config = std::make_shared<AwbStatsConfig>(stats_config_),
        .frame_data = std::make_shared<SimpleAwbFrameData>(),
    }};
  }

  Status Flush() override { return OkStatus(); }

 private:
  const AwbStatsConfig stats_config_;
};

}  // namespace

WhiteBalanceConfig AnalyzeGridStatsGrayWorld(const ParsedAwbSimpleStatistics::Grid& grid, uint32_t num_regions) {
  // The channels share their pixel count, so their sums are in the ratio of their means.
  const ParsedAwbSimpleStatistics::Block& cells = grid.block_a;
  double red = 0;
  double green = 0;
  double blue = 0;
  int64_t pixels = 0;
  // The caller's count may exceed the grid, so it is capped to keep the index in range.
  for (uint32_t i = 0; i < std::min(num_regions, ParsedAwbSimpleStatistics::kMaxRegions); ++i) {
    // One bad channel drops the whole cell; otherwise the sums would cover different cells and
    // their ratio would shift. NaN fails every comparison and is dropped too, but infinity passes.
    const bool usable = cells.red[i] >= 0 && cells.blue[i] >= 0 && cells.green_red[i] >= 0 &&
                        cells.green_blue[i] >= 0 && cells.pixel_count[i] <= INT32_MAX;
    if (!usable) continue;
    red += cells.red[i];
    // The two greens are averaged so that green weighs as one channel.
    green += (cells.green_red[i] + cells.green_blue[i]) / 2;
    blue += cells.blue[i];
    pixels += cells.pixel_count[i];
  }
  // True with no regions, with every cell dropped and with zero counts throughout.
  if (pixels == 0) return {};

  // Sums of 8, 10 and 5 give 1.25, 1 and 2. An empty channel gets 1 instead of a division by zero.
  // An infinite sum makes the quotients infinite or NaN, and these become 1 as well.
  const auto gain_of = [top = std::max({red, green, blue})](double channel) {
    const auto gain = static_cast<float>(channel > 0 ? top / channel : 1);
    return std::isfinite(gain) ? gain : 1.0F;
  };
  // Sums of 16, 8 and 8 would give green and blue 2 each; green stops at 1.5 and blue, which has
  // no limit, keeps 2.
  const float green_gain = std::min(gain_of(green), kMaxRedOrGreenGain);
  return {
      .r = std::min(gain_of(red), kMaxRedOrGreenGain), .g_even = green_gain, .g_odd = green_gain, .b = gain_of(blue)};
}

AwbCharacteristics SimpleAutoWhiteBalanceController::GetDefaultStatsConfig(const ModuleSpec&) {
  // The only mode offered; Process() does not look at the requested one.
  return {.modes = {ANDROID_CONTROL_AWB_MODE_AUTO}};
}

StatusOr<std::unique_ptr<AutoWhiteBalanceContext>> SimpleAutoWhiteBalanceController::ConfigureForSession(
    const ControllerRequirements&, const AwbRequirements& config_data) {
  // A null sensor mode aborts here and does not come back as an error status.
  CHECK(config_data.sensor_mode != nullptr);
  return std::make_unique<SimpleAutoWhiteBalanceContext>(
      BuildDefaultAwbStatsConfig(config_data.sensor_mode->output.image.size));
}

const LedFlashWbCalibration& SimpleAutoWhiteBalanceController::GetFlashCalibration() const {
  // Static because the caller gets a reference, which must outlive the call.
  static const LedFlashWbCalibration kEmpty{};
  return kEmpty;
}

}  // namespace rezaz
